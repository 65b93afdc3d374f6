/** The files of one folder as a list that mouse and keyboard choose from. */

import { make } from "./element.ts";
import type { Entry } from "./messages.ts";
import { say } from "./words.ts";

export interface FileListOptions {
  readonly several: boolean;
  readonly locale: string;
  onSelect(entries: readonly Entry[]): void;
  /** A double click, or Enter. */
  onOpen(entry: Entry): void;
}

export interface FileList {
  readonly element: HTMLElement;
  show(entries: readonly Entry[]): void;
  /** True when the key was one of the list's. */
  key(event: KeyboardEvent): boolean;
}

const TYPING_PAUSE_MS = 700;

export function createFileList(options: FileListOptions): FileList {
  const element = make("div", {
    class: "files",
    role: "listbox",
    tabindex: 0,
    "aria-label": say("Files"),
    "aria-multiselectable": String(options.several),
  });
  const selected = new Set<number>();
  let entries: readonly Entry[] = [];
  let cursor = 0;
  let anchor = 0;
  let typed = "";
  let typedAt = 0;

  const time = new Intl.DateTimeFormat(options.locale || undefined, {
    dateStyle: "medium",
    timeStyle: "short",
  });

  function draw(entry: Entry, index: number): HTMLElement {
    const row = make(
      "div",
      { class: `file${entry.isFolder ? " folder" : ""}`, role: "option", id: `file-${index}` },
      make("span", { class: "name", title: entry.name }, entry.name),
      make("span", { class: "size" }, entry.isFolder ? "" : sizeText(entry.size, options.locale)),
      make("span", { class: "time" }, time.format(entry.modified)),
    );
    row.addEventListener("mousedown", (event) => {
      if (event.button === 0) choose(index, event);
    });
    row.addEventListener("dblclick", () => options.onOpen(entry));
    return row;
  }

  function choose(index: number, { shiftKey = false, ctrlKey = false, metaKey = false } = {}) {
    const toggles = options.several && (ctrlKey || metaKey);
    if (!toggles) selected.clear();
    if (options.several && shiftKey) {
      for (let at = Math.min(anchor, index); at <= Math.max(anchor, index); at += 1) {
        selected.add(at);
      }
    } else {
      if (toggles && selected.has(index)) selected.delete(index);
      else selected.add(index);
      anchor = index;
    }
    cursor = index;
    mark();
  }

  function mark(): void {
    [...element.children].forEach((row, index) => {
      row.setAttribute("aria-selected", String(selected.has(index)));
    });
    pointOut();
    const order = [...selected].sort((a, b) => a - b);
    options.onSelect(order.map((index) => entries[index]).filter((entry) => entry !== undefined));
  }

  function pointOut(): void {
    const row = element.children[cursor];
    element.querySelector(".at")?.classList.remove("at");
    row?.classList.add("at");
    row?.scrollIntoView({ block: "nearest" });
    element.setAttribute("aria-activedescendant", `file-${cursor}`);
  }

  function find(letter: string): void {
    const now = performance.now();
    typed = now - typedAt > TYPING_PAUSE_MS ? letter : typed + letter;
    typedAt = now;
    const index = entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed));
    if (index >= 0) choose(index);
  }

  return {
    element,
    show(next) {
      entries = next;
      selected.clear();
      cursor = 0;
      anchor = 0;
      const nothing = make("div", { class: "nothing" }, say("Nothing to choose in this folder"));
      element.replaceChildren(...(next.length > 0 ? next.map(draw) : [nothing]));
      pointOut();
      element.scrollTop = 0;
    },
    key(event) {
      const last = entries.length - 1;
      if (last < 0) return false;
      const page = Math.max(1, Math.floor(element.clientHeight / 30) - 1);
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
      } else if (options.several && event.key === "a" && (event.ctrlKey || event.metaKey)) {
        entries.forEach((each, at) => {
          if (!each.isFolder) selected.add(at);
        });
        mark();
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
