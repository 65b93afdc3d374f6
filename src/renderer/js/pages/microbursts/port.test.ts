/*
 * Feeds hand-made readings to a `DetectorPort` and checks what the page would show of them: when a
 * second took place, how long its bursts lasted, which link a sender had and how full the link
 * was. The instants are plain numbers passed in, so no test waits for a clock. Most records hold
 * just the fields that the test needs and are cast to their full types. The steps of a test share
 * one port and build on each other, so their order matters. The last test checks the words for
 * gaps, without a port.
 */
import { expect, it } from "vitest";
import type {
  DetectorStatus,
  SecondSummary,
  SenderRow,
} from "../../../../core/shared/microburst.ts";
import { ONE_GIG, type Rate, TEN_GIG } from "./burstspeed.ts";
import { BINS, binText, type WindowScale } from "./detector.ts";
import { gapWords } from "./gapwords.ts";
import { commonScale, DetectorPort, loadOf } from "./port.ts";

/**
 * 15,625,000 clocks are a tenth of a second, at 156.25 million a second: hence the 10 % expected
 * below.
 */
const second = (sequence: number) =>
  ({ sequence, bursts: 2, hist: [2, 0], saturatedClocks: 15_625_000 }) as unknown as SecondSummary;

it("counts a second once, and draws the seconds of one reading a second apart", () => {
  const port = new DetectorPort(0);
  const times = (now: number, ...seconds: (SecondSummary | null)[]) =>
    port.takeSeconds(now, seconds).map(({ at }) => at);
  // The newest second of a reading gets the time of the reading, and the ones before it go back by
  // one each.
  expect(times(100, second(1), second(2), second(3))).toEqual([98, 99, 100]);
  expect(times(101, second(3))).toEqual([]);
  // Going back one second from 100.5 gives 99.5, which lies before the 100 already handed out. The
  // time is moved just past that instant, so that times keep rising.
  expect(times(100.5, second(4), second(5))).toEqual([100.001, 100.5]);
  // Five different seconds of 2 bursts each: the repeated third one adds nothing.
  expect(port).toMatchObject({ secBursts: 10, lastSat: 10 });
  expect(port.hist.slice(0, 2)).toEqual([10, 0]);
  expect(times(50, second(6), second(7))).toEqual([49, 50]); // the clock was set back
});

/** Tells a second measured at that rate: in the last bin one long burst that fills the link. */
function tell(port: DetectorPort, now: number, { bpc, winScale }: Rate, ...hist: number[]): void {
  // Bin n ends at 2048 * 2^n clocks times the scale, and 1536 puts the longest burst in the middle
  // of the last bin told. A full list gets 1e8 clocks, which lies in the open last bin.
  const [longestClocks, saturatedClocks] =
    hist.length === BINS ? [1e8, 1e8] : [1536 * winScale * 2 ** (hist.length - 1), 0];
  const measured = { longestClocks, saturatedClocks, bytes: 1e8 * bpc };
  // `now` is the sequence number too, so a port needs a new one at each call, or the second counts
  // as known.
  port.takeSeconds(now, [{ ...second(now), ...measured, hist }]);
}

const named = (port: DetectorPort, scale: WindowScale) =>
  port
    .histOn(scale)
    .flatMap((count, bin) => (count ? [`${binText(bin, scale)}: ${count}`] : []))
    .join(", ");

it("names the bursts of a slower port beside a faster one by how long they lasted", () => {
  const port = new DetectorPort(1);
  port.rate = ONE_GIG;
  tell(port, 1, ONE_GIG, 4, 3, 0, 0, 0, 0, 0, 0, 1, 0, 0, 2);
  expect(named(port, 8)).toBe("<105 µs: 4, <210 µs: 3, <26.8 ms: 1, ≥107 ms: 2");
  // A scale of 8 is three doublings, so counts move up three bins: bin 0 goes to bin 3, still
  // below 105 µs. Bin 8 lands in the open last bin and joins the 2 there.
  expect(named(port, 1)).toBe("<105 µs: 4, <210 µs: 3, ≥13.4 ms: 3");
});

