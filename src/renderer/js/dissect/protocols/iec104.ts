/*
 * Splits a TCP segment into IEC 104 units, a layer for each, and shows the ASDU of an I-format
 * unit as a further layer. The walk goes from unit to unit by the length byte, as reading one
 * answers where the next begins. The low bits of the first control byte give the format, which
 * decides whether counters or a function are shown. What the walk leaves over, such as a cut
 * header or bytes without the start mark, is handed on as data.
 */
import { hex, le16, type Names, named, nameOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { lnum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Telecontrol over TCP: IEC 60870-5-104. Least significant byte first.
//
//  APCI  0x68 | length 1 | control 4 | ASDU …
//  ASDU  type 1 | number 1 | cause 1 | originator 1 | address 2 | object address 3 | element …

const START = 0x68;
const HEADER = 6;
/**
 * The length byte leaves out itself and the start byte, so a unit of 6 bytes has length 4.
 */
const COUNTED_FROM = 2;
const ASDU_HEADER = 6;
const OBJECT_ADDRESS = 3;
/**
 * Bounds the layers that one segment can make.
 */
const MOST_APDUS = 8;
const INTERROGATION = 100;
const STATION = 20;

const U_FUNCTION: Names = new Map([
  [0x07, "STARTDT act"],
  [0x0b, "STARTDT con"],
  [0x13, "STOPDT act"],
  [0x23, "STOPDT con"],
  [0x43, "TESTFR act"],
  [0x83, "TESTFR con"],
]);

const IEC104_TYPE: Names = new Map([
  [1, "M_SP_NA_1 single-point information"],
  [3, "M_DP_NA_1 double-point information"],
  [9, "M_ME_NA_1 measured value, normalized"],
  [13, "M_ME_NC_1 measured value, short floating point"],
  [30, "M_SP_TB_1 single-point with time tag"],
  [36, "M_ME_TF_1 short float with time tag"],
  [45, "C_SC_NA_1 single command"],
  [46, "C_DC_NA_1 double command"],
  [INTERROGATION, "C_IC_NA_1 interrogation command"],
  [101, "C_CI_NA_1 counter interrogation"],
  [103, "C_CS_NA_1 clock synchronization"],
]);

const IEC104_COT: Names = new Map([
  [1, "per/cyc"],
  [2, "back"],
  [3, "spont"],
  [4, "init"],
  [5, "req"],
  [6, "act"],
  [7, "actcon"],
  [8, "deact"],
  [9, "deactcon"],
  [10, "actterm"],
  [20, "inrogen"],
]);

/** The two bits above the cause stay as they are when it is typed. */
const CAUSE: EditDescriptor = { t: "num", width: 6 };

const causeText = (cause: number) => `${nameOf(IEC104_COT, cause) ?? cause} (${cause})`;

const TYPE: readonly SpecRow[] = [
  ["typeid", "TypeId", 1, "u", { map: IEC104_TYPE }],
  [
    "vsq",
    "VSQ",
    1,
    "hex",
    {
      bits: [
        ["sq", "SQ", 7, 1],
        ["num", "NumIx", 0, 7],
      ],
    },
  ],
];

const ADDRESSES: readonly SpecRow[] = [
  ["oa", "OA", 1],
  ["addr", "Addr", 2, "le"],
];

/**
 * The cause is the low 6 bits; the two flags above it are shown as children. A byte of 0x46 reads
 * as cause 6, act, with Negative set.
 */
function causeField(f: Uint8Array, at: number): FrameNode {
  const cause = field("cot", "CauseTx", causeText((f[at] as number) & 0x3f), at, 1);
  cause.ed = CAUSE;
  cause.children.push(
    bits(f, "test", "Negative/Test", at, 1, 7, 1),
    bits(f, "pn", "Negative", at, 1, 6, 1),
    bits(f, "cause", "Cause", at, 1, 0, 6),
  );
  return cause;
}

/**
 * Reads the 6 header bytes unchecked, so the caller must make sure that they lie before `end`. The
 * object address and the element may be missing.
 */
function asdu(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const type = f[at] as number;
  // Keeps what stands ahead of the first space, such as C_IC_NA_1. A type that isn't in the table
  // shows its number.
  const name = nameOf(IEC104_TYPE, type)?.split(" ")[0] ?? type;
  const made = push(ctx, layer("iec104_asdu", `IEC 60870-5-101/104 ASDU, ${name}`, at, end - at));
  const { children } = made;
  readSpec(f, made, at, end, TYPE);
  children.push(causeField(f, at + 2));
  readSpec(f, made, at + 3, end, ADDRESSES);
  const element = at + ASDU_HEADER + OBJECT_ADDRESS;
  // Without this stop, a unit that ends behind its header would take its object address from the
  // bytes of the next unit.
  if (element > end) {
    return;
  }
  children.push(lnum("ioa", "IOA", f, at + ASDU_HEADER, OBJECT_ADDRESS));
  if (type === INTERROGATION && element < end) {
    const qualifier = f[element] as number;
    const text = qualifier === STATION ? `${qualifier} (station interrogation)` : qualifier;
    children.push(field("qoi", "QOI", text, element, 1));
  } else if (element < end) {
    children.push(data(f, element, end, "Information element"));
  }
}

type Format = "I" | "S" | "U";

/**
 * A clear bit 0 means I. With it set, bit 1 tells U from S: 0x43 ends in binary 11 and is U, 0x01
 * is S.
 */
function formatOf(control: number): Format {
  return control & 1 ? (control & 2 ? "U" : "S") : "I";
}

/**
 * The shift drops the lowest bit, which is no part of the count: bytes 04 00 are the word 4, shown
 * as Rx 2.
 */
function titleOf(f: Uint8Array, at: number, format: Format): string {
  const control = f[at + 2] as number;
  const received = `Rx ${le16(f, at + 4) >> 1}`;
  switch (format) {
    case "I":
      return `I (Tx ${le16(f, at + 2) >> 1}, ${received})`;
    case "S":
      return `S (${received})`;
    case "U":
      return `U (${nameOf(U_FUNCTION, control) ?? hex(control, 2)})`;
  }
}

/** One APDU; answers where the next one starts. */
function apdu(ctx: DissectionContext, at: number, end: number): number {
  const { f } = ctx;
  const length = f[at + 1] as number;
  const control = f[at + 2] as number;
  const format = formatOf(control);
  const from = at + COUNTED_FROM;
  // `next` is where the unit claims to end and `stop` is held within the segment. The claimed end
  // is returned, so a unit that runs past the segment also ends the walk. Even a length of 0 moves
  // on by 2 bytes.
  const next = from + length;
  const stop = Math.min(next, end);
  const title = `IEC 60870-5-104 APCI, ${titleOf(f, at, format)}`;
  const { children } = push(ctx, layer("iec104", title, at, stop - at));
  children.push(
    field("start", "START", hex(START, 2), at, 1),
    lenOf(field("len", "APDU Len", length, at + 1, 1), "u8", from, next),
    field("type", "Type", format, at + 2, 1),
  );
  if (format === "U") {
    children.push(field("u", "UFrame", named(U_FUNCTION, control, 2), at + 2, 1));
  } else {
    if (format === "I") {
      children.push(lnum("tx", "Tx (N(S), shifted)", f, at + 2, 2));
    }
    children.push(lnum("rx", "Rx (N(R), shifted)", f, at + 4, 2));
  }
  if (format === "I" && stop - at >= HEADER + ASDU_HEADER) {
    asdu(ctx, at + HEADER, stop);
  }
  return next;
}

const iec104: Dissector = (ctx, at, end) => {
  let o = at;
  // The whole header must be there before `apdu` runs, as it reads the length and control bytes
  // unchecked.
  for (let i = 0; i < MOST_APDUS && o + HEADER <= end && ctx.f[o] === START; i++) {
    o = apdu(ctx, o, end);
  }
  asData(ctx, o, end);
};

export const iec104Family: Family = {
  tcp: { 2404: iec104 },
  short: { iec104: "IEC 104", iec104_asdu: "IEC 104 ASDU" },
};
