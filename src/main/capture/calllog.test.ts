import { expect, test, vi } from "vitest";
import { logged } from "./calllog.ts";
import type { Native } from "./functions.ts";

/** The line that a call writes, without its time. */
function lineOf(key: string, args: unknown[], call: (...args: unknown[]) => unknown = () => 0) {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  logged(key, Object.assign(call, { async: () => {} }) as Native<unknown[]>)(...args);
  // Had nothing been logged, this would be the text "undefined", which the pattern below rejects.
  const line = String(log.mock.lastCall?.[0]);
  log.mockRestore();
  expect(line).toMatch(/^\[api \d\d:\d\d:\d\d\.\d{3} .*\]$/);
  // The sample prefix only lends its length, 18 characters; the last character cut off is the
  // closing bracket.
  return line.slice("[api 00:00:00.000 ".length, -1);
}

/**
 * Without a second gap the maximum is 0n and the line shows one number: `frame(4n)` gives "4",
 * `frame(8n, 16n)` gives "8..16".
 */
const frame = (gapWords: bigint, gapMaxWords = 0n) => ({
  data: Buffer.alloc(60),
  gapWords,
  gapMaxWords,
});

// The rows pin down where long arguments are cut: bytes after the first 8, text after 60
// characters, a record's JSON after 80 (12 for `{"Slicing":"` and 68 of the value), and a frame
// list after 12 gaps.
test.each<[string, unknown[], string]>([
  ["restartDevice", [0], "restartDevice(0) -> 0"],
  [
    "pfRecSet",
    [0, Buffer.alloc(64, 0xab), 64, 1],
    "pfRecSet(0, <64B abababababababab>, 64, 1) -> 0",
  ],
  ["fwUpdateStart", [1, "x".repeat(100)], `fwUpdateStart(1, "${"x".repeat(60)}") -> 0`],
  [
    "setFeatures",
    [0, { Slicing: "y".repeat(90) }],
    `setFeatures(0, {"Slicing":"${"y".repeat(68)}) -> 0`,
  ],
  ["poeCalSet", [0, { CalibrationDate: 5n }], "poeCalSet(0, {}) -> 0"],
  [
    "pgLoadEx2",
    [0, 0, [frame(4n), frame(8n, 16n)], 2],
    "pgLoadEx2(0, 0, [2 frames, gap words 4 8..16], 2) -> 0",
  ],
  [
    "pgLoadEx2",
    [0, 0, new Array(13).fill(frame(1n)), 13],
    `pgLoadEx2(0, 0, [13 frames, gap words ${"1 ".repeat(12)}...], 13) -> 0`,
  ],
])("writes a line for %s", (key, args, line) => {
  expect(lineOf(key, args)).toBe(line);
});

test("shows what the library wrote into its arguments", () => {
  const drp = { address: 0x82, dataOut: 0 };
  const call = (_id: unknown, record: unknown) => {
    (record as typeof drp).dataOut = 7;
    return -1;
  };
  // The 7 shows that arguments are put into words after the call has returned; before it,
  // `dataOut` was still 0. The address 0x82 appears as 130.
  expect(lineOf("gtDrp", [0, drp], call)).toBe('gtDrp(0, {"address":130,"dataOut":7}) -> -1');
});

test("never shows the bytes of a module's password", () => {
  const secret = Buffer.from("01020304", "hex");
  expect(lineOf("sfpPassword", [0, 1, secret])).toBe("sfpPassword(0, 1, <4B>) -> 0");
  // Four bytes are written from `offset` on. Hidden are writes that touch bytes 123 to 126 of page
  // 1: from 120 the last byte is 123, so it is hidden, while from 119 it ends at 122 and is shown,
  // as is one that begins at 127.
  const write = (page: number, offset: number) =>
    lineOf("sfpEepromWrite", [0, 0, page, offset, secret, 4]);
  expect(write(1, 123)).toContain("<4B>");
  expect(write(1, 126)).toContain("<4B>");
  expect(write(1, 120)).toContain("<4B>");
  expect(write(1, 119)).toContain("<4B 01020304>");
  expect(write(1, 127)).toContain("<4B 01020304>");
  expect(write(0, 123)).toContain("<4B 01020304>");
});

test("logs a call for the worker thread before it runs, without its completion", () => {
  const lines: string[] = [];
  const log = vi.spyOn(console, "log").mockImplementation((line) => lines.push(line));
  // Pushes into the same list as the log, so the positions in `lines` tell which came first.
  const async = () => lines.push("called");
  const call = logged(
    "cableTest1G",
    Object.assign(() => 0, { async }) as unknown as Native<unknown[]>,
  );
  // The last argument is the completion callback, which must not appear in the line. No result is
  // known yet either, so the line ends in `async`.
  call.async(...([3, 1, {}, () => {}] as never));
  log.mockRestore();
  expect(lines[0]).toMatch(/ cableTest1G\(3, 1, \{\}\) async\]$/);
  expect(lines[1]).toBe("called");
});
