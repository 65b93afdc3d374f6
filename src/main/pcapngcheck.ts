/**
 * Reads a unit's capture as it arrives: whether the stream is well formed, and whether its packets
 * are the frames that were sent. It keeps pace with a full wire, so nothing here makes an object for
 * a packet, and it never holds more of the stream than one block.
 */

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
  SIMPLE_PACKET,
  ticksPerSecond,
} from "../core/shared/pcapng.ts";
import { Cycle } from "./pcapngcheck/cycle.ts";
import { Findings } from "./pcapngcheck/findings.ts";
import { Stamps } from "./pcapngcheck/stamps.ts";

/** A length beyond this is damage: waiting for its end would swallow the rest of the capture. */
const LARGEST_BLOCK = 1 << 20;
/** A block's length, once more at its end. */
const TRAILER = 4;

export interface CheckOptions {
  /**
   * The stream of a memory capture: packet blocks and nothing else, stamped in nanoseconds since
   * the epoch.
   */
  readonly bare?: boolean;
  /** What every frame of this round begins with; others are left from an earlier one. */
  readonly tag?: Uint8Array;
}

/** What became of the stream so far. */
export interface CheckResult {
  readonly bytes: number;
  readonly blocks: number;
  readonly sections: number;
  readonly interfaces: number;
  /** Packets of this round. */
  readonly packets: number;
  /** In the order in which each interface first came up. */
  readonly perInterface: readonly { readonly iface: number; readonly packets: number }[];
  /** By the length on the wire, ascending. */
  readonly lengths: readonly { readonly length: number; readonly packets: number }[];
  /** Packets of earlier rounds, which are looked at no further. */
  readonly foreign: number;
  readonly foreignBytes: number;
  readonly leading: number;
  readonly matched: number;
  readonly mismatched: number;
  readonly fcsKept: boolean | null;
  readonly fcsBad: number;
  readonly tsSpanNs: number;
  readonly openingGapNs: number;
  readonly medianGapNs: number;
  readonly maxGapNs: number;
  readonly worstGapAt: number;
  readonly tsBackwards: number;
  readonly tsOutliers: number;
  readonly gapsSampled: number;
  /** Bytes of a block that is not whole yet. */
  readonly trailing: number;
  readonly errors: number;
  readonly problems: readonly string[];
}

export class PcapngCheck {
  /** Bytes fed so far. */
  bytes = 0;
  /** Packets of this round. */
  packets = 0;

  /** The bytes in front of the next block. */
  #walked = 0;
  /** The block that the last chunk ended in. */
  #tail: Buffer = Buffer.alloc(0);
  #blocks = 0;
  #sections = 0;
  /** The ticks per second of each interface described. */
  readonly #ticks: bigint[] = [];
  readonly #perInterface = new Map<number, number>();
  readonly #lengths = new Map<number, number>();
  #foreign = 0;
  #foreignBytes = 0;

  readonly #findings = new Findings();
  readonly #stamps = new Stamps();
  readonly #cycle: Cycle;
  readonly #bare: boolean;
  readonly #tag: Uint8Array;

  /** The frames are those of the generator's table, in its order; without any, none are compared. */
  constructor(
    frames: readonly Uint8Array[] = [],
    { bare = false, tag = Buffer.alloc(0) }: CheckOptions = {},
  ) {
    this.#cycle = new Cycle(frames, this.#findings);
    this.#bare = bare;
    this.#tag = tag;
  }

  push(chunk: Buffer): void {
    this.bytes += chunk.length;
    if (this.#tail.length === 0) {
      this.#walk(chunk);
      return;
    }
    const block = this.#tailWith(chunk);
    const taken = block.length - this.#tail.length;
    if (this.#walk(block)) this.#walk(chunk.subarray(taken));
  }

  /** The block that was cut, with as much of the chunk as it goes on for. */
  #tailWith(chunk: Buffer): Buffer {
    const head = Buffer.concat([this.#tail, chunk.subarray(0, SHORTEST_BLOCK)]);
    const length = head.length < SHORTEST_BLOCK ? 0 : head.readUInt32LE(4);
    const missing = Math.max(length, SHORTEST_BLOCK) - this.#tail.length;
    return Buffer.concat([this.#tail, chunk.subarray(0, missing)]);
  }

  /** Reads the blocks and keeps what is left; whether it took everything. */
  #walk(bytes: Buffer): boolean {
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    let at = 0;
    while (at + SHORTEST_BLOCK <= bytes.length) {
      const length = view.getUint32(at + 4, true);
      if (length < SHORTEST_BLOCK || length % 4 !== 0 || length > LARGEST_BLOCK) {
        this.#lose(this.#walked + at, view.getUint32(at, true), length);
        return false;
      }
      if (at + length > bytes.length) break;
      this.#block(bytes, view, at, length);
      at += length;
    }
    this.#walked += at;
    this.#tail = Buffer.from(bytes.subarray(at));
    return this.#tail.length === 0;
  }

  /** The next chunk may begin with a block again. */
  #lose(at: number, type: number, length: number): void {
    this.#findings.fail(
      `block framing lost at byte ${at} (type 0x${type.toString(16)}, length ${length})`,
    );
    this.#tail = Buffer.alloc(0);
    this.#walked = this.bytes;
  }

  #block(bytes: Buffer, view: DataView, at: number, length: number): void {
    const trailing = view.getUint32(at + length - TRAILER, true);
    if (trailing !== length) {
      this.#findings.fail(`block ${this.#blocks}: trailing length ${trailing} != ${length}`);
    }
    this.#blocks++;
    switch (view.getUint32(at, true)) {
      case ENHANCED_PACKET:
        this.#packet(bytes, view, at, length);
        break;
      case SECTION_HEADER:
        this.#sections++;
        if (view.getUint32(at + 8, true) !== BYTE_ORDER_MAGIC) {
          this.#findings.fail("section header byte-order magic is not 0x1a2b3c4d");
        }
        break;
      case INTERFACE_DESCRIPTION:
        if (this.#sections === 0) {
          this.#findings.fail("interface description before any section header");
        }
        this.#ticks.push(ticksPerSecond(view, at + 16, at + length - TRAILER, true));
        break;
      case SIMPLE_PACKET:
        this.#findings.fail("simple packet block in a device capture");
        break;
    }
  }

