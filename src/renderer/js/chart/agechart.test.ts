/** The age axis and the history behind its lines. */

import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  ageLabel,
  ageToU,
  BAND_HI,
  bandOfU,
  EDGE_LAG,
  edge,
  type Fold,
  nearest,
  SampleRings,
  sampleTime,
  stepU,
  uToAge,
  valueAt,
} from "./agechart.ts";

/** A whole multiple of every band's step. */
const T0 = 1_800_000_000;

/**
 * Leaves out the points marked `edge`, so that a test compares folded samples and no in-between
 * values.
 */
const samples = (rings: SampleRings, now: number) =>
  rings.series(now).filter((point) => !point.edge);
const edges = (rings: SampleRings, now: number) => rings.series(now).filter((point) => point.edge);

describe("the axis", () => {
  it("gives every sample the same width, whatever its age", () => {
    expect([0, 1, 2, 3, 4].map(edge)).toEqual([0, 1, 2, 3, 4]);
    expect(stepU()).toBeCloseTo(1 / 120);
    // Each band holds 120 samples, so one unit of `u` is 120 of them. Age 720 lies 600 s into the
    // 1200 s of the second band, which gives 1 + 0.5.
    for (const [age, u] of [
      [0, 0],
      [60, 0.5],
      [120, 1],
      [720, 1.5],
      [4920, 2.5],
      [80520, 4],
    ] as const) {
      expect(ageToU(age)).toBeCloseTo(u);
      expect(uToAge(u)).toBeCloseTo(age);
    }
  });

  it("runs on past its ends one way, and stops at them the other", () => {
    // -3.2 s is 3.2 of the newest band's 120 samples, to the right of the edge. On the left, 90000
    // gives 3 + (90000 - 8520) / 72000.
    expect(ageToU(-3.2)).toBeCloseTo(-0.02667);
    expect(ageToU(90000)).toBeCloseTo(4.13167);
    expect([uToAge(-1), uToAge(5)]).toEqual([0, 80520]);
    expect([-1, 0.99, 1, 4].map(bandOfU)).toEqual([0, 0, 1, 3]);
  });

  it("writes ages and times", () => {
    expect([90, ...BAND_HI].map(ageLabel)).toEqual([
      "-1.5 min",
      "-2 min",
      "-22 min",
      "-2.4 h",
      "-22.4 h",
    ]);
    const now = new Date(2026, 11, 30, 9, 6, 7).getTime() / 1000;
    expect(sampleTime(now, 0.5)).toBe("09:05:07");
  });
});

describe("folding", () => {
  it.each<[Fold, (number | null)[], number | null]>([
    ["mean", [null, 4, null, 6], 5],
    ["max", [1, 5, 1], 5],
    ["min", [5, 1, 5], 1],
    ["max", [null, null], null],
    ["max", [-5, -3], -3],
  ])("by %s makes %j a %j", (fold, values, folded) => {
    // All values fall into tenths of the same second, and the 99 of the next second closes it. The
    // 99 itself must not show up, since its own second is still being filled. Nulls are skipped:
    // the mean of 4 and 6 is 5, not 2.5.
    const rings = new SampleRings(fold);
    for (const [i, value] of values.entries()) rings.add(T0 + i / 10, value);
    rings.add(T0 + 1, 99);
    expect(samples(rings, T0 + 1).map(({ v }) => v)).toEqual([folded]);
  });

  it("counts a late sample in the second being filled, and starts anew on a clock set back", () => {
    const rings = new SampleRings();
    // The second that begins at T0 + 1 takes 2, then 7 and 8 from earlier times, and gives 8. A
    // sample 10 s before the start of that second still counts as late.
    for (const [at, value] of [
      [T0 + 0.5, 1],
      [T0 + 1.4, 2],
      [T0 + 0.9, 7],
      [T0 - 9, 8],
    ] as const) {
      rings.add(at, value);
    }
    rings.add(T0 + 2, 0);
    expect(samples(rings, T0 + 2).map(({ v }) => v)).toEqual([8, 1]);
    // This one lies 10.5 s before the second being filled, so it counts as a clock set back and
    // the old samples go. Nothing is drawn until a later sample closes its second.
    rings.add(T0 - 8.5, 3);
    expect(rings.series(T0 + 2)).toEqual([]);
    rings.add(T0 - 7, 3);
    expect(samples(rings, T0 + 2).map(({ v }) => v)).toEqual([3]);
  });
});

