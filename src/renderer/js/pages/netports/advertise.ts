/** What a port offers its link partner, and what a change of it brings along. */

import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";

export type Ability = keyof PortSpeed;

/** What a copper port offers, in the order of its card. */
export const ADVERTISE = [
  ["Autonegotiation", "Auto-negotiation"],
  ["_1000_FullDuplex", "1000BASE-T full duplex"],
  ["_100_FullDuplex", "100BASE-TX full duplex"],
  ["_100_HalfDuplex", "100BASE-TX half duplex"],
  ["_10_FullDuplex", "10BASE-T full duplex"],
  ["_10_HalfDuplex", "10BASE-T half duplex"],
  ["SymmetricPause", "Symmetric pause"],
  ["AsymmetricPause", "Asymmetric pause"],
  ["ForceMasterSlave", "Force master / slave"],
  ["PreferMaster", "Master"],
] as const satisfies readonly (readonly [Ability, string])[];

/**
 * The speeds that a port can be forced to, the best first. 1000BASE-T is none of them: the two ends
 * negotiate which is the master.
 */
const FORCED_ORDER: readonly Ability[] = [
  "_100_FullDuplex",
  "_100_HalfDuplex",
  "_10_FullDuplex",
  "_10_HalfDuplex",
];

/** What means nothing without auto-negotiation. */
export const AN_ONLY: ReadonlySet<Ability> = new Set<Ability>([
  "_1000_FullDuplex",
  "SymmetricPause",
  "AsymmetricPause",
  "ForceMasterSlave",
  "PreferMaster",
]);

export const negotiates = (port: PortSpeed) => port.Autonegotiation === 1;

/** Switches one ability. A port that does not negotiate has exactly one speed. */
export function applyOne(port: PortSpeed, key: Ability, on: boolean): void {
  port[key] = on ? 1 : 0;
  const turned = key === "Autonegotiation";
  if (negotiates(port)) {
    // everything anew, not just the speed that was forced
    if (turned) for (const speed of ["_1000_FullDuplex", ...FORCED_ORDER] as const) port[speed] = 1;
    return;
  }
  if (!turned && !FORCED_ORDER.includes(key)) return;
  const best = FORCED_ORDER.find((speed) => port[speed] === 1) ?? "_100_FullDuplex";
  const forced = turned ? best : key;
  port._1000_FullDuplex = 0;
  for (const speed of FORCED_ORDER) port[speed] = speed === forced ? 1 : 0;
}

const NOTHING_FORCED = { ForceMasterSlave: 0, PreferMaster: 0 };

/** Everything that a copper port can do, negotiated. */
export const COPPER_DEFAULTS: Partial<PortSpeed> = {
  ...Object.fromEntries(ADVERTISE.map(([key]) => [key, 1])),
  ...NOTHING_FORCED,
};

export const T1L_DEFAULTS: Partial<PortSpeed> = {
  Autonegotiation: 1,
  Voltage2V4: 0,
  ...NOTHING_FORCED,
};

/** The roles of a single-pair port: bit 0 prefers to be the master, bit 1 insists. */
export const T1L_ROLE = [
  ["0", "Auto — prefer slave"],
  ["1", "Auto — prefer master"],
  ["2", "Forced slave"],
  ["3", "Forced master"],
] as const;

export const T1L_VOLTS = [
  ["0", "1.0 Vpp"],
  ["1", "2.4 Vpp (long reach)"],
] as const;

export const roleOf = (port: PortSpeed) =>
  (port.PreferMaster === 1 ? 1 : 0) + (port.ForceMasterSlave === 1 ? 2 : 0);

export function putRole(port: PortSpeed, role: number): void {
  port.PreferMaster = role & 1;
  port.ForceMasterSlave = role >> 1;
}

export const voltsOf = (port: PortSpeed) => (port.Voltage2V4 === 1 ? 1 : 0);
