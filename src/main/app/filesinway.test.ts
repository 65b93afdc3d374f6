/*
 * Asks nameFault about made-up captures and compares its answer: null when the capture may begin,
 * else a message. Each case gives a pattern, changes to the hourly settings and the names already
 * in the folder; `says` joins them with a fixed moment. The time zone is pinned, since local names
 * and the search for the clock change depend on it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { nameFault } from "./filesinway.ts";

const HOURLY = {
  loop: false,
  fileSize: 0,
  fileDuration: 3600,
  alignToClock: false,
  filesNumber: 0,
  pattern: "",
  localTime: false,
};
const ring = (filesNumber: number) => ({ loop: true, filesNumber });
/**
 * Without a size or a duration there is no second file, whatever filesNumber says.
 */
const ONE_FILE = { fileDuration: 0, filesNumber: 1 };
const MB = 2 ** 20;

type Case = readonly [pattern: string, files?: Partial<typeof HOURLY>, there?: readonly string[]];

beforeEach(() => {
  vi.stubEnv("TZ", "Europe/Berlin");
});
afterEach(() => {
  vi.unstubAllEnvs();
});

const says = ([pattern, files, there = []]: Case, now = "2026-06-10T10:20:30Z") =>
  nameFault({ ...HOURLY, ...files, pattern }, there, new Date(now));

describe("a capture begins", () => {
  // Hourly files with %H repeat a name at file 25. A ring of 12 has deleted file 1 by then, and a
  // capture of 24 files has ended. At 600e6 bytes a second, 700 MB last about 1.22 s, so %s
  // differs each time.
  it.for<Case>([
    ["", {}, ["capture_00001_20260610102029.pcapng"]],
    ["lab.pcapng", ONE_FILE, ["lab2.pcapng"]],
    ["lab_%Y%M%D_%H.pcapng"],
    ["lab_%Y%M%D_%H.pcapng", { alignToClock: true, localTime: true }],
    ["%H.pcapng", ring(12)],
    ["%H.pcapng", { filesNumber: 24 }],
    ["%Y%M%D%H%m%s.pcapng", { fileDuration: 0, fileSize: 700 * MB }],
    ["ring_%N.pcapng", { filesNumber: 3 }, ["ring_00011.pcapng"]],
    ["ring_%N.pcapng", ring(2), ["ring_1.pcapng", "a ring_00001.pcapng", "ring_00001-pcapng"]],
    ["%N-%N", {}, ["00001-00002"]],
    ["%Y%M%D_%N", {}, ["20260609_00001"]],
  ])("as %s, %o beside %o", (each) => {
    expect(says(each)).toBeNull();
  });
});

describe("a capture that would end at a file's name says so before it begins", () => {
  // A ring of 24 still holds file 1 when file 25 wants its name. 100 MB fill in about 0.17 s, so
  // two files fall into one second.
  it.for<Case>([
    ["lab.pcapng", { filesNumber: 2 }],
    ["lab_%Y%M%D.pcapng"],
    ["%H.pcapng"],
    ["%H.pcapng", ring(24)],
    ["%H%m.pcapng", { fileSize: MB }],
    ["%Y%M%D%H%m%s.pcapng", { fileDuration: 0, fileSize: 100 * MB, ...ring(5) }],
  ])("as %s, %o", (each) => {
    expect(says(each)).toContain("%N");
  });

  it.for<Case>([
    ["ring_%N.pcapng", ring(2), ["ring_00012.pcapng", "ring_00011.pcapng"]],
    ["%N%Y.pcapng", {}, ["1234562026.pcapng"]],
    ["%Y%M%D_%N", { filesNumber: 3 }, ["20260610_00003"]],
    ["lab_%H.pcapng", { filesNumber: 5 }, ["lab_14.pcapng"]],
    ["lab.pcapng", ONE_FILE, ["lab.pcapng"]],
  ])("as %s, %o beside %o", (each) => {
    // The name expected in the message stands last in each list. For lab_%H it is the fifth file:
    // 10, 11, 12, 13, 14.
    expect(says(each)).toContain(`: ${each[2]?.at(-1)}. `);
  });
});

it("counts on the hour that comes twice, where the capture can last until then", () => {
  const local: Case = ["lab_%Y%M%D_%H.pcapng", { localTime: true }];
  const before = "2026-10-20T10:20:30Z"; // the clocks go back on the 25th
  // 00:20:30Z and 01:20:30Z on the 25th are both hour 02 in local time, so two files would be
  // lab_20261025_02.
  expect(says(local, before)).toContain("%N");
  expect(says(local, "2026-10-24T20:20:30Z")).toContain("%N");
  expect(says(["lab_%Y%M%D_%H.pcapng", { localTime: true, ...ring(12) }], before)).toContain("%N");
  // UTC names, a file counter, an end after 100 hours when the checked night begins 109 hours on,
  // and steps of 25 minutes, which never land 60 minutes apart.
  const fine: Case[] = [
    ["lab_%Y%M%D_%H.pcapng"],
    ["lab_%N_%H.pcapng", { localTime: true }],
    ["lab_%Y%M%D_%H.pcapng", { localTime: true, filesNumber: 100 }],
    ["lab_%Y%M%D_%H%m.pcapng", { localTime: true, fileDuration: 25 * 60 }],
  ];
  expect(fine.map((each) => says(each, before))).toEqual(fine.map(() => null));
  expect(says(local, "2026-10-05T10:20:30Z")).toBeNull(); // too far ahead
});
