/**
 * The reader of what a unit sends beside its frames. It is fed runs of whole blocks, joins the two
 * streams that the driver hands over in pieces, and keeps the latest figures of each pipe.
 */

import {
  ENHANCED_PACKET,
  INTERFACE_STATISTICS,
  SHORTEST_BLOCK,
  SHORTEST_PACKET,
} from "../../core/shared/pcapng.ts";
import { DETECTOR_INTERFACES, figuresOf, statisticsOf } from "./blocks.ts";
import { emptyPort, keepFigure, keepStatistics, pictureOf, type StreamPicture } from "./pipes.ts";

/** The driver's record around a piece of one of the two streams. */
const SECTION_BLOCK = 0x804b5601;
const SECTION_HEAD = 20;

const DETECTOR_STREAM = 1;
const EYE_STREAM = 2;
/** Something was lost in front of the piece: its stream starts over at its next block. */
const LOST = 0x0200;

const MB_BLOCK_MAX = 65536;
/** The Link Scope's bytes are kept up to here for a reader that may come. */
const EYE_KEEP_MAX = 4 * 1024 * 1024;

const NOTHING = Buffer.alloc(0);

export class StreamLink {
  /** Pipe 1, then pipe 2. */
  readonly ports = [emptyPort(1), emptyPort(2)] as const;
  /** Section records accepted so far. */
  sections = 0;

  /** The detector's stream behind its last whole block. */
  mbAcc: Buffer = NOTHING;
  /** Whether `mbAcc` begins with a block. */
  mbSync = false;
  mbResyncs = 0;

  /** The Link Scope's stream since it was last taken. */
  eyeParts: Buffer[] = [];
  eyeBytes = 0;
  /** Bytes in front of the kept ones were lost. */
  eyeGap = false;

  /** Takes a run of whole blocks; what is malformed is counted and passed over. */
  feed(run: Uint8Array): void {
    const data = new DataView(run.buffer, run.byteOffset, run.byteLength);
    let at = 0;
    while (data.byteLength - at >= SHORTEST_BLOCK) {
      const total = data.getUint32(at + 4, true);
      if (total < SHORTEST_BLOCK || total % 4 !== 0 || total > data.byteLength - at) {
        this.#fault();
        return;
      }
      this.#block(new DataView(run.buffer, run.byteOffset + at, total));
      at += total;
    }
  }

  /** The Link Scope bytes since the last take, and whether some were lost before them. */
  takeEye(): { data: Buffer; gap: boolean } {
    const taken = { data: Buffer.concat(this.eyeParts), gap: this.eyeGap };
    this.eyeParts = [];
    this.eyeBytes = 0;
    this.eyeGap = false;
    return taken;
  }

  link(): StreamPicture {
    const [first, second] = this.ports;
    return { ports: [pictureOf(first), pictureOf(second)] };
  }

