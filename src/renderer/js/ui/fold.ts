/** Cards whose heading folds their body away. */

import { t } from "../i18n.ts";
import { editingAtDown } from "./closingclick.ts";
import { CONTROLS } from "./controls.ts";
import { type Child, el } from "./element.ts";

export interface FoldableCard extends HTMLDivElement {
  setFolded(closed: boolean): void;
  isFolded(): boolean;
  /** Lets the open card fill the height its column leaves. */
  setGrow(on: boolean): void;
  /** Called at every fold; set by whoever stops work that nobody sees. */
  onFold?: (closed: boolean) => void;
}

export function foldableCard(head: Child | Child[], ...body: Child[]): FoldableCard {
  const arrow = el("button", {
    type: "button",
    class: "fold-arrow",
    "aria-label": t("Fold"),
    "aria-expanded": "true",
  });
  arrow.textContent = "▾";
  const bar = el("div", { class: "collapser" }, arrow, ...[head].flat());
  const content = el("div", { class: "fold-body" }, ...body);
  let folded = false;
  let grows = false;

  const made: FoldableCard = Object.assign(el("div", { class: "card chart-card" }, bar, content), {
    isFolded: () => folded,
    setGrow(on: boolean) {
      grows = on;
      if (on) made.classList.toggle("grow", !folded);
    },
    setFolded(closed: boolean) {
      folded = closed;
      content.hidden = closed;
      made.classList.toggle("folded", closed);
      arrow.setAttribute("aria-expanded", String(!closed));
      if (grows) made.classList.toggle("grow", !closed);
      made.onFold?.(closed);
    },
  });

  bar.addEventListener("click", ({ target, detail }) => {
    const control = target instanceof Element ? target.closest(CONTROLS) : null;
    if (control && control !== arrow) return;
    const byPointer = detail > 0; // a key press on the arrow ends no editing
    if (!(byPointer && editingAtDown())) made.setFolded(!folded);
  });
  return made;
}
