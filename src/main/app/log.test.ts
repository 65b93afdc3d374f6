import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { openLog, teeConsole } from "./log.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-log-"));
const path = join(folder, "manager.log");
const LARGEST = 2_097_152;

afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  teeConsole();
});

test("a log over 2 MiB starts anew, a smaller one goes on", () => {
  writeFileSync(path, "x".repeat(LARGEST));
  openLog(folder, "1.2.3");
  expect(readFileSync(path, "utf8").slice(LARGEST)).toMatch(/Z \[manager 1\.2\.3 started\]\n$/);

  writeFileSync(path, "x".repeat(LARGEST + 1));
  openLog(folder, "1.2.3");
  console.log("[host]", { a: 1 }, 2, null);
  const lines = readFileSync(path, "utf8").split("\n");
  expect(lines).toHaveLength(3);
  expect(lines[1]).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[host\] \{"a":1\} 2 null$/);
});

test("a run of months keeps its newest lines", () => {
  rmSync(path);
  openLog(folder, "1.2.3");
  const filler = "x".repeat(1024 * 1024);
  for (let number = 1; number <= 40; number++) console.log(number, filler);
  const lines = readFileSync(path, "utf8").trimEnd().split("\n");
  expect(lines.length).toBeGreaterThan(6);
  expect(lines.length).toBeLessThan(17);
  const numbers = lines.map((line) => Number(line.split(" ", 2)[1]));
  expect(numbers).toEqual(lines.map((_, place) => 41 - lines.length + place));
});

test("without a usable file the console goes on alone", () => {
  rmSync(path);
  mkdirSync(path);
  openLog(folder, "1.2.3");
  expect(() => console.log("still here")).not.toThrow();
});
