/*
 * Shows GOOSE and sampled values messages, which share a header of 8 bytes and a body in BER. One
 * builder makes both dissectors, which differ in key, title and the tree of elements that gives
 * tags their names. The tree is followed through `inside`: each level answers which element a tag
 * stands for, and that element says how its value is read or what lies within it.
 */
import { type BerElement, type BerNaming, berTree } from "../ber.ts";
import { be16, be24, be32, hex, hexOf } from "../bytes.ts";
import { type Dissector, data, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";

// Substation messages: GOOSE by IEC 61850-8-1, sampled values by IEC 61850-9-2.
//
//  APPID 2 | length 2, all of it | reserved 2 | reserved 2 | PDU in BER …

const HEADER = 8;
const SAMPLE = 8;

/** A time of 8 bytes: seconds since 1970, their fraction in 3 bytes, and the clock's quality. */
function utc(f: Uint8Array, from: number, to: number): string {
  // A value of another size can't be split into these parts, so its bytes are shown as hex.
  if (to - from !== 8) {
    return hexOf(f, from, to);
  }
  // The fraction counts in parts of 2 to the power 24: 0x800000 is one half and gives 500 ms.
  const ms = be32(f, from) * 1000 + Math.round((be24(f, from + 4) / 2 ** 24) * 1000);
  return `${new Date(ms).toISOString()} (quality ${hex(f[from + 7] ?? 0, 2)})`;
}

/** The values of a set of samples, each with 4 bytes of quality behind it. */
function sampleValues(f: Uint8Array, from: number, to: number): string {
  const values: number[] = [];
  // Steps by 8 bytes but reads the first 4, passing over the quality. `| 0` makes the word signed,
  // so 0xffffff00 reads as -256. A last piece below 8 bytes isn't shown.
  for (let at = from; at + SAMPLE <= to; at += SAMPLE) {
    values.push(be32(f, at) | 0);
  }
  return values.join(", ");
}

/**
 * Turns a table into the lookup that `inside` takes; a tag outside the table answers undefined.
 */
const naming =
  (elements: ReadonlyMap<number, BerElement>): BerNaming =>
  (tag) =>
    elements.get(tag);

/**
 * A tag has its meaning only within its level: 0x83 is a boolean here, goID in a GOOSE PDU and
 * confRev in an ASDU. That is why the tables can't be merged.
 */
const VALUES = naming(
  new Map<number, BerElement>([
    [0x83, { name: "boolean", kind: "bool" }],
    [0x84, { name: "bit-string" }],
    [0x85, { name: "integer", kind: "int" }],
    [0x86, { name: "unsigned", kind: "int" }],
    [0x87, { name: "float" }],
    [0x8a, { name: "visible-string", kind: "text" }],
  ]),
);

const GOOSE_PDU: BerElement = {
  name: "goosePdu",
  inside: naming(
    new Map<number, BerElement>([
      [0x80, { name: "gocbRef", kind: "text" }],
      [0x81, { name: "timeAllowedtoLive", kind: "int" }],
      [0x82, { name: "datSet", kind: "text" }],
      [0x83, { name: "goID", kind: "text" }],
      [0x84, { name: "t", show: utc }],
      [0x85, { name: "stNum", kind: "uint" }],
      [0x86, { name: "sqNum", kind: "uint" }],
      [0x87, { name: "simulation", kind: "bool" }],
      [0x88, { name: "confRev", kind: "int" }],
      [0x89, { name: "ndsCom", kind: "bool" }],
      [0x8a, { name: "numDatSetEntries", kind: "int" }],
      [0xab, { name: "allData", inside: VALUES }],
    ]),
  ),
};

const ASDU: BerElement = {
  name: "ASDU",
  inside: naming(
    new Map<number, BerElement>([
      [0x80, { name: "svID", kind: "text" }],
      [0x81, { name: "datSet", kind: "text" }],
      [0x82, { name: "smpCnt", kind: "uint" }],
      [0x83, { name: "confRev", kind: "uint" }],
      [0x84, { name: "refrTm", show: utc }],
      [0x85, { name: "smpSynch", kind: "int" }],
      [0x86, { name: "smpRate", kind: "uint" }],
      [0x87, { name: "seqData", show: sampleValues }],
    ]),
  ),
};
const ASDU_COUNT: BerElement = { name: "noASDU", kind: "int" };
/**
 * Takes each element of the sequence as an ASDU, whatever its tag.
 */
const ASDUS: BerElement = { name: "seqASDU", inside: () => ASDU };
const SAV_PDU: BerElement = {
  name: "savPdu",
  // Tag 0x80 is the count, and any other is read as the list of ASDUs.
  inside: (tag) => (tag === 0x80 ? ASDU_COUNT : ASDUS),
};

function iec61850(key: string, title: string, pdu: BerElement): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    if (end - at < HEADER) {
      asData(ctx, at, end);
      return;
    }
    const length = be16(f, at + 2);
    // A length below 8 still keeps the whole header in the layer, and one past the frame stops at
    // `end`. The length field itself keeps the region that the message claims.
    const stop = Math.min(Math.max(at + length, at + HEADER), end);
    push(ctx, layer(key, title, at, stop - at, ["appid"])).children.push(
      field("appid", "APPID", hex(be16(f, at), 4), at, 2),
      lenOf(field("len", "Length", length, at + 2, 2), "be16", at, at + length),
      field("res1", "Reserved 1", hex(be16(f, at + 4), 4), at + 4, 2),
      field("res2", "Reserved 2", hex(be16(f, at + 6), 4), at + 6, 2),
      ...berTree(f, at + HEADER, stop, () => pdu),
    );
    // Bytes beyond the claimed length were never given to the BER reader, so filler can't show up
    // as elements.
    if (stop < end) {
      push(ctx, data(f, stop, end, "Padding"));
    }
  };
}

const GOOSE = 0x88b8;
const SAMPLED_VALUES = 0x88ba;

export const gooseFamily: Family = {
  etype: { [GOOSE]: iec61850("goose", "IEC 61850 GOOSE", GOOSE_PDU) },
  short: { goose: "GOOSE" },
};

export const svFamily: Family = {
  etype: { [SAMPLED_VALUES]: iec61850("sv", "IEC 61850 Sampled Values", SAV_PDU) },
  short: { sv: "SV" },
};
