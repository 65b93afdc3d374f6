/** The ring in a unit that its captures go through. It stays empty while its writer is held. */

import { insist, wasRefused } from "../../main/capture/refusals.ts";
import * as device from "../../main/device/index.ts";
import type { CaptureUnit } from "../memcapture.ts";

export const RING = 0x0140;
const WRITER_HELD = 0x02;
const READER_HELD = 0x04;
const HELD = WRITER_HELD | READER_HELD;

/** Waits without giving the thread away. */
function blockFor(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** What is held, and for how long. */
const FLUSH = [
  { held: HELD, ms: 30 },
  { held: READER_HELD, ms: 30 },
  { held: 0, ms: 20 },
];

/**
 * Empties the unit's capture ring. Armed over a ring full of stale blocks, the stream stays dead for
 * the whole capture: nothing may come between the flush and the start, since it fills up again.
 * Older bitstreams have no such bits and take the writes without effect. Answers whether a capture
 * can begin: copper units need no flush for it.
 */
export function ringFlush(unit: CaptureUnit): boolean {
  unit.ringFlushes = (unit.ringFlushes ?? 0) + 1;
  const found = insist(() => device.fpgaPeek(unit.device, RING))?.[0] ?? 0;
  let isRefused = false;
  for (const { held, ms } of FLUSH) {
    const value = (found & ~HELD) | held;
    // After a refusal, too: the ring must not stay held.
    const taken = insist(() => device.fpgaPoke(unit.device, RING, [value]));
    isRefused ||= !taken && wasRefused();
    blockFor(ms);
  }
  return !(isRefused && unit.info.tenG);
}

/** A program killed within its flush leaves the ring held, and nothing comes out of it. */
export function ringRelease(unit: CaptureUnit): boolean {
  const found = device.fpgaPeek(unit.device, RING)?.[0] ?? 0;
  const free = found & ~HELD;
  return free !== found && device.fpgaPoke(unit.device, RING, [free]);
}
