import { nameOf } from "../bytes.ts";
import { type Dissector, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// DHCP for IPv6: RFC 8415.
//
//  Message           type 1 | transaction 3 | options …
//  Between relays    type 1 | hops 1 | link 16 | peer 16 | options …

const RELAY_FORWARD = 12;
const RELAY_REPLY = 13;

const DHCP6_T = new Map([
  [1, "Solicit"],
  [2, "Advertise"],
  [3, "Request"],
  [7, "Reply"],
  [11, "Information-request"],
  [RELAY_FORWARD, "Relay-forward"],
  [RELAY_REPLY, "Relay-reply"],
]);

const HEADER: readonly SpecRow[] = [
  ["type", "Message type", 1, "u", { map: DHCP6_T }],
  ["xid", "Transaction ID", 3, "hex"],
];

/** What a relay puts around a message, which is in an option then. */
const RELAYED: readonly SpecRow[] = [
  ["type", "Message type", 1, "u", { map: DHCP6_T }],
  ["hops", "Hop count", 1],
  ["link", "Link address", 16, "ip6"],
  ["peer", "Peer address", 16, "ip6"],
];
const isRelayed = (type: number) => type === RELAY_FORWARD || type === RELAY_REPLY;

const OPTIONS = new Map([
  [1, "Client Identifier"],
  [2, "Server Identifier"],
  [3, "Identity Association for Non-temporary Address"],
  [6, "Option Request"],
  [8, "Elapsed time"],
  [14, "Rapid Commit"],
  [25, "Identity Association for Prefix Delegation"],
]);

const dhcpv6: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = f[at] ?? 0;
  const made = push(ctx, layer("dhcpv6", `DHCPv6, ${nameOf(DHCP6_T, type) ?? type}`, at, end - at));
  const o = readSpec(f, made, at, end, isRelayed(type) ? RELAYED : HEADER);
  tlvs(f, made, o, end, { key: "opt", label: "Option", names: OPTIONS });
};

export const dhcpv6Family: Family = {
  udp: { 546: dhcpv6, 547: dhcpv6 },
  short: { dhcpv6: "DHCPv6" },
};
