/*
 * Drives Spacing with timestamps made from lists of deltas and checks the period, the lost and odd
 * counts, the figures and the tie that view() tells. The helper receiver() keeps the running
 * timestamp, so successive after() calls continue one stream. A frame is judged only when a later
 * one arrives, and the first one judged is let go, so the expected counts are a little lower than
 * the number of deltas fed.
 */
import { expect, it } from "vitest";
import { Spacing } from "./spacing.ts";

const PERIOD = 1_000_000;
/** Beyond what a double tells apart. */
const START = 1_800_000_000_000_000_001n;

/** An interface whose frames come after each of the deltas. */
function receiver(window = 4000) {
  // One frame arrives at once, so that every delta given to after() has a frame to start from.
  const spacing = new Spacing(window);
  let ts = START;
  spacing.arrive(ts);
  const after = (...deltas: number[]) => {
    for (const delta of deltas) {
      ts += BigInt(delta);
      spacing.arrive(ts);
    }
  };
  const view = (span = 600) => spacing.view(0, 31, span, 5);
  return { after, view, interrupt: () => spacing.interrupt() };
}

const regular = (count: number, delta = PERIOD) => new Array<number>(count).fill(delta);

it("finds the period by itself, whatever else is among the first frames", () => {
  const { after, view } = receiver();
  // Only positive deltas count towards calibration: ten regular ones and the double one make 11,
  // while 0 and -5 are left out.
  after(...regular(10), 0, -5, 2 * PERIOD);
  expect(view()).toMatchObject({ calibrating: 11, period: null, window: null, hist: null });
  after(...regular(9));
  // Of the replayed frames the first is let go, which leaves 9 deltas before the two odd frames.
  // The double delta counts as one lost frame, not as a value. Of the 9 deltas behind it the last
  // still waits: 9 + 8 = 17.
  expect(view()).toMatchObject({ calibrating: null, period: PERIOD, rate: 1000, lost: 1, odd: 2 });
  // The last frame is judged by the next.
  expect(view().overall?.n).toBe(17);
});

it("finds the period anew when the timestamps take a step meanwhile", () => {
  const { after, view, interrupt } = receiver();
  after(...regular(15));
  // Only 15 of the 20 deltas are there, so the step throws the collected frames away and the
  // search starts over behind the gap of 1e9.
  interrupt();
  after(1e9, ...regular(30));
  expect(view()).toMatchObject({ period: PERIOD, lost: 0, odd: 0 });
});

it("counts lost and foreign frames, and keeps both out of the figures", () => {
  const { after, view } = receiver();
  after(...regular(21));
  // 3.4 periods round to 3 steps and 2.5 to 3 as well, so each delta tells of two lost frames.
  after(3_400_000, 2_500_000, PERIOD);
  expect(view()).toMatchObject({ lost: 4, odd: 0, overall: { n: 20 } });
  // The frame 0.3 periods behind a regular one is dropped as out of place; the next is then a
  // whole period from the regular one and counts.
  after(300_000, 700_000, PERIOD);
  expect(view()).toMatchObject({ lost: 4, odd: 1, overall: { n: 22 } });
});

it.each([300_000, 499_999, 500_001, 700_000, 10])(
  "foreign frames %d ns behind regular ones leave the figures as they were",
  (gap) => {
    const { after, view, interrupt } = receiver();
    // The two deltas add up to one period, so the regular frames stay on their grid whichever side
    // of the middle the foreign one falls.
    const disturbed = [gap, PERIOD - gap];
    after(...regular(10), ...disturbed, ...regular(3000), ...disturbed, ...regular(3000));
    expect(view()).toMatchObject({ lost: 0, odd: 2 });
    interrupt();
    // Here the foreign frame comes first after the step, with nothing before it to judge it by. At
    // a gap of 300_000 it is let go uncounted; at 700_000 it and the regular frame 300_000 behind
    // it are both dropped and one is counted odd. The odd count therefore depends on the gap and
    // is not checked.
    after(...disturbed, ...regular(3000), ...disturbed, ...regular(10));
    expect(view()).toMatchObject({ period: PERIOD, lost: 0, overall: { min: 0, max: 0, sd: 0 } });
  },
);

