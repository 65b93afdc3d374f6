/** The gaps that a capture's time stamps tell. */

import { MAX_GAP_WORDS } from "../../../../core/shared/generatorframe.ts";
import { WORD_NS } from "../../../../core/shared/pacing.ts";
import { FIXED_GAP, type GeneratorRow, type PacketGenState } from "./records.ts";
import { idleAfter } from "./timing.ts";

/** What the gaps of a capture become depends on the replay's speed, and on that of the ports. */
export type Pacing = Pick<PacketGenState, "gapMode" | "speed" | "route" | "speedCur">;

/** The gap of a row in words, read from start to start or not; null when the stamps tell none. */
export function captureGap(
  frames: readonly GeneratorRow[],
  place: number,
  pacing: Omit<Pacing, "gapMode">,
  sfd = frames[place]?.sfd,
): number | null {
  const frame = frames[place];
  if (!frame) return null;
  const next = frames[place + 1];
  const delta = next ? next.tsNs - frame.tsNs : (frame.loopNs ?? 0n);
  if (delta <= 0n) return null;
  const words = Number(delta) / WORD_NS / pacing.speed;
  if (!sfd) return idleAfter(pacing, frame, words);
  return Math.round(Math.min(Math.max(words, 1), MAX_GAP_WORDS));
}

/** The rows with the gaps of a gap mode: none of their own, or the capture's where it has one. */
export function pacedFrames(
  frames: readonly GeneratorRow[],
  pacing: Pacing,
): readonly GeneratorRow[] {
  return frames.map((frame, place) => {
    const gapWords =
      pacing.gapMode === FIXED_GAP ? 0 : (captureGap(frames, place, pacing) ?? frame.gapWords);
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
  const before = { ...now, speedCur: [!speedCur[0], !speedCur[1]] as const };
  const read = frames.map((frame, place) => {
    const isOld = frame.gapWords === captureGap(frames, place, before);
    const gapWords = (isOld && captureGap(frames, place, now)) || frame.gapWords;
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
  const told = gapMode !== FIXED_GAP && gapWords === captureGap(frames, place, now, before);
  return { sfd, gapWords: (told && captureGap(frames, place, now, sfd)) || gapWords };
}
