/*
 * Dissects PPP over Ethernet and the PPP inside it. One function serves both EtherTypes and goes
 * by the code byte: zero means a session, whose payload becomes a PPP layer followed by IPv4,
 * IPv6, a control message or plain data, while any other code is read as a list of tags. The
 * payload length, clamped to the frame, bounds the inner layers, so the bytes behind it end up as
 * padding and not in one of them.
 */
import { be16, hex, type Names, nameOf } from "../bytes.ts";
import { type DissectionContext, type Dissector, data, layer, push } from "../nodes.ts";
import { asData, type Family, sets } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// PPP over Ethernet: RFC 2516. PPP: RFC 1661, for IP RFC 1332.
//
//  Packet     version 4 bits, type 4 | code 1 | session 2 | length 2 | …
//  Discovery  tags …
//  Session    protocol 2 | datagram or control message …
//  Control    code 1 | identifier 1 | length 2, all of it | options …

const PPPOE_CODE = new Map([
  [0x00, "Session Data"],
  [0x09, "PADI"],
  [0x07, "PADO"],
  [0x19, "PADR"],
  [0x65, "PADS"],
  [0xa7, "PADT"],
]);

/**
 * The length counts only what follows the header, so its region starts right behind the length
 * field.
 */
const HEADER: readonly SpecRow[] = [
  [
    "vt",
    "Version / Type",
    1,
    "hex",
    {
      bits: [
        ["ver", "Version", 4, 4],
        ["type", "Type", 0, 4],
      ],
    },
  ],
  ["code", "Code", 1, "hex", { map: PPPOE_CODE }],
  ["sid", "Session ID", 2, "hex"],
  ["len", "Payload Length", 2, "u", { len: (at, _f, length) => [at + 2, at + 2 + length] }],
];

const PPPOE_TAG = new Map([
  [0x0000, "End-Of-List"],
  [0x0101, "Service-Name"],
  [0x0102, "AC-Name"],
  [0x0103, "Host-Uniq"],
  [0x0104, "AC-Cookie"],
]);

const LCP = 0xc021;
const IPCP = 0x8021;
const IPV4 = 0x0021;
const IPV6 = 0x0057;
const PPP_P = new Map([
  [LCP, "Link Control Protocol"],
  [IPCP, "IP Control Protocol"],
  [IPV4, "Internet Protocol version 4"],
  [IPV6, "Internet Protocol version 6"],
  [0xc023, "PAP"],
  [0xc223, "CHAP"],
]);
const PROTOCOL: readonly SpecRow[] = [["proto", "Protocol", 2, "hex", { map: PPP_P }]];

const CONTROL_CODES: Names = [
  undefined,
  "Configuration Request",
  "Configuration Ack",
  "Configuration Nak",
  "Configuration Reject",
  "Termination Request",
  undefined,
  undefined,
  undefined,
  "Echo Request",
  "Echo Reply",
];
/** The last of the messages that consist of options. */
const CONFIGURATION_REJECT = 4;
/**
 * Unlike the PPPoE length, this one counts from the code on, two bytes before the length field: a
 * message without options has length 4.
 */
const CONTROL: readonly SpecRow[] = [
  ["code", "Code", 1, "u", { map: CONTROL_CODES }],
  ["id", "Identifier", 1],
  ["len", "Length", 2, "u", { len: (at, _f, length) => [at - 2, at - 2 + length] }],
];
const LCP_OPTIONS = new Map([
  [1, "Maximum Receive Unit"],
  [3, "Authentication Protocol"],
  [5, "Magic Number"],
  [7, "Protocol Field Compression"],
]);
const IPCP_OPTIONS = new Map([
  [3, "IP Address"],
  [129, "Primary DNS"],
  [131, "Secondary DNS"],
]);

/**
 * Shows one control message for either protocol; the two share a layer key and differ in title and
 * option names. Messages made of options go to tlvs, the others show their body as data.
 */
function control(
  ctx: DissectionContext,
  at: number,
  end: number,
  title: string,
  names: Names,
): void {
  const { f } = ctx;
  const made = push(ctx, layer("lcp", title, at, end - at));
  const o = readSpec(f, made, at, end, CONTROL);
  const stop = Math.min(at + be16(f, at + 2), end);
  if ((f[at] ?? 0) <= CONFIGURATION_REJECT) {
    // An option's length counts its own type and length bytes: an IP address option has length 6
    // and a value of 4.
    tlvs(f, made, o, stop, { t: 1, l: 1, inclusive: true, key: "opt", label: "Option", names });
  } else if (o < stop) {
    made.children.push(data(f, o, stop));
  }
}

/**
 * Needs the two protocol bytes to be there, which pppoe checks. The layer covers just those two,
 * as the datagram or message behind them is handed on from the offset that readSpec answers.
 */
const ppp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const protocol = be16(f, at);
  const title = `Point-to-Point Protocol, ${nameOf(PPP_P, protocol) ?? hex(protocol, 4)}`;
  const from = readSpec(f, push(ctx, layer("ppp", title, at, 2)), at, end, PROTOCOL);
  if (protocol === IPV4) {
    sets.core.ipv4(ctx, from, end);
  } else if (protocol === IPV6) {
    sets.core.ipv6(ctx, from, end);
  } else if (protocol === LCP) {
    control(ctx, from, end, "PPP Link Control Protocol", LCP_OPTIONS);
  } else if (protocol === IPCP) {
    control(ctx, from, end, "PPP IP Control Protocol", IPCP_OPTIONS);
  } else {
    asData(ctx, from, end);
  }
};

const pppoe: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const code = f[at + 1] ?? 0;
  const stage = code === 0 ? "Session" : "Discovery";
  const title = `PPP-over-Ethernet ${stage}, ${nameOf(PPPOE_CODE, code) ?? hex(code, 2)}`;
  const made = push(ctx, layer("pppoe", title, at, 0));
  const o = readSpec(f, made, at, end, HEADER);
  const stop = Math.min(o + be16(f, at + 4), end);
  // The layer is pushed with length 0 because its extent is known only after the header is read. A
  // session covers the header alone, since its payload is dissected as further layers; discovery
  // covers its tags too.
  made.len = (code === 0 ? o : stop) - at;
  if (code !== 0) {
    tlvs(f, made, o, stop, { key: "tag", label: "Tag", names: PPPOE_TAG });
  } else if (o + 2 <= stop) {
    ppp(ctx, o, stop);
  }
  // Ethernet fills short frames up: of 46 bytes with a payload length of 10, the header and
  // payload take 16 and 30 are padding. They stand beside the layers, not inside one.
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

const DISCOVERY = 0x8863;
const SESSION = 0x8864;

export const pppoeFamily: Family = {
  etype: { [DISCOVERY]: pppoe, [SESSION]: pppoe },
  short: { pppoe: "PPPoE", ppp: "PPP", lcp: "LCP" },
};
