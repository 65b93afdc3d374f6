/** A generator that fills both wires of a capturing unit, which is the first thing that people try. */

import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { useScenario } from "./scenario.ts";
import { handleOf } from "./testing.ts";

/** What the engine sends of 60-byte frames, a port and second. */
const LINE_RATE = 14_204_545;
const UDP = 1n << 8n;

let tap = 0;
let gen = 0;

beforeAll(async () => {
  useScenario("bench");
  await until(() => capture.deviceIds().length === 5);
  [tap, gen] = [handleOf("tap"), handleOf("gen")];
  await until(() => capture.linkStatus(tap)?.sfp?.every((port) => port.linkUp) ?? false);

  const data = Buffer.alloc(60, 0xaa);
  data.set([0x08, 0x00, 0x45], 12);
  data[23] = 17;
  // Another sender with each frame.
  capture.pktgenLoad(gen, [{ data, srcMode: 1, srcOffset: 26, ck1Offset: 24 }], true);
  capture.pktgenRoute(gen, 3);
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0x04));
});

/** Reads what waits in the unit and counts the packets of each port. */
function packetCounter() {
  const packets = [0, 0];
  let rest = Buffer.alloc(0);
  /** Answers whether anything waited. */
  const read = () => {
    const bytes = capture.memGet(tap) ?? Buffer.alloc(0);
    const stream = Buffer.concat([rest, bytes]);
    let at = 0;
    while (at + 12 <= stream.length && at + stream.readUInt32LE(at + 4) <= stream.length) {
      const port = stream.readUInt32LE(at + 8) - 2;
      packets[port] = (packets[port] ?? 0) + 1;
      at += stream.readUInt32LE(at + 4);
    }
    rest = stream.subarray(at);
    return bytes.length > 0;
  };
  return { packets, read };
}

test("every frame is captured, filtered out or dropped, and the ports share the way", async () => {
  const { packets, read } = packetCounter();
  capture.memStart(tap);
  capture.pktgenStart(gen, 1, 0);
  const begin = performance.now();
  // The filter changes while the capture runs.
  for (let ms = 0; ms < 1500; ms = performance.now() - begin) {
    capture.typeFilterSet(tap, ~(ms > 500 && ms < 700 ? UDP : 0n) & 0xffff_ffff_ffff_ffffn);
    read();
  }
  capture.pktgenStop(gen);
  // The unit hands its last buffer over when nothing has come for a while.
  const over = Date.now() + 200;
  await until(() => {
    // Asked first: it may take so long that the buffer comes meanwhile.
    const isOver = (capture.captureState(tap)?.atMs ?? 0) > over;
    return !read() && isOver;
  });
  const { received = [], accepted = [], dropped = [] } = capture.captureState(tap) ?? {};
  capture.memStop(tap);

  const told = [0, 1].map((port) => (accepted[port] ?? 0) - (dropped[port] ?? 0));
  expect(packets).toEqual(told);
  expect((received[0] ?? 0) - (accepted[0] ?? 0)).toBeGreaterThan(10_000);
  expect((packets[0] ?? 0) / (packets[1] ?? 0)).toBeCloseTo(1, 1);
  // The unit renews its counters once a second.
  await until(() => {
    const counters = capture.statistics(tap)?.counters ?? [];
    return counters[5] === received[0] && counters[10] === received[1];
  });
}, 30_000);

test("the detectors keep pace", async () => {
  capture.pktgenStart(gen, 1, 0);
  capture.microburstEnable(tap, 0, true);
  capture.microburstEnable(tap, 1, true);
  const sequence = () => capture.microburstSummary(tap, 1)?.sequence ?? 0;
  const first = sequence();
  await until(() => sequence() >= first + 2);
  const begin = performance.now();
  const summary = capture.microburstSummary(tap, 0);
  expect(performance.now() - begin).toBeLessThan(500);
  capture.pktgenStop(gen);
  expect(summary).toMatchObject({ bursts: 1, ifgMin: 16, ifgMax: 16 });
  expect(Math.abs((summary?.packets ?? 0) - LINE_RATE)).toBeLessThanOrEqual(1);
});
