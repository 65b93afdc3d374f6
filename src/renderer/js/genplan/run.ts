/** Runs that start on the second: however quickly one is over, nothing follows until the next. */

import { busySeconds } from "../../../core/shared/pacing.ts";
import type { PortIndex } from "../ui.ts";
import type { SentFrame } from "./config.ts";
import type { PlanFigures } from "./figures.ts";
import { timeInBands } from "./windows.ts";

/** What a port sends of one run: the share of a second on its link in percent, and the frames. */
export interface Run {
  readonly share: number;
  readonly fps: number;
}

/** Of a run of so many frames, for which the list starts over as often as it takes. */
export function runOf(frames: readonly SentFrame[], port: PortIndex, length: number): Run {
  const times = (place: number) => Math.max(0, Math.ceil((length - place) / frames.length));
  const total = (amount: (frame: SentFrame) => number) =>
    frames.reduce(
      (all, frame, place) => (frame.port === port ? all + times(place) * amount(frame) : all),
      0,
    );
  return { share: 100 * total(busySeconds), fps: total(() => 1) };
}

/** The figures of an endless list, with the idle between its runs. */
export function withIdle(figures: PlanFigures, { share }: Run, window: number): PlanFigures {
  const sending = Math.min(1, share / figures.share);
  if (!(sending < 1)) return figures;
  const load = figures.load.map(({ t, v }) => ({ t, v: Math.min(v, share) }));
  const last = figures.bands.length - 1;
  return {
    ...figures,
    load,
    bands:
      window >= 1
        ? timeInBands(load.map(({ v }) => v))
        : figures.bands.map(
            (time, band) => time * sending + (band === last ? 100 : 0) * (1 - sending),
          ),
    share: figures.share * sending,
    bps: figures.bps * sending,
    fps: figures.fps * sending,
  };
}
