/**
 * The files of one folder as a list that mouse and keyboard choose from. Only what is in sight is
 * drawn: a folder of captures holds tens of thousands.
 */

import { letterOf } from "../../core/shared/letterkey.ts";
import { make } from "./element.ts";
import type { Entry } from "./messages.ts";
import { say } from "./words.ts";

/**
 * Draws a sorted folder listing and turns mouse and key events into one selection, reported
 * through the callbacks given here. The state is the entries in sorted order, a set of the
 * selected ones, and two indexes into that order, cursor and anchor. Clicks, movement keys and
 * typed names go through choose, which updates the set, then moveTo, which scrolls and redraws,
 * and last onSelect. The owner calls show with a folder's entries and passes key events to key, as
 * the list does not listen for keys itself.
 */
export interface FileListOptions {
  readonly several: boolean;
  readonly locale: string;
  onSelect(entries: readonly Entry[]): void;
  /** A double click, or Enter. */
  onOpen(entry: Entry): void;
}

export interface FileList {
  /** The list, under the heads that sort it. */
  readonly element: HTMLElement;
  /** What has the focus while the keyboard chooses. */
  readonly list: HTMLElement;
  show(entries: readonly Entry[]): void;
  clearSelection(): void;
  /** True when the key was one of the list's. */
  key(event: KeyboardEvent): boolean;
}

const TYPING_PAUSE_MS = 700;
/** As high as the style sheet makes a line. */
const LINE = 30;
/** Drawn above and below the lines in sight, for a quick scroll to find. */
const AHEAD = 20;

type Order = "name" | "size" | "modified";

const HEADS: readonly (readonly [Order, string])[] = [
  ["name", "Name"],
  ["size", "Size"],
  ["modified", "Changed"],
];

/** Made with the first list: this code runs before the page's own, which would wait for it. */
let names: Intl.Collator | undefined;

/** Both last from one dialog to the next. */
let order: Order = "name";
let backwards = false;

/** Folders stand first; the largest and the newest file stand before the others. */
function compare(a: Entry, b: Entry): number {
  if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1;
  names ??= new Intl.Collator(undefined, { numeric: true });
  // Subtracting a from b puts the larger first: 500 against 2000 gives 1500, so the second goes
  // ahead. Equal sizes or times give 0 and fall to the name.
  const by = (order === "name" ? 0 : b[order] - a[order]) || names.compare(a.name, b.name);
  // Folders against files were settled above, so they stay on top in both directions.
  return backwards ? -by : by;
}

