/** The picker's right side: the list as it will be loaded, put in order by mouse or keyboard. */

import { BRAM_BYTES } from "../../../../../core/shared/generatorframe.ts";
import { chainText } from "../../../dissect.ts";
import { t } from "../../../i18n.ts";
import { arrange } from "../../../ui/arrange.ts";
import { cardTitle, el, keyboardRows, moved, reorderRows, select, setText } from "../../../ui.ts";
import type { GeneratorRow } from "../records.ts";
import { bytesOf, fits, type Pick } from "./picks.ts";

/** Further rows could not be loaded anyway: they are counted, and drawn when they come up to here. */
const MOST_DRAWN = 300;

const HEADINGS = [
  ["", ""],
  ["#", "num"],
  ["Bytes", "num"],
  ["Type", ""],
  ["Port", ""],
  ["", ""],
] as const;
const PORTS = [
  [0, "A"],
  [1, "B"],
] as const;

interface Line {
  readonly root: HTMLTableRowElement;
  readonly number: HTMLElement;
}

export interface PickList {
  readonly root: HTMLElement;
  readonly picks: readonly Pick[];
  add(rows: readonly GeneratorRow[]): void;
}

/** Whether Tab stops at the line's controls: it does in the line that has the focus. */
function reachable(line: HTMLTableRowElement, isReachable: boolean): void {
  for (const control of line.querySelectorAll<HTMLElement>("select, button")) {
    control.tabIndex = isReachable ? 0 : -1;
  }
}

export function createPickList(
  table: readonly GeneratorRow[],
  onChange: (picks: readonly Pick[]) => void,
): PickList {
  const lines = new WeakMap<Pick, Line>();
  let picks: readonly Pick[] = [];

  const headings = HEADINGS.map(([text, look]) => el("th", { class: look, text }));
  const body = el("tbody");
  const grid = el("table", { class: "data" }, el("thead", null, el("tr", null, headings)), body);
  const empty = el("div", { class: "empty", text: "empty - add frames from the left" });
  const more = el("div", { class: "subtitle" });
  const capacity = el("span", { role: "status" });

  function makeLine(pick: Pick): Line {
    const { data, preamble, port } = pick.row;
    const number = el("td", { class: "num" });
    const chain = chainText(data, preamble);
    const ports = select(PORTS, port, (chosen) => {
      pick.row = { ...pick.row, port: Number(chosen) };
    });
    ports.ariaLabel = t("Port");
    const cross = el("button", { type: "button", title: "Remove" }, "✕");
    cross.onclick = () => remove(pick);
    const root = el(
      "tr",
      { draggable: "true" },
      el("td", { class: "muted handle", title: "Drag to reorder" }, "⣿"),
      number,
      el("td", { class: "num" }, data.length.toLocaleString()),
      el("td", { class: "chain" }, chain),
      el("td", null, ports),
      el("td", null, cross),
    );
    reachable(root, false);
    return { root, number };
  }

  function show(wanted: readonly Pick[]): void {
    picks = wanted;
    const drawn = picks.slice(0, MOST_DRAWN).map((pick, place) => {
      const line = lines.get(pick) ?? makeLine(pick);
      lines.set(pick, line);
      setText(line.number, String(place + 1));
      return line.root;
    });
    arrange(body, drawn);
    setText(more, drawn.length < picks.length ? `${drawn.length + 1} … ${picks.length}` : "");
    grid.hidden = picks.length === 0;
    empty.hidden = picks.length > 0;
    more.hidden = drawn.length === picks.length;
    const figures = {
      n: picks.length.toLocaleString(),
      b: bytesOf(picks).toLocaleString(),
      max: BRAM_BYTES.toLocaleString(),
    };
    setText(capacity, t("{n} frames · {b} / {max} bytes", figures));
    capacity.classList.toggle("bad", picks.length > 0 && !fits(picks));
    onChange(picks);
  }

  function remove(pick: Pick): void {
    const place = picks.indexOf(pick);
    show(picks.toSpliced(place, 1));
    (body.rows[place] ?? body.rows[place - 1])?.focus();
  }

  reorderRows(body, (from, before) => show(moved(picks, from, before)));
  keyboardRows(body);
  body.addEventListener("keydown", ({ key, target }) => {
    const pick = target instanceof HTMLTableRowElement && picks[target.sectionRowIndex];
    if (key === "Delete" && pick) remove(pick);
  });
  body.addEventListener("focusin", ({ target }) => {
    for (const line of body.rows) reachable(line, target instanceof Node && line.contains(target));
  });
  // one frame may be added twice, and each is edited by itself
  const isNew = (row: GeneratorRow): Pick => ({ row: { ...row }, isNew: true });
  show(table.map((row) => ({ row, isNew: false })));

  const scroll = el("div", { class: "scroll frames" }, grid, more, empty);
  return {
    get picks() {
      return picks;
    },
    add(rows) {
      show([...picks, ...rows.map(isNew)]);
      scroll.scrollTop = scroll.scrollHeight; // to the new ones
    },
    root: el(
      "div",
      null,
      cardTitle("Frames to generate"),
      scroll,
      el(
        "div",
        { class: "actions" },
        el("button", { type: "button", text: "Clear list", onclick: () => show([]) }),
        el("span", { class: "spacer" }),
        capacity,
      ),
    ),
  };
}
