/*
 * Shows STUN messages, and TURN channel data that arrives on the same port. The first two bytes
 * decide: a channel number leaves the payload as plain data, while a message type leads on to the
 * header and a walk over the attributes. The dissector is registered through besideDtls for UDP
 * port 3478.
 */
import { be16, hex, nameOf } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { besideDtls } from "./dtls.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// STUN: RFC 8489. The channels of TURN: RFC 8656.
//
//  type 2 | length 2 | cookie 4 | transaction 12 | attributes, each padded to 4 bytes …

const STUN_T = new Map([
  [0x0001, "Binding Request"],
  [0x0101, "Binding Success Response"],
  [0x0111, "Binding Error Response"],
]);

const HEADER_LEN = 20;
/**
 * The length leaves out the 20 header bytes. Its own field is at offset 2, so at + 18 in the range
 * is where the attributes start.
 */
const HEADER: readonly SpecRow[] = [
  ["type", "Message Type", 2, "hex", { map: STUN_T }],
  ["len", "Message Length", 2, "u", { len: (at, _f, length) => [at + 18, at + 18 + length] }],
  ["cookie", "Message Cookie", 4, "hex"],
  ["tid", "Message Transaction ID", 12, "bytes"],
];

const STUN_A = new Map([
  [0x0001, "MAPPED-ADDRESS"],
  [0x0006, "USERNAME"],
  [0x0008, "MESSAGE-INTEGRITY"],
  [0x0020, "XOR-MAPPED-ADDRESS"],
  [0x0024, "PRIORITY"],
  [0x8022, "SOFTWARE"],
  [0x8028, "FINGERPRINT"],
  [0x8029, "ICE-CONTROLLED"],
  [0x802a, "ICE-CONTROLLING"],
]);

/** Types from here on are the numbers of channels, whose data has another header. */
const CHANNEL = 0x4000;

const stun: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = be16(f, at);
  const title = `Session Traversal Utilities for NAT, ${nameOf(STUN_T, type) ?? hex(type, 4)}`;
  const made = push(ctx, layer("stun", title, at, end - at));
  // STUN types have their two top bits clear and so stay below 0x4000. A channel such as 0x4001
  // has no name and appears as hex in the title.
  if (type >= CHANNEL) {
    made.children.push(data(f, at, end));
    return;
  }
  const o = readSpec(f, made, at, end, HEADER);
  // A length of 8 ends the attributes at byte 28; a larger one than the data allows is cut to end.
  // Attribute values are padded to 4 bytes, so a value of 5 takes up 8.
  const stop = Math.min(at + HEADER_LEN + be16(f, at + 2), end);
  tlvs(f, made, o, stop, { key: "attr", label: "Attribute", names: STUN_A, align: 4 });
};

export const stunFamily: Family = {
  udp: { 3478: besideDtls(stun) },
  short: { stun: "STUN" },
};
