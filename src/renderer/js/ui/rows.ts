/** How the rows of a table are chosen: by one rule for clicks, and by keyboard as by pointer. */

export type ClickKeys = Partial<Pick<MouseEvent, "shiftKey" | "ctrlKey" | "metaKey">>;

/** Whether a click adds to what is selected: a Mac has its Command key for that. */
export const isAdding = ({ ctrlKey, metaKey }: ClickKeys): boolean => !!ctrlKey || !!metaKey;

/**
 * Changes a selection as a click on a row does, and answers the row that the next Shift range starts
 * from. `order` holds the rows drawn, top to bottom.
 */
export function chooseRow<Key>(
  selection: Set<Key>,
  order: readonly Key[],
  anchor: Key | null,
  clicked: Key,
  keys: ClickKeys,
): Key {
  const from = anchor === null ? -1 : order.indexOf(anchor);
  if (keys.shiftKey && anchor !== null && from >= 0) {
    if (!isAdding(keys)) selection.clear();
    const to = order.indexOf(clicked);
    const range = order.slice(Math.min(from, to), Math.max(from, to) + 1);
    for (const each of range) selection.add(each);
    return anchor;
  }
  const only = selection.size === 1 && selection.has(clicked);
  if (isAdding(keys)) {
    if (!selection.delete(clicked)) selection.add(clicked);
  } else {
    selection.clear();
    if (!only) selection.add(clicked);
  }
  return clicked;
}

/**
 * Lets the keyboard do to a table's rows what a click does. They are one stop for Tab; the arrow
 * keys go from row to row, and Space or Enter clicks, with Shift and Ctrl as with the pointer.
 */
export function keyboardRows(body: HTMLTableSectionElement): void {
  const click = (row: HTMLElement, { shiftKey, ctrlKey }: KeyboardEvent) =>
    row.dispatchEvent(new MouseEvent("click", { bubbles: true, shiftKey, ctrlKey }));

  body.addEventListener("keydown", (event) => {
    const row = event.target;
    if (event.altKey || !(row instanceof HTMLTableRowElement)) return; // or in one of its controls
    const next = event.key === "ArrowDown" ? row.nextElementSibling : row.previousElementSibling;
    if (event.key === " " || event.key === "Enter") {
      if (!event.repeat) click(row, event);
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      if (next instanceof HTMLTableRowElement) {
        next.focus();
        if (event.shiftKey) click(next, event);
      }
    } else {
      return;
    }
    event.preventDefault();
  });

  const stopAt = (stop: Element | null) => {
    for (const row of body.rows) row.tabIndex = row === stop ? 0 : -1;
  };
  body.addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLTableRowElement) stopAt(target);
  });
  new MutationObserver(() => {
    stopAt(body.querySelector(':scope > [tabindex="0"]') ?? body.firstElementChild);
  }).observe(body, { childList: true });
}
