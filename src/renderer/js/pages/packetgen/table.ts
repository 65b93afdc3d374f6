/**
 * The frame table: a line for each row, written where the row changed. Each line is a grid of its
 * own, which the browser lays out only while it is in sight: 255 of them take no longer than the few
 * that are seen.
 */

import { t } from "../../i18n.ts";
import { el, reorderRows, subtitle } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import type { PacketGenState } from "./records.ts";
import { moveRow } from "./rows.ts";
import { takeClicks } from "./table/clicks.ts";
import { type Column, columnsOf } from "./table/columns.ts";
import { createCursor } from "./table/cursor.ts";
import { createHeading } from "./table/heading.ts";
import { takeKeys } from "./table/keys.ts";
import { createLine, type Line } from "./table/line.ts";
import { tracksOf } from "./table/widths.ts";

const HINT =
  "Right-click a cell to set it for that row, or for every selected row when it is one of them: Send, Port, Bad FCS, a gap (a unit may follow the number), an address, a port, the IP-ID or the TCP sequence number (the checksums follow), or the step of an address or a port each loop";

/** What every row is drawn from, besides the row itself. */
const SHARED = ["route", "gapMode", "gap", "speedCur"] as const;

const sameColumns = (some: readonly Column[], others: readonly Column[]) =>
  some.length === others.length &&
  some.every(({ key, label }, at) => key === others[at]?.key && label === others[at]?.label);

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
      class: "scroll frames",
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
  let lines: Line[] = [];

  function drawColumns(wanted: readonly Column[]): void {
    const focused = [...headings.cells].indexOf(document.activeElement as HTMLTableCellElement);
    const key = columns[focused]?.key;
    columns = wanted;
    lines = [];
    body.replaceChildren();
    headings.replaceChildren(...columns.map((column) => createHeading(page, column)));
    if (key) headings.cells[columns.findIndex((column) => column.key === key)]?.focus();
  }

  /** Answers whether any line was written. */
  function drawLines(now: PacketGenState, all: boolean): boolean {
    const { frames } = now;
    for (const line of lines.splice(frames.length)) line.root.remove();
    while (lines.length < frames.length) {
      const line = createLine(page, columns, lines.length);
      lines.push(line);
      body.append(line.root);
    }
    let written = 0;
    for (const [place, row] of frames.entries()) {
      const line = lines[place];
      if (!line || (line.row === row && !all)) continue;
      line.draw(row, now);
      written += 1;
    }
    return written > 0;
  }

  function drawWidths(): void {
    const longest = columns.map(({ text }, at) =>
      lines.reduce((most, { cells }) => {
        const shown = text ? (cells[at]?.textContent ?? "") : "";
        return shown.length > most.length ? shown : most;
      }, ""),
    );
    const { tracks, least } = tracksOf(columns, longest);
    table.style.setProperty("--columns", tracks);
    table.style.minWidth = `${least}px`;
  }

  state.onChange((now, drawn) => {
    const wanted = columnsOf(now);
    const rebuilt = !sameColumns(columns, wanted);
    if (rebuilt) drawColumns(wanted);
    const written = drawLines(now, !drawn || SHARED.some((name) => now[name] !== drawn[name]));
    if (rebuilt || written) drawWidths();
    table.hidden = hint.hidden = lines.length === 0;
    empty.hidden = lines.length > 0;
  });
  reorderRows(body, (from, before) => state.change(moveRow(state.now, from, before)));
  const grid = { holder, headings, body, columns: () => columns };
  const cursor = createCursor(page, grid);
  takeClicks(page, grid, cursor);
  takeKeys(page, grid, cursor);
  return holder;
}
