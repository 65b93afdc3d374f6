/** Writes what is known of a port's eye on its card. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { sentences } from "../../phrases.ts";
import { type ChipKind, setChip, setText, setTip } from "../../ui.ts";
import { jitterOrigin, recommend } from "./advice.ts";
import { bitPs, errorRate, fmtBytes, percent } from "./amounts.ts";
import { QUAL_ZONES, qualWord } from "./analysis.ts";
import type { Bathtub } from "./bathtub.ts";
import type { QualityRule } from "./qualityrule.ts";
import type { EyeAnalysis, PortFindings } from "./records.ts";
import { clearBaseline, comparison, loadBaseline, saveBaseline } from "./reference.ts";

/** The parts of a card that a port's findings are written to. */
export interface FindingsView {
  readonly verdictChip: HTMLElement;
  readonly mH: HTMLElement;
  readonly mV: HTMLElement;
  readonly mBer: HTMLElement;
  readonly mData: HTMLElement;
  /** Holds the three figures behind it. */
  readonly deepRow: HTMLElement;
  readonly mBerEst: HTMLElement;
  readonly mDJ: HTMLElement;
  readonly mRJ: HTMLElement;
  readonly advice: HTMLElement;
  readonly diag: HTMLElement;
  readonly fixes: HTMLElement;
  readonly jitterEl: HTMLElement;
  readonly baseLine: HTMLElement;
  readonly baseBtn: HTMLButtonElement;
  readonly quality: QualityRule;
  readonly bathtub: Bathtub;
}

function showMeasurements(port: PortFindings, view: FindingsView, m: EyeAnalysis): void {
  setText(view.mH, `${percent(m.hOpen)} % UI`);
  setText(view.mV, `${percent(m.vOpen)} %`);
  if (port.lastEye) {
    const [column, row] = [2 / (port.lastEye.cols - 1), 2 / (port.lastEye.rows - 1)];
    const ps = fixed(column * bitPs(m.oneGig), 1);
    setTip(view.mH, `± ${fixed(column * 100, 1)} % UI  (± ${ps} ps)`);
    setTip(view.mV, `± ${fixed(row * 100, 1)} %`);
  }
  const floor = `< ${errorRate(m.floor)}`;
  setText(view.mBer, m.centreErr > 0 ? errorRate(m.ber) : floor);
  setText(view.mData, m.cmpBits > 0 ? fmtBytes(m.cmpBits / 8) : "—");
  setText(view.baseLine, comparison(m, port.jitFit, loadBaseline(port)));
}

function bannerOf({ verdict, centreErr, hOpen, vOpen }: EyeAnalysis): string {
  const values = { h: percent(hOpen), v: percent(vOpen) };
  if (verdict === "Excellent") {
    return t("Excellent link - margin everywhere (H {h} % UI, V {v} %).", values);
  }
  if (verdict === "Good") {
    return t("Healthy link - comfortable margins (H {h} % UI, V {v} %).", values);
  }
  // a deep scan also calls a link critical that has made no errors yet
  return centreErr > 0 || hOpen === 0
    ? t("This link is making errors - act now.")
    : t("Margins are thin (H {h} % UI, V {v} %) - see the recommendations.", values);
}

const toneOf = (verdict: string): ChipKind =>
  QUAL_ZONES.find(({ word }) => word === verdict)?.tone ?? "bad";

/** Figures, verdict and advice of the port's last eye; a deep scan has the last word on the grade. */
export function showInterpretation(port: PortFindings, view: FindingsView): void {
  const { last, qual } = port;
  if (!last) return;
  const m = qual ? { ...last, verdict: qualWord(Math.round(qual.pe)) } : last;
  showMeasurements(port, view, m);
  setChip(view.verdictChip, m.verdict, toneOf(m.verdict));
  view.verdictChip.hidden = false;
  const more = t("Deep scan for the margin at one error in 1e12 and the jitter breakdown.");
  setText(view.advice, qual ? bannerOf(m) : sentences(bannerOf(m), more));
  const origin = jitterOrigin(m, port);
  setText(view.diag, origin);
  view.diag.hidden = origin === "";
  const list = recommend(m, port, loadBaseline(port));
  const lines = list.flatMap(({ act, why }, i) => [`${i + 1}. ${act}`, `    ${why}`]);
  const nothing = t("Nothing to fix - margins are healthy.");
  setText(view.fixes, lines.length ? [t("Recommendations:"), ...lines].join("\n") : nothing);
}

/** The reference button offers what the link lacks. */
export function refreshBaseBtn(port: PortFindings, { baseBtn, baseLine }: FindingsView): void {
  const base = loadBaseline(port);
  if (base && !port.last) setText(baseLine, ""); // it may still say that there is none
  setText(baseBtn, t(base ? "Remove reference" : "Set as reference"));
  baseBtn.disabled = !base && !port.last;
}

/** Its click: removes the link's reference, or makes one of the last eye. */
export function toggleBaseline(port: PortFindings, view: FindingsView): void {
  const { link, last, jitFit } = port;
  if (loadBaseline(port)) clearBaseline(port);
  else if (last) saveBaseline(link, last, jitFit);
  if (last) showInterpretation(port, view);
  else setText(view.baseLine, t("no reference stored for this link yet"));
  refreshBaseBtn(port, view);
}