it("keeps its bursts as long as they were when it changes its speed, also those told late", () => {
  const port = new DetectorPort(0);
  port.rate = TEN_GIG;
  tell(port, 1, TEN_GIG, 5);
  port.rate = ONE_GIG;
  // Measured at 10 Gb/s but told after the change: bin 5 must still mean 420 µs, not eight times
  // as much.
  tell(port, 2, TEN_GIG, 0, 0, 0, 0, 0, 7);
  tell(port, 3, ONE_GIG, 6);
  tell(port, 4, ONE_GIG, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
  expect(named(port, 8)).toBe("<105 µs: 11, <420 µs: 7, <53.7 ms: 1");
  port.rate = TEN_GIG;
  tell(port, 5, ONE_GIG, 0, 9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2);
  expect(named(port, 1)).toBe("<13 µs: 5, <105 µs: 6, <210 µs: 9, <420 µs: 7, ≥13.4 ms: 3");

  const shared = () => commonScale([port, port]);
  port.rate = ONE_GIG;
  expect(shared()).toBe(8);
  // The last bin at 10 Gb/s is open from 13.4 ms on, while the scale of 8 has further bins beyond
  // that. The burst fits none of them for certain, so both ports fall back to the finer scale.
  tell(port, 8, TEN_GIG, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
  expect(shared(), "nobody knows how far beyond 13.4 ms it went").toBe(1);
  port.clear();
  expect([named(port, 8), shared()]).toEqual(["", 8]);
});

it("takes a full link of 10 Gb/s as measured against 1 Gb/s where that was chosen", () => {
  const port = new DetectorPort(0);
  port.rate = ONE_GIG;
  // The same figures as the late second in the test before, but this port was given one rate only,
  // ahead of its first second. The many bytes must not move the burst to another scale.
  tell(port, 1, { ...ONE_GIG, bpc: 8 }, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
  expect([named(port, 8), commonScale([port, port])]).toEqual(["≥107 ms: 1", 8]);
});

it("tells each sender's link from the speeds told last, and not from what was chosen to measure against", () => {
  const port = new DetectorPort(0);
  // Over 1e6 saturated clocks, 8e6 bytes are 8 a clock, which only 10 Gb/s can carry; 8e5 bytes
  // are 0.8 a clock.
  const sender = (bytesSum: number) => ({ bytesSum, satSum: 1e6 }) as SenderRow;
  const links = (now: number, { bpc, winScale }: Rate, forced?: boolean, isSlow = false) => {
    const told = { bytesPerClock: bpc, windowScale: winScale, forced } as DetectorStatus;
    port.takeRate(told, [isSlow, false]);
    port.takeSeconds(now, [second(now)]);
    return [8e6, 8e5].map((bytes) => port.linkFor(sender(bytes)).bpc);
  };
  expect(links(1, TEN_GIG)).toEqual([8, 8]);
  expect(links(2, ONE_GIG, true)).toEqual([8, 8]);
  expect(links(3, TEN_GIG, false)).toEqual([8, 8]);
  // The change is one second old: the bytes of the first sender still prove the faster link, the
  // second fits the slower one.
  expect(links(4, ONE_GIG), "an eye scan").toEqual([8, 0.8]);
  for (const now of [5, 6, 7]) links(now, ONE_GIG);
  // After five seconds at 1 Gb/s the faster speed no longer counts, not even for the first sender.
  expect(links(8, ONE_GIG)).toEqual([0.8, 0.8]);
  expect(links(9, ONE_GIG, true, true), "chosen on a slow link").toEqual([0.8, 0.8]);
  expect(links(10, ONE_GIG, true), "which changes meanwhile").toEqual([8, 8]);
});

it("works out the bandwidth from a counter that wraps", () => {
  const port = new DetectorPort(0);
  const percent = (now: number, wireBytes: number) =>
    port.bandwidthPercent(now, { wireBytes, bytesPerClock: 8 } as DetectorStatus);
  // The first reading has nothing before it to compare with. The next one passes 2^32: 300 bytes
  // up to the wrap and 200 after it make 500.
  expect(percent(10, 2 ** 32 - 300)).toBe(0);
  expect(percent(11, 200)).toBeCloseTo((100 * 500) / 1.25e9);
  // No time has passed since the last reading, so there is no rate to work out.
  expect(percent(11, 900)).toBe(0);
  expect(percent(12, 2e9)).toBe(100);
  expect(percent(15, 3e9), "3 s of a full link").toBeLessThan(100);
  // In 4 s a full link carries 5e9 bytes, more than the 2^32 of the counter; in 3 s it is 3.75e9,
  // which still fits.
  expect(percent(19, 3.1e9), "the count may have gone round").toBeNull();
});

it("shows no full link while the port becomes slower: a second is older than the rate told with it", () => {
  const port = new DetectorPort(0);
  const [tenth, slowTenth] = [125e6, 12.5e6];
  const seconds = [
    [tenth, TEN_GIG],
    [tenth, ONE_GIG],
    [tenth / 2, ONE_GIG],
    [slowTenth, ONE_GIG],
  ] as const;
  const loads = seconds.map(([wireBytes, rate], number) => {
    port.rate = rate;
    const told = { ...second(number), wireBytes };
    return port.takeSeconds(number, [told]).map((taken) => loadOf(taken)[0]);
  });
  // Against the 1 Gb/s told with them, the middle two would read 100 % and 50 %.
  expect(loads).toEqual([[10], [10], [5], [10]]);

  const running = [0, tenth, 2 * tenth, 2 * tenth + slowTenth].map((wireBytes, at) =>
    port.bandwidthPercent(at, { wireBytes, bytesPerClock: at < 2 ? 8 : 0.8 } as DetectorStatus),
  );
  expect(running).toEqual([0, 10, 10, 10]);
});

it("counts the bursts of a detector that tells no seconds, also after it began anew", () => {
  const port = new DetectorPort(0);
  // The first count is a starting point, not 40 new bursts. A count that falls from 42 to 3 began
  // anew, so all 3 are new.
  expect([40, 42, 42, 3].map((written) => port.takeWritten(written))).toEqual([0, 2, 0, 3]);
  expect(port.secBursts).toBe(5);
});

// The spread is the difference over the largest gap: 90 to 100 gives 0.1, below the 0.15 for even
// spacing, and 60 to 100 gives 0.4, below the 0.6 where bunches begin. A smallest gap under 5 is
// told before any spread is looked at.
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
