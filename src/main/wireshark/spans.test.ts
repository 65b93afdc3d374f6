/*
 * Checks how captures are found, timed and matched by name, mostly on real files in a temporary
 * folder made anew for each test. One builder goes through pcapngWrite; the other lays out the
 * blocks by hand, so that byte order, clock resolution and filler can be varied. Tests set
 * modification times themselves, because a listing weighs a packet's time against the file's own
 * and reuses what it read while size and modification time stay the same. Reads are counted
 * through a spy on file handles, which has to be taken away again after the test.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DEFAULT_PATTERN } from "../../core/shared/captureconfig.ts";
import { pcapngWrite } from "../pktgen.ts";
import { firstPacketTime } from "./firstpacket.ts";
import { captureFiles, named, newestCapture } from "./spans.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "spans-"));
});
// The spy sits on a prototype that all file handles share, so it would reach into later tests if
// it stayed.
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/**
 * Writing a name again replaces the file, which is how the tests imitate a ring buffer. The
 * seconds set the modification time; without them it is the moment of writing.
 */
function write(name: string, content: Uint8Array | string, seconds?: number): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  if (seconds !== undefined) utimesSync(path, seconds, seconds);
  return path;
}
/**
 * Rounded to whole milliseconds first, since BigInt throws on a fraction: 1000 seconds become
 * 1,000,000 ms and then 10^12 ns.
 */
const capture = (seconds: number) =>
  pcapngWrite([
    { data: new Uint8Array(60), tsNs: BigInt(Math.round(seconds * 1000)) * 1_000_000n },
  ]);

/** A pcapng with one interface, its options given, and one packet. */
function pcapng(ticks: bigint, options: number[], { little = true, gap = 0 } = {}): Buffer {
  const words = (...values: number[]) => {
    const view = new DataView(new ArrayBuffer(values.length * 4));
    for (const [index, value] of values.entries()) view.setUint32(index * 4, value, little);
    return Buffer.from(view.buffer);
  };
  // The length stands before and after the body and counts type and both lengths, 12 bytes: a body
  // of 16 makes a block of 28. Nothing is padded here, so bodies must come in multiples of four.
  const block = (type: number, body: Buffer) =>
    Buffer.concat([words(type, body.length + 12), body, words(body.length + 12)]);
  // Ticks are split into a high and a low word, high first. The filler block is there even with a
  // gap of 0, so a reader must always step over a block it does not know.
  return Buffer.concat([
    block(0x0a0d0d0a, words(0x1a2b3c4d, 1, 0xffffffff, 0xffffffff)),
    block(1, Buffer.concat([words(1, 0), Buffer.from(options)])),
    block(0x0bad, Buffer.alloc(gap)),
    block(6, words(0, Number(ticks >> 32n), Number(ticks & 0xffffffffn), 0, 0)),
  ]);
}

