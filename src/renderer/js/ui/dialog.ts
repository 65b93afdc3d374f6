/** The window's own questions: modal, in its theme, one answer each. */

import { el } from "./element.ts";

interface Button<Answer> {
  readonly label: string;
  readonly value: Answer;
  readonly look?: "primary" | "danger";
}

interface Question<Answer> {
  readonly title?: string;
  readonly body?: string;
  readonly buttons: readonly Button<Answer>[];
  /** The button that takes the focus. */
  readonly first: number;
  /** Escape, or a click beside the box. */
  readonly dismissed: Answer;
  /** Enter on anything but a button. */
  readonly entered?: Answer;
}

type KeyHandler = (event: KeyboardEvent) => void;

/** The last one is on top, and the only one that hears keys. */
const open: KeyHandler[] = [];

addEventListener(
  "keydown",
  (event) => {
    const top = open.at(-1);
    if (!top || document.querySelector(".ctxmenu")) return; // a menu over the dialog comes first
    event.stopImmediatePropagation();
    top(event);
  },
  true,
);

function ask<Answer>(question: Question<Answer>): Promise<Answer> {
  return new Promise((resolve) => {
    const before = document.activeElement;
    const buttons = question.buttons.map(({ label, value, look }) =>
      el("button", { type: "button", class: look, text: label, onclick: () => answer(value) }),
    );
    const title = question.title && el("div", { class: "dialog-title", text: question.title });
    const box = el(
      "div",
      { class: "dialog", role: "alertdialog", "aria-modal": "true", tabindex: -1 },
      title,
      question.body && el("div", { class: "dialog-body", text: question.body }),
      el("div", { class: "dialog-buttons" }, buttons),
    );
    box.setAttribute("aria-label", (title || box).textContent ?? "");
    const backdrop = el("div", { class: "dialog-backdrop" }, box);
    backdrop.addEventListener("click", ({ target }) => {
      if (target === backdrop) answer(question.dismissed);
    });

    const onKey: KeyHandler = (event) => {
      const onButton = buttons.some(hasFocus);
      if (event.key === "Escape") {
        event.preventDefault();
        answer(question.dismissed);
      } else if (event.key === "Tab") {
        event.preventDefault();
        moveFocus(buttons, event.shiftKey ? -1 : 1);
      } else if (event.key === "Enter" && event.repeat) {
        event.preventDefault(); // still held down from what opened the question
      } else if (event.key === "Enter" && !onButton && question.entered !== undefined) {
        event.preventDefault();
        answer(question.entered);
      }
    };

    function answer(value: Answer): void {
      const place = open.indexOf(onKey);
      if (place < 0) return;
      open.splice(place, 1);
      backdrop.remove();
      if (before instanceof HTMLElement && before.isConnected) before.focus();
      resolve(value);
    }

    open.push(onKey);
    document.body.append(backdrop);
    buttons[question.first]?.focus();
  });
}

const hasFocus = (element: Element) => element === document.activeElement;

function moveFocus(buttons: readonly HTMLElement[], by: 1 | -1): void {
  const from = buttons.findIndex(hasFocus);
  const next = from < 0 && by < 0 ? -1 : from + by;
  buttons.at(next % buttons.length)?.focus();
}

/** A yes or no. Escape and a click beside the box are no. */
export function confirmDialog(question: {
  title?: string;
  body: string;
  confirmLabel?: string;
  /** The yes destroys something. */
  danger?: boolean;
}): Promise<boolean> {
  const { title, body, confirmLabel = "Continue", danger } = question;
  return ask<boolean>({
    title,
    body,
    buttons: [
      { label: "Cancel", value: false },
      { label: confirmLabel, value: true, look: danger ? "danger" : "primary" },
    ],
    first: 1,
    dismissed: false,
    entered: true,
  });
}

export interface Choice<Value> {
  readonly label: string;
  readonly value: Value;
}

/** One of a few buttons; null when dismissed. */
export function chooseDialog<Value>(question: {
  title?: string;
  body?: string;
  choices: readonly Choice<Value>[];
  cancel?: boolean;
}): Promise<Value | null> {
  const { title, body, choices, cancel = true } = question;
  const buttons: Button<Value | null>[] = choices.map((choice) => ({ ...choice, look: "primary" }));
  if (cancel) buttons.unshift({ label: "Cancel", value: null });
  return ask<Value | null>({ title, body, buttons, first: cancel ? 1 : 0, dismissed: null });
}

/** Something to know, and nothing to choose. */
export const notice = (title: string, body: string): Promise<unknown> =>
  chooseDialog({ title, body, choices: [{ label: "OK", value: true }], cancel: false });
