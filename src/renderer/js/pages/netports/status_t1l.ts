/** What a single-pair port's PHY resolved with the far end, line by line. */

import { RJ45_SPEED } from "../../../../core/shared/ports.ts";
import type { CopperLink } from "../../../../core/shared/reading.ts";
import type { CableDiagPort, PortSpeed } from "../../../../core/shared/unitrecords.ts";
import type { FactLine } from "../../ui/facttable.ts";
import { roleOf, T1L_ROLE } from "./advertise.ts";
import { DOWN } from "./status.ts";

// In the base page that the partner sends.
const LP_T1L = 0x4000;
const LP_MASTER = 0x0010;
const LP_HIGH_LEVEL = 0x2000;

export interface SinglePairPort {
  readonly link: CopperLink | null;
  readonly diag: CableDiagPort | null;
  readonly configured: PortSpeed | null;
}

export function singlePairRows({ link, diag, configured }: SinglePairPort): FactLine[] {
  const up = link !== null && RJ45_SPEED[link.speed] !== undefined;
  const page = diag && (diag.lpAdvL || diag.lpAdvM || diag.lpAdvH) ? diag : null;
  const told = (word: "lpAdvM" | "lpAdvH", bit: number, set = "Yes", clear = "No") =>
    page ? (page[word] & bit ? set : clear) : "—";
  return [
    ["Link", up ? "up" : link?.speed === DOWN ? "down" : "—", up ? "ok" : "muted"],
    ["Speed", up ? "10 Mb/s" : "—"],
    ["Role", ["Slave", "Master"][diag?.resolvedRole ?? -1] ?? "—"],
    ["Configured role", configured ? (T1L_ROLE[roleOf(configured)]?.[1] ?? "—") : "—"],
    ["LP page received", page ? "Yes" : "No", page ? "ok" : "muted"],
    ["LP 10BASE-T1L", told("lpAdvM", LP_T1L)],
    ["LP role", told("lpAdvM", LP_MASTER, "Master", "Slave")],
    ["LP 2.4 Vpp", told("lpAdvH", LP_HIGH_LEVEL)],
    ["LP EEE", ["No", "Yes"][diag?.lpEeeAble ?? -1] ?? "—"],
  ];
}