it("reads the first packet's time from every kind of capture", async () => {
  const ns = 1_700_000_000_123_456_789n;
  // A 24-byte file header and one 16-byte record header: seconds at 24, the fraction at 28. The
  // copies below change the magic number, and with it the fraction's unit: 500,000,000 ns and
  // 250,000 µs give .5 and .25.
  const classic = Buffer.alloc(40);
  classic.writeUInt32LE(0xa1b23c4d, 0);
  classic.writeUInt32LE(1_700_000_000, 24);
  classic.writeUInt32LE(500_000_000, 28);
  const swapped = Buffer.from(classic);
  swapped.writeUInt32BE(0xa1b23c4d, 0);
  const micro = Buffer.from(classic);
  micro.writeUInt32LE(0xa1b2c3d4, 0);
  micro.writeUInt32LE(250_000, 28);
  // Option 9 with length 1 and value 9, padded to four bytes: ticks of 10^-9 seconds.
  const nanoseconds = [9, 0, 1, 0, 9, 0, 0, 0];
  // Without the option a tick is a microsecond. In 0x86 the top bit means a power of two, 2^-6, so
  // 16 ticks past the second are 16/64 = .25. The cut packet loses its last 8 bytes; its time is
  // still there, yet the answer must be null.
  const cases: [what: string, content: Buffer, time: number | null][] = [
    ["nanoseconds", pcapng(ns, nanoseconds), 1_700_000_000.123457],
    [
      "the resolution after a name",
      pcapng(ns, [2, 0, 2, 0, 65, 66, 0, 0, ...nanoseconds]),
      1_700_000_000.123457,
    ],
    ["no resolution", pcapng(1_700_000_000_500_000n, []), 1_700_000_000.5],
    [
      "64 ticks a second",
      pcapng(1_700_000_000n * 64n + 16n, [9, 0, 1, 0, 0x86, 0, 0, 0]),
      1_700_000_000.25,
    ],
    ["big-endian", pcapng(ns, [0, 9, 0, 1, 9, 0, 0, 0], { little: false }), 1_700_000_000.123457],
    [
      "a first packet after 200 KiB",
      pcapng(ns, nanoseconds, { gap: 200 * 1024 }),
      1_700_000_000.123457,
    ],
    ["a first packet after 1 MiB", pcapng(ns, nanoseconds, { gap: 1024 * 1024 }), null],
    ["a packet that is cut short", pcapng(ns, nanoseconds).subarray(0, -8), null],
    ["classic nanoseconds", classic, 1_700_000_000.5],
    ["classic microseconds", micro, 1_700_000_000.25],
    ["big-endian classic", swapped, null],
    ["no capture", Buffer.alloc(100, "x"), null],
    ["nothing", Buffer.alloc(0), null],
  ];
  for (const [what, content, time] of cases) {
    const found = await firstPacketTime(write("x.pcap", content));
    // Six digits allow a difference of half a microsecond; a double of this size cannot hold
    // nanoseconds.
    if (time === null) expect(found, what).toBeNull();
    else expect(found, what).toBeCloseTo(time, 6);
  }
  expect(await firstPacketTime(join(folder, "absent"))).toBeNull();
});

it("tells a folder's capture files of one pattern with the span of each", async () => {
  const now = Math.floor(Date.now() / 1000);
  const second = write("capture_2_20261230.pcapng", capture(now - 10), now + 20);
  // Upper case must match too, and the earlier packet puts this file first although it was written
  // second.
  const first = write("Capture_1_20261230.PCAPNG", capture(now - 60), now + 5);
  // This unit's clock was never set.
  const strange = write("capture_3_20261230.pcapng", capture(1000), now + 30);
  write("capture_4.txt", "");
  write("other.pcapng", capture(now));
  // A folder with a fitting name must not be listed.
  mkdirSync(join(folder, "capture_5_x.pcapng"));
  const pattern = "capture_%N_%Y%M%D.pcapng";
  const files = await captureFiles(folder, pattern);
  expect(files?.map(({ file }) => file)).toEqual([first, second, strange]);
  expect(files?.[0]).toMatchObject({ file: first, from: now - 60, to: now + 5 });
  // A packet at second 1000 is implausible, so the file's creation, about now, has to serve and
  // not its modification time, now + 30.
  expect(Math.abs((files?.[2]?.from ?? 0) - now)).toBeLessThan(5);
  // The three above and other.pcapng, which the pattern had kept out.
  expect(await captureFiles(folder)).toHaveLength(4);
  expect(await captureFiles(join(folder, "absent"))).toBeNull();
  expect(await captureFiles("")).toBeNull();

  // The ring has begun the file anew, and has filled it again in the second case.
  const beginningOf = async (path: string) =>
    (await captureFiles(folder, pattern))?.find(({ file }) => file === path)?.from;
  // The modification time is the same as before, so the changed size alone must cause a new read.
  write("capture_2_20261230.pcapng", pcapng(BigInt(now - 5) * 1_000_000n, []), now + 20);
  expect(await beginningOf(second)).toBe(now - 5);
  write("capture_2_20261230.pcapng", capture(now + 15), now + 25);
  expect(await beginningOf(second)).toBe(now + 15);
});

