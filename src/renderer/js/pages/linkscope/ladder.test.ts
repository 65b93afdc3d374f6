/*
 * Builds eyes whose jitter is known and checks that pointOf and fitJitter find it again. coarse()
 * makes a sweep 33 columns wide from a deterministic and a random part of jitter, pointOf() turns
 * each look into its opening, and fitJitter() gets six looks at rising prescales. Nothing here
 * touches a unit.
 */
import { expect, it } from "vitest";
import { sampleBits } from "./amounts.ts";
import { berOfQ, fitJitter } from "./jitterfit.ts";
import { pointOf } from "./ladder.ts";
import { COUNTER_END, type Eye } from "./records.ts";

const BIT_PS = 96.97;

/** A coarse sweep of an eye with this jitter, in picoseconds; only its centre row is open. */
function coarse(ps: number, rows: number, dj: number, rj: number): Eye {
  const edge = (BIT_PS - dj) / 2;
  const pts = Array.from({ length: 33 * rows }, (_, at) => {
    if (Math.floor(at / 33) !== (rows - 1) / 2) return { err: COUNTER_END, smp: 1 };
    const phase = (Math.abs((at % 33) - 16) / 32) * BIT_PS;
    const rate = edge > phase ? berOfQ((edge - phase) / rj) : 0.5;
    const bits = COUNTER_END * sampleBits({ ps });
    const [err, smp] = [Math.floor(bits * rate), COUNTER_END];
    // A full error counter ends the count early, so fewer samples keep the rate: twice as many
    // errors as fit leave half of the samples.
    return err < smp ? { err, smp } : { err: smp, smp: Math.max(1, Math.round((smp * smp) / err)) };
  });
  return { cols: 33, rows, ps, pts };
}

it.each([
  [25, 40, 2.5],
  [1, 28, 1.8],
  [1, 35, 3.5],
])("tells the jitter apart by looks of %i coarse rows: %f and %f ps", (rows, dj, rj) => {
  const looks = [0, 1, 2, 3, 4, 5].map((ps) => pointOf(coarse(ps, rows, dj, rj)));
  const fit = fitJitter(looks, false, 33)?.fit;
  expect(Math.abs((fit?.dj ?? 0) - dj)).toBeLessThan(6);
  expect(Math.abs((fit?.rj ?? 0) - rj)).toBeLessThan(0.6);
});

it("finds no opening where the receiver reads errors", () => {
  // The edge lies (96.97 - 70) / 2 = 13.5 ps from the centre, only 2.7 times rj.
  expect(pointOf(coarse(0, 25, 70, 5)).open).toBe(0);
});
