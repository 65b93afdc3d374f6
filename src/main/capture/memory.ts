/**
 * The unit's stream read into memory: the capture without files, the mirror beside another
 * capture, and the blocks of statistics and detector figures that travel with the frames.
 */

import { RESULT } from "../../core/shared/results.ts";
import type { Functions } from "./functions.ts";
import { api } from "./library.ts";
import { insist } from "./refusals.ts";

const PCAPNG = 0;

/** The library fills a buffer of this size at most. */
const MEM_BUF_LEN = 16384 * 4 * 8;
const STREAM_BUF_LEN = 512 * 1024;

// Reads come in tight loops: each buffer is kept, and an answer is a copy of its filled part.
const memBuf = Buffer.allocUnsafeSlow(MEM_BUF_LEN);
let streamBuf: Buffer | undefined;

export function memStart(id: number): boolean {
  return api()?.mcStart(id, { Format: PCAPNG }) === 0;
}

/** One that stays armed would keep the stream from everybody else. */
export function memStop(id: number): boolean {
  return insist(() => api()?.mcStop(id)) === 0;
}

/** The pcapng bytes ready now, none when nothing waits; null when the capture or unit is gone. */
export function memGet(id: number): Buffer | null {
  return take(api()?.mcGet, id, memBuf, RESULT.NOT_READY);
}

/** The section header that a memory capture or a mirror starts with. */
export function memHeader(id: number): Buffer | null {
  return take(api()?.mcHeader, id, Buffer.allocUnsafeSlow(MEM_BUF_LEN));
}

/**
 * Copies the unit's stream to this host beside whatever else takes it; read with `memGet`.
 * "unsupported" tells a library or driver without the mirror from a refusal.
 */
export function mirrorStart(id: number): "ok" | "unsupported" | false {
  const calls = api();
  if (!calls) {
    return false;
  }
  const code = calls.mirrorStart?.(id) ?? RESULT.UNSUPPORTED;
  if (code === RESULT.UNSUPPORTED) {
    return "unsupported";
  }
  return code === 0 ? "ok" : false;
}

export function mirrorStop(id: number): boolean {
  return insist(() => api()?.mirrorStop?.(id)) === 0;
}

/** The stream's own blocks since the last call. */
export function streamBlocks(id: number): Buffer | null {
  streamBuf ??= Buffer.allocUnsafeSlow(STREAM_BUF_LEN);
  return take(api()?.streamGet, id, streamBuf);
}

/** Puts a marker frame with this number into the stream. */
export function setMarker(id: number, sequence: number): boolean {
  return api()?.setMarker(id, sequence >>> 0) === 0;
}

function take(
  read: Functions["mcGet"] | undefined,
  id: number,
  buffer: Buffer,
  emptyCode = 0,
): Buffer | null {
  const length: [number] = [buffer.length];
  const code = read?.(id, buffer, length);
  if (code === 0) {
    return Buffer.from(buffer.subarray(0, Math.max(0, length[0])));
  }
  return code === emptyCode ? Buffer.alloc(0) : null;
}
