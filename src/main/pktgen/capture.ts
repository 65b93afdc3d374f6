/** Turns a capture file, classic pcap or pcapng, into frames that the generator can replay. */

import { MAX_FRAME_BYTES, MAX_READ_FRAMES } from "../../core/shared/generatorframe.ts";
import {
  BYTE_ORDER_MAGIC,
  DEFAULT_TICKS,
  ENHANCED_PACKET,
  INTERFACE_DESCRIPTION,
  NS_PER_SECOND,
  nanoseconds,
  PACKET_HEAD,
  SECTION_HEADER,
  SHORTEST_BLOCK,
  SHORTEST_PACKET,
  SIMPLE_PACKET,
  ticksPerSecond,
} from "../../core/shared/pcapng.ts";
import { wording } from "../../core/shared/wording.ts";
import { hasTrailingFcs, preambleBytes, withoutFcs } from "./frame.ts";

export interface CapturedFrame {
  data: Uint8Array;
  tsNs: bigint;
  preamble: number;
  /** The capture interface it was recorded on, where the file tells. */
  iface?: number;
}

export interface CaptureReadResult {
  frames: CapturedFrame[];
  /** Packets passed over because they were sliced, empty or too long. */
  skipped: number;
  /** Empty, or why there are no frames. */
  error: string;
  /** How many interfaces a pcapng file describes. */
  ifaces?: number;
}

/** Loopbacks, PPP, IP without a link, Wi-Fi, and what Linux captures on all its interfaces at once. */
const NOT_ETHERNET: ReadonlySet<number | undefined> = new Set([
  ...[0, 9, 12, 14, 101, 105, 108, 113, 119, 127, 163, 192, 228, 229, 276],
]);

/** No capture program writes longer packets: beyond this, a length is damage. */
const MAX_PACKET_BYTES = 0x40000;

/** What follows from a file's first four bytes, read as little endian. */
const PCAP_KINDS: ReadonlyMap<number, { little: boolean; nsPerTick: bigint }> = new Map([
  [0xa1b2c3d4, { little: true, nsPerTick: 1000n }],
  [0xa1b23c4d, { little: true, nsPerTick: 1n }],
  [0xd4c3b2a1, { little: false, nsPerTick: 1000n }],
  [0x4d3cb2a1, { little: false, nsPerTick: 1n }],
]);

/** A damaged record ends the reading; what was read before it is kept. */
export function readCapture(bytes: Uint8Array): CaptureReadResult {
  const refuse = (error: string) => ({ frames: [], skipped: 0, error });
  if (bytes.length < 24) return refuse(wording("Not a capture file"));
  const file = new CaptureReader(bytes);
  const magic = file.view.getUint32(0, true);
  const pcap = PCAP_KINDS.get(magic);
  if (pcap) readPcap(file, pcap.little, pcap.nsPerTick);
  else if (magic === SECTION_HEADER) readPcapng(file);
  else return refuse(wording("Not a pcap or pcapng file"));

  const { frames, skipped, ifaces } = file;
  if (frames.length === 0) return { frames, skipped, ifaces, error: whyNone(file) };
  settlePreambles(frames);
  for (const frame of frames) {
    if (frame.preamble === 0 && hasTrailingFcs(frame.data)) frame.data = withoutFcs(frame.data);
  }
  return { frames, skipped, ifaces, error: "" };
}

function whyNone({ skipped, foreign }: CaptureReader): string {
  if (skipped === 0) return wording("No frames found in the file");
  if (foreign === skipped) return wording("No Ethernet frames in this file");
  return wording(
    "Every frame in this file is sliced or oversized: the generator can only replay complete frames of at most 16383 bytes",
  );
}

interface Packet {
  at: number;
  captured: number;
  original: number;
  /** The bytes there are for it. */
  room: number;
  tsNs: bigint;
  iface?: number;
  /** What the capture says that it is of; missing where it does not say. */
  linkType: number | undefined;
}

class CaptureReader {
  readonly frames: CapturedFrame[] = [];
  readonly view: DataView;
  skipped = 0;
  /** Those of the skipped that are no Ethernet frames: sent as such, they could go anywhere. */
  foreign = 0;
  ifaces: number | undefined;

