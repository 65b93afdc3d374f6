/*
 * Runs the log against a real folder that all tests share, so their order counts: the second
 * removes the file that the first one filled, and the third puts a folder in its place. Before
 * each test console.log is silenced and then wrapped by teeConsole, so lines reach the file but
 * not the test's output.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { openLog, teeConsole } from "./log.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-log-"));
const path = join(folder, "manager.log");

afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  // The mock must come before teeConsole: it replaces the wrapper of the test before, so a line is
  // appended once and not once per test.
  vi.spyOn(console, "log").mockImplementation(() => {});
  teeConsole();
});

test("a start goes on in the log of the run before", () => {
  writeFileSync(path, "why it went wrong\n");
  openLog(folder, "1.2.3");
  console.log("[host]", { a: 1 }, 2, null);
  const [before, start, line] = readFileSync(path, "utf8").split("\n");
  expect(before).toBe("why it went wrong");
  expect(start).toMatch(/Z \[manager 1\.2\.3 started\]$/);
  expect(line).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[host\] \{"a":1\} 2 null$/);
});

test("months keep their newest lines, also over many starts", () => {
  rmSync(path);
  const filler = "x".repeat(1024 * 1024);
  for (let number = 1; number <= 40; number++) {
    if (number % 7 === 1) openLog(folder, "1.2.3");
    console.log(number, filler);
  }
  const lines = readFileSync(path, "utf8").trimEnd().split("\n");
  // The time is a line's first word and the number its second. Start lines have "[manager" there,
  // which becomes NaN and is filtered out.
  const numbers = lines.map((line) => Number(line.split(" ", 2)[1])).filter(Boolean);
  // Each line is a little over 1 MiB, so the 16th passes the limit of 16 MiB, and the cut to 8 MiB
  // leaves 7 whole lines.
  expect(numbers.length).toBeGreaterThan(6);
  expect(numbers.length).toBeLessThan(17);
  // The numbers must run without a gap up to 40: if 9 are left, they are 32 to 40.
  expect(numbers).toEqual(numbers.map((_, place) => 41 - numbers.length + place));
});

test("without a usable file the console goes on alone", () => {
  rmSync(path);
  mkdirSync(path);
  openLog(folder, "1.2.3");
  expect(() => console.log("still here")).not.toThrow();
});
