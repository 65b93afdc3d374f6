/** Captures to disk, read back with the tools that people read them with. */

import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { captureToDisk, type DiskCapture } from "./diskcapture.ts";
import { simFail, simGet, simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

/**
 * Each test gets its own folder below this one, so removing it once at the end clears away the
 * captures of failed tests too.
 */
const root = mkdtempSync(join(tmpdir(), "kelvane-files-"));
/**
 * The helpers read this at the moment of the call. A test that captures twice points it at a new
 * folder in between, or the second look would still find the files of the first capture.
 */
let folder = "";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});
beforeEach(() => {
  folder = mkdtempSync(join(root, "capture-"));
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * With size and files at 0, as here, the first test expects a single file however much is
 * captured.
 */
const plain: DiskCapture = {
  seconds: 2,
  size: 0,
  files: 0,
  ring: false,
  raw: false,
  microburst: false,
};
const captured = (options: Partial<DiskCapture> = {}) =>
  captureToDisk(simGet("tap", "mac"), folder, { ...plain, ...options });
/**
 * Sorting by name puts the files in the order they were written, because the names hold a running
 * number padded to five digits.
 */
const files = () =>
  readdirSync(folder)
    .sort()
    .map((name) => join(folder, name));

/**
 * Throws when the tool exits with an error, so a file that it cannot read fails the test without
 * an expectation of its own. What the tool says on stderr is discarded.
 */
const run = (tool: string, ...args: string[]) =>
  execFileSync(tool, args, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] });
/** The wanted fields of the frames that a display filter lets through, a row a frame. */
const frames = (filter: string, ...fields: string[]): string[][] =>
  run(
    "tshark",
    ...["-r", files()[0] ?? "", "-o", "eth.check_fcs:TRUE", "-Y", filter, "-T", "fields"],
    ...fields.flatMap((field) => ["-e", field]),
  )
    .split("\n")
    .slice(0, -1)
    .map((line) => line.split("\t"));

/** The statistics blocks of an interface: received, dropped and accepted frames, block by block. */
function statistics(file: Buffer, face: number): number[][] {
  const all: number[][] = [];
  // Every pcapng block tells its total length at byte 4, so blocks of other types can be stepped
  // over unread.
  for (let at = 0; at < file.length; at += file.readUInt32LE(at + 4)) {
    // Type 5 is the interface statistics block, and the word at 8 is the interface it speaks of.
    if (file.readUInt32LE(at) !== 5 || file.readUInt32LE(at + 8) !== face) continue;
    const counts: number[] = [];
    // The options follow type, length, interface and an eight-byte time stamp, hence 20. Code 0
    // ends the list, and the loop has no other end.
    for (let option = at + 20; file.readUInt16LE(option) !== 0; ) {
      const [code, length] = [file.readUInt16LE(option), file.readUInt16LE(option + 2)];
      // Codes 2 and 3 are the start and end times of the capture. The counters begin at 4:
      // received, dropped, then accepted by the filter.
      if (code >= 4) counts.push(Number(file.readBigUInt64LE(option + 4)));
      // Values are padded to four bytes: a counter of 8 moves on by 12, and a value of 5 would as
      // well.
      option += 4 + Math.ceil(length / 4) * 4;
    }
    all.push(counts);
  }
  return all;
}

test("a capture file is sound, and tells what it counted", async () => {
  const status = await captured({ seconds: 3, microburst: true });
  const [file = ""] = files();
  expect(status).toMatchObject({ running: false, error: 0, filesWritten: 1 });
  expect(status.bytesWritten).toBe(statSync(file).size);

  const about = run("capinfos", file);
  for (const line of [
    /File type:.*pcapng/,
    /timestamp precision:\s+nanoseconds/,
    /Strict time order:\s+True/,
    /interfaces in file: 8/,
    /Capture hardware:\s+Kelvane Heron\+/,
  ]) {
    expect(about).toMatch(line);
  }
  // The FCS check is switched on for tshark in the helper; without it the first half of this
  // filter would match nothing, whatever the file held.
  expect(frames("eth.fcs.status==0 || _ws.malformed", "frame.number")).toEqual([]);

  // The link carries 2582 good frames a second that way, 200 and 400 of them in two bursts.
  const counted = statistics(readFileSync(file), 2);
  const onA = frames("frame.interface_id==2", "frame.time_epoch").map(([time]) => Number(time));
  /** How often the capture passed a point of the second. */
  const passed = (point: number) =>
    Math.floor((onA.at(-1) ?? 0) - point) - Math.ceil((onA[0] ?? 0) - point) + 1;
  const [received = 0, dropped, accepted = 0] = counted.at(-1) ?? [];
  // A statistics block is expected for each full second that passes. With frames from 10.4 to 13.6
  // s that is 13 - 11 + 1 = 3 blocks, for the seconds 11, 12 and 13.
  expect([counted.length, dropped]).toEqual([passed(0), 0]);
  expect(passed(0)).toBeGreaterThanOrEqual(3);
  expect(received - accepted).toBeGreaterThanOrEqual(2);
  // Frames that came after the last statistics block are in the file but not in its count. They
  // can be no more than about one second's worth, which gives the upper bound below.
  expect(onA.length - accepted).toBeGreaterThanOrEqual(0);
  expect(onA.length - accepted).toBeLessThan(2600);

  // The sender's burst lies where the detector says: at a quarter of each second.
  const burst = frames("ip.src==10.0.0.5 && frame.len==1518", "frame.time_epoch").map(
    ([time = ""]) => Number(time.split(".")[1]) / 1e6,
  );
  // The fraction has nine digits, so 250000000 divided by 1e6 is 250 ms.
  expect(burst.filter((ms) => ms >= 250 && ms < 250.5)).toHaveLength(passed(0.25) * 400);
}, 30_000);

