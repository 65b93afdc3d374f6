/** Switches, choices and the "?" bubble. */

import { t } from "../i18n.ts";
import { el } from "./element.ts";
import { hideTooltip, showTooltip } from "./tooltip.ts";

/** The checkbox inside a switch: its state is the switch's. */
export function switchInput(toggled: HTMLElement): HTMLInputElement {
  return toggled.querySelector("input") as HTMLInputElement;
}

export function toggle(
  label: string | null | undefined,
  on: unknown,
  onChange: (on: boolean) => void,
): HTMLLabelElement {
  const input = el("input", { type: "checkbox", role: "switch" });
  input.checked = !!on;
  input.addEventListener("change", () => onChange(input.checked));
  return el(
    "label",
    { class: "toggle" },
    input,
    el("span", { class: "track" }),
    label && el("span", { text: label }),
  );
}

/** What a click on a row or on a fold bar leaves alone: it is the control's own. */
export const CONTROLS = ".help-bubble, button, input, select, label, a, .segmented, .toggle";

/** A click anywhere on the row, save on one of its controls, flips the switch. */
export function rowFlips<Row extends HTMLElement>(line: Row, toggled: HTMLElement): Row {
  const input = switchInput(toggled);
  // never by the input's own list of labels: every such list makes each change of the page slower
  if (!toggled.textContent?.trim() && !input.hasAttribute("aria-label")) {
    input.setAttribute("aria-label", line.firstElementChild?.textContent ?? "");
  }
  line.classList.add("flips");
  line.addEventListener("click", ({ target }) => {
    if (target instanceof Element && !target.closest(CONTROLS)) input.click();
  });
  return line;
}

export type Option = readonly [value: string | number, label: string];

export function select(
  options: readonly Option[],
  value: string | number | null,
  onChange: (value: string) => void,
): HTMLSelectElement {
  const made = el("select");
  setOptions(made, options, value);
  made.addEventListener("change", () => onChange(made.value));
  return made;
}

/**
 * Offers other choices, and keeps the one that is shown unless another is given. The same choices
 * again touch nothing: the user may hold the list open. No choice is shown for an unknown value.
 */
export function setOptions(
  list: HTMLSelectElement,
  options: readonly Option[],
  value: string | number | null = list.value,
): void {
  const wanted = options.map(([choice, label]) => el("option", { value: choice, text: label }));
  const same = (option: HTMLOptionElement, place: number) =>
    !!list.options[place]?.isEqualNode(option);
  if (wanted.length !== list.length || !wanted.every(same)) list.replaceChildren(...wanted);
  if (list.value !== String(value)) list.value = String(value);
}

export interface PillGroup {
  readonly options: readonly Option[];
  readonly value: string | number;
  readonly onChange: (value: string) => void;
}

let pillGroups = 0;

/** Groups of pills, one chosen in each, with a separator between the groups. */
export function segmented(...groups: PillGroup[]): HTMLDivElement {
  const pills = ({ options, value, onChange }: PillGroup) => {
    const name = `pills-${++pillGroups}`;
    return options.map(([choice, label]) => {
      const input = el("input", { type: "radio", name, value: choice });
      input.checked = choice === value;
      input.addEventListener("change", () => onChange(input.value));
      return el("label", { class: "pill" }, input, el("span", { text: label }));
    });
  };
  return el(
    "div",
    { class: "segmented" },
    groups.flatMap((group, place) => [
      place > 0 && el("span", { class: "separator" }),
      ...pills(group),
    ]),
  );
}

/** A "?" that tells its text at once; a function is asked each time it is shown. */
export function help(text: string | (() => string)): HTMLSpanElement {
  const told = () => t(typeof text === "function" ? text() : text);
  const show = () => showTooltip(bubble, told());
  const bubble = el("span", {
    class: "help-bubble",
    tabindex: 0,
    role: "note",
    "aria-label": told(),
    // after the events that would show or hide the tip of an element around or beside it
    onmouseenter: show,
    onmouseleave: hideTooltip,
    onfocus: () => bubble.matches(":focus-visible") && show(),
    onblur: hideTooltip,
  });
  bubble.textContent = "?";
  return bubble;
}
