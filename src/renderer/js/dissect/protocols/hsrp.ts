import { type Names, nameOf } from "../bytes.ts";
import type { Dissector } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// Cisco's Hot Standby Router Protocol: RFC 2281. Its version 2 has no public standard.

const HSRP_OP: Names = ["Hello", "Coup", "Resign", "Advertise"];

const HSRP_ST = new Map([
  [0, "Initial"],
  [1, "Learn"],
  [2, "Listen"],
  [4, "Speak"],
  [8, "Standby"],
  [16, "Active"],
]);

function title(f: Uint8Array, at: number): string {
  const op = f[at + 1] ?? 0;
  const state = f[at + 2] ?? 0;
  const kind = `${nameOf(HSRP_OP, op) ?? op}, ${nameOf(HSRP_ST, state) ?? state}`;
  return `Cisco Hot Standby Router Protocol, ${kind}`;
}

const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["op", "Op Code", 1, "u", { map: HSRP_OP }],
];

const first = fixed("hsrp", title, [
  ...HEAD,
  ["state", "State", 1, "u", { map: HSRP_ST }],
  ["hello", "Hellotime (s)", 1],
  ["hold", "Holdtime (s)", 1],
  ["prio", "Priority", 1],
  ["group", "Group", 1],
  ["rsv", "Reserved", 1],
  ["auth", "Authentication Data", 8, "text"],
  ["vip", "Virtual IP Address", 4, "ip4"],
]);

/** Version 2 starts with the type of a block: no byte of it means what it does in version 1. */
const second = fixed("hsrp", "Cisco Hot Standby Router Protocol", []);

/** It says how many groups a router has, and has no state. */
const ADVERTISE = 3;
const advertise = fixed("hsrp", "Cisco Hot Standby Router Protocol, Advertise", HEAD);

const hsrp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  (f[at] !== 0 ? second : f[at + 1] === ADVERTISE ? advertise : first)(ctx, at, end);
};

export const hsrpFamily: Family = {
  udp: { 1985: hsrp },
  short: { hsrp: "HSRP" },
};
