/** The frame table: its headings, and a line for each row that is in sight. */

import { t } from "../../i18n.ts";
import { linesInSight } from "../../ui/linesinsight.ts";
import { el, reorderRows, subtitle } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import type { PacketGenState } from "./records.ts";
import { moveRow } from "./rows.ts";
import { takeClicks } from "./table/clicks.ts";
import { type Column, columnsOf } from "./table/columns.ts";
import { createCursor, type Grid } from "./table/cursor.ts";
import { createHeading, holdRows } from "./table/heading.ts";
import { takeKeys } from "./table/keys.ts";
import { createLine, type Line, placeOf } from "./table/line.ts";
import { tracksOf } from "./table/widths.ts";

const HINT =
  "Right-click a cell to set it for that row, or for every selected row when it is one of them: Send, Port, Bad FCS, a gap (a unit may follow the number), an address, a port, the IP-ID or the TCP sequence number (the checksums follow), or the step of an address or a port each loop";

/** What every row is drawn from, besides the row itself. */
const SHARED = ["columns", "expert", "route", "gapMode", "gap", "speedCur"] as const;

const sameColumns = (some: readonly Column[], others: readonly Column[]) =>
  some.length === others.length &&
  some.every(({ key, label }, at) => key === others[at]?.key && label === others[at]?.label);

const sameRows = (some: ReadonlySet<number>, others: ReadonlySet<number>) =>
  some.size === others.size && [...some].every((place) => others.has(place));

/** Answers what scrolls, and has the focus while the keyboard is in the table. */
export function createTable(page: PacketGen): HTMLElement {
  const { state } = page;
  const headings = el("tr", { role: "row" });
  const body = el("tbody", { role: "rowgroup" });
  const table = el(
    "table",
    { class: "data picks", role: "presentation" },
    el("thead", { role: "rowgroup" }, headings),
    body,
  );
  const hint = subtitle(HINT);
  const empty = el("div", { class: "empty", text: "no frames loaded" });
  const holder = el(
    "div",
    {
      class: "scroll long frames",
      tabindex: 0,
      role: "grid",
      "aria-label": t("GENERATOR LIST"),
      "aria-multiselectable": "true",
    },
    table,
    hint,
    empty,
  );
  let columns: readonly Column[] = [];

  /** By their places, also those that went out of sight: they come back as quickly. */
  const made = new Map<number, Line>();

  function drawLine(place: number): Line {
    const line = made.get(place) ?? createLine(page, columns, place);
    made.set(place, line);
    line.draw(state.now, true);
    cursor.mark(place, line.root);
    return line;
  }

  const ends = () => [state.now.cursor, state.now.anchor];
  const sight = linesInSight(holder, body, drawLine, ends);
  const grid: Grid = { holder, headings, body, sight, columns: () => columns };
  const cursor = createCursor(page, grid);

  function drawColumns(now: PacketGenState): void {
    const wanted = columnsOf(now);
    const { tracks, least } = tracksOf(wanted, now);
    holder.style.setProperty("--columns", tracks);
    table.style.width = `max(100%, ${least}px)`;
    if (sameColumns(columns, wanted)) return;
    const focused = columns[[...headings.cells].findIndex((each) => each.matches(":focus"))];
    columns = wanted;
    headings.replaceChildren(...columns.map((column) => createHeading(page, column)));
    if (focused) headings.cells[columns.findIndex(({ key }) => key === focused.key)]?.focus();
    made.clear();
    sight.clear();
  }

  state.onChange((now, drawn) => {
    const { frames } = now;
    const all = !drawn || SHARED.some((name) => now[name] !== drawn[name]);
    if (all || frames !== drawn.frames) drawColumns(now);
    for (const line of sight.lines.values()) line.draw(now, all);
    table.hidden = hint.hidden = frames.length === 0;
    empty.hidden = frames.length > 0;
    // rows that came in, or came back
    const others = drawn && frames !== drawn.frames && !sameRows(now.sel, drawn.sel);
    sight.show(frames.length, others && now.anchor >= 0 ? now.anchor : undefined);
    cursor.draw();
    holder.ariaRowCount = String(frames.length + 1);
  });
  reorderRows(body, (from, before) => state.change(moveRow(state.now, from, before)), placeOf);
  holdRows(headings, holder);
  takeClicks(page, grid, cursor);
  takeKeys(page, grid, cursor);
  return holder;
}
