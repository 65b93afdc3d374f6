/** Shares of the link as gaps behind the frames, in words of 8 bytes of idle line. */

import type { GeneratorDescriptor } from "../../../main/capture.ts";
import type { Table } from "./framelist.ts";

const WORD = 8;
/** Preamble and start delimiter, FCS, and the idle that the standard demands. */
const AROUND_A_FRAME = 24;

const lineBytes = ({ data }: GeneratorDescriptor): number => data.length + AROUND_A_FRAME;

const held = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

function gapBehind(bytes: number, percent: number): number {
  const share = held(percent, 0.01, 100) / 100;
  return Math.round((bytes * (1 - share)) / share / WORD);
}

/** The gap that gives the list its share of the link, the same behind every frame. */
export const gapForShare = (frames: Table, percent: number): number =>
  gapBehind(frames.reduce((sum, frame) => sum + lineBytes(frame), 0) / frames.length, percent);

/**
 * The gap given at the start so that the gaps drawn between it and the frames' maximum give the share
 * on average. A share above the one that the maximum was made for is out of reach.
 */
export function defaultForShare(frames: Table, percent: number, gapMax: number): number {
  const wanted = gapForShare(frames, percent);
  return Math.max(0, 2 * wanted - (gapMax || wanted));
}

/** Each frame with a gap of its own for the share, drawn anew each time with a jitter in percent. */
export function shapeFrames(frames: Table, percent: number, jitter: number): Table {
  const spread = held(jitter / 100, 0, 0.95);
  return frames.map((frame) => {
    const gap = gapBehind(lineBytes(frame), percent);
    const [low, high] = [Math.round(gap * (1 - spread)), Math.round(gap * (1 + spread))];
    return { ...frame, gapWords: low, gapMaxWords: high > low ? high : 0 };
  });
}

/** The first frame's gap, with the maximum of one that is drawn. */
export function gapsText([first]: Table, joint: string): string {
  const { gapWords = 0, gapMaxWords = 0 } = first ?? {};
  return gapMaxWords > 0 ? `${gapWords}${joint}${gapMaxWords}` : String(gapWords);
}
