/*
 * Dissects an 802.1X packet: a header of 4 bytes, then an EAP message or an MKA parameter set,
 * depending on the packet type. Each step returns the offset where it stopped, and whatever is
 * left before the packet's end is shown as data. The header's length sets that end, and bytes
 * behind it become a separate layer of padding.
 */
import { be16, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, type FrameNode, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Access control: IEEE 802.1X, with the authentication of RFC 3748 (EAP).
//
//  Packet  version 1 | type 1 | length 2 | …
//  EAP     code 1 | id 1 | length 2, all of it | type 1 | …
//  MKA     version 1 | priority 1 | flags 4 bits, length 12 | SCI 8 | member 12 | number 4 |
//          algorithm 4 | CAK name … | further parameter sets and ICV …

const EAPOL_T: Names = ["EAP Packet", "Start", "Logoff", "Key", undefined, "MKA"];
const EAP_PACKET = 0;
const MKA_PACKET = 5;

const VERSIONS: Names = [undefined, "802.1X-2001", "802.1X-2004", "802.1X-2010"];

const HEADER: readonly SpecRow[] = [
  ["ver", "Version", 1, "u", { map: VERSIONS }],
  ["type", "Type", 1, "u", { map: EAPOL_T }],
  ["len", "Length", 2, "u", { len: (at, _f, length) => [at + 2, at + 2 + length] }],
];

const EAP_CODES: Names = [undefined, "Request", "Response", "Success", "Failure"];
const EAP_TYPES = new Map([
  [1, "Identity"],
  [4, "MD5-Challenge"],
  [13, "TLS"],
  [25, "PEAP"],
]);
const EAP: readonly SpecRow[] = [
  ["code", "Code", 1, "u", { map: EAP_CODES }],
  ["id", "Id", 1],
  ["elen", "Length", 2, "u", { len: (at, _f, length) => [at - 2, at - 2 + length] }],
  ["etype", "Type", 1, "u", { map: EAP_TYPES }],
];
const IDENTITY_TYPE = 1;
const IDENTITY: readonly SpecRow[] = [["eid", "Identity", -1, "text"]];

const MKA: readonly SpecRow[] = [
  ["mkaver", "MKA Version Identifier", 1],
  ["prio", "Key Server Priority", 1],
  ["flags", "Basic Parameter Set flags", 2, "hex"],
  ["sci", "Key Server SCI", 8, "bytes"],
  ["mi", "Actor Member Identifier", 12, "bytes"],
  ["mn", "Actor Message Number", 4],
  ["algo", "Algorithm Agility", 4, "hex"],
];
const CAK_NAME: readonly SpecRow[] = [["ckn", "CAK Name", -1, "bytes"]];
const SET_HEADER = 4;
/**
 * SCI 8, member 12, number 4 and algorithm 4: the part of the set's length that comes before the
 * CAK name.
 */
const SET_FIXED = 28;

function mka(f: Uint8Array, made: FrameNode, at: number, end: number): number {
  const o = readSpec(f, made, at, end, MKA);
  // The low 12 bits of the flags field are the set's length, counted from after its first 4 bytes.
  const size = be16(f, at + 2) & 0xfff;
  // Bounds the CAK name, which has no size of its own. A length of 44 ends the set at at + 48, and
  // as the fixed part ends at at + 32, the name gets 16 bytes.
  const stop = size > SET_FIXED ? Math.min(at + SET_HEADER + size, end) : end;
  return readSpec(f, made, o, stop, CAK_NAME);
}

const eapol: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = f[at + 1] ?? 0;
  const title = `802.1X Authentication, ${nameOf(EAPOL_T, type) ?? type}`;
  // The length is 0 only until the header has been read and `stop` is known.
  const made = push(ctx, layer("eapol", title, at, 0));
  let o = readSpec(f, made, at, end, HEADER);
  const stop = Math.min(o + be16(f, at + 2), end);
  made.len = stop - at;
  // 4 bytes of this header and 4 of code, id and length are the least that is read as EAP.
  if (type === EAP_PACKET && stop - at >= 8) {
    // The EAP type comes after code, id and length. It is looked up first because only an identity
    // has its text read as a field.
    const method = f[o + 4];
    o = readSpec(f, made, o, stop, method === IDENTITY_TYPE ? [...EAP, ...IDENTITY] : EAP);
  } else if (type === MKA_PACKET && stop - at >= 8) {
    o = mka(f, made, o, stop);
  }
  if (o < stop) {
    made.children.push(data(f, o, stop));
  }
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

const ETYPE = 0x888e;

export const eapolFamily: Family = {
  etype: { [ETYPE]: eapol },
  short: { eapol: "EAPoL" },
};
