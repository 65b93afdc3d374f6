/*
 * Checks the plan's numbers from a list of frames and a profile through to loads, bands and rates.
 * The cases go mainly through `plan`, which fills in a default config so that each names just what
 * it changes. Expected values follow from the link's arithmetic: at 10 Gb/s a byte lasts 0.8 ns,
 * and the default frame counts as 84 busy bytes but occupies 80 bytes plus 8 for each idle word.
 * One case calls `jitteredWindows` directly, to pin its draws.
 */
import { expect, it } from "vitest";
import { lineRateBps } from "../../../core/shared/pacing.ts";
import { SHAPE } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import type { SentFrame, TrafficPlanConfig } from "./config.ts";
import { planFigures } from "./figures.ts";
import { jitteredWindows, newDraws } from "./jitter.ts";
import { type Lap, lapOf } from "./lap.ts";
import { frame, profile } from "./testing.ts";
import { BANDS } from "./windows.ts";

const plan = (more: Partial<TrafficPlanConfig>, window = 0.001) => {
  const figures = planFigures(
    { frames: [frame()], port: 0, profile: null, run: null, captureDeltas: false, ...more },
    window,
  );
  // Throwing keeps null out of the cases; the one that expects null calls `planFigures` itself.
  if (!figures) throw new Error("nothing is sent");
  return figures;
};

const rounded = (values: readonly number[], digits = 2) =>
  values.map((value) => Number(value.toFixed(digits)));

const loads = ({ load }: ReturnType<typeof plan>) => rounded(load.map(({ v }) => v));

const sweep = profile({ mode: SHAPE.sweep, minWords: 0, maxWords: 17 });

it("holds a share of the link", () => {
  const { load, span, bands, share, bps, fps } = plan({ profile: profile() });
  // Eight steps of a second make the span of 8, and `load[7]` is the last of them.
  expect([load.length, span, ...rounded([load[7]?.v ?? 0, share])]).toEqual([8, 8, 50, 50]);
  expect(bands).toEqual([0, 100, 0, 0, 0, 0]);
  expect([bps, fps / 1e6].map((rate) => rate.toPrecision(4))).toEqual(["5.000e+9", "7.440"]);
});

it("walks through the loads of a sweep", () => {
  const figures = plan({ profile: sweep });
  // The load halves every four values: 50 at value 4, 25 at 8, 12.5 at 12 and 6.25 at 16.
  expect(loads(figures)).toEqual([
    ...[95.45, 84.85, 71.19, 59.57, 50, 42.21, 35.44, 29.79, 25],
    ...[21.05, 17.68, 14.89, 12.5, 10.53, 8.84, 7.45, 6.25, 5.26],
  ]);
  expect([figures.span, ...rounded([figures.share], 1)]).toEqual([18, 33.2]);
  // Each of the 18 values weighs 1/18, or 5.6 %: one load lies in the top band, four in the next
  // (84.85 down to 50), then four, five and four.
  expect(rounded(figures.bands, 1)).toEqual([5.6, 22.2, 22.2, 27.8, 22.2, 0]);
});

it("a random shape has the average of its law, whatever the window; a long window blurs it", () => {
  // A step lasts 1/8 s, so 40 draws span 5 s. The window of 1 ms fits within a step and reads the
  // sweep's bands; the window of 1 s averages eight draws, and no such mean reaches the top band.
  const random = { profile: { ...sweep, mode: SHAPE.random, stepEighths: 1 } };
  const [short, long] = [plan(random), plan(random, 1)];
  expect([short.load.length, short.span]).toEqual([40, 5]);
  expect(rounded([short.share, long.share], 1)).toEqual([33.2, 33.2]);
  expect(rounded(short.bands, 1)).toEqual([5.6, 22.2, 22.2, 27.8, 22.2, 0]);
  expect(long.bands[0]).toBe(0);
});

it("the jitter's runs make windows differ, the less the more runs there are", () => {
  const lap = lapOf([frame()], 0) as Lap;
  const windows = (runs: Partial<GeneratorProfile>) => {
    const jitter = profile({ jitterWords: 30, ...runs });
    return rounded(jitteredWindows(lap, jitter, 8, newDraws(), 1e-4, 320));
  };
  const long = windows({ jitterRunLo: 100, jitterRunHi: 200 });
  // At value 8 a lap lasts about 0.27 µs, so a run of some 150 frames takes 40 µs and a window of
  // 100 µs holds two or three runs. The exact values depend on the seed and on the order in which
  // draws are taken.
  expect(long.slice(0, 6)).toEqual([24.36, 24.6, 17.25, 21.24, 17.45, 21.62]);
  // With a new draw for every frame the same window holds some 370 runs, beyond the sample of 48,
  // so the deviations are scaled down instead of drawing them all.
  expect(windows({}).slice(0, 4)).toEqual([24.89, 25.41, 24.29, 26.42]);
});

it("at the tightest gap the jitter can only make the load less", () => {
  // The share comes to 88.6 %, against 95.5 % without a jitter.
  const full = profile({ minWords: 0, maxWords: 0, jitterWords: 3 });
  // gaps of 1, 1, 1, 1, 2, 3 and 4 words are as likely
  expect(plan({ profile: full }).share).toBeCloseTo(8400 / (80 + (8 * 13) / 7));
});

