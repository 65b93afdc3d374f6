/*
 * Checks the capture plan without a canvas: the figures and the sentence, the choice of files that
 * are drawn, and their names and times. Each case changes a few settings of one basic plan and
 * compares the result with fixed texts or lists. Times are given as fixed dates, so nothing
 * depends on when the tests run.
 */
import { describe, expect, it } from "vitest";
import { exampleName } from "../../../core/shared/capturename.ts";
import { boundaryDate, clockLabel, fitName } from "./names.ts";
import { filesOf, type PlanConfig, sizeLabel, summaryHtml, timeLabel } from "./plan.ts";
import { fitSequence } from "./sequence.ts";

const MB = 2 ** 20;

const plan = (more: Partial<PlanConfig> = {}): PlanConfig => ({
  split: true,
  bySize: true,
  sizeBytes: MB,
  byTime: false,
  seconds: 3600,
  alignToClock: false,
  stopAfter: true,
  count: 1,
  ring: false,
  ringCount: 1,
  pattern: "",
  localTime: false,
  ...more,
});

it("writes sizes to three digits and durations in parts", () => {
  // 1023 MB has four digits and is rounded to 1020. Below, 234,000 seconds are two days and 61,200
  // seconds, which are 17 hours.
  const sizes = [700, 1536, MB, 1023 * MB, 2.5 * 2 ** 30].map(sizeLabel);
  expect(sizes).toEqual(["700 B", "1.5 KB", "1 MB", "1020 MB", "2.5 GB"]);
  expect([0, 45, 5400, 234_000].map(timeLabel)).toEqual(["0 s", "45 s", "1 h 30 min", "2 d 17 h"]);
});

describe("the sentence", () => {
  const both = { byTime: true, ring: true, stopAfter: false, ringCount: 10 };
  it.each([
    [plan({ split: false }), "One file, no size or duration limit, until the capture is stopped."],
    [plan(), "A new file every 1 MB, the capture stops after 1 files (1 MB on disk)."],
    [
      plan(both),
      "A new file every 1 MB or 1 h, whichever comes first, ring buffer of 10 files (at most 10 h and 10 MB): the oldest file is overwritten.",
    ],
    [
      plan({ bySize: false, byTime: true, alignToClock: true, stopAfter: false }),
      "A new file at every 1 h clock boundary, unlimited number of files, until the capture is stopped.",
    ],
  ])("says what %o does", (config, sentence) => {
    // The figures are bold in the HTML; only the words are compared.
    expect(summaryHtml(config).replace(/<\/?b>/g, "")).toBe(sentence);
  });
});

it("draws as many files as fit, the last one always", () => {
  const drawn = (config: PlanConfig, room: number) =>
    fitSequence(filesOf(config), room, 100, 30).entries;
  const ring = plan({ ring: true, ringCount: 10, stopAfter: false });
  expect(drawn(ring, 760)).toEqual([1, 2, 3, 4, "gap", 10]);
  expect(drawn(ring, 510)).toEqual([1, 2, "gap", 10]);
  // There is not even room for one box, yet first and last file stay, wider together than the
  // room.
  expect(drawn(ring, 50)).toEqual([1, "gap", 10]);
  expect(drawn(plan({ stopAfter: false }), 900)).toEqual([1, 2, 3, "gap"]);
  expect(drawn(plan({ split: false }), 900)).toEqual([1]);
});

it("names and times the files as the capture engine will", () => {
  // In UTC, as the names below are asked for without local time; the borders further down are
  // local.
  const now = new Date(Date.UTC(2026, 0, 2, 3, 4, 5));
  expect(exampleName("", 1, now, false)).toBe("capture_00001_20260102030405.pcapng");
  // Of the two percent signs the first stays and the second belongs to the number; the unknown %x
  // stays too.
  expect(exampleName("%y-%%N %x", 12, now, false)).toBe("26-%00012 %x");

  const morning = new Date(2026, 0, 2, 10, 44, 31);
  const ends = (seconds: number) =>
    [1, 2].map((k) => clockLabel(boundaryDate(k, seconds, morning), seconds));
  expect(ends(3600)).toEqual(["11:00", "12:00"]);
  expect(ends(30)).toEqual(["10:45:00", "10:45:30"]);
});

it("leaves out the middle of a name that is too long", () => {
  const widthOf = (text: string) => text.length;
  expect(fitName("short.pcapng", 12, widthOf)).toBe("short.pcapng");
  // 16 letters become the first 7, the dots and the last 6, which makes 14 and just fits.
  expect(fitName("0123456789abcdef", 14, widthOf)).toBe("0123456…abcdef");
});
