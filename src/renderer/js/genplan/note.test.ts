/*
 * Checks the wording of the note and of the rates and durations in it. `note` computes real
 * figures with `planFigures` instead of making them up, so a change in the arithmetic shows up
 * here as well as one in the text. `shaped` does the same for a profile.
 */
import { expect, it } from "vitest";
import { SHAPE } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import type { SentFrame, TrafficPlanConfig } from "./config.ts";
import { type PlanFigures, planFigures } from "./figures.ts";
import { fmtBps, fmtPps, fmtSeconds } from "./formats.ts";
import { noteOf } from "./note.ts";
import { frame, profile } from "./testing.ts";

const note = (more: Partial<TrafficPlanConfig>) => {
  const config = {
    frames: [frame()],
    port: 0,
    profile: null,
    run: null,
    captureDeltas: false,
    ...more,
  } as const;
  // The cast holds as long as a case leaves at least one frame on port 0; without one the figures
  // are null.
  return noteOf(config, planFigures(config, 0.001) as PlanFigures);
};
const shaped = (more: Partial<GeneratorProfile>) => note({ profile: profile(more) });

/**
 * Stands between the load and the jitter in a profile's note, so the cases split on it to get the
 * jitter's part alone.
 */
const SWING =
  ". The gap alternates between the two words either side of the target, so the mean is exact rather than rounded to the 8-byte grid";

it("tells what a shape comes to", () => {
  expect(shaped({})).toBe(
    `held - 50.0 % of the link on average, 5.00 Gb/s, 7.44 Mpps - frames of 72 bytes on the wire${SWING}`,
  );
  const wide = { minWords: 0, maxWords: 17 };
  const cycle = "33.2 % of the link on average, 3.32 Gb/s, 4.94 Mpps";
  expect(shaped({ ...wide, mode: SHAPE.sweep })).toContain(`a cycle of 18 s - ${cycle}`);
  // Up and down again without repeating either end: 2 × 17 steps of a second.
  expect(shaped({ ...wide, mode: SHAPE.triangle })).toMatch(/^a cycle of 34 s - /);
  expect(shaped({ ...wide, mode: SHAPE.random, stepEighths: 1 })).toContain(
    `a draw every 125.0 ms, one run shown - ${cycle}`,
  );
});

it("tells what the jitter does", () => {
  // The held 50 % is a gap of 11 words. Ten more make 84 / 248, or 33.9 %; ten fewer leave one
  // word and 84 / 88, or 95.5 %. One word is still allowed, so no floor is mentioned.
  const moved =
    ". Jitter moves each frame between 33.9 and 95.5 % of the link around that, ± 10 words";
  const jitter = { jitterWords: 10 };
  expect(shaped(jitter).split(SWING)[1]).toBe(`${moved}, drawn anew for every frame`);
  // On average 1500 frames of 88 bytes' time each: 1500 × 0.1344 µs at the held gap would be 202
  // µs, but at this value the gap is 11 words.
  expect(shaped({ ...jitter, jitterRunLo: 1000, jitterRunHi: 2000 }).split(SWING)[1]).toBe(
    `${moved}, and one draw covers 1000 to 2000 frames in a row, so it arrives in bursts of about 202 µs`,
  );
  expect(shaped({ minWords: 0, maxWords: 17, jitterWords: 3 })).toMatch(/the average falls$/);
  // A pause has no frame to move, so the jitter's part is empty.
  expect(shaped({ minWords: 64, maxWords: 64, ...jitter }).split(SWING)[1]).toBe("");
});

it("tells how the list goes out by itself", () => {
  const frames = Array<SentFrame>(10).fill(frame({ gap: [10, 10] }));
  expect(note({ frames })).toBe(
    "Fixed gap: the table in a loop of 1.3 µs - 52.5 % of the link on average, 5.25 Gb/s, 7.81 Mpps",
  );
  expect(note({ frames, captureDeltas: true })).toMatch(/^Capture deltas: /);
});

it("rates and durations are short", () => {
  // 119.6 is rounded to 120 before it is divided, which gives "2 min" and not "1 min 60 s".
  const seconds = [1.3e-6, 0.005, 0.125, 1, 2.5, 8.125, 12.2, 59.4, 75, 119.6, 3600];
  expect(seconds.map(fmtSeconds)).toEqual([
    ...["1.3 µs", "5.00 ms", "125.0 ms", "1 s", "2.5 s", "8.125 s", "12 s", "59 s"],
    ...["1 min 15 s", "2 min", "60 min"],
  ]);
  expect([fmtBps(1e9 - 1e-6), fmtBps(5.26e8), fmtBps(5.26e8, 1), fmtBps(3e5)]).toEqual([
    "1.00 Gb/s",
    "526 Mb/s",
    "526.0 Mb/s",
    "300 kb/s",
  ]);
  expect([4.94e6, 783_200, 12].map(fmtPps)).toEqual(["4.94 Mpps", "783.2 kpps", "12 pps"]);
});
