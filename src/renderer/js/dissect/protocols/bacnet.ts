/*
 * Dissects BACnet/IP from the outside in: the BVLC header, then the NPDU, then a confirmed or
 * unconfirmed request. Each stage pushes its own layer, works out where its header ends and passes
 * the rest on with an end limited to the bytes at hand. Stages check sizes before calling the next
 * one, so npdu counts on two bytes and the request readers on a complete fixed part. Whatever
 * can't be read further is kept as raw data, apart from what an NPDU's network message holds.
 */
import { be16, be32, hex, ip4, type Names, named, nameOf } from "../bytes.ts";
import {
  BYTES,
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Building automation: ISO 16484-5, over IP by its Annex J.
//
//  BVLC   0x81 | function 1 | length 2, all of it | of a forwarded one: sender 4, its port 2 | …
//  NPDU   version 1 | control 1 | destination: network 2, length 1, address … | source: the same |
//         hop count 1 | …
//  APDU   type 4 bits, flags 4 | of a confirmed one: sizes 1, invoke ID 1, segment 2 | service 1 |
//         tags …

const BACNET_IP = 0x81;
/**
 * The BVLC header and the two bytes that any NPDU begins with.
 */
const SHORTEST = 6;
const BVLC_HEADER = 4;
const FORWARDED = 0x04;
const SENDER = 6;

const NETWORK_MESSAGE = 0x80;
const HAS_DESTINATION = 0x20;
const HAS_SOURCE = 0x08;

const CONFIRMED = 0;
const UNCONFIRMED = 1;
const SEGMENTED = 0x08;

const CONTEXT = 0x08;
const EXTENDED_TAG = 15;
const MOST_TAGS = 8;
const PRESENT_VALUE = 85;

const BVLC_FN: Names = new Map([
  [0x00, "BVLC-Result"],
  [FORWARDED, "Forwarded-NPDU"],
  [0x09, "Distribute-Broadcast-To-Network"],
  [0x0a, "Original-Unicast-NPDU"],
  [0x0b, "Original-Broadcast-NPDU"],
]);

/** The functions that carry an NPDU. */
const CARRIERS = new Set([FORWARDED, 0x09, 0x0a, 0x0b]);

const BAC_SVC_U: Names = new Map([
  [0, "i-Am"],
  [1, "i-Have"],
  [7, "who-Has"],
  [8, "who-Is"],
]);

/** Services on properties: their first tags are an object and a property. */
const BAC_SVC_C: Names = new Map([
  [12, "readProperty"],
  [14, "readPropertyMultiple"],
  [15, "writeProperty"],
]);

const BAC_OBJ: Names = new Map([
  [0, "analog-input"],
  [1, "analog-output"],
  [2, "analog-value"],
  [3, "binary-input"],
  [8, "device"],
]);

const APDU_TYPE: Names = ["Confirmed-REQ", "Unconfirmed-REQ"];

const typeText = (type: number) => named(APDU_TYPE, type);

/**
 * Just the two fixed bytes. The flags in the second decide which address parts follow, and npdu
 * walks those itself.
 */
const NPDU: readonly SpecRow[] = [
  ["ver", "Version", 1],
  [
    "ctl",
    "Control",
    1,
    "hex",
    {
      bits: [
        ["nsdu", "NSDU contains", 7, 1, (set) => (set ? "Network layer message" : "BACnet APDU")],
        ["dest", "Destination specifier", 5, 1],
        ["srcspec", "Source specifier", 3, 1],
        ["reply", "Expecting reply", 2, 1],
        ["prio", "Priority", 0, 2],
      ],
    },
  ],
];

const DESTINATION: readonly SpecRow[] = [
  ["dnet", "Destination Network Address", 2],
  ["dlen", "Destination MAC Layer Address Length", 1],
];

const HOP: readonly SpecRow[] = [["hop", "Hop Count", 1]];

const REQUEST: readonly SpecRow[] = [
  ["maxseg", "Max segments / Max APDU", 1, "hex"],
  ["invoke", "Invoke ID", 1],
];

const SEGMENT: readonly SpecRow[] = [
  ["segnum", "Sequence Number", 1],
  ["win", "Proposed Window Size", 1],
];

const SERVICE: readonly SpecRow[] = [["svc", "Service Choice", 1, "u", { map: BAC_SVC_C }]];

const UNCONFIRMED_SERVICE: readonly SpecRow[] = [
  ["svc", "Unconfirmed Service Choice", 1, "u", { map: BAC_SVC_U }],
];

/**
 * An object identifier packs a 10-bit type above a 22-bit instance: 0x02000001 is "device,
 * instance 1". The unsigned shift keeps types with the top bit set from turning negative. An
 * identifier of another size stays a plain number.
 */
function tagText(number: number, value: number, size: number): string | number {
  if (number === 0 && size === 4) {
    const type = value >>> 22;
    return `${nameOf(BAC_OBJ, type) ?? type}, instance ${value & 0x3fffff}`;
  }
  return number === 1 && value === PRESENT_VALUE ? `${value} (present-value)` : value;
}

const TAG: Names = ["ObjectIdentifier", "Property Identifier"];

/** A context tag with a value of up to four bytes, or undefined when something else is there. */
function contextTag(
  f: Uint8Array,
  at: number,
  end: number,
  index: number,
  names: Names,
): FrameNode | undefined {
  // High four bits are the tag number, bit 3 marks a context tag, the low three are the size: 0x19
  // is context tag 1 with one byte.
  const tag = f[at] as number;
  const number = tag >> 4;
  const size = tag & 0x07;
  // Sizes above 4 are no plain sizes: 5 announces an extended length, 6 and 7 open and close a
  // group. The last test keeps a value from running past the end.
  if (!(tag & CONTEXT) || number === EXTENDED_TAG || size > 4 || at + 1 + size > end) {
    return undefined;
  }
  // Takes four bytes and drops those behind the value: 55 followed by three others, divided by 256
  // ** 3, gives 85. A shift would fail for size 0, since JavaScript takes a shift of 32 as 0; the
  // division gives 0.
  const value = Math.floor(be32(f, at + 1) / 256 ** (4 - size));
  const name = nameOf(names, number);
  const text = name === undefined ? value : tagText(number, value, size);
  // The length includes the tag byte, so it is at least 1 and the loop in confirmed moves on even
  // for an empty value.
  const made = field(`tag${index}`, name ?? `Context tag ${number}`, text, at, 1 + size);
  // The tag byte must stay when the value is typed.
  made.ed = size === 0 ? BYTES : { t: "num", shift: 0, width: 8 * size };
  return made;
}

function confirmed(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const segmented = ((f[at] as number) & SEGMENTED) !== 0;
  // A segmented request has its sequence number and window size between the invoke ID and the
  // service, which moves the service from offset 3 to 5.
  const serviceAt = at + (segmented ? 5 : 3);
  const service = f[serviceAt] as number;
  const name = nameOf(BAC_SVC_C, service);
  const title = "Building Automation and Control Network APDU, Confirmed-REQ";
  const made = push(ctx, layer("bacapp", `${title} ${name ?? service}`, at, end - at));
  made.children.push(bits(f, "type", "APDU Type", at, 1, 4, 4, { show: typeText }));
  readSpec(f, made, at + 1, end, REQUEST);
  if (segmented) {
    readSpec(f, made, at + 3, end, SEGMENT);
  }
  let o = readSpec(f, made, serviceAt, end, SERVICE);
  // A later segment goes on wherever the one before it was cut.
  const begins = !segmented || f[at + 3] === 0;
  for (let i = 0; begins && i < MOST_TAGS && o < end; i++) {
    // Tag names hold only for the property services in the table. For others the empty list leaves
    // the value a bare number under "Context tag".
    const tag = contextTag(f, o, end, i, name === undefined ? [] : TAG);
    if (!tag) {
      break;
    }
    made.children.push(tag);
    o += tag.len;
  }
  if (o < end) {
    made.children.push(data(f, o, end));
  }
}

function unconfirmed(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const service = f[at + 1] as number;
  const title = "Building Automation and Control Network APDU, Unconfirmed-REQ";
  const name = nameOf(BAC_SVC_U, service) ?? service;
  const made = push(ctx, layer("bacapp", `${title} ${name}`, at, end - at));
  made.children.push(bits(f, "type", "APDU Type", at, 1, 4, 4, { show: typeText }));
  const o = readSpec(f, made, at + 1, end, UNCONFIRMED_SERVICE);
  if (o < end) {
    made.children.push(data(f, o, end));
  }
}

function apdu(ctx: DissectionContext, at: number, end: number): void {
  const first = ctx.f[at] as number;
  const type = first >> 4;
  // The least sizes reach just past the service byte, which the readers take without a check:
  // offset 1 when unconfirmed, 3 when confirmed, 5 when segmented. Other types, such as answers,
  // are shown as data.
  if (type === UNCONFIRMED && end - at >= 2) {
    unconfirmed(ctx, at, end);
  } else if (type === CONFIRMED && end - at >= (first & SEGMENTED ? 6 : 4)) {
    confirmed(ctx, at, end);
  } else {
    asData(ctx, at, end);
  }
}

function npdu(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const title = "Building Automation and Control Network NPDU";
  const made = push(ctx, layer("bacnet", title, at, end - at));
  const control = f[at + 1] as number;
  let o = readSpec(f, made, at, end, NPDU);
  if (control & HAS_DESTINATION) {
    const address = readSpec(f, made, o, end, DESTINATION);
    // Two bytes of network, one of length, then the address. A length of 0 leaves the offset equal
    // to the address start, and no empty field is made.
    o += 3 + (f[o + 2] ?? 0);
    if (o > address) {
      made.children.push(bytesField("dadr", "Destination address", f, address, Math.min(o, end)));
    }
  }
  if (control & HAS_SOURCE) {
    // The source has the same shape but is only stepped over, to find what follows it.
    o += 3 + (f[o + 2] ?? 0);
  }
  // The hop count exists only with a destination but stands behind the source, so the flag is
  // tested again after both addresses. A destination without address bytes and no source make a
  // header of 2 + 3 + 1 = 6 bytes.
  if (control & HAS_DESTINATION) {
    readSpec(f, made, o, end, HOP);
    o++;
  }
  // An address length may point past the packet, so the header is cut at the end.
  made.len = Math.min(o, end) - at;
  if (o < end && !(control & NETWORK_MESSAGE)) {
    apdu(ctx, o, end);
  }
}

const bacnet: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < SHORTEST || f[at] !== BACNET_IP) {
    asData(ctx, at, end);
    return;
  }
  const fn = f[at + 1] as number;
  const length = be16(f, at + 2);
  // The length counts from the first BVLC byte. One that is too small, such as 2, still stops
  // behind the 4-byte header, and one that is too large stops at the end.
  const stop = Math.max(at + BVLC_HEADER, Math.min(at + length, end));
  // The sender's address is read only if its six bytes are there. Otherwise the function alone
  // isn't enough, and what follows is shown as data.
  const forwarded = fn === FORWARDED && stop - at >= BVLC_HEADER + SENDER;
  const from = at + BVLC_HEADER + (forwarded ? SENDER : 0);
  const title = `BACnet Virtual Link Control, ${nameOf(BVLC_FN, fn) ?? hex(fn, 2)}`;
  const { children } = push(ctx, layer("bvlc", title, at, from - at));
  children.push(
    field("type", "Type", "BACnet/IP (Annex J) (0x81)", at, 1),
    field("fn", "Function", named(BVLC_FN, fn, 2), at + 1, 1),
    lenOf(field("len", "BVLC-Length", length, at + 2, 2), "be16", at, at + length),
  );
  if (forwarded) {
    children.push(
      field("fwdip", "IP", ip4(f, at + 4), at + 4, 4),
      field("fwdport", "Port", be16(f, at + 8), at + 8, 2),
    );
  }
  // Both version and control must be present, since npdu reads the control byte unchecked.
  if (CARRIERS.has(fn) && (forwarded || fn !== FORWARDED) && stop - from >= 2) {
    npdu(ctx, from, stop);
  } else {
    asData(ctx, from, stop);
  }
};

export const bacnetFamily: Family = {
  udp: { 47808: bacnet },
  short: { bvlc: "BVLC", bacnet: "BACnet NPDU", bacapp: "BACnet APDU" },
};
