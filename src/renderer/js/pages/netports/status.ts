/** What a copper port's PHY resolved with the far end, line by line. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { CopperLink } from "../../../../core/shared/reading.ts";
import type { EeeStatus, PhyRegisters } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { listed } from "../../phrases.ts";
import type { ChipKind } from "../../ui/cards.ts";
import type { FactLine } from "../../ui/facttable.ts";
import { portDuplex, portSpeed } from "../../ui/units.ts";

/** The library's flags: 0 no, 1 yes, anything else undetermined. */
const YES = 1;
const flag = (value: number | undefined) => (value === YES ? "Yes" : value === 0 ? "No" : "—");
const flagCls = (value: number | undefined) =>
  value === YES ? "ok" : value === 0 ? undefined : "muted";

/** The speed code of a port without a link; the one before it is for a port that cannot tell. */
export const DOWN = 5;

const MASTER_SLAVE = ["Master", "Slave"];

const PARTNER = [
  ["LPAutoNegCapable", "Link partner auto-neg capable"],
  ["LPNextPageCapable", "Link partner next page capable"],
  ["NextPageRequest", "Next page request"],
  ["Acknowledge", "Acknowledge"],
  ["Advertise1000BASET_FDX", "Advertise 1000BASE-T FDX"],
  ["Advertise1000BASET_HDX", "Advertise 1000BASE-T HDX"],
  ["Advertise100BASETX_FDX", "Advertise 100BASE-TX FDX"],
  ["Advertise100BASETX_HDX", "Advertise 100BASE-TX HDX"],
  ["Advertise10BASET_FDX", "Advertise 10BASE-T FDX"],
  ["Advertise10BASET_HDX", "Advertise 10BASE-T HDX"],
  ["AdvertiseAsymmetricPause", "Advertise asymmetric pause"],
  ["AdvertiseSymmetricPause", "Advertise symmetric pause"],
] as const satisfies readonly (readonly [keyof PhyRegisters, string])[];

/** Bad when they are set, but for the two receivers. */
const FAULTS = [
  ["ParallelDetectionFault", "Parallel detection fault"],
  ["RemoteFault", "Remote fault"],
  ["MasterSlaveFault", "Master / Slave fault"],
  ["LocalReceiver", "Local receiver"],
  ["RemoteReceiver", "Remote receiver"],
  ["_100BASETX_LockError", "100BASE-TX lock error"],
  ["_100BASETX_ReceiveError", "100BASE-TX receive error"],
  ["_100BASETX_TransmitError", "100BASE-TX transmit error"],
  ["_100BASETX_SSDError", "100BASE-TX SSD error"],
  ["_100BASETX_ESDError", "100BASE-TX ESD error"],
  ["_1000BASET_LockError", "1000BASE-T lock error"],
  ["_1000BASET_ReceiveError", "1000BASE-T receive error"],
  ["_1000BASET_TransmitError", "1000BASE-T transmit error"],
  ["_1000BASET_SSDError", "1000BASE-T SSD error"],
  ["_1000BASET_ESDError", "1000BASE-T ESD error"],
  ["_1000BASET_CarrierExtensionError", "1000BASE-T carrier extension error"],
  ["MDICrossoverError", "MDI crossover error"],
] as const satisfies readonly (readonly [keyof PhyRegisters, string])[];

const RECEIVERS: ReadonlySet<keyof PhyRegisters> = new Set(["LocalReceiver", "RemoteReceiver"]);

export interface CopperPort {
  readonly rj45: PerPort<CopperLink> | null;
  readonly phy: PhyRegisters | null;
  /** Null while the PHY cannot tell: it does only with the link up. */
  readonly eee: EeeStatus | null;
  /** Whether the PHY has 802.3az at all, once it has told. */
  readonly eeeCapable: boolean;
}

export const isEeeCapable = (eee: EeeStatus) =>
  eee.Supported100BASETX === YES || eee.Supported1000BASET === YES;

export const isAdvertising = (eee: EeeStatus) =>
  eee.Local100BASETX === YES || eee.Local1000BASET === YES;

export function copperRows(p: PortIndex, { rj45, phy, eee, eeeCapable }: CopperPort): FactLine[] {
  const links = rj45 && { rj45 };
  const speed = portSpeed(links, p);
  const down = links?.rj45[p].speed === DOWN;
  const link = speed ? `${speed} ${portDuplex(links, p)}` : down ? "down" : "—";
  return [
    ["Link", link, speed ? "ok" : "muted"],
    ["Master / Slave resolution", MASTER_SLAVE[phy?.MasterSlave ?? -1] ?? "—"],
    ["Link partner"],
    ...PARTNER.map(([key, label]) => [label, flag(phy?.[key]), flagCls(phy?.[key])] as const),
    ["Pair wiring"],
    ...wiringRows(eee),
    ...(eeeCapable ? eeeRows(eee) : []),
    ["Faults"],
    ...FAULTS.map(([key, label]) => [label, flag(phy?.[key]), verdict(key, phy?.[key])] as const),
    idleErrors(phy),
  ];
}

function verdict(key: keyof PhyRegisters, value: number | undefined): ChipKind {
  if (value !== YES && value !== 0) return "muted";
  return (value === YES) === RECEIVERS.has(key) ? "ok" : "bad";
}

function idleErrors(phy: PhyRegisters | null): FactLine {
  const label = "Idle error count";
  if (!phy) return [label, "—"];
  return [label, String(phy.IdleErrorCount), phy.IdleErrorCount === 0 ? "ok" : "bad"];
}

const PAIRS = ["A", "B", "C", "D"] as const;

/** A crossed cable is a normal one; a pair whose polarity was corrected is wired wrong. */
function wiringRows(eee: EeeStatus | null): FactLine[] {
  const swapped = PAIRS.filter((pair) => eee?.[`PolarityInversion${pair}`] === YES);
  const polarity = swapped.length > 0 ? `${t("Pair")} ${listed(...swapped)}` : "None";
  const rows: FactLine[] = [
    [
      "Crossover (auto-MDIX)",
      eee?.MdixCrossover === YES ? "MDIX (crossed over)" : "MDI (straight)",
    ],
    ["C/D pair swap", eee?.CDPairSwap === YES ? "Swapped" : "Normal"],
    ["Polarity swap", polarity, swapped.length > 0 ? "bad" : "ok"],
  ];
  return eee ? rows : rows.map(([label]) => [label, "—", "muted"]);
}

/** The partner tells only a port that advertises itself. */
function eeeRows(eee: EeeStatus | null): FactLine[] {
  const told = eee && isAdvertising(eee) ? eee : null;
  const able = told?.LinkPartner100BASETX === YES || told?.LinkPartner1000BASET === YES;
  const partner = told ? (able ? "Yes" : "No") : eee ? "Not exchanged" : "—";
  return [
    ["Energy Efficient Ethernet"],
    ["Link partner EEE able", partner, able ? "ok" : "muted"],
    ["EEE 1000BASE-T", flag(told?.LinkPartner1000BASET)],
    ["EEE 100BASE-TX", flag(told?.LinkPartner100BASETX)],
  ];
}
