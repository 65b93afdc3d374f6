/*
 * Checks the order of stream items: sequence numbers compared across their 16-bit wrap, and time
 * stamps that overrule them when both are set and differ.
 */
import { expect, test } from "vitest";
import { fresher, newerSeq } from "./freshness.ts";

test("sequences wrap, and a later time stamp wins over an earlier sequence", () => {
  expect([newerSeq(2, 65535), newerSeq(65535, 2), newerSeq(5, 5), newerSeq(5, null)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  expect([newerSeq(0x7fff, 0), newerSeq(0x8000, 0)]).toEqual([true, false]);

  const mark = { seq: 60, ts: 90 };
  expect(fresher({ sequence: 1, ts: 100 }, mark)).toBe(true);
  expect(fresher({ sequence: 99, ts: 80 }, mark)).toBe(false);
  expect(fresher({ sequence: 61, ts: 90 }, mark)).toBe(true);
  expect(fresher({ sequence: 60, ts: 90 }, mark)).toBe(false);
  // A time of 0 leaves it to the sequence, and 1 lies behind 60.
  expect(fresher({ sequence: 1, ts: 0 }, mark)).toBe(false);
  expect(fresher({ sequence: 1, ts: 0 }, null)).toBe(true);
});
