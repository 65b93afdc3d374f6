/**
 * Frames in and out of the simulated wires. The library reads and writes plain records: the offset
 * in ns (u64), the length (u32), flags (u32), the bytes without FCS, padding to 8 bytes.
 */

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import {
  DEFAULT_TICKS,
  ENHANCED_PACKET,
  INTERFACE_DESCRIPTION,
  nanoseconds,
  PACKET_HEAD,
  SECTION_HEADER,
  SHORTEST_BLOCK,
  ticksPerSecond,
} from "../src/core/shared/pcapng.ts";
import { simPlay, simSent } from "./library.ts";

const BAD_FCS = 1;
const HEADER = 16;
const MICROSECONDS = 0xa1b2_c3d4;
const NANOSECONDS = 0xa1b2_3c4d;
const ETHERNET = 1;

export interface WireFrame {
  /** ns since the first one. */
  at: bigint;
  badFcs: boolean;
  bytes: Buffer;
}

/** Reads a capture in the classic format, of either byte order and resolution. */
function readPcap(file: Buffer): WireFrame[] {
  const magics = [MICROSECONDS, NANOSECONDS];
  const little = file.length >= 24 && magics.includes(file.readUInt32LE(0));
  if (!little && !(file.length >= 24 && magics.includes(file.readUInt32BE(0)))) {
    throw new Error("not a classic pcap file");
  }
  const u32 = (at: number) => (little ? file.readUInt32LE(at) : file.readUInt32BE(at));
  if ((u32(20) & 0xffff) !== ETHERNET) throw new Error("the capture holds no Ethernet frames");
  const unit = u32(0) === NANOSECONDS ? 1n : 1000n;

  const frames: WireFrame[] = [];
  let first: bigint | undefined;
  for (let at = 24; at + 16 <= file.length; ) {
    const time = BigInt(u32(at)) * 1_000_000_000n + BigInt(u32(at + 4)) * unit;
    const length = u32(at + 8);
    const bytes = file.subarray(at + 16, at + 16 + length);
    if (bytes.length < length) throw new Error("the capture ends inside a frame");
    first ??= time;
    frames.push({ at: time - first, badFcs: false, bytes });
    at += 16 + length;
  }
  return frames;
}

/** Reads a pcapng file of this machine's byte order, such as captures and what `saveSent` writes. */
export function readPcapng(file: Buffer): WireFrame[] {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  const word = (at: number) => view.getUint32(at, true);
  const rates: bigint[] = [];
  const frames: WireFrame[] = [];
  let first: bigint | undefined;
  for (let at = 0, length = 0; at + SHORTEST_BLOCK <= file.length; at += length) {
    length = word(at + 4);
    if (length < SHORTEST_BLOCK || at + length > file.length)
      throw new Error("the capture ends inside a block");
    if (word(at) === INTERFACE_DESCRIPTION)
      rates.push(ticksPerSecond(view, at + 16, at + length - 4, true));
    if (word(at) !== ENHANCED_PACKET || word(at + 20) === 0) continue;
    const ticks = (BigInt(word(at + 12)) << 32n) | BigInt(word(at + 16));
    const time = nanoseconds(ticks, rates[word(at + 8)] ?? DEFAULT_TICKS);
    first ??= time;
    const bytes = file.subarray(at + PACKET_HEAD, at + PACKET_HEAD + word(at + 20));
    frames.push({ at: time - first, badFcs: false, bytes: withoutFcs(bytes) });
  }
  return frames;
}

/** A frame played with the checksum of its file would get a second one. */
function withoutFcs(frame: Buffer): Buffer {
  const end = frame.length - 4;
  const hasFcs = end >= 60 && crc32(frame.subarray(0, end)) === frame.readUInt32LE(end);
  return hasFcs ? frame.subarray(0, end) : frame;
}

const padded = (length: number, to: number) => Math.ceil(length / to) * to;