  #packet(bytes: Buffer, view: DataView, at: number, length: number): void {
    const room = length - PACKET_HEAD - TRAILER;
    if (room < 0) {
      this.#findings.fail("enhanced packet block shorter than its header");
      return;
    }
    const captured = view.getUint32(at + 20, true);
    const start = at + PACKET_HEAD;
    if (captured <= room && this.#isForeign(bytes, start, captured)) {
      this.#foreign++;
      this.#foreignBytes += captured;
      return;
    }
    const number = ++this.packets;
    const iface = view.getUint32(at + 8, true);
    countUp(this.#perInterface, iface);
    if (!this.#bare && iface >= this.#ticks.length) {
      this.#findings.fail(`packet on interface ${iface}, which was never described`);
    }
    const original = view.getUint32(at + 24, true);
    if (captured > original) {
      this.#findings.fail(`packet ${number}: capture length ${captured} > original ${original}`);
    }
    if (captured === 0 || captured > room) {
      this.#findings.fail(`packet ${number}: capture length ${captured} does not fit its block`);
      return;
    }
    if (captured < original) {
      this.#findings.fail(
        `packet ${number}: sliced (${captured} of ${original}) - nothing asked for slicing`,
      );
    }
    this.#stamp(number, iface, view.getUint32(at + 12, true), view.getUint32(at + 16, true));
    countUp(this.#lengths, original);
    this.#cycle.take(number, bytes, start, captured);
  }

  #isForeign(bytes: Buffer, start: number, captured: number): boolean {
    const tag = this.#tag;
    if (captured < tag.length) return false;
    for (let i = 0; i < tag.length; i++) if (bytes[start + i] !== tag[i]) return true;
    return false;
  }

  #stamp(number: number, iface: number, high: number, low: number): void {
    const perSecond = this.#ticks[iface] ?? (this.#bare ? NS_PER_SECOND : DEFAULT_TICKS);
    if (perSecond === NS_PER_SECOND) {
      this.#stamps.take(number, high, low);
    } else {
      const ns = nanoseconds((BigInt(high) << 32n) | BigInt(low), perSecond);
      this.#stamps.take(number, Number(ns >> 32n), Number(ns & 0xffff_ffffn));
    }
  }

  result(): CheckResult {
    const { leading, matched, mismatched, fcsKept, fcsBad } = this.#cycle;
    const stamps = this.#stamps;
    return {
      bytes: this.bytes,
      blocks: this.#blocks,
      sections: this.#sections,
      interfaces: this.#ticks.length,
      packets: this.packets,
      perInterface: Array.from(this.#perInterface, ([iface, packets]) => ({ iface, packets })),
      lengths: Array.from(this.#lengths, ([length, packets]) => ({ length, packets })).sort(
        (a, b) => a.length - b.length,
      ),
      foreign: this.#foreign,
      foreignBytes: this.#foreignBytes,
      leading,
      matched,
      mismatched,
      fcsKept,
      fcsBad,
      tsSpanNs: stamps.spanNs,
      openingGapNs: stamps.openingGapNs,
      medianGapNs: stamps.medianGapNs,
      maxGapNs: stamps.maxGapNs,
      worstGapAt: stamps.worstGapAt,
      tsBackwards: stamps.backwards,
      tsOutliers: stamps.outliers,
      gapsSampled: stamps.sampled,
      trailing: this.#tail.length,
      errors: this.#findings.errors,
      problems: this.#findings.problems,
    };
  }
}

function countUp(counts: Map<number, number>, key: number): void {
  counts.set(key, (counts.get(key) ?? 0) + 1);
}
