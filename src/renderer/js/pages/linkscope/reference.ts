/** The eyes that a link's later scans are compared with, one for each speed. The window keeps them. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { listed } from "../../phrases.ts";
import { readStored, writeStored } from "../../storage.ts";
import { errorRate } from "./amounts.ts";
import type { Baseline, EyeAnalysis, JitterFit, PortFindings } from "./records.ts";

type LinkScan = Pick<PortFindings, "link" | "last" | "oneGig">;

const baseKey = (link: string) => `linkscope.base.${link}`;

/** Earlier versions kept a single record, which counts as a list of one. */
function readAll(link: string): Baseline[] {
  try {
    return [JSON.parse(readStored(baseKey(link)) ?? "null")].flat().filter(Boolean);
  } catch {
    return []; // a text that is no record counts as none
  }
}

const writeAll = (link: string, all: readonly Baseline[]): boolean =>
  writeStored(baseKey(link), all.length > 0 ? JSON.stringify(all) : null);

/** The reference that the port's last scan compares with. Before a scan, the port's own speed chooses it. */
export const loadBaseline = (port: LinkScan): Baseline | null =>
  readAll(port.link).find((base) => compares(base, port)) ?? null;

function compares({ oneGig, eq }: Baseline, { last, ...port }: LinkScan): boolean {
  if (oneGig === undefined) return eq === "ref";
  return last ? oneGig === last.oneGig && eq === last.eq : oneGig === port.oneGig;
}

/** The new reference takes the place of the link's last one at the same speed. */
export function saveBaseline(link: string, m: EyeAnalysis, fit: JitterFit | null): void {
  const { hOpen, vOpen, ber, floor, at, eq, oneGig } = m;
  const jitter = fit && { dj: fit.dj, rj: fit.rj, tj: fit.tj, pe: fit.pe };
  const baseline: Baseline = { hOpen, vOpen, ber, floor, at, eq, oneGig, ...jitter };
  writeAll(link, [...readAll(link).filter((other) => other.oneGig === !oneGig), baseline]);
}

/** Removes the reference that `loadBaseline` finds. */
export const clearBaseline = (port: LinkScan): boolean =>
  writeAll(
    port.link,
    readAll(port.link).filter((base) => !compares(base, port)),
  );

/** How far a link's openings have moved since its reference, in points of a percent. */
export function drift(m: EyeAnalysis, base: Baseline) {
  const dh = Math.round((m.hOpen - base.hOpen) * 100);
  const dv = Math.round((m.vOpen - base.vOpen) * 100);
  return { dh, dv, hWorse: dh <= -10, vWorse: dv <= -10 };
}

export const dateOf = ({ at }: Baseline): string => new Date(at).toLocaleDateString();

const signed = (value: number, decimals = 0) => `${value >= 0 ? "+" : ""}${fixed(value, decimals)}`;

function trend({ hWorse, vWorse }: ReturnType<typeof drift>): string {
  if (hWorse && vWorse) {
    return t(" — degrading on both axes: the whole channel is worsening (cable or both modules)");
  }
  if (hWorse) {
    return t(
      " — timing margin lost since the reference: connectors wearing, growing reflections or jitter",
    );
  }
  if (vWorse) {
    return t(
      " — amplitude lost since the reference: transmitter ageing or rising attenuation (check SFP DDM power)",
    );
  }
  return "";
}

function jitterDrift(fit: JitterFit, { dj, rj, pe }: Baseline): string {
  if (dj === undefined || rj === undefined) return "";
  const parts = [
    t("DJ {d} ps", { d: signed(fit.dj - dj) }),
    t("RJ {r} ps", { r: signed(fit.rj - rj, 1) }),
  ];
  if (pe !== undefined) parts.push(t("eye@1e-12 {e} pts", { e: signed(fit.pe - pe) }));
  return ` · ${listed(...parts)}`;
}

/** A scan against the link's reference, in one line. */
export function comparison(m: EyeAnalysis, fit: JitterFit | null, base: Baseline | null): string {
  if (!base) {
    return t(
      "no reference stored for this link yet - set this scan as the reference to catch future drift",
    );
  }
  const moved = drift(m, base);
  const openings = t("vs reference ({when}): H {dh} pts, V {dv} pts{trend}", {
    when: dateOf(base),
    dh: signed(moved.dh),
    dv: signed(moved.dv),
    trend: trend(moved),
  });
  const jitter = fit ? jitterDrift(fit, base) : "";
  const errors =
    m.centreErr > 0 || base.ber > 0
      ? ` · ${t("BER {a} → {b}", { a: errorRate(base.ber), b: errorRate(m.ber) })}`
      : "";
  return openings + jitter + errors;
}