export function createFileList(options: FileListOptions): FileList {
  // Holds just the lines drawn last, by entry, so that a line still in sight keeps its element.
  const lines = new Map<Entry, HTMLElement>();
  const space = make("div", { class: "space" });
  const list = make(
    "div",
    {
      class: "files",
      role: "listbox",
      tabindex: 0,
      "aria-label": say("Files"),
      "aria-multiselectable": String(options.several),
    },
    space,
  );
  const heads = HEADS.map(([by, label]) => {
    const head = make("button", { type: "button" }, say(label));
    head.addEventListener("click", () => sortBy(by));
    return head;
  });
  const selected = new Set<Entry>();
  let entries: readonly Entry[] = [];
  let cursor = 0;
  let anchor = 0;
  let typed = "";
  let typedAt = 0;

  const time = new Intl.DateTimeFormat(options.locale || undefined, {
    dateStyle: "medium",
    timeStyle: "short",
  });

  function makeLine(entry: Entry): HTMLElement {
    const line = make(
      "div",
      { class: `file${entry.isFolder ? " folder" : ""}`, role: "option" },
      make("span", { class: "name", title: entry.name }, entry.name),
      make("span", { class: "size" }, entry.isFolder ? "" : sizeText(entry.size, options.locale)),
      make("span", { class: "time" }, time.format(entry.modified)),
    );
    line.addEventListener("mousedown", (event) => {
      if (event.button === 0) choose(entries.indexOf(entry), event);
    });
    line.addEventListener("dblclick", () => options.onOpen(entry));
    return line;
  }

  /** Draws the lines in sight, and keeps the room of all the others. */
  function draw(): void {
    const { scrollTop, clientHeight } = list;
    const first = Math.max(0, Math.floor(scrollTop / LINE) - AHEAD);
    const inSight = entries.slice(first, Math.ceil((scrollTop + clientHeight) / LINE) + AHEAD);
    const drawn = inSight.map((entry) => lines.get(entry) ?? makeLine(entry));
    lines.clear();
    drawn.forEach((line, index) => {
      const place = first + index;
      const entry = entries[place];
      if (!entry) return;
      lines.set(entry, line);
      line.id = `file-${place}`;
      line.ariaPosInSet = String(place + 1);
      line.ariaSetSize = String(entries.length);
      line.ariaSelected = String(selected.has(entry));
      line.classList.toggle("at", place === cursor);
    });
    space.style.height = `${entries.length * LINE}px`;
    space.style.paddingTop = `${first * LINE}px`;
    // A line that is taken out and put back loses the click that is under way.
    const isSame = (line: Element, index: number) => line === drawn[index];
    const shown = [...space.children];
    if (shown.length !== drawn.length || !shown.every(isSame)) space.replaceChildren(...drawn);
  }

  // Without Ctrl or Cmd the old selection goes first; with them a selected entry is dropped and
  // another one added. Shift takes the range from anchor, which stays put: after a click on 4,
  // Shift on 7 gives 4 to 7, then Shift on 2 gives 2 to 4. An index outside the list changes
  // nothing.
  function choose(index: number, { shiftKey = false, ctrlKey = false, metaKey = false } = {}) {
    const entry = entries[index];
    if (!entry) return;
    const toggles = options.several && (ctrlKey || metaKey);
    if (!toggles) selected.clear();
    if (options.several && shiftKey) {
      const [from, to] = [Math.min(anchor, index), Math.max(anchor, index)];
      for (const each of entries.slice(from, to + 1)) selected.add(each);
    } else {
      if (!toggles || !selected.delete(entry)) selected.add(entry);
      anchor = index;
    }
    moveTo(index);
    tell();
  }

  function moveTo(index: number): void {
    cursor = index;
    const top = index * LINE;
    const lowest = top + LINE - list.clientHeight;
    if (list.scrollTop > top) list.scrollTop = top;
    else if (list.scrollTop < lowest) list.scrollTop = lowest;
    // Drawn after the scrolling, so that the cursor's line has its id before the list refers to
    // it.
    draw();
    list.setAttribute("aria-activedescendant", `file-${cursor}`);
  }

  const tell = () => options.onSelect(entries.filter((entry) => selected.has(entry)));

  function find(letter: string): void {
    const now = performance.now();
    // Quick letters build up the beginning of a name, kept even when nothing matches; after the
    // pause the next letter starts anew.
    typed = now - typedAt > TYPING_PAUSE_MS ? letter : typed + letter;
    typedAt = now;
    const index = entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed));
    if (index >= 0) choose(index);
  }

  function sortBy(by: Order): void {
    // Compares with the old order, so it has to come before the assignment. The same head again
    // turns the list round, another head starts forwards.
    backwards = by === order && !backwards;
    order = by;
    arrange(entries);
    moveTo(
      Math.max(
        0,
        entries.findIndex((entry) => selected.has(entry)),
      ),
    );
    list.focus();
  }

  function arrange(next: readonly Entry[]): void {
    entries = next.toSorted(compare);
    anchor = 0;
    for (const [index, [by]] of HEADS.entries()) {
      // Forwards is A to Z for names but largest or newest first for the others, so the same flag
      // gives opposite signs.
      const isDown = backwards === (by === "name");
      const sign = by === order ? (isDown ? "down" : "up") : "";
      heads[index]?.setAttribute("data-sorted", sign);
    }
  }

  list.addEventListener("scroll", draw);
  // How many lines are drawn depends on the height, which is 0 until the list is laid out in the
  // page.
  new ResizeObserver(draw).observe(list);

  return {
    element: make("div", { class: "listing" }, make("div", { class: "heads" }, ...heads), list),
    list,
    // Empties the selection without a call to onSelect, as clearSelection does; the caller has to
    // allow for that.
    show(next) {
      arrange(next);
      selected.clear();
      list.dataset.nothing = next.length > 0 ? "" : say("Nothing to choose in this folder");
      list.scrollTop = 0;
      moveTo(0);
    },
    clearSelection() {
      selected.clear();
      draw();
    },
    key(event) {
      const last = entries.length - 1;
      if (last < 0) return false;
      const page = Math.max(1, Math.floor(list.clientHeight / LINE) - 1);
      const moves: Readonly<Record<string, number>> = {
        ArrowDown: selected.size === 0 ? cursor : Math.min(cursor + 1, last),
        ArrowUp: Math.max(cursor - 1, 0),
        PageDown: Math.min(cursor + page, last),
        PageUp: Math.max(cursor - page, 0),
        Home: 0,
        End: last,
      };
      const index = moves[event.key];
      const entry = entries[cursor];
      if (index !== undefined && !event.altKey) {
        choose(index, { shiftKey: event.shiftKey });
      } else if (event.key === "Enter" && entry && selected.size === 1) {
        options.onOpen(entry);
      } else if (options.several && letterOf(event) === "a" && (event.ctrlKey || event.metaKey)) {
        for (const each of entries) if (!each.isFolder) selected.add(each);
        draw();
        tell();
      } else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
        find(event.key.toLowerCase());
      } else {
        return false;
      }
      return true;
    },
  };
}

const UNITS = ["B", "kB", "MB", "GB", "TB"];

/**
 * Units step by 1000, and one decimal is kept below 10: 1234567 becomes 1.234567 after two steps,
 * "1.2 MB" in English. Bytes stay whole, and past TB the number just grows.
 */
function sizeText(bytes: number, locale: string): string {
  let unit = 0;
  let size = bytes;
  while (size >= 1000 && unit < UNITS.length - 1) {
    size /= 1000;
    unit += 1;
  }
  const digits = unit > 0 && size < 10 ? 1 : 0;
  const format = { minimumFractionDigits: digits, maximumFractionDigits: digits };
  return `${size.toLocaleString(locale || undefined, format)} ${UNITS[unit]}`;
}