test("the unit's filters keep frames out of the file", async () => {
  const tap = handleOf("tap");
  const everything = 0xffff_ffff_ffff_ffffn;
  // A cleared bit keeps its packet type out; bit 3 is ARP. The filter belongs to the unit and
  // outlives the capture, so it is set back before the next part.
  capture.typeFilterSet(tap, everything & ~(1n << 3n));
  await captured({ seconds: 1 });
  expect(frames("arp", "frame.number")).toEqual([]);
  expect(frames("dns", "frame.number").length).toBeGreaterThan(20);
  expect(run("capinfos", files()[0] ?? "")).toContain("all packet types but ARP");
  capture.typeFilterSet(tap, everything);

  folder = mkdtempSync(join(root, "capture-"));
  const record = Buffer.alloc(64);
  record.set([5, 0, 0, 10], 12);
  record.set([0x00, 0xf0], 48);
  record.writeUInt32LE(0x08, 60);
  capture.fieldFilterSet(tap, record, true);
  await captured({ seconds: 1 });
  // The same record with false takes the filter out again, so that later tests capture everything.
  capture.fieldFilterSet(tap, record, false);
  const kept = frames("frame", "frame.interface_id", "ip.dst");
  expect(kept.length).toBeGreaterThan(50);
  // As strings, equal rows fall together in the set; as arrays, every row would remain a member of
  // its own.
  expect(new Set(kept.map(String))).toEqual(new Set(["3,10.0.0.5"]));
}, 30_000);

test("files follow each other at their size, and a ring keeps the newest", async () => {
  const size = 200_000;
  const status = await captured({ seconds: 1, size, files: 3, ring: true });
  expect(status.filesWritten).toBeGreaterThan(4);
  expect(files()).toHaveLength(3);
  for (const file of files()) {
    expect(statSync(file).size).toBeLessThanOrEqual(size);
    expect(run("capinfos", "-c", file)).toContain("Number of packets");
  }
  // The newest file bears the count of all files written, not of those kept: after 7 files it
  // contains "_00007_".
  expect(files().at(-1)).toContain(`_${String(status.filesWritten).padStart(5, "0")}_`);

  // Without a ring the capture ends by itself.
  folder = mkdtempSync(join(root, "capture-"));
  expect((await captured({ seconds: 2, size, files: 2 })).filesWritten).toBe(2);
  expect(files()).toHaveLength(2);
}, 30_000);

test("a start that fails says why and bars the next until a stop", async () => {
  const tap = handleOf("tap");
  const missing = captureToDisk(simGet("tap", "mac"), join(folder, "missing"), plain);
  await expect(missing).rejects.toThrow("code -6");

  simFail("tap", "DiskDumpStart", -6);
  expect(await capture.ddStart(tap)).toBe(false);
  expect(capture.ddStatus(tap)).toMatchObject({ running: false, error: -6 });
  expect(await capture.ddStart(tap)).toBe(false);
  // Only after this stop does a start work again, as the capture below shows. Its single file also
  // proves that the failed starts left nothing in the folder.
  capture.ddStop(tap);
  await captured({ seconds: 0.1 });
  expect(files()).toHaveLength(1);
});

test("a capture ends with its unit, and its file stays sound", async () => {
  const tap = handleOf("tap");
  const running = captured({ seconds: 1 });
  // The restart must hit a capture that is already writing, otherwise there would be no file to
  // examine.
  await until(() => capture.ddStatus(tap)?.running === true);
  expect(capture.captureState(tap)).toMatchObject({ kind: "disk", statsValid: false });
  // While the disk capture runs, the unit refuses a capture to memory.
  expect(capture.memStart(tap)).toBe(false);
  await sleep(200);
  simSet("tap", "restart", 400);
  capture.restartDevice(tap);
  // The capture may fail or end normally when its unit goes away; either will do, since the status
  // and the file are examined below.
  await running.catch(() => undefined);
  await until(() => capture.handleForMacSync(simGet("tap", "mac")) !== null);
  // The handle is looked up anew after the restart, and the error of the broken capture can still
  // be read through it.
  expect(capture.ddStatus(handleOf("tap"))).toMatchObject({ running: false, error: -4 });
  expect(frames("_ws.malformed", "frame.number")).toEqual([]);
});