it("a pause is no load", () => {
  const { share, bands, fps } = plan({ profile: profile({ minWords: 64, maxWords: 64 }) });
  // The rate is frames divided by the lap's seconds, so exactly 0 needs a lap without an end:
  // value 64 is a pause, not just a wide gap.
  expect([share, bands.at(-1), fps]).toEqual([0, 100, 0]);
});

it("sends the list in a loop at its own gaps", () => {
  const ten = plan({ frames: Array<SentFrame>(10).fill(frame({ gap: [10, 10] })) });
  // A lap of 1.28 µs is far below a second, so the load is one flat minute: 84 busy bytes in 80 +
  // 80.
  expect([ten.load.length, ...rounded([ten.share, ten.fps / 1e6])]).toEqual([60, 52.5, 7.81]);
  expect(ten.bands).toEqual([0, 100, 0, 0, 0, 0]);
  expect(plan({ frames: [frame({ gap: [10, 30] })] }).share).toBeCloseTo(35);
});

it("tells the seconds of a loop that is longer apart, for an hour at most", () => {
  // Idle words in a second at 10 Gb/s, 6.4 ns each.
  const second = 156_250_000;
  const burst = Array<SentFrame>(100).fill(frame({ wire: 1512, gap: [100_000, 100_000] }));
  const seconds = (pause: number) =>
    plan({ frames: [...burst, frame({ gap: [pause, pause] })] }, 0.1);
  const { load, bands } = seconds(89 * second);
  // The burst takes 64 ms and the pause 89 s, rounded up to 90 seconds. The burst's bytes fill
  // 0.0122 % of the first second.
  expect([
    load.length,
    ...rounded(
      load.slice(0, 2).map(({ v }) => v),
      4,
    ),
  ]).toEqual([90, 0.0122, 0]);
  // Even the windows that hold the burst read so little that they count as idle.
  expect(bands.at(-1)).toBe(100);
  expect(seconds(7200 * second).load).toHaveLength(3600);
});

it("counts the frames of its own port alone, and at 1 Gb/s their longer time", () => {
  const gap: SentFrame["gap"] = [1, 1];
  const both = [frame({ gap }), frame({ gap, port: 1 })];
  // Port 1's frame adds its 88 bytes of time to the lap but nothing to the busy share.
  expect(plan({ frames: both }).share).toBeCloseTo(8400 / 176);
  expect(
    planFigures(
      { frames: both.slice(0, 1), port: 1, profile: null, run: null, captureDeltas: false },
      1,
    ),
  ).toBe(null);

  const slow = plan({ frames: [frame({ oneGig: true })] });
  expect(rounded([slow.share, slow.bps / lineRateBps(true), slow.fps / 1e6])).toEqual([
    100, 1, 1.49,
  ]);
  const shaped = plan({ frames: [frame({ oneGig: true })], profile: sweep });
  // At 1 Gb/s the frame itself lasts 672 ns. The gaps of the first twelve values would end sooner,
  // so the frame's own time holds and the link stays full.
  expect(
    loads(shaped)
      .slice(0, 12)
      .every((load) => load === 100),
  ).toBe(true);
  expect(loads(shaped).at(-1)).toBe(54.83);
});

it("no band is left out, though frames fill a little more than their time", () => {
  const { share, bands } = plan({ frames: [frame({ wire: 79 })] });
  expect([share, bands]).toEqual([100, [100, ...BANDS.slice(1).map(() => 0)]]);
});

it("between runs on the second the link is idle", () => {
  // each lap of the list lasts 70.4 ns: a million of them are no tenth of a second
  const run = 1_000_000;
  const { load, bands, share, fps } = plan({ run });
  expect([...rounded([load[0]?.v ?? 0, share, fps])]).toEqual([6.72, 6.72, run]);
  // The million frames take 70.4 ms at 95.45 % load, which is 7.04 % of the windows; the rest of
  // the second is idle. A window of a whole second sees just the mean of 6.72 %.
  expect(rounded(bands)).toEqual([7.04, 0, 0, 0, 0, 92.96]);
  expect(plan({ run }, 1).bands).toEqual([0, 0, 0, 0, 100, 0]);

  const five = Array<SentFrame>(5).fill(frame());
  // `run` counts frames, not laps: 7 is no multiple of the five in the list.
  expect(plan({ frames: five, run: 7 }).fps).toBe(7);
  // 20 ms from frame to frame: 50 fit, and the next one takes the next second, too
  const slow = frame({ gap: [3_124_990, 3_124_990] });
  const rates = [1, 50, 52, 75, 101].map((run) => plan({ frames: [slow], run }).fps);
  // 52 frames need 1.04 s, so a run starts every 2 s and 52 / 2 = 26; 101 frames need 2.02 s and
  // take three seconds.
  expect(rates).toEqual([1, 50, 26, 37.5, 101 / 3]);
  // With `rateDomain` 0 the value is the gap in words itself, here the same 20 ms.
  const held = profile({ rateDomain: 0, minWords: 3_124_990, maxWords: 3_124_990 });
  expect(plan({ profile: held, run: 75 }).fps).toBe(37.5);
  expect(plan({ profile: profile({ minWords: 64, maxWords: 64 }), run: 1 }).fps).toBe(0);
});
