/**
 * A click that ends the editing of a changed field, or closes a menu, does only that: it presses
 * no button, folds no card and selects no row. The next click does.
 */

const EDITABLE =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"], [type="range"]), textarea, select, [contenteditable]:not([contenteditable="false"])';
const TYPING =
  'input:is(:not([type]), [type="text"], [type="number"], [type="search"], [type="password"], [type="email"], [type="url"], [type="tel"]), textarea, [contenteditable]:not([contenteditable="false"])';

/** A level of the context menu, or the reports menu while it is open. */
const OPEN_MENU = ".ctxmenu, .reports-menu:not([hidden])";

const SWALLOWED = ["mousedown", "mouseup", "click", "dblclick", "pointerup"] as const;
const GESTURE_ENDS_AFTER = 1000;

/** The typing field that has the focus, with the text it held when that text last counted. */
let focusedAt: { field: HTMLElement; text: string } | null = null;

let editing = false;

/** Whether the last press left a field or closed a menu. */
export function editingAtDown(): boolean {
  return editing;
}

/** Whether the keyboard is in a box, which has an undo and a clipboard of its own. */
export const isTyping = (): boolean => !!document.activeElement?.matches(TYPING);

function textOf(field: HTMLElement): string {
  return "value" in field ? String(field.value) : (field.textContent ?? "");
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Stops the rest of the gesture that a press has begun, its click included. */
export function swallowNextClick(): void {
  const swallow = (event: Event) => {
    stop(event);
    if (event.type === "click") end();
  };
  const end = () => {
    clearTimeout(timer);
    for (const type of SWALLOWED) removeEventListener(type, swallow, true);
  };
  for (const type of SWALLOWED) addEventListener(type, swallow, true);
  const timer = setTimeout(end, GESTURE_ENDS_AFTER);
}

addEventListener(
  "focusin",
  ({ target }) => {
    const typing = target instanceof HTMLElement && target.matches(TYPING);
    focusedAt = typing ? { field: target, text: textOf(target) } : null;
  },
  true,
);

// after the field's own listeners, which may write what was typed in another form
addEventListener("change", ({ target }) => {
  if (focusedAt && focusedAt.field === target) focusedAt.text = textOf(focusedAt.field);
});

addEventListener(
  "pointerdown",
  (event) => {
    const pressed = event.target instanceof Element ? event.target : null;
    const focused = document.activeElement;
    const menus = [...document.querySelectorAll(OPEN_MENU)];
    const outside = (element: Element) => !element.contains(pressed);
    editing =
      (!!focused?.matches(EDITABLE) && outside(focused)) ||
      (menus.length > 0 && menus.every(outside));

    if (menus.length > 0 || event.button !== 0) return; // an open menu takes the press itself
    if (!focusedAt || focusedAt.field !== focused || !outside(focused)) return;
    if (textOf(focusedAt.field) === focusedAt.text || pressed?.closest(EDITABLE)) return;
    stop(event);
    const { field } = focusedAt;
    focusedAt = null;
    swallowNextClick();
    field.blur();
  },
  true,
);
