/** Rows that the user puts in another order. */

type Move = (from: number, before: number) => void;

/**
 * Rows made with `draggable` go before the row that they are dropped on, and with Alt and an arrow
 * key one place up or down. Places are counted from 0, as they were before the move; `placeOf` tells
 * them where not every row of the list is drawn.
 */
export function reorderRows(
  body: HTMLTableSectionElement,
  onMove: Move,
  placeOf = (row: HTMLTableRowElement) => row.sectionRowIndex,
): void {
  let dragged: HTMLTableRowElement | null = null;
  let target: HTMLTableRowElement | null = null;

  const aimAt = (row: HTMLTableRowElement | null) => {
    if (row === target) return;
    target?.classList.remove("drop-before");
    target = row;
    target?.classList.add("drop-before");
  };
  const end = () => {
    dragged?.classList.remove("dragged");
    dragged = null;
    aimAt(null);
  };

  // in a box the pointer selects text
  body.addEventListener("pointerdown", ({ target }) => {
    if (!(target instanceof Element)) return;
    const row = target.closest<HTMLElement>("tr[draggable]");
    if (row) row.draggable = !target.closest("input");
  });
  body.addEventListener("dragstart", (event) => {
    if (!(event.target instanceof HTMLTableRowElement)) return;
    dragged = event.target;
    dragged.classList.add("dragged");
    if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
  });
  body.addEventListener("dragover", (event) => {
    const over = event.target instanceof Element ? event.target.closest("tr") : null;
    if (!dragged || !over) return; // nothing of this table
    event.preventDefault();
    aimAt(over === dragged ? null : over);
  });
  body.addEventListener("dragleave", ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && body.contains(relatedTarget))) aimAt(null);
  });
  body.addEventListener("drop", (event) => {
    if (!dragged) return;
    event.preventDefault();
    const [from, before] = [placeOf(dragged), target && placeOf(target)];
    end();
    if (before !== null) onMove(from, before);
  });
  body.addEventListener("dragend", end);

  body.addEventListener("keydown", (event) => {
    const row = event.target;
    if (!event.altKey || !(row instanceof HTMLTableRowElement)) return;
    const by = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
    const from = row.sectionRowIndex;
    const to = from + by;
    if (by === 0) return;
    event.preventDefault();
    if (to < 0 || to >= body.rows.length) return;
    onMove(from, by < 0 ? to : to + 1);
    const there = body.rows[to]; // the list may have been drawn anew
    if (!there) return;
    there.tabIndex = 0;
    there.focus();
  });
}

/** The list with one of its members put before another. */
export function moved<Item>(list: readonly Item[], from: number, before: number): Item[] {
  const item = list.slice(from, from + 1);
  const rest = list.toSpliced(from, 1);
  return rest.toSpliced(from < before ? before - 1 : before, 0, ...item);
}
