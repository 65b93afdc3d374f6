/** Shares of the link as gaps behind the frames, in the engine's words. */

import {
  GIGABIT_WORDS,
  idleBehind,
  MIN_IDLE,
  WORD,
  wireLength,
} from "../../../core/shared/pacing.ts";
import type { PerPort, PortIndex } from "../../../core/shared/ports.ts";
import * as capture from "../../../main/capture.ts";
import { told } from "../../answers.ts";
import type { UnitDescription } from "../../units.ts";
import type { ListedFrame, Table } from "./framelist.ts";

/** Which ports run at 1 Gb/s, not at 10. */
export type OneGig = Readonly<PerPort<boolean>>;

export function oneGigPorts(unit: UnitDescription): OneGig {
  const isOneGig = (port: PortIndex) =>
    told(unit, "its ports' speeds", () => capture.speedMode10G(unit.handle, port)) === true;
  return [isOneGig(0), isOneGig(1)];
}

/** What a frame takes of the wire, without the idle behind it. */
export const wireOf = ({ data, rawPreamble = 0 }: capture.GeneratorDescriptor): number =>
  wireLength({ data, preamble: rawPreamble });

/** The frames with the idle that the unit sends behind them. */
export const withIdle = (frames: readonly ListedFrame[], ports: OneGig): Table =>
  frames.map(({ sfd, ...frame }) => {
    if (!sfd) return frame;
    const oneGig = ports[frame.port === 1 ? 1 : 0];
    const gapWords = idleBehind({ wire: wireOf(frame), oneGig }, frame.gapWords ?? 0);
    return { ...frame, gapWords };
  });

const held = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/**
 * The gap behind a frame for a share in percent. A port at 1 Gb/s takes ten times as long for the
 * frame, and the engine counts the gap from the frame's start.
 */
function gapBehind(frame: capture.GeneratorDescriptor, percent: number, ports: OneGig): number {
  const bytes = wireOf(frame) + MIN_IDLE;
  const share = held(percent, 0.01, 100) / 100;
  return ports[frame.port === 1 ? 1 : 0]
    ? (bytes * 10) / share / WORD - GIGABIT_WORDS
    : (bytes * (1 - share)) / share / WORD;
}

/** The gap that gives the list its share of the link, the same behind every frame. */
export function gapForShare(frames: Table, percent: number, ports: OneGig): number {
  const sum = frames.reduce((all, frame) => all + gapBehind(frame, percent, ports), 0);
  return Math.round(sum / frames.length);
}

/**
 * The gap given at the start so that the gaps drawn between it and the frames' maximum give the share
 * on average. A share above the one that the maximum was made for is out of reach.
 */
export function defaultForShare(
  frames: Table,
  percent: number,
  gapMax: number,
  ports: OneGig,
): number {
  const wanted = gapForShare(frames, percent, ports);
  return Math.max(0, 2 * wanted - (gapMax || wanted));
}

/** Each frame with a gap of its own for the share, drawn anew each time with a jitter in percent. */
export function shapeFrames(frames: Table, percent: number, jitter: number, ports: OneGig): Table {
  const spread = held(jitter / 100, 0, 0.95);
  return frames.map((frame) => {
    const gap = Math.round(gapBehind(frame, percent, ports));
    const [low, high] = [Math.round(gap * (1 - spread)), Math.round(gap * (1 + spread))];
    return { ...frame, gapWords: low, gapMaxWords: high > low ? high : 0 };
  });
}

/** The first frame's gap, with the maximum of one that is drawn. */
export function gapsText([first]: Table, joint: string): string {
  const { gapWords = 0, gapMaxWords = 0 } = first ?? {};
  return gapMaxWords > 0 ? `${gapWords}${joint}${gapMaxWords}` : String(gapWords);
}
