/** Memory capture, mirror and the stream's own blocks. */

import { spawn } from "node:child_process";
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { crc32 } from "node:zlib";
import { beforeAll, beforeEach, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { StreamLink } from "../src/main/streamlink.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf } from "./testing.ts";

let tap = 0;

beforeAll(() => simReset());
// Plugging in after the reset lets each test find the unit with its default keys. The reset is for
// `tap` alone, so a test that changed another unit would leave the change to the next one.
beforeEach(async () => {
  simUnplug();
  simReset("tap");
  simPlug();
  await until(() => capture.deviceIds().length === 5);
  tap = handleOf("tap");
});

const stop = () => {
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "none");
};

/** Reads until nothing has come for a while. */
async function drained(): Promise<Buffer> {
  const parts: Buffer[] = [];
  // Counts empty reads in a row: a part with data sets the count back to 0, and eight empty ones,
  // 20 ms apart, end the loop. A null answer counts as empty. Traffic has to be stopped first, or
  // the quiet may not come.
  for (let quiet = 0; quiet < 8; ) {
    const part = capture.memGet(tap) ?? Buffer.alloc(0);
    quiet = part.length ? 0 : quiet + 1;
    parts.push(part);
    if (quiet) await sleep(20);
  }
  return Buffer.concat(parts);
}

interface Packet {
  face: number;
  stamp: bigint;
  data: Buffer;
}
/** The packet blocks of a stream; fails on anything else. */
function packets(stream: Buffer): Packet[] {
  const all: Packet[] = [];
  for (let at = 0; at < stream.length; ) {
    const length = stream.readUInt32LE(at + 4);
    // A block's length stands near its start and again in its last four bytes, so a wrong step
    // through the stream fails here instead of yielding garbage frames.
    if (stream.readUInt32LE(at) !== 6 || stream.readUInt32LE(at + length - 4) !== length) {
      throw new Error(`no packet block at ${at}`);
    }
    const stamp =
      (BigInt(stream.readUInt32LE(at + 12)) << 32n) | BigInt(stream.readUInt32LE(at + 16));
    // The frame begins 28 bytes in and has a length of its own, since the block's length also
    // covers the header, padding and the closing word. `data` is a view of `stream`, not a copy.
    const data = stream.subarray(at + 28, at + 28 + stream.readUInt32LE(at + 20));
    all.push({ face: stream.readUInt32LE(at + 8), stamp, data });
    at += length;
  }
  return all;
}

test("a marker is a packet block to the byte", async () => {
  stop();
  expect(capture.memStart(tap)).toBe(true);
  capture.setMarker(tap, 7);
  const stream = await drained();
  // The stamp differs from run to run, so its eight bytes are cleared before the comparison.
  stream.fill(0, 12, 20);
  // 0x60 is 96 bytes: 28 of block header, 64 of frame with its FCS, 4 of closing length. The
  // marker's number, 7, stands big-endian at byte 18 of the frame, where later tests read it.
  expect(stream.toString("hex")).toBe(
    `06000000600000000200000000000000000000004000000040000000ffffffffffff00005e00531088b54b564d4b` +
      `00000007${"00".repeat(38)}4ed9492e60000000`,
  );
  expect(capture.memStop(tap)).toBe(true);
  expect(capture.memGet(tap)).toBeNull();
});

test("every frame comes once and in its place, however slowly the host reads", async () => {
  simSet("tap", "traffic.a", "steady");
  simSet("tap", "cap.ceiling", 20_000);
  capture.memStart(tap);
  await sleep(300);
  stop();
  const stamps = packets(await drained())
    .filter(({ face }) => face === 2)
    .map(({ stamp }) => Number(stamp % 1_000_000_000n));
  capture.memStop(tap);
  // A frame each microsecond.
  const steps = stamps.map((ns, i) => (ns - (stamps[i - 1] ?? ns - 1000) + 1e9) % 1e9);
  expect(stamps.length).toBeGreaterThan(290_000);
  // A lost frame would give a step of 2000 and a doubled one 0. Adding a second before the
  // remainder carries the step over the turn of a second: 500 - 999,999,500 + 1e9 is 1000. The
  // first stamp has no predecessor and counts as a step of 1000.
  expect(new Set(steps)).toEqual(new Set([1000]));
}, 30_000);