it("finds the newest capture written since a moment", async () => {
  const older = write("b.pcap", "", 2000);
  write("a.pcapng", "", 1000);
  write("c.txt", "", 3000);
  expect(await newestCapture(folder)).toBe(older);
  // The limit is in milliseconds and inclusive: 2000 s is 2,000,000 ms, and one more shuts the
  // file out.
  expect(await newestCapture(folder, 2_000_000)).toBe(older);
  expect(await newestCapture(folder, 2_000_001)).toBeNull();
  expect(await newestCapture(join(folder, "absent"))).toBeNull();
});

it("reads a thousand files one after another, and once while they are there", async () => {
  const now = Math.floor(Date.now() / 1000);
  for (let index = 0; index < 1000; ++index) write(`${index}.pcapng`, capture(now), now);
  const probe = await open(folder);
  const handles = Object.getPrototypeOf(probe) as FileHandle;
  await probe.close();
  let reading = 0;
  let most = 0;
  let bytes = 0;
  const read = handles.read as (...args: unknown[]) => Promise<{ bytesRead: number }>;
  // A function and not an arrow, because the real read needs the handle as its this.
  const reads = vi.spyOn(handles, "read").mockImplementation(async function (
    this: FileHandle,
    ...args: unknown[]
  ) {
    // Counted up before the wait and down after it, so most would reach 2 if two reads overlapped.
    most = Math.max(most, ++reading);
    const answer = await read.apply(this, args);
    bytes += answer.bytesRead;
    --reading;
    return answer as never;
  });
  // The window asks again every few seconds, whether or not the disk has answered.
  const [found, again] = await Promise.all([captureFiles(folder), captureFiles(folder)]);
  expect(found).toHaveLength(1000);
  expect(again).toEqual(found);
  // Two listings asked for at once share one answer; apart they would make 2000 reads.
  expect(reads).toHaveBeenCalledTimes(1000);
  expect(most).toBe(1);
  expect(bytes).toBeLessThan(1000 * 1000);
  await captureFiles(folder);
  expect(reads).toHaveBeenCalledTimes(1000);

  // a ring's deleted files are forgotten, or a long capture would fill the memory with them
  rmSync(join(folder, "7.pcapng"));
  await captureFiles(folder);
  // Same name, size and modification time as the deleted file, so the one extra read shows that
  // its entry was dropped.
  write("7.pcapng", capture(now), now);
  await captureFiles(folder);
  expect(reads).toHaveBeenCalledTimes(1001);
});

it("matches a capture's name in linear time", () => {
  const isCapture = named(DEFAULT_PATTERN);
  expect(isCapture("capture_1_20261230070000.pcapng")).toBe(true);
  expect(isCapture("CAPTURE_1_20261230070000.PcapNG")).toBe(true);
  for (const name of ["capture_1.pcapng", "my_capture_1_2.pcapng", "capture_1_2.pcapng.pcap"]) {
    expect(isCapture(name), name).toBe(false);
  }
  // Start "a" and end "a.pcap" may not share a letter: 6 - 6 = 0 lies before position 1, where the
  // start ends.
  expect(named("a%Na.pcap")("a.pcap")).toBe(false);
  // The middle ".b" is taken at its first place, and the second placeholder covers the other ".b".
  expect(named("a%N.b%N.pcap")("a.b.b.pcap")).toBe(true);
  expect(named("plain.(x)+.pcap")("plain.(x)+.pcap")).toBe(true);
  expect(named("plain.pcap")("plainxpcap")).toBe(false);

  // Trying the splits of 200,000 underscores one by one would take time that grows with the square
  // of their number.
  const unlucky = `capture_${"_".repeat(200_000)}.pcap`;
  const start = performance.now();
  expect(isCapture(unlucky)).toBe(false);
  expect(performance.now() - start).toBeLessThan(2000);
});
