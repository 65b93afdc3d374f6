/*
 * Checks how a cable's delay travels between the unit's field, the steps its capture engine
 * applies and the text the user types or reads. The expected numbers pin the builds at which the
 * scale changes, the conversion from metres and feet, and the rounding of labels. The functions
 * are called directly, without a page or a unit.
 */
import { expect, it } from "vitest";
import { CAPABILITY } from "../../../../core/shared/capability.ts";
import { appliedSteps } from "../../../../core/shared/ppsdelay.ts";
import { compScale, delayText, lengthLabel, parseDelayNs, withinScale } from "./delay.ts";

const scaleOf = (fpga: number | null, opts = 0) => compScale({ fpga, opts });

it("is applied as the unit's capture engine can", () => {
  const steps = (scale: ReturnType<typeof scaleOf>) => scale.largest;
  // With the SFP option the full range starts at build 492, without it at 328; each pair of
  // neighbours tests one side of a limit.
  expect([492, 491, 0].map((build) => steps(scaleOf(build, CAPABILITY.sfp)))).toEqual([
    4295, 255, 255,
  ]);
  expect([328, 327, 326, null].map((build) => steps(scaleOf(build)))).toEqual([4295, 255, 1, 1]);

  const shown = (field: number, scale: ReturnType<typeof scaleOf>) =>
    delayText(appliedSteps(field, scale), scale);
  expect(shown(4295, scaleOf(328))).toBe("1000.01");
  expect(shown(0x01f4, scaleOf(327))).toBe("56.81"); // only the low byte counts
  // A step of 64 ns is a whole number, so the text has no decimals: 100 × 64 is 6400.
  expect(shown(100, scaleOf(326))).toBe("6400");
});

it("is typed in ns or as a cable's length", () => {
  const typed: [string, number][] = [
    ["60", 60],
    [" 60NS", 60],
    ["1 000 nsec", 1000],
    ["12 m", 60.6],
    ["12.5 metres", 63.125],
    ["40 ft", 61.5696],
    ["40'", 61.5696],
    ["-5", -5],
  ];
  for (const [text, ns] of typed) expect(parseDelayNs(text), text).toBeCloseTo(ns, 6);
  // "5 mm" loses its last m as a unit, and the "5 m" left over is no number.
  for (const text of ["", "abc", "5 mm", "m", "1e999"]) expect(parseDelayNs(text), text).toBeNaN();

  const fine = scaleOf(492, CAPABILITY.sfp);
  // 60.6 ns is about 260.3 steps and rounds to 260; 2000 and -5 are held at the two ends of the
  // scale.
  const steps = [60.6, 2000, -5].map((ns) => withinScale(ns / fine.step, fine));
  expect(steps).toEqual([260, 4295, 0]);
  expect(delayText(260, fine)).toBe("60.54");
});

it("is told as a cable with the decimals that its length deserves", () => {
  expect([0, 10, 60.6, 1000].map(lengthLabel)).toEqual([
    "",
    "1.98 m (6.5 ft) ≈",
    "12.0 m (39 ft) ≈",
    "198 m (650 ft) ≈",
  ]);
});
