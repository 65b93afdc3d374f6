/*
 * Dissects Ethernet POWERLINK frames, which reach it by their EtherType. The three header bytes
 * are shown for every message; a start of cycle and the two poll messages add their own fields if
 * the region is long enough to hold them. What remains is shown as padding behind such a body, or
 * as data behind the bare header.
 */
import { hex, hexOf, le16, type Names, named, nameOf } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, lnum } from "./fields.ts";

// Ethernet POWERLINK: IEC 61158, type 13. Least significant byte first.
//
//  Frame       message type 1 | destination 1 | source 1 | …
//  SoC         reserved 1 | flags 2 | net time 8 | relative time 8
//  PReq, PRes  reserved 1 | flags 2 | PDO version 1 | reserved 1 | size 2 | payload …

const HEADER = 3;
const SOC = 1;
const PREQ = 3;
const PRES = 4;
const SOC_LEN = 22;
const POLL_LEN = 10;

const EPL_TYPE: Names = new Map([
  [SOC, "Start of Cycle (SoC)"],
  [PREQ, "Poll Request (PReq)"],
  [PRES, "Poll Response (PRes)"],
  [5, "Start of Asynchronous (SoA)"],
  [6, "Asynchronous Send (ASnd)"],
]);

const NODES: Names = new Map([
  [240, "MN (240)"],
  [255, "broadcast (255)"],
]);

/**
 * Reads offsets 4 and 5 without a check, so callers must have made sure of the length first.
 */
const flags = (f: Uint8Array, at: number): FrameNode[] => [
  field("flags1", "Flags 1", hex(f[at + 4] as number, 2), at + 4, 1),
  field("flags2", "Flags 2", hex(f[at + 5] as number, 2), at + 5, 1),
];

function startOfCycle(f: Uint8Array, at: number): FrameNode[] {
  return [
    ...flags(f, at),
    field("nettime", "NetTime", hexOf(f, at + 6, at + 14), at + 6, 8),
    field("reltime", "RelativeTime", hexOf(f, at + 14, at + 22), at + 14, 8),
  ];
}

/**
 * The caller guarantees the ten fixed bytes, but the payload may still be cut. The size field
 * keeps the region it claims, up to stop, while the payload field is clamped to end.
 */
function poll(f: Uint8Array, at: number, end: number): FrameNode[] {
  // The upper half is the major number and the lower half the minor: 0x12 is shown as 1.2.
  const version = f[at + 6] as number;
  const from = at + POLL_LEN;
  const stop = from + le16(f, at + 8);
  return [
    ...flags(f, at),
    field("pdov", "PDOVersion", `${version >> 4}.${version & 15}`, at + 6, 1),
    lenOf(lnum("size", "Size", f, at + 8, 2), "le16", from, stop),
    bytesField("payload", "Payload", f, from, Math.min(stop, end)),
  ];
}

const powerlink: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  // The top bit is not part of the type: 0x84 counts as 4, a poll response.
  const type = (f[at] as number) & 0x7f;
  const [destination, source] = [f[at + 1] as number, f[at + 2] as number];
  const title = `ETHERNET Powerlink v2, ${nameOf(EPL_TYPE, type) ?? type}`;
  const { children } = push(ctx, layer("epl", title, at, end - at));
  children.push(
    field("type", "MessageType", named(EPL_TYPE, type), at, 1),
    field("dst", "Destination", nameOf(NODES, destination) ?? destination, at + 1, 1),
    field("src", "Source", nameOf(NODES, source) ?? source, at + 2, 1),
  );
  let rest = at + HEADER;
  if (type === SOC && end - at >= SOC_LEN) {
    children.push(...startOfCycle(f, at));
    rest = at + SOC_LEN;
  } else if ((type === PREQ || type === PRES) && end - at >= POLL_LEN) {
    children.push(...poll(f, at, end));
    // With a size of 2 this is at + 12, so a message of 13 bytes leaves one byte of padding. With
    // a size of 9 in 12 bytes it lies past end, and nothing is added.
    rest = at + POLL_LEN + le16(f, at + 8);
  }
  if (rest < end) {
    children.push(data(f, rest, end, rest > at + HEADER ? "Padding" : "Data"));
  }
};

const ETYPE = 0x88ab;

export const powerlinkFamily: Family = {
  etype: { [ETYPE]: powerlink },
  short: { epl: "POWERLINK" },
};
