/** What the PHYs tell, in words. */

import { expect, it } from "vitest";
import type {
  CableDiagPort,
  EeeStatus,
  PhyRegisters,
  PortSpeed,
} from "../../../../core/shared/unitrecords.ts";
import type { FactLine } from "../../ui/facttable.ts";
import { type CopperPort, copperRows } from "./status.ts";
import { singlePairRows } from "./status_t1l.ts";

const down = { speed: 5, duplex: 0 };
const SILENT: CopperPort = { rj45: null, phy: null, eee: null, eeeCapable: false };

/** The lines that are asked for, as one text each. */
const lines = (rows: readonly FactLine[], ...labels: string[]) =>
  labels.map((wanted) =>
    rows
      .find(([label]) => label === wanted)
      ?.slice(1)
      .join(" "),
  );
const copper = (port: Partial<CopperPort>, ...labels: string[]) =>
  lines(copperRows(0, { ...SILENT, ...port }), ...labels);

it("tells a link that is down from one that nobody knows of", () => {
  const link = (speed: number, duplex = 0) =>
    copper({ rj45: [{ speed, duplex }, down] }, "Link").join();
  expect([link(2), link(0, 1), link(5), link(4), copper({}, "Link").join()]).toEqual([
    "1 Gb/s FDX ok",
    "10 Mb/s HDX ok",
    "down muted",
    "— muted",
    "— muted",
  ]);
});

it("judges a fault, a receiver and what the PHY cannot tell", () => {
  const phy = { RemoteFault: 1, MasterSlaveFault: 0, LocalReceiver: 1, RemoteReceiver: 0 };
  const rest = { MDICrossoverError: 2, IdleErrorCount: 3, MasterSlave: 2 };
  const told = { phy: { ...phy, ...rest } as PhyRegisters };
  const faults = ["Remote fault", "Master / Slave fault", "Local receiver", "Remote receiver"];
  expect(copper(told, ...faults, "MDI crossover error", "Idle error count")).toEqual([
    "Yes bad",
    "No ok",
    "Yes ok",
    "No bad",
    "— muted",
    "3 bad",
  ]);
  expect(copper(told, "Master / Slave resolution")).toEqual(["—"]);
});

it("tells of wiring and of saving energy only what the link has shown", () => {
  const eee = { Supported1000BASET: 1, PolarityInversionB: 1, PolarityInversionD: 1 } as EeeStatus;
  const able = { eee, eeeCapable: true };
  const asked = ["Polarity swap", "C/D pair swap", "Link partner EEE able", "EEE 1000BASE-T"];
  expect(copper(able, ...asked)).toEqual(["Pair B, D bad", "Normal", "Not exchanged muted", "—"]);
  const on = { ...eee, Local1000BASET: 1, LinkPartner1000BASET: 1 };
  expect(copper({ ...able, eee: on }, ...asked.slice(2))).toEqual(["Yes ok", "Yes"]);
  expect(copper({ eeeCapable: true }, ...asked)).toEqual(["— muted", "— muted", "— muted", "—"]);
  expect(copper({ eee: { ...eee, Supported1000BASET: 0 } }, "EEE 1000BASE-T")).toEqual([undefined]);
});

it("reads a single-pair partner's base page once it has come", () => {
  const configured = { PreferMaster: 1, ForceMasterSlave: 1 } as PortSpeed;
  const diag = { resolvedRole: 1, lpAdvL: 0, lpAdvM: 0x4010, lpAdvH: 0, lpEeeAble: 0 };
  const page = ["LP page received", "LP 10BASE-T1L", "LP role", "LP 2.4 Vpp"];
  const link = { speed: 0, duplex: 0 };
  const rows = singlePairRows({ link, diag: diag as CableDiagPort, configured });
  expect(lines(rows, "Link", "Role", "Configured role", "LP EEE", ...page)).toEqual([
    ...["up ok", "Master", "Forced master", "No"],
    ...["Yes ok", "Yes", "Master", "No"],
  ]);
  const none = { ...diag, lpAdvM: 0 } as CableDiagPort;
  const silent = singlePairRows({ link: down, diag: none, configured: null });
  expect(lines(silent, "Link", ...page)).toEqual(["down muted", "No muted", "—", "—", "—"]);
});
