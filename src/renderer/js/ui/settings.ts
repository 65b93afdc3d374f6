/** Lines of settings, and the controls that hold a number. */

import { help, type Option, rowFlips, select, switchInput, toggle } from "./controls.ts";
import { type Child, el } from "./element.ts";

type Control = HTMLElement | readonly HTMLElement[];

/**
 * One setting: its words at the left, its control at the right. A click anywhere on the line flips a
 * switch. `label` begins with blanks where the line belongs to the one above it.
 */
export function frow(
  label: string,
  helpText: string | (() => string) | null,
  control: Control,
): HTMLDivElement {
  const words = el("span", { text: label });
  const controls = [control].flat();
  for (const each of controls) {
    const named = each.matches(".toggle") ? switchInput(each) : each;
    if (named.matches("input, select"))
      named.setAttribute("aria-label", (words.textContent ?? "").trim());
  }
  const line = el(
    "div",
    { class: label.startsWith(" ") ? "setting sub" : "setting" },
    el("span", { class: "setting-label" }, words, helpText && help(helpText)),
    controls,
  );
  const [only] = controls;
  return only?.matches(".toggle") && controls.length === 1 ? rowFlips(line, only) : line;
}

/** Controls with their words before them, which never wrap apart. */
export const labelled = (words: string | HTMLElement, ...controls: Child[]) =>
  el(
    "label",
    { class: "labelled" },
    typeof words === "string" ? el("span", { text: words }) : words,
    ...controls,
  );

export interface SwitchLine {
  readonly row: HTMLDivElement;
  /** Its `checked` is the setting. */
  readonly input: HTMLInputElement;
}

export function switchLine(
  label: string,
  helpText: string | (() => string) | null,
  on: boolean,
  onChange: (on: boolean) => void = () => {},
): SwitchLine {
  const made = toggle(null, on, onChange);
  return { row: frow(label, helpText, made), input: switchInput(made) };
}

/** A count, from one up to the most that the capture engine can hold. */
export function countField(most: number, onChange: () => void): HTMLInputElement {
  const range = { value: 1, min: 1, max: most };
  return el("input", { type: "number", ...range, oninput: onChange, onchange: onChange });
}

/** What stands in a field; an empty, zero or unreadable number counts as one. */
export const numberIn = (field: HTMLInputElement) => Math.max(0, Number(field.value)) || 1;

/** A number with a choice of units: together one amount. */
export function amountField(
  units: readonly Option[],
  unit: number,
  most: number,
  onChange: () => void,
): AmountField {
  const field = countField(most, onChange);
  const choice = select(units, unit, onChange);
  return {
    controls: [field, choice],
    amount: () => Math.min(most, Math.round(numberIn(field) * Number(choice.value))),
    show(amount) {
      const worths = units.map(([worth]) => Number(worth));
      const worth = worths.findLast((each) => amount % each === 0) ?? worths[0] ?? 1;
      choice.value = String(worth);
      field.value = String(amount / worth);
    },
  };
}

export interface AmountField {
  readonly controls: readonly [HTMLInputElement, HTMLSelectElement];
  /** In the smallest thing there is: bytes, or seconds. */
  amount(): number;
  /** In the largest unit that divides it. */
  show(amount: number): void;
}
