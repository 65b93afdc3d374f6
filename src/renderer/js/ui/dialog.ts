/** The window's own dialogs: modal, in its theme, one answer each. */

import { type Child, el } from "./element.ts";
import { topDialog } from "./toplayer.ts";

interface Rules<Answer> {
  /** Escape, and for a question a click beside the box. */
  readonly dismissed: Answer;
  readonly isQuestion?: boolean;
  /** Enter on anything but a button. */
  readonly entered?: Answer;
  readonly title?: string;
  /** It is about what the pages show, and goes with it. */
  readonly ofPage?: boolean;
}

/** While nothing has the focus, keys are still the topmost dialog's and not the page's. */
addEventListener(
  "keydown",
  (event) => {
    const top = topDialog();
    if (!top || document.querySelector(".ctxmenu")) return; // a menu over the dialog comes first
    if (event.target instanceof Node && top.contains(event.target)) return;
    event.stopImmediatePropagation();
    top.onkeydown?.(event);
  },
  true,
);

function present<Answer>(
  { dismissed, isQuestion = false, entered, title, ofPage = false }: Rules<Answer>,
  draw: (answer: (value: Answer) => void) => HTMLElement,
): Promise<Answer> {
  return new Promise((resolve) => {
    function answer(value: Answer): void {
      if (!backdrop.isConnected) return;
      backdrop.close(); // gives the focus back
      backdrop.remove();
      resolve(value);
    }
    const box = draw(answer);
    const heading = title && el("div", { class: "dialog-title", text: title });
    if (heading) box.prepend(heading);
    let pressedBeside = false;
    const backdrop = el(
      "dialog",
      {
        class: ofPage ? "dialog-backdrop of-page" : "dialog-backdrop",
        role: isQuestion ? "alertdialog" : null,
        "aria-label": (heading || box).textContent,
        onpointerdown: ({ target }) => {
          pressedBeside = target === backdrop;
        },
        onclick: ({ target, detail }) => {
          // the second half of a double click on what opened the dialog is no answer
          if (isQuestion && pressedBeside && target === backdrop && detail < 2) answer(dismissed);
        },
      },
      box,
    );
    backdrop.onkeydown = (event) => {
      event.stopPropagation();
      if (event.defaultPrevented) return; // it meant something to what is in the dialog
      const onButton = event.target instanceof HTMLButtonElement;
      if (event.key === "Escape") {
        event.preventDefault();
        answer(dismissed);
      } else if (event.key === "Enter" && event.repeat) {
        event.preventDefault(); // still held down from what opened the dialog
      } else if (event.key === "Enter" && !onButton && entered !== undefined) {
        event.preventDefault();
        answer(entered);
      } else if (event.key === "Tab") {
        keepFocusIn(backdrop, event);
      }
    };
    backdrop.onclose = () => answer(dismissed); // the browser has ways of its own to close one
    document.body.append(backdrop);
    backdrop.showModal();
  });
}

/** The page that asked has gone: its unit may have, and another may have its id. */
export function withdrawQuestions(): void {
  for (const open of document.querySelectorAll<HTMLDialogElement>("dialog.of-page")) open.close();
}

const STOPS = ":is(button, input, select, textarea):enabled, a[href], [tabindex]";

/** From the last control on to the first: the platform would leave the page in between. */
function keepFocusIn(dialog: HTMLElement, event: KeyboardEvent): void {
  const stops = [...dialog.querySelectorAll<HTMLElement>(STOPS)].filter(
    (stop) =>
      stop.tabIndex >= 0 && stop.checkVisibility() && !stop.matches('[type="radio"]:not(:checked)'),
  );
  const [end, other] = event.shiftKey ? [stops.at(0), stops.at(-1)] : [stops.at(-1), stops.at(0)];
  const inside = document.activeElement !== null && dialog.contains(document.activeElement);
  if (inside && document.activeElement !== end) return;
  event.preventDefault();
  other?.focus();
}

export interface DialogOptions<Answer> {
  readonly title: string;
  /** In pixels, as far as the window has them. */
  readonly width: number;
  /** As high as the window allows, for lists that scroll inside it. */
  readonly tall?: boolean;
  /** Draws what stands under the title; its last line may be `dialogButtons`. */
  readonly content: (answer: (value: Answer | null) => void) => readonly Child[];
}

/**
 * A dialog with content of its own. Its first control takes the focus, or the one made with
 * `autofocus`. Escape answers null unless something in it took the key; a click beside it does
 * nothing, since there may be work in it.
 */
export function openDialog<Answer>(options: DialogOptions<Answer>): Promise<Answer | null> {
  const { title, width, tall, content } = options;
  return present<Answer | null>({ title, dismissed: null }, (answer) =>
    el(
      "div",
      { class: tall ? "dialog own tall" : "dialog own", style: `width: ${width}px` },
      ...content(answer),
    ),
  );
}

/** The line at the foot of a dialog, from its right end. */
export const dialogButtons = (...buttons: Child[]) =>
  el("div", { class: "dialog-buttons" }, ...buttons);

interface Button<Answer> {
  readonly label: string;
  readonly value: Answer;
  readonly look?: "primary" | "danger";
}

interface Question<Answer> extends Omit<Rules<Answer>, "isQuestion"> {
  readonly body?: string;
  readonly buttons: readonly Button<Answer>[];
  /** The button that takes the focus. */
  readonly first: number;
}

function ask<Answer>({ body, buttons, first, ...rules }: Question<Answer>): Promise<Answer> {
  return present<Answer>({ ...rules, isQuestion: true }, (answer) =>
    el(
      "div",
      { class: "dialog" },
      body && el("div", { class: "dialog-body", text: body }),
      dialogButtons(
        buttons.map(({ label, value, look }, place) =>
          el("button", {
            type: "button",
            class: look,
            text: label,
            autofocus: place === first,
            onclick: () => answer(value),
          }),
        ),
      ),
    ),
  );
}

/** A yes or no. Escape and a click beside the box are no. */
export function confirmDialog(question: {
  title?: string;
  body: string;
  confirmLabel?: string;
  /** The yes destroys something. */
  danger?: boolean;
  /** It comes well after the click that led to it: a key that was meant for the page is no yes. */
  late?: boolean;
}): Promise<boolean> {
  const { title, body, confirmLabel = "Continue", danger, late } = question;
  return ask<boolean>({
    title,
    body,
    buttons: [
      { label: "Cancel", value: false },
      { label: confirmLabel, value: true, look: danger ? "danger" : "primary" },
    ],
    first: late ? 0 : 1,
    dismissed: false,
    entered: true,
    ofPage: true,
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
