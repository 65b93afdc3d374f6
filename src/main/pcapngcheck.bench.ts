/*
 * Measures whether `PcapngCheck` keeps up with a long capture without its memory growing. A
 * generator writes one batch of packet blocks, restamps it for each repeat and yields it in
 * chunks; the benchmark feeds these to a single check, timing just the pushes and noting the
 * process's memory after each.
 */
import { bench, expect } from "vitest";
import { build, roundTag } from "./frames.ts";
import { PcapngCheck } from "./pcapngcheck.ts";
import { crc32, pcapngWrite } from "./pktgen.ts";

/**
 * 1,850,000 frames at 1620 ns apart last 2.997 seconds.
 */
const SENT = { seconds: 3, frames: 1_850_000, everyNs: 1620n };
const CHUNK = 512 * 1024;
const MB = 1 << 20;
const ROUND = 7;
const START = 1_798_606_800_123_456_789n;

const frames = build("standard", { mac: "02:4b:56:00:0a:02", round: ROUND }) ?? [];
const withFcs = frames.map((frame) => {
  const fcs = Buffer.alloc(4);
  fcs.writeUInt32LE(crc32(frame));
  return Buffer.concat([frame, fcs]);
});

/** What a unit hands over of so many frames, a piece at a time. */
function* stream(count: number): Generator<Buffer> {
  const cycle = withFcs.map((data) => ({ data, tsNs: 0n }));
  const rows = Array.from({ length: 1000 }, () => cycle).flat();
  // Cuts off the file's opening blocks, since the check is told to expect a bare stream.
  const blocks = pcapngWrite(rows).subarray(pcapngWrite([]).length);
  let at = START;
  // Whole batches are sent, so the total can exceed `count`.
  for (let sent = 0; sent < count; sent += rows.length) {
    for (let block = 0; block < blocks.length; block += blocks.readUInt32LE(block + 4)) {
      // Restamps in place, in the same memory that earlier pieces were views of. A batch ends on a
      // block boundary, so no block is half read when its time changes.
      blocks.writeUInt32LE(Number(at >> 32n), block + 12);
      blocks.writeUInt32LE(Number(at & 0xffff_ffffn), block + 16);
      at += SENT.everyNs;
    }
    for (let piece = 0; piece < blocks.length; piece += CHUNK) {
      yield blocks.subarray(piece, piece + CHUNK);
    }
  }
}

// The other half is the unit's, which has to be read meanwhile.
bench(
  "three seconds of traffic at 3,000 Mb/s are checked in half the time and in the same memory",
  () => {
    const check = new PcapngCheck(frames, { bare: true, tag: roundTag(ROUND) });
    const memory: number[] = [];
    let took = 0;
    for (const chunk of stream(SENT.frames)) {
      const start = performance.now();
      check.push(chunk);
      took += performance.now() - start;
      memory.push(process.memoryUsage().rss / MB);
    }
    const { packets, ...result } = check.result();
    const half = memory.length / 2;
    // Compares the peaks of the two halves, so what the process takes while warming up in the
    // first is not held against the check.
    const growth = Math.max(...memory.slice(half)) - Math.max(...memory.slice(0, half));
    console.log(
      `${packets} frames in ${took.toFixed(0)} ms, memory grew by ${growth.toFixed(1)} MB`,
    );
    expect(packets).toBeGreaterThanOrEqual(SENT.frames);
    expect(result).toMatchObject({ matched: packets, fcsBad: 0, errors: 0, tsOutliers: 0 });
    expect(took).toBeLessThan((SENT.seconds * 1000) / 2);
    expect(growth).toBeLessThan(5);
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);
