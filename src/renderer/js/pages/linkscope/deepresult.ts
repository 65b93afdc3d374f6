/** A deep scan's result on its port's card, and in the window's storage for when it comes back. */

import { t } from "../../i18n.ts";
import { readStored, writeStored } from "../../storage.ts";
import { setText, setTip } from "../../ui.ts";
import { type FindingsView, showInterpretation } from "./interpret.ts";
import { berOfQ, fitJitter } from "./jitterfit.ts";
import { berText, type Figure, jitterDetail, jitterFigures, jitterLines } from "./jitterwords.ts";
import type { DeepPoint, DeepResult, PortFindings } from "./records.ts";
import { INCOMPLETE } from "./session.ts";

const deepKey = (link: string) => `linkscope.jitter.${link}`;

const isOneGig = ({ last }: PortFindings) => last?.oneGig ?? false;

/** Figures, sentence and drawings, or their absence. */
export function showDeep(port: PortFindings, view: FindingsView): void {
  const { bathtub, jitFit, qual } = port;
  const figures = bathtub && jitFit && jitterFigures(bathtub, jitFit, isOneGig(port));
  const write = (element: HTMLElement, figure?: Figure) => {
    setText(element, figure?.text ?? "—");
    setTip(element, figure?.precision ?? "");
  };
  write(view.mBerEst, figures?.ber);
  write(view.mDJ, figures?.dj);
  write(view.mRJ, figures?.rj);
  view.deepRow.hidden = !figures;
  setText(view.jitterEl, jitFit ? jitterLines(jitFit).join("\n") : "");
  setTip(view.jitterEl, "");
  view.quality.show(qual);
  view.bathtub.show(bathtub, isOneGig(port));
}

/** Takes off the card what only a deep scan can say. */
export function clearDeep(port: PortFindings, view: FindingsView): void {
  Object.assign(port, { jitFit: null, qual: null, bathtub: null });
  showDeep(port, view);
}

/** The looks of a deep scan are in. Answers how it went wrong, or null. */
export function finishJitter(
  port: PortFindings,
  view: FindingsView,
  points: readonly DeepPoint[],
): string | null {
  const oneGig = isOneGig(port);
  const jitter = fitJitter(points, oneGig, port.lastEye?.cols ?? 65);
  if (!jitter) {
    setText(view.jitterEl, t("deep scan: not enough clean points (eye too closed?)"));
    return INCOMPLETE;
  }
  const { fit, marks, plot } = jitter;
  port.jitFit = fit;
  port.qual = marks;
  port.bathtub = plot;
  showDeep(port, view);
  const tip = jitterDetail(jitter, oneGig);
  setTip(view.jitterEl, tip);
  const text = view.jitterEl.textContent ?? "";
  const result: DeepResult = { text, tip, ber: berText(plot, fit), fit, ...plot, at: Date.now() };
  const key = deepKey(port.link);
  // a full storage must not bring back an older scan in its place
  if (!writeStored(key, JSON.stringify(result))) writeStored(key, null);
  showInterpretation(port, view);
  return null;
}

function stored(link: string): DeepResult | null {
  try {
    const result = JSON.parse(readStored(deepKey(link)) ?? "null");
    return Array.isArray(result?.P) ? result : null;
  } catch {
    return null; // not a record: as good as none
  }
}

/**
 * Puts the link's last deep scan back, with its day; the grade stays that of the last eye. One that
 * came later may have been of another cable.
 */
export function restoreJitter(port: PortFindings, view: FindingsView): void {
  const result = stored(port.link);
  if (!result || (port.last && port.last.at > result.at)) return;
  const { text, tip, fit, P, a, b, Q12, open12, at } = result;
  const floor = fit?.floor || berOfQ(Math.max(...P.map(({ q }) => q)));
  const lines = fit ? jitterLines({ ...fit, floor }).join("\n") : text;
  setText(view.jitterEl, `${lines} · ${new Date(at).toLocaleDateString()}`);
  setTip(view.jitterEl, tip);
  setText(view.mBerEst, berText(result, fit));
  port.jitFit = fit;
  port.bathtub = { P, a, b, Q12, open12 };
  view.bathtub.show(port.bathtub, isOneGig(port));
}