// Both limits belong to the regular deltas: exactly 0.5 and 1.5 periods still enter the figures,
// making 21 with the 20 before them.
it.each([
  [0.5, { lost: 0, odd: 0, overall: { n: 21 } }],
  [0.499, { lost: 0, odd: 1, overall: { n: 20 } }],
  [1.5, { lost: 0, odd: 0, overall: { n: 21 } }],
  [1.501, { lost: 1, odd: 0, overall: { n: 20 } }],
])("takes a delta of %d periods for what it is", (share, told) => {
  const { after, view } = receiver();
  after(...regular(21), share * PERIOD, PERIOD);
  expect(view()).toMatchObject(told);
});

it("sets each second's frames against a line of their own", () => {
  const { after, view } = receiver();
  after(...regular(1999));
  expect(view().tie).toBeNull();
  after(...regular(3000));
  // A lost frame leaves the others in their places, and so does a step between two seconds.
  after(2 * PERIOD, ...regular(2501));
  const { tie } = view(2);
  // Six seconds of 1000 frames less the lost one make 5999. The span of two seconds shows 2000,
  // with t counted from its own start.
  expect(tie).toMatchObject({ seconds: 2, frames: 2000, band: [{ t: 0 }, { t: 1 }] });
  expect(tie?.peakToPeak).toBeLessThan(0.01);
  expect(tie?.period).toBeCloseTo(PERIOD, 6);
  expect(tie?.overall).toMatchObject({ n: 5999, seconds: 6 });
  expect(tie?.overall?.max).toBeCloseTo(0);
});

it("keeps what it measured when the timestamps take a step, and counts nothing of the step", () => {
  const { after, view, interrupt } = receiver();
  after(...regular(5100));
  const before = view().tie?.overall;
  expect(before).toMatchObject({ n: 4000, seconds: 4 });
  // The shift of 40_000 ns reaches the frames before interrupt() is called; the unfinished second
  // that holds it must leave no trace in the overall figures.
  after(40_000, ...regular(10));
  interrupt();
  expect(view().tie?.overall).toEqual(before);
  // The new source has another frequency.
  after(7e9, ...regular(3010, PERIOD + 20));
  // Three seconds join the four, and t runs on without a hole for the 7 s. At 20 ns more per
  // frame, one line through both sources would miss by far more than 0.1 ns.
  const { tie } = view();
  expect(tie?.overall).toMatchObject({ n: 7000, seconds: 7 });
  expect(tie?.band.map(({ t }) => t)).toEqual([0, 1, 2, 3, 4, 5, 6]);
  expect(tie?.peakToPeak).toBeLessThan(0.1);
});

it("shows the last hour of seconds, and tells the spread of all", () => {
  const { after, view } = receiver(10);
  const delta = 100_000_000;
  after(...regular(1011, delta));
  // A second with jitter, which the hour then no longer shows.
  after(delta + 40, delta - 40, ...regular(30, delta));
  expect(view().tie?.overall?.max).toBeGreaterThan(20);
  // Ten deltas of 100 ms fill a second, so the loop adds exactly the 3600 seconds that the band
  // holds.
  for (let i = 0; i < 3600; i++) after(...regular(10, delta));
  const { tie } = view(3600);
  expect(tie?.band).toHaveLength(3600);
  expect(tie?.max).toBeLessThan(0.3);
  expect(tie?.overall).toMatchObject({ n: 36_040, seconds: 3604 });
  expect(tie?.overall?.max).toBeGreaterThan(20);
});

it("tells the spread of frames that come at random times as exactly as that of regular ones", () => {
  const { after, view } = receiver();
  let seed = 1;
  const random = () => {
    // The product stays below 2 ** 53, so it is exact and every run draws the same numbers.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647;
  };
  // Deltas of 0.6 to 1.4 periods keep within the limits of 0.5 and 1.5 around a mean near PERIOD.
  after(...Array.from({ length: 60_000 }, () => Math.round(PERIOD * (0.6 + 0.8 * random()))));
  const { tie } = view(3600);
  // Without a tie sd becomes 0, and the next check fails.
  const { frames = 0, sd = 0, min = 0, max = 0, overall } = tie ?? {};
  expect(sd).toBeGreaterThan(100_000);
  expect(overall?.n).toBe(frames);
  for (const [rounded, exact] of [
    [overall?.sd, sd],
    [overall?.min, min],
    [overall?.max, max],
  ] as const) {
    // The tolerance is relative: 0.2 % of the exact figure, such as 200 ns at 100_000.
    expect(Math.abs((rounded ?? 0) / exact - 1)).toBeLessThan(0.002);
  }
});
