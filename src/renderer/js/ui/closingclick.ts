/**
 * A click that ends the editing of a changed field, or closes a menu, does only that: it presses
 * no button, folds no card and selects no row. The next click does.
 */

const EDITABLE =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"], [type="range"]), textarea, select, [contenteditable]:not([contenteditable="false"])';
const TYPING =
  'input:is(:not([type]), [type="text"], [type="number"], [type="search"], [type="password"], [type="email"], [type="url"], [type="tel"]), textarea, [contenteditable]:not([contenteditable="false"])';

/** A button that works on what is typed in the box beside it, and leaves the keyboard there. */
const OF_BOX = ".of-box";

/** A level of the context menu, or the reports menu while it is open. */
const OPEN_MENU = ".ctxmenu, .reports-menu:not([hidden])";

const SWALLOWED = ["mousedown", "mouseup", "click", "dblclick", "pointerup"] as const;
const GESTURE_ENDS_AFTER = 1000;

/** The field that was typed in since its text last counted, with the text it held before. */
let typedIn: { field: HTMLElement; before: string } | null = null;
/** The box that still has the keyboard after Enter, which has ended its editing. */
let entered: HTMLElement | null = null;

let editing = false;

/** Whether the last press ended the editing of a field, changed or not, or closed a menu. */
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
  () => {
    typedIn = null;
    entered = null;
  },
  true,
);

// Only what the user does is typing: a page writes a number in its own form a picture later, or a
// new reading at any time. On the way down, since a listener may write the typed text itself.
addEventListener(
  "beforeinput",
  ({ target, inputType }) => {
    if (!(target instanceof HTMLElement) || target !== document.activeElement) return;
    const isEnter = inputType === "insertLineBreak" && target instanceof HTMLInputElement;
    entered = isEnter ? target : null;
    if (isEnter) typedIn = null;
    else typedIn ??= { field: target, before: textOf(target) };
  },
  true,
);

addEventListener(
  "change",
  ({ target }) => {
    if (target === typedIn?.field) typedIn = null;
  },
  true,
);

addEventListener(
  "pointerdown",
  (event) => {
    const pressed = event.target instanceof Element ? event.target : null;
    const focused = document.activeElement;
    const menus = [...document.querySelectorAll(OPEN_MENU)];
    const outside = (element: Element) => !element.contains(pressed);
    editing =
      (!!focused?.matches(EDITABLE) && focused !== entered && outside(focused)) ||
      (menus.length > 0 && menus.every(outside));

    if (menus.length > 0 || event.button !== 0) return; // an open menu takes the press itself
    if (!typedIn || typedIn.field !== focused || !outside(focused)) return;
    if (textOf(typedIn.field) === typedIn.before) return;
    if (pressed?.closest(`${EDITABLE}, ${OF_BOX}`)) return;
    stop(event);
    const { field } = typedIn;
    typedIn = null;
    swallowNextClick();
    field.blur();
  },
  true,
);
