/** The gaps that a capture's time stamps tell. */

import { MAX_GAP_WORDS } from "../../../../core/shared/generatorframe.ts";
import { frameCost, WORD, WORD_NS, wireLength } from "../../../../core/shared/pacing.ts";
import { FIXED_GAP, type GeneratorRow, type PacketGenState } from "./records.ts";
import { idleAfter } from "./timing.ts";

/** What the gaps of a capture become depends on the replay's speed, and on that of the ports. */
export type Pacing = Pick<PacketGenState, "gapMode" | "speed" | "route" | "speedCur" | "gap">;

/**
 * The gaps of the rows in words, read from start to start or not; null for a row that the stamps tell
 * none. Stamps may be closer than the engine can send frames, as where a capture counts in µs or has
 * two ports: the next longer gaps make up for that, or the replay would fall behind for good.
 */
export function captureGaps(
  frames: readonly GeneratorRow[],
  pacing: Omit<Pacing, "gapMode">,
  fromStart?: boolean,
): readonly (number | null)[] {
  /** The words by which the engine has the next frame later than the capture. */
  let late = 0;
  return frames.map((frame, place) => {
    const next = frames[place + 1];
    const delta = next ? next.tsNs - frame.tsNs : (frame.loopNs ?? 0n);
    const words = Number(delta) / WORD_NS / pacing.speed - late;
    const isTold = delta > 0n;
    const least = frameCost(wireLength(frame)) / WORD + (isTold ? 1 : pacing.gap);
    // a gap of the row's own is meant to be there
    const isMeant = delta < 0n || (!isTold && frame.gapWords > 0);
    late = isMeant ? 0 : Math.max(0, least - words);
    if (!isTold) return null;
    if (!(fromStart ?? frame.sfd)) return idleAfter(pacing, frame, words);
    return Math.round(Math.min(Math.max(words, 1), MAX_GAP_WORDS));
  });
}

/** The rows with the gaps of a gap mode: none of their own, or the capture's where it has one. */
export function pacedFrames(
  frames: readonly GeneratorRow[],
  pacing: Pacing,
): readonly GeneratorRow[] {
  const told = captureGaps(frames, pacing);
  return frames.map((frame, place) => {
    const gapWords = pacing.gapMode === FIXED_GAP ? 0 : (told[place] ?? frame.gapWords);
    return gapWords === frame.gapWords ? frame : { ...frame, gapWords };
  });
}

/**
 * The rows with the capture's gaps read again that were read for a port at another speed, where a frame
 * takes another part of them. A gap that was typed stays.
 */
export function atPortSpeeds(
  now: Pacing & Pick<PacketGenState, "frames">,
): readonly GeneratorRow[] {
  const { frames, gapMode, speedCur } = now;
  if (gapMode === FIXED_GAP) return frames;
  const told = captureGaps(frames, now);
  const before = captureGaps(frames, { ...now, speedCur: [!speedCur[0], !speedCur[1]] });
  const read = frames.map((frame, place) => {
    const gapWords = (frame.gapWords === before[place] && told[place]) || frame.gapWords;
    return gapWords === frame.gapWords ? frame : { ...frame, gapWords };
  });
  return read.some((frame, place) => frame !== frames[place]) ? read : frames;
}

/**
 * Whether the gap of a row counts from start delimiter to start delimiter. A gap that the capture
 * told is read again; a typed one stays as typed.
 */
export function readFrom(
  now: Pacing & Pick<PacketGenState, "frames">,
  place: number,
  sfd: boolean,
): Pick<GeneratorRow, "sfd" | "gapWords"> {
  const { frames, gapMode } = now;
  const { gapWords = 0, sfd: before } = frames[place] ?? {};
  const told = gapMode !== FIXED_GAP && gapWords === captureGaps(frames, now, before)[place];
  return { sfd, gapWords: (told && captureGaps(frames, now, sfd)[place]) || gapWords };
}
