/**
 * The frame generator of the 10 Gb/s units. One engine serves both ports, so the calls that take
 * a port are given port 0.
 */

import type {
  GeneratorParameters,
  GeneratorPps,
  GeneratorProfile,
} from "../../core/shared/unitrecords.ts";
import { flag } from "./convert.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";
import { insist } from "./refusals.ts";

/** One frame of the generator's table. */
export interface GeneratorDescriptor extends GeneratorParameters {
  /** The frame without its FCS, unless raw. */
  data: Uint8Array;
}

export interface FrameLayout {
  srcOffset: number;
  dstOffset: number;
  ck1Offset: number;
  ck2Offset: number;
}

const ENGINE = 0;
const ROUTE_PORT_A = 1;

/**
 * Loads the table. Without frames, only what goes with each frame is written: the unit keeps the
 * bytes it holds.
 */
export function pktgenLoad(
  id: number,
  rows: readonly GeneratorDescriptor[],
  withFrames: boolean,
): boolean {
  if (rows.length === 0) {
    return false;
  }
  const load = withFrames ? "pgLoadEx2" : "pgUpdateEx2";
  return insist(() => api()?.[load](id, ENGINE, rows.map(pgFrame), rows.length)) === 0;
}

function pgFrame(row: GeneratorDescriptor): RecordOf<"KelvaneApiPktGen10GFrameEx2"> {
  const words = (gap = 0) => BigInt(Math.max(0, Math.round(gap)));
  const mode = (value = 0) => value & 3;
  return {
    data: row.data,
    length: row.data.length,
    gapWords: words(row.gapWords),
    srcMode: mode(row.srcMode),
    dstMode: mode(row.dstMode),
    srcOffset: row.srcOffset ?? 0,
    dstOffset: row.dstOffset ?? 0,
    ck1Offset: row.ck1Offset ?? 0,
    ck2Offset: row.ck2Offset ?? 0,
    badFcs: flag(row.badFcs ?? false),
    rawPreamble: row.rawPreamble ?? 0,
    gapMaxWords: words(row.gapMaxWords),
    sportMode: mode(row.sportMode),
    dportMode: mode(row.dportMode),
    sportOffset: row.sportOffset ?? 0,
    dportOffset: row.dportOffset ?? 0,
    port: row.port ? 1 : 0,
  };
}

/** Bit 0 is port A, bit 1 port B; 4 lets each frame carry its own port. */
export function pktgenRoute(id: number, route: number): boolean {
  return insist(() => api()?.pgRoute(id, route >>> 0)) === 0;
}

/** A route that cannot be read counts as port A. */
export function pktgenRouteGet(id: number): number {
  const route: [number] = [ROUTE_PORT_A];
  return insist(() => api()?.pgRouteGet(id, route)) === 0 ? route[0] : ROUTE_PORT_A;
}

export function pktgenPps(id: number): GeneratorPps | null {
  const enabled: [number] = [0];
  const leadNs: [number] = [0];
  const aligned: [number] = [0];
  const taken: [number] = [0];
  const missed: [number] = [0];
  if (insist(() => api()?.pgPpsGet(id, enabled, leadNs, aligned, taken, missed)) !== 0) {
    return null;
  }
  return {
    enabled: enabled[0] !== 0,
    leadNs: leadNs[0],
    aligned: aligned[0] !== 0,
    taken: taken[0],
    missed: missed[0],
  };
}

export function pktgenPpsSet(id: number, enable: boolean, leadNs: number): boolean {
  return insist(() => api()?.pgPpsSet(id, flag(enable), Math.round(leadNs) | 0)) === 0;
}

/** The engine counts gaps and frames in 32 bits. */
const MOST = 0xffff_ffff;

/** `gapWords` holds for frames without a gap of their own; a count of 0 runs until stopped. */
export function pktgenStart(id: number, gapWords: number, frameCount: number): boolean {
  // Cut to its lower bits, a long gap would flood the link and a long run end early.
  if (frameCount > MOST) return false;
  const gap = Math.min(gapWords, MOST) >>> 0;
  return insist(() => api()?.pgStart(id, ENGINE, gap, frameCount >>> 0)) === 0;
}

/** One that went on would send into somebody's network. */
export const pktgenStop = (id: number): boolean => insist(() => api()?.pgStop(id, ENGINE) === 0);

export function pktgenStatus(id: number): { running: boolean; sent: number } | null {
  const running: [number] = [0];
  const sent: [number] = [0];
  const code = insist(() => api()?.pgStatus(id, ENGINE, running, sent));
  return code === 0 ? { running: running[0] !== 0, sent: sent[0] } : null;
}

const MODE_OFF = 0;
const MODE_SQUARE = 4;

export function pktgenProfileSet(id: number, profile: GeneratorProfile): boolean {
  // The engine runs a profile only while a shape is set: flat at a share of the link goes out as a
  // square between two equal bounds. Off, any other flag would switch it on again.
  const flat = profile.mode === MODE_OFF && Boolean(profile.rateDomain);
  const mode = flat ? MODE_SQUARE : profile.mode >>> 0;
  const on = mode !== MODE_OFF;
  const record = {
    mode,
    stepEighths: profile.stepEighths >>> 0,
    jitterWords: profile.jitterWords >>> 0,
    minWords: profile.minWords >>> 0,
    maxWords: (flat ? profile.minWords : profile.maxWords) >>> 0,
    rateDomain: flag(on && Boolean(profile.rateDomain)),
    frameBytes: profile.frameBytes >>> 0,
    oscillate: flag(on && Boolean(profile.oscillate)),
    oscLoWords: profile.oscLoWords >>> 0,
    oscHiWords: profile.oscHiWords >>> 0,
    jitterRunLo: Math.max(1, profile.jitterRunLo >>> 0),
    jitterRunHi: Math.max(1, profile.jitterRunHi >>> 0),
  };
  return insist(() => api()?.pgProfileSet(id, record)) === 0;
}

export function pktgenProfileGet(id: number): GeneratorProfile | null {
  const profile = blank<"KelvaneApiPktGenProfile">();
  return insist(() => api()?.pgProfileGet(id, profile)) === 0 ? profile : null;
}

/** Where the addresses and checksums of a frame lie; null for a frame without IP. */
export function pktgenLayout(frame: Uint8Array, preamble = 0): FrameLayout | null {
  const src: [number] = [0];
  const dst: [number] = [0];
  const ck1: [number] = [0];
  const ck2: [number] = [0];
  if (api()?.pgLayout?.(frame, frame.length, preamble, src, dst, ck1, ck2) !== 0) {
    return null;
  }
  return { srcOffset: src[0], dstOffset: dst[0], ck1Offset: ck1[0], ck2Offset: ck2[0] };
}
