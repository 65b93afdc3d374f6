import { expect, it } from "vitest";
import { profileOf, sharesAtBounds } from "./profile.ts";
import { NO_SHAPING, type Shaping } from "./records.ts";
import { reshaped, soundShaping } from "./shapes.ts";
import { pageOf, row } from "./testing.ts";

const page = (shaping: Partial<Shaping>, fpga = 490) =>
  pageOf([row(64)], [], { fpga, shaping: { ...NO_SHAPING, ...shaping } });

const bounds = (shaping: Partial<Shaping>) => {
  const { mode, rateDomain, minWords, maxWords } = profileOf(page(shaping));
  return [mode, rateDomain, minWords, maxWords];
};

it("a shape goes to the unit with its busier bound first", () => {
  expect(bounds({ mode: "sweep" })).toEqual([2, 1, 0, 17]);
  expect(bounds({ mode: "random", min: "1", max: "100" })).toEqual([1, 1, 0, 27]);
  expect(bounds({ mode: "flat", min: "30" })).toEqual([0, 1, 7, 7]);
  expect(bounds({ mode: "square", min: "" })).toEqual([4, 1, 17, 64]);
  expect(bounds({ mode: "triangle", domain: "gap", min: "50", max: "" })).toEqual([3, 0, 50, 50]);
  expect(sharesAtBounds(page({ mode: "sweep" }))?.map((share) => share.toFixed(1))).toEqual([
    "100.0",
    "5.3",
  ]);
});

it("at 1 Gb/s a share of the link is a tenth of what the unit takes it for", () => {
  const at = (speedCur: readonly [boolean, boolean], min: string, route: 1 | 4 = 1) => {
    const frames = [row(500), row(500, { port: 1 })];
    const shaping = { ...NO_SHAPING, mode: "flat", min } as const;
    const now = pageOf(frames, [], { fpga: 490, speedCur, route, shaping });
    return [profileOf(now).minWords, Math.round(10 * (sharesAtBounds(now)?.[0] ?? 0)) / 10];
  };
  expect(at([false, true], "10")).toEqual([13, 10.5]);
  expect(at([true, false], "10")).toEqual([27, 9.4]);
  expect(at([true, false], "0")).toEqual([64, 0]);
  expect(at([true, false], "10", 4)[0]).toBe(13);
});

it("without a shape nothing of the card is sent, and no runs to a unit that has none", () => {
  const jitter = { jitter: "9", runLo: "40", runHi: "50" };
  const runs = ({ jitterWords, jitterRunLo, jitterRunHi }: ReturnType<typeof profileOf>) => [
    jitterWords,
    jitterRunLo,
    jitterRunHi,
  ];
  expect(runs(profileOf(page({ mode: "sweep", ...jitter })))).toEqual([9, 40, 50]);
  expect(runs(profileOf(page({ mode: "sweep", ...jitter }, 461)))).toEqual([9, 1, 1]);
  expect(profileOf(page(jitter))).toMatchObject({ mode: 0, rateDomain: 0, jitterWords: 0 });
});

it("shares count by the mean length on the wire", () => {
  const frames = [row(42), row(1500), row(9000, { enabled: false }), row(72, { preamble: 8 })];
  expect(profileOf(pageOf(frames)).frameBytes).toBe(Math.round((72 + 1512 + 72) / 3));
});

it("bounds begin anew where they mean nothing in the other domain, and there alone", () => {
  const inGap = reshaped(NO_SHAPING, { domain: "gap" });
  expect(inGap).toMatchObject({ min: "2", max: "200" });
  expect(reshaped(inGap, { domain: "load" })).toMatchObject({ min: "100", max: "5" });
  const small = reshaped(inGap, { max: "50" });
  expect(reshaped(small, { domain: "load" })).toMatchObject({ min: "2", max: "50" });
  const falling = reshaped(reshaped(small, { min: "60" }), { mode: "sweep" });
  expect(falling).toMatchObject({ min: "60", max: "50", mode: "sweep" });
  expect(soundShaping(falling)).toEqual(falling);
  const flat = reshaped(NO_SHAPING, { mode: "flat" });
  expect(reshaped(flat, { domain: "gap" }).mode).toBe("off");
});

it("boxes keep their range, and the runs their order", () => {
  expect(reshaped(NO_SHAPING, { min: "300", max: "-1" })).toMatchObject({ min: "100", max: "0" });
  const longer = reshaped({ ...NO_SHAPING, runHi: "10" }, { runLo: "40" });
  expect(longer).toMatchObject({ runLo: "40", runHi: "40" });
  expect(reshaped(longer, { runHi: "5" })).toMatchObject({ runLo: "5", runHi: "5" });
  const damaged = { ...NO_SHAPING, mode: "?", domain: "", step: "3", jitter: "x", runLo: "0" };
  expect(soundShaping(damaged)).toEqual(NO_SHAPING);
});
