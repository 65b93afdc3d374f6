/** The gaps that a capture's time stamps tell. */

import { MAX_GAP_WORDS } from "../../../../core/shared/generatorframe.ts";
import { WORD_NS } from "../../../../core/shared/pacing.ts";
import { FIXED_GAP, type GeneratorRow, type PacketGenState, type Settings } from "./records.ts";
import { engineWords } from "./timing.ts";

/** The gap of a row in words, read from start to start or not; null when the stamps tell none. */
export function captureGap(
  frames: readonly GeneratorRow[],
  place: number,
  speed: number,
  sfd = frames[place]?.sfd,
): number | null {
  const frame = frames[place];
  if (!frame) return null;
  const next = frames[place + 1];
  const delta = next ? next.tsNs - frame.tsNs : (frame.loopNs ?? 0n);
  if (delta <= 0n) return null;
  const words = (Number(delta) / WORD_NS - (sfd ? 0 : engineWords(frame))) / speed;
  return Math.round(Math.min(Math.max(words, 1), MAX_GAP_WORDS));
}

/** The rows with the gaps of a gap mode: none of their own, or the capture's where it has one. */
export function pacedFrames(
  frames: readonly GeneratorRow[],
  { gapMode, speed }: Pick<Settings, "gapMode" | "speed">,
): readonly GeneratorRow[] {
  return frames.map((frame, place) => {
    const gapWords =
      gapMode === FIXED_GAP ? 0 : (captureGap(frames, place, speed) ?? frame.gapWords);
    return gapWords === frame.gapWords ? frame : { ...frame, gapWords };
  });
}

/**
 * Whether the gap of a row counts from start delimiter to start delimiter. A gap that the capture
 * told is read again; a typed one stays as typed.
 */
export function readFrom(
  { frames, gapMode, speed }: Pick<PacketGenState, "frames" | "gapMode" | "speed">,
  place: number,
  sfd: boolean,
): Pick<GeneratorRow, "sfd" | "gapWords"> {
  const { gapWords = 0, sfd: before } = frames[place] ?? {};
  const told = gapMode !== FIXED_GAP && gapWords === captureGap(frames, place, speed, before);
  return { sfd, gapWords: (told && captureGap(frames, place, speed, sfd)) || gapWords };
}
