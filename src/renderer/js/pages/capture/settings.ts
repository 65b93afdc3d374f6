/** Lines of settings, and the controls that hold a number. */

import { el, help, type Option, rowFlips, select, switchInput, toggle } from "../../ui.ts";

type Control = HTMLElement | readonly HTMLElement[];

/** `label` begins with blanks where the line belongs to the one above it. */
export function setting(
  label: string,
  helpText: string | (() => string) | null,
  control: Control,
): HTMLDivElement {
  const words = el("span", { text: label });
  const controls = [control].flat();
  for (const each of controls) {
    if (each.matches("input, select"))
      each.setAttribute("aria-label", (words.textContent ?? "").trim());
  }
  return el(
    "div",
    { class: label.startsWith(" ") ? "setting sub" : "setting" },
    el("span", { class: "setting-label" }, words, helpText && help(helpText)),
    controls,
  );
}

export interface SwitchLine {
  readonly row: HTMLDivElement;
  /** Its `checked` is the setting. */
  readonly input: HTMLInputElement;
  readonly words: HTMLElement;
}

/** A click anywhere on the line flips its switch. */
export function switchLine(
  label: string,
  helpText: string | (() => string) | null,
  on: boolean,
  onChange: (on: boolean) => void = () => {},
): SwitchLine {
  const made = toggle(null, on, onChange);
  const row = setting(label, helpText, made);
  const words = row.querySelector(".setting-label > span") as HTMLElement;
  const input = switchInput(made);
  input.setAttribute("aria-label", (words.textContent ?? "").trim());
  return { row: rowFlips(row, made), input, words };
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
