import { be16, be32, hex, hexOf, ip4, mac, type Names, nameOf, printable, txt } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { bytesField } from "./fields.ts";

// Dynamic Host Configuration Protocol: RFC 2131, its options RFC 2132.
//
//  Message  operation 1 | hardware type 1 | address length 1 | hops 1 | transaction 4 | seconds 2 |
//           flags 2 | client 4 | yours 4 | server 4 | relay 4 | hardware address 16 |
//           server name 64 | boot file 128 | magic cookie 4 | options …
//  Option   code 1 | length 1 | value …

const OPTIONS = 240;
const MOST_OPTIONS = 40;
const PAD = 0;
const END = 255;
const MESSAGE_TYPE = 53;

const DHCP_OPT: Names = new Map([
  [1, "Subnet mask"],
  [3, "Router"],
  [6, "Domain name server"],
  [12, "Host name"],
  [15, "Domain name"],
  [50, "Requested IP address"],
  [51, "IP address lease time"],
  [MESSAGE_TYPE, "DHCP message type"],
  [54, "DHCP server identifier"],
  [55, "Parameter request list"],
  [61, "Client identifier"],
  [END, "End"],
]);
const ADDRESSES = new Set([1, 3, 6, 50, 54]);

const DHCP_TYPE: Names = [
  undefined,
  "Discover",
  "Offer",
  "Request",
  "Decline",
  "ACK",
  "NAK",
  "Release",
  "Inform",
];

const BOOT_OP: Names = [undefined, "Boot Request (1)", "Boot Reply (2)"];

const castText = (broadcast: number) => (broadcast ? "Broadcast" : "Unicast");

/** The name of the message type that option 53 gives, if there is one. */
function messageType(f: Uint8Array, at: number, end: number): string | undefined {
  let o = at;
  while (end - o >= 3 && f[o] !== END) {
    if (f[o] === MESSAGE_TYPE) {
      return nameOf(DHCP_TYPE, f[o + 2] as number);
    }
    o += f[o] === PAD ? 1 : 2 + (f[o + 1] as number);
  }
  return undefined;
}

function valueText(f: Uint8Array, code: number, from: number, to: number): string {
  if (code === MESSAGE_TYPE && from < to) {
    return nameOf(DHCP_TYPE, f[from] as number) ?? String(f[from]);
  }
  if (ADDRESSES.has(code) && to - from === 4) {
    return ip4(f, from);
  }
  return printable(f, from, to) ? txt(f, from, to) : hexOf(f, from, to);
}

function options(f: Uint8Array, at: number, end: number): FrameNode[] {
  const fields: FrameNode[] = [];
  let o = at;
  for (let i = 0; i < MOST_OPTIONS && o < end; i++) {
    const code = f[o] as number;
    if (code === PAD) {
      o++;
      continue;
    }
    if (code === END) {
      fields.push(field(`opt${i}`, "Option (255) End", "", o, 1));
      o++;
      break;
    }
    if (o + 2 > end) {
      break;
    }
    const length = f[o + 1] as number;
    const from = o + 2;
    const to = Math.min(from + length, end);
    const name = nameOf(DHCP_OPT, code);
    const title = `Option (${code})${name ? ` ${name}` : ""}`;
    const made = field(`opt${i}`, title, valueText(f, code, from, to), o, to - o);
    made.children.push(
      lenOf(field("len", "Length", length, o + 1, 1), "u8", from, from + length),
      bytesField("value", "Value", f, from, to),
    );
    fields.push(made);
    o = from + length;
  }
  if (o < end) {
    fields.push(data(f, o, end, "Padding"));
  }
  return fields;
}

const dhcp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < OPTIONS) {
    push(ctx, data(f, at, end, "Truncated DHCP"));
    return;
  }
  const type = messageType(f, at + OPTIONS, end);
  const title = `Dynamic Host Configuration Protocol${type ? ` (${type})` : ""}`;
  const op = f[at] as number;
  const flags = field("flags", "Bootp flags", hex(be16(f, at + 10), 4), at + 10, 2);
  flags.children.push(bits(f, "bcast", "Broadcast flag", at + 10, 2, 15, 1, { show: castText }));
  push(ctx, layer("dhcp", title, at, end - at)).children.push(
    field("op", "Message type", nameOf(BOOT_OP, op) ?? op, at, 1),
    field("htype", "Hardware type", f[at + 1] === 1 ? "Ethernet (1)" : f[at + 1], at + 1, 1),
    field("hlen", "Hardware address length", f[at + 2], at + 2, 1),
    field("hops", "Hops", f[at + 3], at + 3, 1),
    field("xid", "Transaction ID", hex(be32(f, at + 4), 8), at + 4, 4),
    field("secs", "Seconds elapsed", be16(f, at + 8), at + 8, 2),
    flags,
    field("ciaddr", "Client IP address", ip4(f, at + 12), at + 12, 4),
    field("yiaddr", "Your (client) IP address", ip4(f, at + 16), at + 16, 4),
    field("siaddr", "Next server IP address", ip4(f, at + 20), at + 20, 4),
    field("giaddr", "Relay agent IP address", ip4(f, at + 24), at + 24, 4),
    field("chaddr", "Client MAC address", mac(f, at + 28), at + 28, 6),
    data(f, at + 34, at + 108, "Client hardware address padding, server host name"),
    data(f, at + 108, at + 236, "Boot file name"),
    field("cookie", "Magic cookie", hex(be32(f, at + 236), 8), at + 236, 4),
    ...options(f, at + OPTIONS, end),
  );
};

export const dhcpFamily: Family = {
  udp: { 67: dhcp, 68: dhcp },
  short: { dhcp: "DHCP" },
};