describe("the line", () => {
  it("starts between the newest second and the one before", () => {
    const rings = new SampleRings();
    for (let i = 0; i < 6; i++) rings.add(T0 + i, i * 10);
    const line = rings.series(T0 + 3.25);
    // A quarter of the way from 30 at T0 + 3 to 40 at T0 + 4. The 50 is not yet closed and plays
    // no part.
    expect(line[0]).toEqual({ u: 0, v: 32.5, edge: true });
    expect(line.slice(1).map(({ v }) => v)).toEqual([30, 20, 10, 0]);
    expect(line[1]?.u).toBeCloseTo(0.25 * stepU());
  });

  it("breaks at a hole, which makes no edge point", () => {
    const rings = new SampleRings();
    for (const [i, value] of [1, 2, 3, null, 5].entries()) rings.add(T0 + i, value);
    // The right edge lies between the 3 and the hole, so there is nothing to interpolate towards
    // and the line begins at the sample itself.
    expect(rings.series(T0 + 2.5).map(({ v }) => v)).toEqual([3, 2, 1]);
    expect(rings.series(T0 + 3.5).map(({ v }) => v)).toEqual([null, 3, 2, 1]);
  });

  it("is neither joined nor drawn over a night without readings", () => {
    const rings = new SampleRings();
    const night = 8.5 * 3600;
    for (let t = T0; t < T0 + 3600; t++) rings.add(t, 48);
    for (let t = T0 + 3600 + night; t < T0 + 7200 + night; t++) rings.add(t, 48);
    const now = T0 + 7200 + night - 2;
    const line = rings.series(now);
    expect(valueAt(line, ageToU(now - (T0 + 3000)))).toBe(48);
    const asleep = line.filter(({ v }) => v === null).map(({ u }) => now - uToAge(u));
    expect(asleep.every((at) => at > T0 + 3600 && at <= T0 + 3600 + night)).toBe(true);
    // The points run from new to old, so the first minus the last is the length of the hole. The
    // slack of 1300 s leaves room for two samples of 600 s, the coarsest step.
    expect((asleep[0] ?? 0) - (asleep.at(-1) ?? 0)).toBeGreaterThan(night - 1300);

    const hiccup = new SampleRings();
    // A pause of 29 s, unlike a night, leaves no hole in the line.
    for (const t of [0, 1, 30, 31, 32]) hiccup.add(T0 + t, 5);
    expect(hiccup.series(T0 + 31).every(({ v }) => v === 5)).toBe(true);
  });

  it("moves a second from one band to the next at the seam, at its full height", () => {
    const rings = new SampleRings();
    const spike = T0 + 1003;
    for (let t = T0; t < spike + 122; t++) rings.add(t, t === spike ? 80 : 1);
    const tall = (now: number) => samples(rings, now).filter(({ v }) => v === 80);
    expect(tall(spike + 119)).toHaveLength(1);
    // At T0 + 1129.9 the spike is 126.9 s old and has left the band of single seconds, while the
    // end of its ten-second interval is only 119.9 s old: for that moment neither band shows it.
    for (let t = spike + 122; t < spike + 132; t++) rings.add(t, 1);
    // the interval T0 + 1000…1010 enters when its end is two minutes old
    expect(tall(T0 + 1129.9)).toHaveLength(0);
    expect(tall(T0 + 1130)).toEqual([{ u: 1, v: 80, edge: false }]);
  });

  it("is read at samples only, the newer of two", () => {
    const rings = new SampleRings();
    for (let i = 0; i < 9; i++) rings.add(T0 + i, i);
    const line = rings.series(T0 + 6.5);
    expect(nearest(line, 0)?.v).toBe(6);
    // Age 1 s is equally far from the 6 at 0.5 s and the 5 at 1.5 s, and the newer wins. At `u` 0
    // the interpolated 6.5 is passed over.
    expect(nearest(line, stepU())?.v).toBe(6);
    const oldest = line.at(-1)?.u ?? 0;
    expect(nearest(line, oldest + 0.027)?.v).toBe(0);
    expect(nearest(line, oldest + 0.029)).toBeNull();
    // `valueAt` lets go of the line's end sooner than `nearest` does: 0.015 beyond it is already
    // too far here, while 0.027 still finds a sample there.
    expect([valueAt(line, oldest + 0.013), valueAt(line, oldest + 0.015)]).toEqual([0, null]);
  });
});

describe("twenty-six hours", () => {
  beforeEach(() => void vi.useFakeTimers({ now: T0 * 1000 }));
  afterEach(() => void vi.useRealTimers());

  it("keep a spike of one second, hold no more than is drawn, and draw four whole bands", () => {
    const rings = new SampleRings("max");
    const spikeAt = T0 + 4 * 3600;
    let most = 0;
    for (let second = 0; second < 26 * 3600; second++) {
      vi.advanceTimersByTime(1000);
      const now = Date.now() / 1000;
      // readings come a little late, never early
      rings.add(now + 0.4 * Math.abs(Math.sin(second)), now === spikeAt ? 97 : 3);
      // Counted only once the rings have run for longer than the 22.4 h that the axis spans. Each
      // band draws 120 samples, so 150 leaves a small margin.
      if (second > 24 * 3600) {
        most = Math.max(most, ...rings.rings.map(({ buckets }) => buckets.length));
      }
    }
    expect(most).toBeLessThan(150);

    const now = Date.now() / 1000 - EDGE_LAG;
    const line = rings.series(now);
    expect(samples(rings, now)).toHaveLength(480);
    expect(edges(rings, now)).toHaveLength(7);
    expect(line.every(({ u }, i) => u >= (line[i - 1]?.u ?? 0) && u < 4)).toBe(true);

    const spike = line.filter(({ v }) => v === 97);
    expect(spike).toHaveLength(1);
    // A folded sample stands at the end of its interval. The spike opens a 600 s interval, so it
    // is drawn 600 s later than it happened.
    expect(uToAge(spike[0]?.u ?? 0)).toBeCloseTo(now - (spikeAt + 600), 3);
  });
});
