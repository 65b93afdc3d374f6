/**
 * A table of rows that unfold onto child rows, made to be refreshed every second: lines are
 * matched by key and only changed texts are written, so a click during a refresh still counts.
 */

import { t } from "../i18n.ts";
import { arrange } from "./arrange.ts";
import { setText } from "./cards.ts";
import { help } from "./controls.ts";
import { el } from "./element.ts";
import { pager } from "./pager.ts";
import { chooseRow, keyboardRows } from "./rows.ts";

export type TreeColumn =
  | string
  | { readonly label: string; readonly num?: boolean; readonly help?: string | (() => string) };

/** Texts are shown as they are given: whoever gives them has translated them. */
export interface TreeLine {
  /** One of a kind among all rows and children. */
  readonly key: string;
  /** Read only while the line is drawn, so a getter may work them out when they are wanted. */
  readonly cells: readonly (string | number)[];
}

export interface TreeRow extends TreeLine {
  readonly children?: readonly TreeLine[];
}

export interface TreeTable {
  readonly el: HTMLElement;
  /** The keys selected, parents and children alike. */
  readonly selection: ReadonlySet<string>;
  setRows(rows: readonly TreeRow[]): void;
}

export interface TreeTableOptions {
  readonly onSelect?: (selection: ReadonlySet<string>) => void;
  /** The line the pointer is on, null once it left it. */
  readonly onHover?: (key: string | null) => void;
  /** Parent rows on a page; 0 for all of them. */
  readonly pageSize?: number;
}

interface DrawnLine {
  readonly tr: HTMLTableRowElement;
  readonly expander: HTMLTableCellElement;
  readonly cells: readonly HTMLTableCellElement[];
}

export function treeTable(
  columns: readonly TreeColumn[],
  { onSelect, onHover, pageSize = 0 }: TreeTableOptions = {},
): TreeTable {
  const heads = columns.map((column) => (typeof column === "string" ? { label: column } : column));
  const body = el("tbody");
  const table = el(
    "table",
    { class: "data tree picks", role: "treegrid", "aria-multiselectable": "true" },
    el(
      "thead",
      null,
      el(
        "tr",
        null,
        heads.map((head) =>
          el(
            "th",
            { class: head.num ? "num" : null, text: head.label },
            head.help !== undefined && help(head.help),
          ),
        ),
      ),
    ),
    body,
  );
  keyboardRows(body);
  body.addEventListener("keydown", unfoldByKey);

  const expanded = new Set<string>();
  const selection = new Set<string>();
  const lines = new Map<string, DrawnLine>();
  let rows: readonly TreeRow[] = [];
  let page = 0;
  /** The keys drawn, top to bottom, and the one that a Shift range starts from. */
  let order: string[] = [];
  let anchor: string | null = null;

  const pages = pageSize > 0 ? pager(pageSize, showPage) : null;

  function showPage(wanted: number): void {
    page = Math.max(0, Math.min(wanted, Math.ceil(rows.length / pageSize) - 1));
    draw();
  }

  function makeLine(key: string, count: number): DrawnLine {
    const expander = el("td");
    const cells = Array.from({ length: count }, (_, place) =>
      el("td", { class: heads[place + 1]?.num ? "num" : null }),
    );
    const tr = el("tr", { onclick: (event) => pick(key, event) }, expander, cells);
    if (onHover) {
      tr.addEventListener("mouseenter", () => onHover(key));
      tr.addEventListener("mouseleave", () => onHover(null));
    }
    return { tr, expander, cells };
  }

  function write(line: DrawnLine, texts: TreeLine["cells"]): void {
    line.cells.forEach((cell, place) => {
      setText(cell, String(texts[place] ?? ""));
    });
  }

  function drawArrow({ tr, expander }: DrawnLine, key: string, unfolds: boolean): void {
    tr.ariaExpanded = unfolds ? String(expanded.has(key)) : null;
    if (!unfolds) {
      expander.replaceChildren();
      return;
    }
    const arrow = expander.firstElementChild ?? makeArrow(key);
    if (!arrow.isConnected) expander.append(arrow);
    arrow.classList.toggle("open", expanded.has(key));
  }

  function makeArrow(key: string): HTMLElement {
    const unfold = () => {
      if (!expanded.delete(key)) expanded.add(key);
      draw();
    };
    const label = { type: "button", class: "unfold", tabindex: -1, "aria-label": t("Unfold") };
    return el("button", { ...label, onclick: unfold }, "▸");
  }

  /** To the right a row unfolds, to the left it folds. */
  function unfoldByKey({ key, target }: KeyboardEvent): void {
    if (!(target instanceof HTMLTableRowElement)) return;
    const wanted = key === "ArrowRight" ? "false" : key === "ArrowLeft" ? "true" : null;
    if (wanted !== null && target.ariaExpanded === wanted) {
      target.querySelector<HTMLElement>(".unfold")?.click();
    }
  }

  function draw(): void {
    const shown = pageSize > 0 ? rows.slice(page * pageSize, (page + 1) * pageSize) : rows;
    const drawn = new Map<string, HTMLElement>();
    const place = (entry: TreeLine, unfolds: boolean, child: boolean) => {
      const { key } = entry;
      if (drawn.has(key)) return;
      const texts = entry.cells;
      const line = lines.get(key) ?? makeLine(key, texts.length);
      lines.set(key, line);
      write(line, texts);
      drawArrow(line, key, unfolds);
      line.tr.classList.toggle("child", child);
      drawn.set(key, line.tr);
    };
    for (const row of shown) {
      const children = row.children ?? [];
      place(row, children.length > 0, false);
      if (expanded.has(row.key)) for (const child of children) place(child, false, true);
    }
    for (const key of lines.keys()) if (!drawn.has(key)) lines.delete(key);
    arrange(body, [...drawn.values()]);
    order = [...drawn.keys()];
    markSelected();
    pages?.draw(page, rows.length);
  }

  /** Lines that come in above do not push away the one that the pointer or the keyboard is on. */
  function refresh(): void {
    const [key, held] = [...lines].find(([, { tr }]) => tr.matches(":hover, :focus-visible")) ?? [];
    const top = held?.tr.getBoundingClientRect().top ?? 0;
    const known = new Set(order);
    draw();
    if (!key || !held?.tr.isConnected) return;
    if (order.slice(0, order.indexOf(key)).every((above) => known.has(above))) return;
    const scroller = table.closest(".scroll, .page-area");
    if (scroller) scroller.scrollTop += held.tr.getBoundingClientRect().top - top;
  }

  function markSelected(): void {
    for (const [key, { tr }] of lines) {
      tr.classList.toggle("sel", selection.has(key));
      tr.ariaSelected = String(selection.has(key));
    }
  }

  function pick(key: string, event: MouseEvent): void {
    if (event.target instanceof Element && event.target.closest("button")) return;
    anchor = chooseRow(selection, order, anchor, key, event);
    markSelected();
    onSelect?.(selection);
  }

  return {
    el: pages ? el("div", null, table, pages.el) : table,
    selection,
    setRows(given) {
      rows = given;
      if (pageSize > 0) page = Math.min(page, Math.max(0, Math.ceil(rows.length / pageSize) - 1));
      const before = selection.size;
      const gone = new Set(selection);
      for (const { key } of rows) gone.delete(key);
      for (const row of rows) {
        if (gone.size === 0) break; // rows may be many, and their children made when asked for
        for (const { key } of row.children ?? []) gone.delete(key);
      }
      for (const key of gone) selection.delete(key);
      refresh();
      if (selection.size < before) onSelect?.(selection);
    },
  };
}
