/**
 * The packet generator's table as the unit holds it: frame memory, one descriptor and one modifier
 * record for each frame, and the upper bounds of random gaps.
 */

import {
  BRAM_BYTES,
  MAX_FRAME_BYTES,
  MAX_SENT_GAP,
  MAX_SENT_RANDOM_GAP,
  MIN_FRAME_BYTES,
} from "../../core/shared/generatorframe.ts";
import { WORD } from "../../core/shared/pacing.ts";
import type { GeneratorDescriptor } from "../capture.ts";

const MIN_RAW_LENGTH = 16;

export const DESCRIPTOR = 8;
const MODIFIER = 32;
const GAP_MAXIMUM = 4;

const ADDRESS_LENGTH = 4;
const PORT_LENGTH = 2;
const CHECKSUM_LENGTH = 2;

export interface GeneratorTable {
  frames: Uint8Array;
  descriptors: Uint8Array;
  modifiers: Uint8Array;
  /** Null when every gap is fixed: an FPGA without random gaps has no place for the maxima. */
  gapMaxima: Uint8Array | null;
}

/** A field of a frame that changes from one sending to the next; mode 0 leaves it alone. */
interface Field {
  mode: number;
  offset: number;
}

/** What a frame's descriptor and modifier record say of it. */
interface FramePlan {
  data: Uint8Array;
  raw: boolean;
  length: number;
  gap: number;
  gapMax: number;
  portB: boolean;
  badFcs: boolean;
  src: Field;
  dst: Field;
  sport: Field;
  dport: Field;
  /** Offsets of the checksums that the unit recomputes; 0 for none. */
  ck1: number;
  ck2: number;
}

/** Null when a frame breaks a rule of the table. */
export function encodeTable(rows: readonly GeneratorDescriptor[]): GeneratorTable | null {
  const frames = Buffer.alloc(BRAM_BYTES);
  // The descriptor of zeros behind the last frame ends the table.
  const descriptors = Buffer.alloc((rows.length + 1) * DESCRIPTOR);
  const modifiers = Buffer.alloc(rows.length * MODIFIER);
  const gapMaxima = Buffer.alloc(rows.length * GAP_MAXIMUM);
  let word = 0;
  let random = false;

  for (const [i, row] of rows.entries()) {
    const plan = planFrame(row);
    if (!isSound(plan) || word * WORD + plan.length > BRAM_BYTES) return null;
    frames.set(plan.data, word * WORD);
    writeDescriptor(descriptors.subarray(i * DESCRIPTOR), plan, word);
    writeModifier(modifiers.subarray(i * MODIFIER), plan);
    gapMaxima.writeUInt32LE(plan.gapMax, i * GAP_MAXIMUM);
    random ||= plan.gapMax > plan.gap;
    word += Math.ceil(plan.length / WORD);
  }
  return {
    frames: frames.subarray(0, word * WORD),
    descriptors,
    modifiers,
    gapMaxima: random ? gapMaxima : null,
  };
}

function planFrame(row: GeneratorDescriptor): FramePlan {
  const data = row.data ?? new Uint8Array();
  const raw = Boolean(row.rawPreamble);
  const field = (mode = 0, offset = 0): Field =>
    raw || (mode & 3) === 0 ? { mode: 0, offset: 0 } : { mode: mode & 3, offset };
  const src = field(row.srcMode, row.srcOffset);
  const dst = field(row.dstMode, row.dstOffset);
  const sport = field(row.sportMode, row.sportOffset);
  const dport = field(row.dportMode, row.dportOffset);
  const addressMoves = src.mode !== 0 || dst.mode !== 0;
  const anythingMoves = addressMoves || sport.mode !== 0 || dport.mode !== 0;
  return {
    data,
    raw,
    length: raw ? data.length : Math.max(data.length, MIN_FRAME_BYTES),
    gap: words(row.gapWords, MAX_SENT_GAP),
    gapMax: words(row.gapMaxWords, MAX_SENT_RANDOM_GAP),
    portB: Boolean(row.port),
    badFcs: Boolean(row.badFcs) && !raw,
    src,
    dst,
    sport,
    dport,
    ck1: addressMoves ? (row.ck1Offset ?? 0) : 0,
    ck2: anythingMoves ? (row.ck2Offset ?? 0) : 0,
  };
}

function words(count = 0, max: number): number {
  return Math.min(Math.max(Math.round(count), 0), max);
}

function isSound({ data, raw, length, src, dst, sport, dport, ck1, ck2 }: FramePlan): boolean {
  const inside = (offset: number, size: number) =>
    offset > 0 && offset % 2 === 0 && offset + size <= data.length;
  const field = ({ mode, offset }: Field, size: number) => mode === 0 || inside(offset, size);
  const checksum = (offset: number) => offset === 0 || inside(offset, CHECKSUM_LENGTH);
  return (
    data.length >= (raw ? MIN_RAW_LENGTH : 1) &&
    length <= MAX_FRAME_BYTES &&
    field(src, ADDRESS_LENGTH) &&
    field(dst, ADDRESS_LENGTH) &&
    field(sport, PORT_LENGTH) &&
    field(dport, PORT_LENGTH) &&
    checksum(ck1) &&
    checksum(ck2)
  );
}

function writeDescriptor(into: Buffer, plan: FramePlan, word: number): void {
  const randomGap = plan.gapMax > plan.gap;
  // The gap has 35 bits, more than the bit operators carry.
  const gapHigh = Math.floor(plan.gap / 2 ** 32);
  into[0] = plan.length & 0xff;
  into[1] = 0x80 | (randomGap ? 0x40 : 0) | (plan.length >> 8);
  into[2] = word & 0xff;
  into[3] = (word >> 8) | (gapHigh << 3) | (plan.portB ? 0x40 : 0) | (plan.raw ? 0x80 : 0);
  into.writeUInt32LE(plan.gap % 2 ** 32, 4);
}

function writeModifier(into: Buffer, plan: FramePlan): void {
  const data = Buffer.from(plan.data.buffer, plan.data.byteOffset, plan.data.length);
  const place = (at: number, { mode, offset }: Field) =>
    into.writeUInt16LE((offset & 0x3fff) | (mode << 14), at);
  const address = (at: number, { mode, offset }: Field) =>
    into.writeUInt32LE(mode === 0 ? 0 : data.readUInt32BE(offset), at);
  const port = (at: number, { mode, offset }: Field) =>
    into.writeUInt16LE(mode === 0 ? 0 : data.readUInt16BE(offset), at);

  place(0, plan.src);
  place(2, plan.dst);
  place(4, { offset: plan.ck1, mode: plan.badFcs ? 1 : 0 });
  place(6, { offset: plan.ck2, mode: 0 });
  address(8, plan.src);
  address(12, plan.dst);
  place(16, plan.sport);
  place(18, plan.dport);
  port(20, plan.sport);
  port(22, plan.dport);
}