test("what the way to the host cannot carry is dropped and counted", async () => {
  simSet("tap", "traffic.a", "steady");
  simSet("tap", "traffic.b", "none");
  // Two start times bracket the capture: `least` leaves out the calls that start and stop it,
  // `most` includes them, so the true duration lies between the two.
  const called = performance.now();
  capture.memStart(tap);
  const begun = performance.now();
  await sleep(1000);
  const least = performance.now() - begun;
  stop();
  const most = performance.now() - called;
  // On a busy machine the calls themselves take long.
  const expectDuration = (ms: number) => {
    expect(ms).toBeGreaterThan(0.99 * least);
    expect(ms).toBeLessThan(1.01 * most);
  };
  // 2450 Mb/s behind a ring of 1 MiB; a frame takes 640 bytes of the stream.
  const carried = (await drained()).length;
  // The ring's 1 MiB comes on top of what flowed out, so it is taken off. The rest goes at 306,250
  // bytes a millisecond, about 306 MB for one second.
  expectDuration((carried - 2 ** 20) / 306.25e3);
  await until(() => (capture.statistics(tap)?.counters[0] ?? 0) > 0);
  const dropped = capture.statistics(tap)?.counters[0] ?? 0;
  // Dropped and carried frames together must make up all that were sent, 1000 a millisecond. A
  // frame that was neither carried nor counted would make the duration too short.
  expectDuration((dropped + carried / 640) / 1e3);
  capture.memStop(tap);
}, 30_000);

test("a buffer that was not full opens the next capture", async () => {
  stop();
  capture.memStart(tap);
  await drained();
  // Nothing reads this marker before the stop, so it is still in the buffer when the second
  // capture starts.
  capture.setMarker(tap, 1);
  capture.memStop(tap);
  capture.memStart(tap);
  capture.setMarker(tap, 2);
  const numbers = packets(await drained()).map(({ data }) => data.readUInt32BE(18));
  expect(numbers).toEqual([1, 2]);
  capture.memStop(tap);
});

test("a ring that filled up with old frames keeps a capture silent", async () => {
  await sleep(3100);
  capture.memStart(tap);
  await sleep(100);
  // Empty and not null: the capture is running but brings nothing. Once 2 and then 0 have been
  // written to the register below, the next capture brings data again.
  expect(capture.memGet(tap)).toHaveLength(0);
  capture.memStop(tap);
  capture.fpgaWrite(tap, 0x0140, Uint8Array.of(2));
  capture.fpgaWrite(tap, 0x0140, Uint8Array.of(0));
  capture.memStart(tap);
  await until(() => (capture.memGet(tap)?.length ?? 0) > 0);
  capture.memStop(tap);
});

test("frames are spoiled by number", async () => {
  stop();
  for (const [key, value] of Object.entries({ lose: 2, flip: 3, fcs: 4, stale: 1 })) {
    simSet("tap", `cap.${key}`, value);
  }
  capture.memStart(tap);
  for (const number of [1, 2, 3, 4, 5]) capture.setMarker(tap, number);
  const all = packets(await drained());
  capture.memStop(tap);
  // Marker 2 is lost, and a stale frame numbered 0 comes ahead of marker 1.
  expect(all.map(({ data }) => data.readUInt32BE(18))).toEqual([0, 1, 3, 4, 5]);
  expect((all[0]?.stamp ?? 0n) < (all[1]?.stamp ?? 0n) - 900_000_000n).toBe(true);
  // Frame 3 has a changed last byte but an FCS that fits it, so a check of the FCS alone does not
  // find it.
  expect(all[2]?.data[59]).toBe(1);
  // The FCS of frame 4 is the only wrong one.
  const wrong = all.filter(({ data }) => crc32(data.subarray(0, 60)) !== data.readUInt32LE(60));
  expect(wrong.map(({ data }) => data.readUInt32BE(18))).toEqual([4]);
});

