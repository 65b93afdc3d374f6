/** Cards, captions, chips and drawings: the surfaces every screen is laid out with. */

import { t } from "../i18n.ts";
import { ICONS, LOGO } from "../icons.ts";
import { type Child, el } from "./element.ts";

export const card = (...children: Child[]) => el("div", { class: "card" }, ...children);

/** A card's label line, in capitals. */
export const cardTitle = (text: string) => el("div", { class: "card-title", text });

/** A card's heading written as a sentence. */
export const cardHeading = (text: string) => el("div", { class: "card-heading", text });

/** A heading above a group of cards. */
export const sectionTitle = (text: string) =>
  el("div", { class: "section-title", text, role: "heading", "aria-level": 2 });

export const subtitle = (text: string) => el("div", { class: "subtitle", text });

/** A large figure. */
export const kpi = (text: string) => el("div", { class: "kpi", text });

/** The children side by side, each an equal share of the width. */
export const row = (...children: Child[]) => el("div", { class: "row" }, ...children);

export const statCard = (title: string, value: string, caption?: string) =>
  card(cardTitle(title), kpi(value), subtitle(caption ?? ""));

export interface ChartCard {
  readonly holder: HTMLDivElement;
  readonly canvas: HTMLCanvasElement;
}

export function chartCard(
  title: string,
  { tall, heading }: { tall?: boolean; heading?: boolean } = {},
): ChartCard {
  const canvas = el("canvas", {
    class: tall ? "chart tall" : "chart",
    role: "img",
  });
  const label = heading ? cardHeading(title) : cardTitle(title);
  canvas.setAttribute("aria-label", label.textContent ?? "");
  return { holder: el("div", { class: "card chart-card" }, label, canvas), canvas };
}

export type ChipKind = "ok" | "warn" | "bad" | "muted";

const CHIP_KINDS: readonly ChipKind[] = ["ok", "warn", "bad", "muted"];

/** A small status label. */
export const chip = (text: string, kind?: ChipKind | null): HTMLSpanElement =>
  el("span", { class: kind ? `chip ${kind}` : "chip", text });

/** Gives a chip other words and another kind; whatever else it is marked as stays. */
export function setChip(made: HTMLElement, text: string, kind?: ChipKind | null): void {
  setText(made, t(text));
  setKind(made, kind);
}

function setKind({ classList }: HTMLElement, kind?: ChipKind | null): void {
  for (const each of CHIP_KINDS) classList.toggle(each, each === kind);
}

export interface MessageLine extends HTMLDivElement {
  /** Words that are ready to be shown; none empty the line. */
  say(text: string, kind?: ChipKind | null): void;
}

/** The line where a card tells how its last action went. */
export function messageLine(): MessageLine {
  const line = el("div", { class: "subtitle selectable", role: "status" });
  return Object.assign(line, {
    say(text: string, kind?: ChipKind | null) {
      setText(line, text);
      setKind(line, kind);
    },
  });
}

/** Writes a text that is ready to be shown, and only when it is another one. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

export function icon(name: string, cls = "ico"): HTMLSpanElement {
  return el("span", { class: cls, html: ICONS.get(name) });
}

/** The maker's mark. */
export const logo = (cls: string) => el("span", { class: cls, html: LOGO });

/** Clears the history that graphs are drawn from; the unit's own counters stay. */
export const resetGraphsButton = (onReset: () => void, label = "Reset graphs") =>
  el("button", {
    type: "button",
    text: label,
    title:
      "Throw away the history the graphs are drawn from and start over. The device counters are not touched.",
    onclick: onReset,
  });
