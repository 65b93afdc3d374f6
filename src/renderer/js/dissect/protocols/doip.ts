/*
 * Dissects Diagnostics over IP: a fixed header of 8 bytes, then a payload whose layout depends on
 * the payload type. Three types are split into fields, and the UDS bytes of a diagnostic message
 * go on to a layer of their own. Other payloads, and those too short for their type, are kept as
 * data. The length in the header, limited to the bytes that are there, separates the payload from
 * the padding behind it.
 */
import { be16, be32, hex, mac, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { tfield } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { uds } from "./uds.ts";

// Diagnostics over IP: ISO 13400-2.
//
//  Message             version 1 | its inverse 1 | payload type 2 | length 4 | …
//  Announcement        VIN 17 | address 2 | entity ID 6 | group ID 6 | action 1 | status 1
//  Routing activation  source 2 | type 1 | reserved 4 | …
//  Diagnostic message  source 2 | target 2 | UDS …

const HEADER = 8;
const ANNOUNCEMENT = 0x0004;
const ACTIVATION = 0x0005;
const DIAGNOSTIC = 0x8001;
const VIN = 17;

const DOIP_T: Names = new Map([
  [0x0000, "Generic DoIP header NACK"],
  [0x0001, "Vehicle identification request"],
  [0x0002, "Vehicle identification request with EID"],
  [0x0003, "Vehicle identification request with VIN"],
  [ANNOUNCEMENT, "Vehicle announcement message/vehicle identification response"],
  [ACTIVATION, "Routing activation request"],
  [0x0006, "Routing activation response"],
  [0x0007, "Alive check request"],
  [0x0008, "Alive check response"],
  [0x4001, "DoIP entity status request"],
  [0x4002, "DoIP entity status response"],
  [DIAGNOSTIC, "Diagnostic message"],
  [0x8002, "Diagnostic message ACK"],
  [0x8003, "Diagnostic message NACK"],
]);

/**
 * Other versions are shown by their number alone.
 */
const EDITION: Names = new Map([
  [2, " (ISO 13400-2:2012)"],
  [3, " (ISO 13400-2:2019)"],
]);

const HEAD: readonly SpecRow[] = [
  ["inv", "Inverse version", 1, "hex"],
  ["type", "Type", 2, "hex", { map: DOIP_T }],
  ["len", "Length", 4, "u", { len: (at, _f, n) => [at + 4, at + 4 + n] }],
];

const ACTIVATION_SOURCE: readonly SpecRow[] = [["sa", "Source Address", 2, "hex"]];
const RESERVED: readonly SpecRow[] = [["rsv", "Reserved by ISO", 4, "hex"]];

const ADDRESSES: readonly SpecRow[] = [
  ["sa", "Source Address", 2, "hex"],
  ["ta", "Target Address", 2, "hex"],
];

/** A byte whose only known value is 0. */
function coded(key: string, name: string, f: Uint8Array, at: number, zero: string): FrameNode {
  const value = f[at] as number;
  return field(key, name, value === 0 ? `${zero} (0x00)` : hex(value, 2), at, 1);
}

/**
 * Needs 32 bytes at `at`: VIN 17, address 2, two IDs of 6 and the action byte. The caller checks
 * this, as the reads here don't.
 */
function announcement(f: Uint8Array, at: number, end: number): FrameNode[] {
  const fields = [
    tfield("vin", "VIN", f, at, at + VIN, true),
    field("la", "Logical Address", hex(be16(f, at + 17), 4), at + 17, 2),
    field("eid", "EID", mac(f, at + 19), at + 19, 6),
    field("gid", "GID", mac(f, at + 25), at + 25, 6),
    coded("fa", "Further action required", f, at + 31, "No further action required"),
  ];
  // The status byte is optional: a payload of 32 bytes ends before it, one of 33 has it.
  if (at + 33 <= end) {
    const synchronized = "VIN and/or GID are synchronized";
    fields.push(coded("sync", "VIN/GID sync. status", f, at + 32, synchronized));
  }
  return fields;
}

const doip: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const version = f[at] as number;
  const type = be16(f, at + 2);
  const from = at + HEADER;
  // A claimed length that runs past the frame is cut to what is there. `size` is therefore the
  // number of bytes present, and the checks below can rely on it.
  const stop = Math.min(from + be32(f, at + 4), end);
  const size = stop - from;
  const title = `DoIP (ISO13400) Protocol: ${nameOf(DOIP_T, type) ?? hex(type, 4)}`;
  const made = push(ctx, layer("doip", title, at, stop - at));
  const { children } = made;
  const edition = nameOf(EDITION, version) ?? "";
  children.push(field("ver", "Version", `${hex(version, 2)}${edition}`, at, 1));
  // Starts at the second byte, since the version is added above together with its edition.
  readSpec(f, made, at + 1, end, HEAD);
  if (type === ANNOUNCEMENT && size >= 32) {
    children.push(...announcement(f, from, stop));
  } else if (type === ACTIVATION && size >= 7) {
    readSpec(f, made, from, stop, ACTIVATION_SOURCE);
    children.push(coded("at", "Activation type", f, from + 2, "Default"));
    readSpec(f, made, from + 3, stop, RESERVED);
  } else if (type === DIAGNOSTIC && size >= 5) {
    uds(ctx, readSpec(f, made, from, stop, ADDRESSES), stop);
  } else if (size > 0) {
    children.push(data(f, from, stop));
  }
  // Comes last, so the padding follows the UDS layer if there is one.
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

export const doipFamily: Family = {
  udp: { 13400: doip },
  tcp: { 13400: doip },
  short: { doip: "DoIP", uds: "UDS" },
};
