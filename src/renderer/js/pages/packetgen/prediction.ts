/** What each port will put on the wire: the quietest and the busiest second, and the gaps. */

import { busySeconds, frameSeconds, WORD_NS } from "../../../../core/shared/pacing.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import { population, SHAPE } from "../../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../../core/shared/unitrecords.ts";
import type { SentFrame } from "../../genplan/config.ts";
import { heldSeconds, type Lap, lapOf, wordsAt } from "../../genplan/lap.ts";
import { everySecond, loopSeconds } from "../../genplan/loop.ts";
import { inRuns } from "../../genplan/run.ts";
import { runningMeans } from "../../genplan/windows.ts";
import { outgoing, outPorts, runLength } from "./outgoing.ts";
import { profileOf } from "./profile.ts";
import type { PacketGenState } from "./records.ts";

export type Range = readonly [least: number, most: number];

export interface Prediction {
  readonly port: PortIndex;
  readonly lineBps: number;
  /** Of the link, in percent. */
  readonly share: Range;
  readonly fps: Range;
  /** The idle words between two frames of this port; null where the unit pauses for ever. */
  readonly gap: Range | null;
}

/** For each port that frames leave by. */
export function predict(now: PacketGenState): readonly Prediction[] {
  const frames = outgoing(now);
  const profile = now.shaping.mode === "off" ? null : profileOf(now);
  const length = runLength(now);
  return outPorts(now).flatMap((port) => {
    const endless = lapOf(frames, port);
    if (!endless) return [];
    const lap = length === null ? endless : inRuns(endless, { frames, port, profile }, length);
    const rates = profile
      ? shapedRates(lap, profile)
      : length === null
        ? ownRates(frames, port)
        : steadyRates(lap, loopSeconds(frames));
    return { port, lineBps: lap.lineBps, ...rates, gap: gapRange(frames, port, profile) };
  });
}

const rangeOf = (series: readonly number[]): Range => [Math.min(...series), Math.max(...series)];

type Rates = Pick<Prediction, "share" | "fps">;

function ownRates(frames: readonly SentFrame[], port: PortIndex): Rates {
  const ours = (amount: (frame: SentFrame) => number) =>
    rangeOf(everySecond(frames, (frame) => (frame.port === port ? amount(frame) : 0)));
  const [least, most] = ours((frame) => 100 * busySeconds(frame));
  return { share: [Math.min(100, least), Math.min(100, most)], fps: ours(() => 1) };
}

function steadyRates(lap: Lap, seconds: number): Rates {
  const [share, fps] = [lap.share(seconds), lap.fps(seconds)];
  return { share: [share, share], fps: [fps, fps] };
}

function shapedRates(lap: Lap, profile: GeneratorProfile): Rates {
  const laps = valuesOf(profile).map((value) => heldSeconds(lap, profile, value));
  // a second holds several short steps
  const steps = Math.max(1, Math.round(8 / profile.stepEighths));
  const seconds = (rate: (lap: number) => number) =>
    rangeOf(steps > 1 ? runningMeans(laps.map(rate), steps) : laps.map(rate));
  return { share: seconds(lap.share), fps: seconds(lap.fps) };
}

/** Steps of the shortest length in a second. */
const MOST_STEPS = 8;

/** In the order of the walk; of a random one, those that make its busiest and quietest second. */
function valuesOf({ mode, minWords: lo, maxWords: hi }: GeneratorProfile): readonly number[] {
  if (mode !== SHAPE.random || hi - lo < 2 * MOST_STEPS) return population(mode, lo, hi);
  const ends = Array.from({ length: MOST_STEPS }, (_, place) => place);
  return [...ends.map((place) => lo + place), ...ends.map((place) => hi - place)];
}

function gapRange(
  frames: readonly SentFrame[],
  port: PortIndex,
  profile: GeneratorProfile | null,
): Range | null {
  const least = profile && Math.floor(wordsAt(profile, profile.minWords)) - profile.jitterWords;
  const most = profile && Math.ceil(wordsAt(profile, profile.maxWords)) + profile.jitterWords;
  const tight = Math.min(...idles(frames, port, ({ gap }) => Math.max(1, least ?? gap[0])));
  const wide = Math.max(...idles(frames, port, ({ gap }) => most ?? gap[1]));
  return tight < Number.POSITIVE_INFINITY ? [tight, wide] : null;
}

/** The idle words from each frame of the port to its next one, with frames of the other between. */
function idles(
  frames: readonly SentFrame[],
  port: PortIndex,
  words: (frame: SentFrame) => number,
): readonly number[] {
  const seen: number[] = [];
  let seconds = 0;
  for (const frame of frames) {
    if (frame.port === port) {
      seen.push(seconds);
      seconds = -ownTime(frame);
    }
    seconds += frameSeconds(frame, words(frame));
  }
  const [beforeFirst = 0, ...others] = seen;
  return [beforeFirst + seconds, ...others].map((idle) => Math.round((idle * 1e9) / WORD_NS));
}

const ownTime = (frame: SentFrame) =>
  frame.oneGig ? (frame.wire * 8) / 1e9 : frameSeconds(frame, 0);