test("a memory capture outlives its process, and anybody can stop it", async () => {
  const library = process.env.KELVANE_API_LIBRARY ?? "";
  const program = `import koffi from "koffi";
    const library = koffi.load(${JSON.stringify(library)});
    console.log(library.func("int KelvaneAPIMemoryCaptureStart(uintptr_t, int)")(${tap}, 0));
    setInterval(() => {}, 1000);`;
  const victim = spawn(process.execPath, ["--input-type=module", "-e", program]);
  // The child prints once the start call has returned, so the kill falls on a capture that is
  // already set up. SIGKILL leaves the child no chance to stop it.
  const [answer] = await once(victim.stdout, "data");
  expect(String(answer).trim()).toBe("0");
  victim.kill("SIGKILL");
  await once(victim, "exit");
  expect(capture.captureState(tap)?.kind).toBe("memory");
  expect(capture.memStart(tap)).toBe(false);
  await until(() => (capture.memGet(tap)?.length ?? 0) > 0);
  expect(capture.memStop(tap)).toBe(true);
  expect(capture.captureState(tap)?.kind).toBe("none");
  expect(capture.memStart(tap)).toBe(true);
  capture.memStop(tap);
});

test("the mirror carries the frames beside a capture to memory", async () => {
  expect(capture.mirrorStart(tap)).toBe("ok");
  await until(() => (capture.memGet(tap)?.length ?? 0) > 0);
  expect(capture.mirrorStop(tap)).toBe(true);
  capture.memStart(tap);
  expect(capture.mirrorStart(tap)).toBe(false);
  capture.memStop(tap);
});

const STREAM_BLOCKS = 0x22;
const ordered =
  "seq=7 bursts=3 sat=15625000 bytes=1000000 packets=1000 peak=65536 longest=2048 wire=625000000 " +
  "hist=1,1,1 win=8192,65536,524288 tier=1,2,3,4 ifg=11,65535 short=2 gaps=5 " +
  "s=02:00:00:00:00:aa,10.0.0.5,3,15625000,1000,10000000,1000000,1000,500000,20000,64000,8000";
/** The custom options of such a second: summary, peaks, table of senders. */
const asBytes = [
  "ad0b5e00d97e00000101000007000300286bee0040420f00e8030000000001000008000040be4025010001000100" +
    "0000000000000000000000000000000000000020000000000100000008000b00ffff02000000050000000000",
  "ad0b2400d97e00000201000001000000020000000300000004000000002000000000010000000800",
  "ad0b5000d97e0000030100000700000001000000040300286bee00e80300008096980040420f00e803000020a107" +
    "00204e000000fa0000401f0000aa00000000020500000a000000000000000000000000000000",
];

test.each([
  [479, "in the run"],
  [496, "in sections"],
])("from FPGA %i on, the detector's seconds come %s", async (fpga) => {
  simSet("tap", "fpga", fpga);
  simSet("tap", "second.a", ordered);
  expect(capture.streamBlocks(tap)).toHaveLength(0);
  capture.fpgaWrite(tap, 0x0120, Uint8Array.of(STREAM_BLOCKS));
  const reader = new StreamLink();
  const runs: Buffer[] = [];
  // Each run goes to the reader and is also kept, because the options are searched for in the
  // joined bytes and could lie across two reads.
  await until(() => {
    const run = capture.streamBlocks(tap) ?? Buffer.alloc(0);
    runs.push(run);
    reader.feed(run);
    return reader.link().ports.every(({ blocks }) => blocks.seconds === 2);
  });
  const bytes = Buffer.concat(runs).toString("hex");
  for (const option of asBytes) expect(bytes).toContain(option);
  expect(reader.sections > 0).toBe(fpga >= 480);

  const [b, a] = reader.link().ports;
  // The ordered second bears the number 7, and two seconds have come by now, so the latest summary
  // is number 8. The ports are listed with B first.
  expect(a?.summary).toMatchObject({ sequence: 8, saturatedPercent: 10, linkLoadPercent: 50 });
  expect(a?.blocks.bad).toBe(0);
  // Port B tells what its traffic is: 803 frames a second, one of them broken.
  expect(b?.rate).toMatchObject({ seconds: 1, framesPerSec: 803 });
  expect(b?.summary).toMatchObject({ bursts: 0, ifgGaps: 803 });
});