  /** A fault that belongs to no pipe counts in the first one. */
  #fault(): void {
    this.ports[0].bad++;
  }

  #block(block: DataView): void {
    const type = block.getUint32(0, true);
    if (type === SECTION_BLOCK) this.#section(block);
    else if (type === INTERFACE_STATISTICS) this.#statistics(block);
    else if (type === ENHANCED_PACKET && carriesFigures(block)) this.#detector(block);
  }

  #statistics(block: DataView): void {
    const found = statisticsOf(block);
    if (!found) {
      this.#fault();
      return;
    }
    keepStatistics(this.ports[found.port], found.latch);
  }

  #detector(block: DataView): void {
    const { figures, whole } = figuresOf(block);
    for (const figure of figures) keepFigure(this.ports[figure.port], figure);
    if (!whole) this.#fault();
  }

  #section(block: DataView): void {
    const total = block.byteLength;
    const fits =
      total >= SECTION_HEAD + 4 &&
      block.getUint32(total - 4, true) === total &&
      block.getUint32(16, true) === total - SECTION_HEAD - 4;
    if (!fits) {
      this.#fault();
      return;
    }
    this.sections++;
    const marks = block.getUint32(8, true);
    const lost = (marks & LOST) !== 0;
    const length = total - SECTION_HEAD - 4;
    const piece = Buffer.from(block.buffer, block.byteOffset + SECTION_HEAD, length);
    const stream = marks & 0xff;
    if (stream === DETECTOR_STREAM) this.#joinDetector(piece, lost);
    else if (stream === EYE_STREAM) this.#joinEye(piece, lost);
  }

  #joinEye(piece: Buffer, lost: boolean): void {
    if (lost) {
      this.eyeParts = [];
      this.eyeBytes = 0;
      this.eyeGap = true;
    }
    this.eyeParts.push(Buffer.from(piece));
    this.eyeBytes += piece.length;
    while (this.eyeBytes > EYE_KEEP_MAX && this.eyeParts.length > 1) {
      this.eyeBytes -= this.eyeParts.shift()?.length ?? 0;
    }
  }

  /**
   * The driver also marks the pieces that begin with a block, but a capture start that flushes the
   * unit's queue leaves the mark on the wrong word for good. Only a block's shape tells its place.
   */
  #joinDetector(piece: Buffer, lost: boolean): void {
    if (lost) {
      this.mbAcc = NOTHING;
      this.mbSync = false;
    }
    const joined = this.mbAcc.length === 0 ? piece : Buffer.concat([this.mbAcc, piece]);
    const start = this.mbSync ? 0 : findBlock(joined);
    this.mbSync = start !== null;
    const rest =
      start === null ? cutBack(joined) : joined.subarray(this.#takeBlocks(joined, start));
    // A copy: what is left over must not hold the whole run in memory.
    this.mbAcc = Buffer.from(rest);
  }

  /** Answers where the bytes not taken begin. */
  #takeBlocks(joined: Buffer, start: number): number {
    let at = start;
    while (joined.length - at >= 8) {
      const total = joined.readUInt32LE(at + 4);
      const isBlock = joined.readUInt32LE(at) === ENHANCED_PACKET && plausible(total);
      const isWhole = total <= joined.length - at;
      // Moving on by the length of a block that lost some of it would cost the next one too.
      const isCut = isBlock && isWhole && joined.readUInt32LE(at + total - 4) !== total;
      if (!isBlock || isCut) {
        this.mbSync = false;
        this.mbResyncs++;
        this.#fault();
        return at + 4;
      }
      if (!isWhole) break;
      this.feed(joined.subarray(at, at + total));
      at += total;
    }
    return at;
  }
}

/** Where the first whole block of the detector's stream begins, by its shape alone. */
function findBlock(bytes: Buffer): number | null {
  for (let at = 0; at + SHORTEST_PACKET <= bytes.length; at += 4) {
    if (bytes.readUInt32LE(at) !== ENHANCED_PACKET) continue;
    const total = bytes.readUInt32LE(at + 4);
    if (!plausible(total) || !DETECTOR_INTERFACES.includes(bytes.readUInt32LE(at + 8))) continue;
    if (at + total > bytes.length) return null;
    if (bytes.readUInt32LE(at + total - 4) === total) return at;
  }
  return null;
}

function plausible(total: number): boolean {
  return total >= SHORTEST_PACKET && total % 4 === 0 && total <= MB_BLOCK_MAX;
}

/** Bounds what is searched again: a block that has begun lies within its greatest length. */
function cutBack(bytes: Buffer): Buffer {
  return bytes.length > 2 * MB_BLOCK_MAX ? bytes.subarray(-MB_BLOCK_MAX) : bytes;
}

/** Whether a packet block carries a detector's figures and no frame. */
function carriesFigures(block: DataView): boolean {
  return (
    block.byteLength >= SHORTEST_PACKET && DETECTOR_INTERFACES.includes(block.getUint32(8, true))
  );
}
