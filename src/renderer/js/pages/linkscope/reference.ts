/** The eye of a link that its later scans are compared with, kept by the window. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { listed } from "../../phrases.ts";
import { readStored, writeStored } from "../../storage.ts";
import { errorRate } from "./amounts.ts";
import type { Baseline, EyeAnalysis, JitterFit, PortFindings } from "./records.ts";

type LinkScan = Pick<PortFindings, "link" | "last">;

const baseKey = (link: string) => `linkscope.base.${link}`;

/** One that the port's last scan cannot be compared with counts as none. */
export function loadBaseline({ link, last }: LinkScan): Baseline | null {
  try {
    const stored = JSON.parse(readStored(baseKey(link)) ?? "null");
    return stored && compares(stored, last) ? stored : null;
  } catch {
    return null; // not a record: as good as none
  }
}

function compares({ oneGig, eq }: Baseline, last: EyeAnalysis | null): boolean {
  if (oneGig === undefined) return eq === "ref";
  return !last || (oneGig === last.oneGig && eq === last.eq);
}

export function saveBaseline(link: string, m: EyeAnalysis, fit: JitterFit | null): void {
  const { hOpen, vOpen, ber, floor, at, eq, oneGig } = m;
  const jitter = fit && { dj: fit.dj, rj: fit.rj, tj: fit.tj, pe: fit.pe };
  const baseline: Baseline = { hOpen, vOpen, ber, floor, at, eq, oneGig, ...jitter };
  writeStored(baseKey(link), JSON.stringify(baseline));
}

export const clearBaseline = (link: string): boolean => writeStored(baseKey(link), null);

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
