import { expect, it } from "vitest";
import { captureGaps, pacedFrames } from "./gaps.ts";
import { CAPTURE_DELTAS, FIXED_GAP } from "./records.ts";
import { pageOf, row } from "./testing.ts";
import { fmtUs, frameBytes, parseUs, sentGap, usToWords } from "./timing.ts";

it("gaps are typed with or without a unit", () => {
  const typed = ["10ms", "2.5 us", "500 NS", "3 µs", "3 μs", "1 s", "7", "", "-3", "1 min", "x"];
  expect(typed.map(parseUs)).toEqual([10_000, 2.5, 0.5, 3, 3, 1e6, 7, 0, 0, 0, 0]);
  expect([1, 0.0032, -1, Number.NaN, 1e9].map(usToWords)).toEqual([156, 1, 0, 0, 2 ** 36 - 1]);
  expect(fmtUs(312_501)).toBe("2,000.0064");
});

it("a frame takes whole words of the frame memory, and 60 bytes at least", () => {
  expect(frameBytes([row(10), row(65), row(999, { enabled: false })])).toBe(64 + 72);
});

it("a gap that counts from start to start is sent without the frame", () => {
  const at = (oneGig: boolean) => ({ route: 1, speedCur: [oneGig, false] }) as const;
  const frame = row(64, { sfd: true });
  expect(sentGap(at(false), row(64), 1000)).toBe(1000);
  expect([sentGap(at(false), frame, 1000), sentGap(at(true), frame, 1000)]).toEqual([990, 998]);
  expect(sentGap(at(false), frame, 5)).toBe(1);
});

it("a capture's time stamps give the gaps, as far as they tell any", () => {
  const frames = [
    row(60),
    row(60, { tsNs: 1000n }),
    row(60, { tsNs: 1000n, gapWords: 5 }),
    row(60, { tsNs: 500n, loopNs: 20_000_000n }),
  ];
  const paced = (speed: number, oneGig = false) => {
    const pacing = { speed, route: 2, speedCur: [false, oneGig], gap: 1 } as const;
    return [captureGaps(frames, pacing)[0], captureGaps(frames, pacing, true)[0]];
  };
  // the frame takes as long at any replay speed: 10 words, or at 1 Gb/s the two that the port adds
  expect([paced(1), paced(2), paced(0.5)]).toEqual([
    [146, 156],
    [68, 78],
    [303, 313],
  ]);
  expect([paced(1, true), paced(0.5, true)]).toEqual([
    [154, 156],
    [311, 313],
  ]);
  const gaps = (gapMode: typeof FIXED_GAP | typeof CAPTURE_DELTAS) =>
    pacedFrames(frames, { ...pageOf(frames), gapMode }).map(({ gapWords }) => gapWords);
  expect(gaps(CAPTURE_DELTAS)).toEqual([146, 0, 5, 3_124_990]);
  expect(gaps(FIXED_GAP)).toEqual([0, 0, 0, 0]);
});

it("a replay catches up where stamps are closer than frames can be sent", () => {
  // a full link in a capture that counts in µs: 1230.4 ns from start to start
  const frames = Array.from({ length: 100 }, (_, n) =>
    row(1514, { tsNs: BigInt(Math.floor(n * 1.2304)) * 1000n }),
  );
  const page = pageOf(frames, [], { gapMode: CAPTURE_DELTAS });
  const words = pacedFrames(frames, page).map(({ gapWords }) => 191 + (gapWords || page.gap));
  const ns = words.slice(0, -1).reduce((sum, each) => sum + each, 0) * 6.4;
  expect(Math.abs(ns - 99 * 1230.4)).toBeLessThan(1000);

  const twoPorts = [0n, 0n, 5000n].map((tsNs) => row(60, { tsNs }));
  const gaps = pacedFrames(twoPorts, page).map(({ gapWords }) => gapWords);
  expect(gaps).toEqual([0, 781 - 11 - 10, 0]);
});