function writeRecords(frames: WireFrame[]): Buffer {
  const records = frames.map(({ at, badFcs, bytes }) => {
    const record = Buffer.alloc(HEADER + padded(bytes.length, 8));
    record.writeBigUInt64LE(at, 0);
    record.writeUInt32LE(bytes.length, 8);
    record.writeUInt32LE(badFcs ? BAD_FCS : 0, 12);
    bytes.copy(record, HEADER);
    return record;
  });
  return Buffer.concat(records);
}

function readRecords(file: Buffer): WireFrame[] {
  const frames: WireFrame[] = [];
  for (let at = 0; at < file.length; ) {
    const length = file.readUInt32LE(at + 8);
    frames.push({
      at: file.readBigUInt64LE(at),
      badFcs: (file.readUInt32LE(at + 12) & BAD_FCS) !== 0,
      bytes: file.subarray(at + HEADER, at + HEADER + length),
    });
    at += HEADER + padded(length, 8);
  }
  return frames;
}

function block(type: number, body: Buffer): Buffer {
  const out = Buffer.alloc(SHORTEST_BLOCK + padded(body.length, 4));
  out.writeUInt32LE(type, 0);
  out.writeUInt32LE(out.length, 4);
  body.copy(out, 8);
  out.writeUInt32LE(out.length, out.length - 4);
  return out;
}

/** One Ethernet interface with ns time stamps, whose frames carry their FCS. */
function writePcapng(frames: WireFrame[]): Buffer {
  const section = Buffer.from("4d3c2b1a01000000ffffffffffffffff", "hex");
  const options = "0900010009000000" + "0d00010004000000" + "00000000";
  const face = Buffer.from(`0100000000000400${options}`, "hex");
  const packets = frames.map(({ at, badFcs, bytes }) => {
    const body = Buffer.alloc(20 + bytes.length + 4);
    body.writeUInt32LE(Number(at >> 32n), 4);
    body.writeUInt32LE(Number(at & 0xffff_ffffn), 8);
    body.writeUInt32LE(bytes.length + 4, 12);
    body.writeUInt32LE(bytes.length + 4, 16);
    bytes.copy(body, 20);
    const sum = crc32(bytes);
    body.writeUInt32LE((badFcs ? ~sum : sum) >>> 0, 20 + bytes.length);
    return block(ENHANCED_PACKET, body);
  });
  return Buffer.concat([
    block(SECTION_HEADER, section),
    block(INTERFACE_DESCRIPTION, face),
    ...packets,
  ]);
}

function withRecordFile<T>(use: (path: string) => T): T {
  const folder = mkdtempSync(join(tmpdir(), "kelvane-frames-"));
  try {
    return use(join(folder, "frames"));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Plays a capture file onto the wire into a port; a rate of 0 keeps its times. */
export function playCapture(
  unit: string,
  port: number,
  file: string,
  rate: number,
  loop: boolean,
): void {
  const capture = readFileSync(file);
  const isNew = capture.length >= SHORTEST_BLOCK && capture.readUInt32LE(0) === SECTION_HEADER;
  playFrames(unit, port, isNew ? readPcapng(capture) : readPcap(capture), rate, loop ? 0 : 1);
}

export function playFrames(
  unit: string,
  port: number,
  frames: WireFrame[],
  rate = 0,
  loops = 1,
): void {
  withRecordFile((path) => {
    writeFileSync(path, writeRecords(frames));
    simPlay(unit, port, path, rate, loops);
  });
}

/** What left a port since the last call. */
export const sentFrames = (unit: string, port: number): WireFrame[] =>
  withRecordFile((path) => {
    simSent(unit, port, path);
    return readRecords(readFileSync(path));
  });

/** Writes what left a port since the last call as a capture file; the answer counts the frames. */
export function saveSent(unit: string, port: number, file: string): number {
  const frames = sentFrames(unit, port);
  writeFileSync(file, writePcapng(frames));
  return frames.length;
}
