import { expect, it } from "vitest";
import type { DetectorStatus, SecondSummary } from "../../../../core/shared/microburst.ts";
import { binText } from "./detector.ts";
import { gapWords } from "./gapwords.ts";
import { DetectorPort } from "./port.ts";

const second = (sequence: number) =>
  ({ sequence, bursts: 2, hist: [2, 0], saturatedClocks: 15_625_000 }) as unknown as SecondSummary;

it("counts a second once, and draws the seconds of one reading a second apart", () => {
  const port = new DetectorPort(0);
  const times = (now: number, ...seconds: (SecondSummary | null)[]) =>
    port.takeSeconds(now, seconds).map(({ at }) => at);
  expect(times(100, second(1), second(2), second(3))).toEqual([98, 99, 100]);
  expect(times(101, second(3))).toEqual([]);
  expect(times(100.5, second(4), second(5))).toEqual([100.001, 100.5]);
  expect(port).toMatchObject({ secBursts: 10, lastSat: 10 });
  expect(port.hist.slice(0, 2)).toEqual([10, 0]);
  expect(times(50, second(6), second(7))).toEqual([49, 50]); // the clock was set back
});

it("names the bursts of a slower port beside a faster one by how long they lasted", () => {
  const port = new DetectorPort(1);
  port.winScale = 8;
  port.hist = [4, 3, 0, 0, 0, 0, 0, 0, 1, 0, 0, 2];
  expect(port.histOn(8)).toBe(port.hist);
  const named = port
    .histOn(1)
    .flatMap((count, bin) => (count ? [`${binText(bin, 1)}: ${count}`] : []));
  expect(named).toEqual(["<105 µs: 4", "<210 µs: 3", "≥13.4 ms: 3"]);
});

it("works out the bandwidth from a counter that wraps", () => {
  const port = new DetectorPort(0);
  const percent = (now: number, wireBytes: number) =>
    port.bandwidthPercent(now, { wireBytes, bytesPerClock: 8 } as DetectorStatus);
  expect(percent(10, 2 ** 32 - 300)).toBe(0);
  expect(percent(11, 200)).toBeCloseTo((100 * 500) / 1.25e9);
  expect(percent(11, 900)).toBe(0);
  expect(percent(12, 2e9)).toBe(100);
  expect(percent(15, 3e9), "3 s of a full link").toBeLessThan(100);
  expect(percent(19, 3.1e9), "the count may have gone round").toBeNull();
});

it("shows no full link while the port becomes slower: a second is older than the rate told with it", () => {
  const port = new DetectorPort(0);
  const [tenth, slowTenth] = [125e6, 12.5e6];
  const seconds = [
    [tenth, 8],
    [tenth, 0.8],
    [tenth / 2, 0.8],
    [slowTenth, 0.8],
  ] as const;
  const loads = seconds.map(([wireBytes, bpc], number) => {
    port.bpc = bpc;
    const told = { ...second(number), wireBytes };
    return port.takeSeconds(number, [told]).map((taken) => port.loadOf(taken.second)[0]);
  });
  expect(loads).toEqual([[10], [10], [5], [10]]);

  const running = [0, tenth, 2 * tenth, 2 * tenth + slowTenth].map((wireBytes, at) =>
    port.bandwidthPercent(at, { wireBytes, bytesPerClock: at < 2 ? 8 : 0.8 } as DetectorStatus),
  );
  expect(running).toEqual([0, 10, 10, 10]);
});

it("counts the bursts of a detector that tells no seconds, also after it began anew", () => {
  const port = new DetectorPort(0);
  expect([40, 42, 42, 3].map((written) => port.takeWritten(written))).toEqual([0, 2, 0, 3]);
  expect(port.secBursts).toBe(5);
});

it.each([
  [null, 0, "A: idle", null],
  [90, 100, "A: evenly spaced", "ok"],
  [65535, 65535, "A: gaps too long to measure", "ok"],
  [60, 100, "A: unevenly spaced", "ok"],
  [12, 65535, "A: frames arrive in bunches", "ok"],
  [4, 100, "A: ≥ 1 gap(s) under 5 B", "bad"],
])("says what gaps from %s to %s bytes mean", (ifgMin, ifgMax, chip, kind) => {
  expect(gapWords("A", { ifgMin, ifgMax, ifgShort: 3 })).toMatchObject({ chip, kind });
});
