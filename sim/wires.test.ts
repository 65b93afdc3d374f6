/** What leaves a port and what arrives at the other end, frame by frame. */

import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeEach, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { playCapture, saveSent } from "./framefiles.ts";
import { simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf } from "./testing.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-wires-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

beforeEach(async () => {
  simUnplug();
  simReset();
  // Set while the units are unplugged, so that no traffic of the unit's own gets among the frames
  // that a test sends.
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "none");
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

/** All that a memory capture brings until it falls silent: interface and bytes of each frame. */
async function captured(handle: number): Promise<{ face: number; bytes: Buffer }[]> {
  const parts: Buffer[] = [];
  for (let quiet = 0; quiet < 8; ) {
    const part = capture.memGet(handle) ?? Buffer.alloc(0);
    quiet = part.length ? 0 : quiet + 1;
    parts.push(part);
    if (quiet) await sleep(20);
  }
  const stream = Buffer.concat(parts);
  const frames = [];
  // Steps from block to block by the length at byte 4 and takes each for a packet block, without a
  // check of its type. The bytes kept include the frame's FCS.
  for (let at = 0; at < stream.length; at += stream.readUInt32LE(at + 4)) {
    const bytes = stream.subarray(at + 28, at + 28 + stream.readUInt32LE(at + 20));
    frames.push({ face: stream.readUInt32LE(at + 8), bytes });
  }
  return frames;
}

const frameOf = (length: number, mark: number) => {
  const frame = Buffer.alloc(length, mark);
  frame.writeUInt16BE(0x88b5, 12);
  return frame;
};

test("a generator's frames arrive at the other end of the cable, each one and whole", async () => {
  const loop = handleOf("loop");
  // `map` passes the index as the second argument, so the frames are filled with 0, 1, 2 and 3 and
  // can be told apart.
  const frames = [60, 64, 601, 1514].map(frameOf);
  const rows = frames.map((data) => ({ data, gapWords: 3000 }));
  capture.pktgenLoad(loop, rows, true);
  capture.pktgenRoute(loop, 1);
  // The capture starts before the generator does, or the first frames would be missing from the
  // count.
  capture.memStart(loop);
  capture.fpgaWrite(loop, 0x0120, Uint8Array.of(4));
  expect(capture.pktgenStart(loop, 1, 20_000)).toBe(true);
  await until(() => capture.pktgenStatus(loop)?.running === false);
  const arrived = await captured(loop);
  capture.memStop(loop);
  expect(arrived).toHaveLength(20_000);
  // The generator repeats its four rows in order, so arrival 5 must equal frame 1. The last four
  // bytes are the FCS, which the loaded frames do not have, and are left out.
  const wrong = arrived.filter(
    ({ face, bytes }, i) => face !== 3 || !bytes.subarray(0, -4).equals(frames[i % 4] as Buffer),
  );
  expect(wrong).toEqual([]);
});

test("frames of a capture file are played onto a wire", async () => {
  const tap = handleOf("tap");
  const header = Buffer.from("d4c3b2a1020004000000000000000000ffff000001000000", "hex");
  const packets = [frameOf(60, 1), frameOf(99, 2)].flatMap((frame, i) => {
    // A record header of the file: seconds, microseconds, bytes stored and bytes on the wire. The
    // second frame is thus due 1 ms after the first.
    const about = Buffer.alloc(16);
    about.writeUInt32LE(i * 1000, 4);
    about.writeUInt32LE(frame.length, 8);
    about.writeUInt32LE(frame.length, 12);
    return [about, frame];
  });
  const file = join(folder, "two.pcap");
  writeFileSync(file, Buffer.concat([header, ...packets]));

  capture.memStart(tap);
  playCapture("tap", 1, file, 0, false);
  const once = (await captured(tap)).map(({ face, bytes }) => [face, bytes.length, bytes[0]]);
  // Each frame comes back four bytes longer, by its FCS: 60 gives 64 and 99 gives 103. The first
  // byte is the mark that `frameOf` filled in.
  expect(once).toEqual([
    [3, 64, 1],
    [3, 103, 2],
  ]);
  playCapture("tap", 0, file, 1000, true);
  // A file of two frames can pass 1000 only by being repeated. The other port must still stand at
  // the two frames of the first playing, so nothing of the repetition was counted there.
  await until(() => (capture.captureState(tap)?.received[0] ?? 0) > 1000);
  const b = capture.captureState(tap)?.received[1];
  capture.memStop(tap);
  expect(b).toBe(2);
});

test("what a tunnel endpoint answers leaves its port", async () => {
  const tap = handleOf("tap");
  simSet("tap", "traffic.a", "tunnel");
  capture.tunnelEndpointSet(tap, 0, true, [10, 0, 0, 5], 100);
  await sleep(2200);
  const file = join(folder, "sent.pcapng");
  expect(saveSent("tap", 0, file)).toBeGreaterThanOrEqual(5);
  // tshark prints these fields in this order with tabs between them, and leaves a field empty
  // where a frame lacks it. An FCS status of 1 means good.
  const fields = ["vlan.id", "arp.opcode", "icmp.type", "eth.fcs.status"].flatMap((f) => ["-e", f]);
  const seen = execFileSync(
    "tshark",
    ["-r", file, "-o", "eth.check_fcs:TRUE", "-T", "fields", ...fields],
    { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] },
  ).split("\n");
  // The announcement first; then every request is answered in the VLAN it came in.
  expect(seen[0]).toBe("100\t1\t\t1");
  // Such a file can be played in turn.
  const before = capture.statistics(tap)?.counters[10] ?? 0;
  playCapture("tap", 1, file, 0, false);
  // The output ends with a line break, so `split` leaves an empty last piece that is no frame.
  await until(() => (capture.statistics(tap)?.counters[10] ?? 0) >= before + seen.length - 1);
  // An ARP reply has opcode 2 and an echo reply ICMP type 0; both are wanted without a VLAN and in
  // VLAN 100.
  for (const answer of ["\t2\t\t1", "\t\t0\t1", "100\t2\t\t1", "100\t\t0\t1"]) {
    expect(seen).toContain(answer);
  }
});