  constructor(private readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  /** Whether a record that starts here, with so many bytes before its content, can be read. */
  hasNext(at: number, headBytes: number): boolean {
    return this.bytes.length - at >= headBytes && this.frames.length < MAX_READ_FRAMES;
  }

  /** A sliced frame is never replayed cut short. Only an FCS may be missing from the file. */
  take({ at, captured, original, room, tsNs, iface, linkType }: Packet): void {
    if (NOT_ETHERNET.has(linkType)) {
      this.skipped += 1;
      this.foreign += 1;
      return;
    }
    const complete = captured === original || captured === original - 4;
    if (!complete || captured < 1 || captured > MAX_FRAME_BYTES || captured > room) {
      this.skipped += 1;
      return;
    }
    // A copy: the file's bytes, of up to 256 MiB, can go.
    const data = new Uint8Array(this.bytes.subarray(at, at + captured));
    this.frames.push({ data, tsNs, preamble: 0, ...(iface !== undefined && { iface }) });
  }
}

function readPcap(file: CaptureReader, little: boolean, nsPerTick: bigint): void {
  const { view } = file;
  const word = (at: number) => view.getUint32(at, little);
  const linkType = word(20) & 0xffff; // the other bits tell of the FCS
  let at = 24;
  while (file.hasNext(at, 16)) {
    const captured = word(at + 8);
    const room = view.byteLength - at - 16;
    if (captured > MAX_PACKET_BYTES || captured > room) return;
    const tsNs = BigInt(word(at)) * NS_PER_SECOND + BigInt(word(at + 4)) * nsPerTick;
    file.take({ at: at + 16, captured, original: word(at + 12), room, tsNs, linkType });
    at += 16 + captured;
  }
}

function readPcapng(file: CaptureReader): void {
  const { view } = file;
  let little = true;
  /** The interfaces of the section. */
  let faces: { readonly ticks: bigint; readonly linkType: number }[] = [];
  const word = (at: number) => view.getUint32(at, little);
  file.ifaces = 0;

  let at = 0;
  while (file.hasNext(at, SHORTEST_BLOCK)) {
    if (word(at) === SECTION_HEADER) {
      little = view.getUint32(at + 8, false) !== BYTE_ORDER_MAGIC;
      faces = [];
    }
    const length = word(at + 4);
    if (length < SHORTEST_BLOCK || length % 4 !== 0 || at + length > view.byteLength) return;
    const type = word(at);
    if (type === INTERFACE_DESCRIPTION && length >= 20) {
      file.ifaces += 1;
      faces.push({
        ticks: ticksPerSecond(view, at + 16, at + length - 4, little),
        linkType: view.getUint16(at + 8, little),
      });
    } else if (type === ENHANCED_PACKET && length >= SHORTEST_PACKET) {
      const iface = word(at + 8);
      const ticks = (BigInt(word(at + 12)) << 32n) | BigInt(word(at + 16));
      file.take({
        at: at + PACKET_HEAD,
        captured: word(at + 20),
        original: word(at + 24),
        room: length - SHORTEST_PACKET,
        tsNs: nanoseconds(ticks, faces[iface]?.ticks ?? DEFAULT_TICKS),
        iface,
        linkType: faces[iface]?.linkType,
      });
    } else if (type === SIMPLE_PACKET && length >= 16) {
      const original = word(at + 8);
      const room = length - 16;
      const linkType = faces[0]?.linkType; // it is always of the first one
      file.take({ at: at + 12, captured: original, original, room, tsNs: 0n, linkType });
    }
    at += length;
  }
}

/**
 * Decided for the file as a whole, so that a payload which merely begins like a preamble is not
 * read as one.
 */
function settlePreambles(frames: readonly CapturedFrame[]): void {
  const found = frames.map(({ data }) => preambleBytes(data));
  if (found.filter((count) => count > 0).length * 4 < frames.length * 3) return;
  for (const [index, frame] of frames.entries()) frame.preamble = found[index] ?? 0;
}
