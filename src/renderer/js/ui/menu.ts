/** The window's one context menu. Whatever is not an answer to it closes it. */

import { t } from "../i18n.ts";
import { swallowNextClick } from "./closingclick.ts";
import { el } from "./element.ts";
import {
  found,
  type MenuItem,
  type PickItem,
  pickable,
  type SearchItem,
  type SubmenuItem,
  type ValueItem,
} from "./menuitems.ts";
import { floatOver } from "./toplayer.ts";

/** An open list: the root, or one cascading from an item of the level above. */
interface Level {
  readonly el: HTMLElement;
  /** The item that opened it. */
  readonly from: HTMLElement | null;
  active: HTMLElement | null;
}

interface OpenMenu {
  readonly levels: Level[];
  readonly listeners: AbortController;
  /** What had the focus, and gets it back. */
  readonly before: Element | null;
}

let menu: OpenMenu | null = null;

/** What an item does when it is picked, or which list it opens. */
const entries = new WeakMap<HTMLElement, PickItem | SubmenuItem>();

export function closeContextMenu(): void {
  if (!menu) return;
  const { levels, listeners, before } = menu;
  menu = null;
  listeners.abort();
  const focused = levels.some((level) => level.el.contains(document.activeElement));
  // with the menu still there: the focus asks for a layout, which removing it would make anew
  if (focused && before instanceof HTMLElement) before.focus();
  for (const level of levels) level.el.remove();
}

/** Opens at a point of the window: the pointer's, or just under a button. */
export function contextMenu(items: readonly MenuItem[], x: number, y: number): HTMLElement {
  closeContextMenu();
  const before = document.activeElement;
  const opened: OpenMenu = { levels: [], listeners: new AbortController(), before };
  menu = opened;
  const root = openLevel(opened, items, null);
  place(root.el, x, y, innerWidth - root.el.offsetWidth - 6);
  const box = root.el.querySelector<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
  box?.focus();
  box?.select();
  // the next key is the menu's, however soon it comes
  addEventListener("keydown", onKey, { capture: true, signal: opened.listeners.signal });
  // a turn later, so that the press that opened the menu cannot close it
  setTimeout(() => {
    if (menu === opened) listen(opened);
  });
  return root.el;
}

function listen({ levels, listeners: { signal } }: OpenMenu): void {
  const inside = (target: EventTarget | null) =>
    target instanceof Node && levels.some((level) => level.el.contains(target));
  const options = { capture: true, signal };
  addEventListener(
    "pointerdown",
    (event) => {
      if (inside(event.target)) return;
      closeContextMenu();
      if (event.button === 2) return; // goes on to open another menu
      event.preventDefault();
      event.stopImmediatePropagation();
      swallowNextClick();
    },
    options,
  );
  addEventListener("scroll", ({ target }) => inside(target) || closeContextMenu(), options);
  addEventListener("blur", ({ target }) => target === window && closeContextMenu(), options);
  addEventListener("resize", closeContextMenu, options);
}

function place(level: HTMLElement, x: number, y: number, ifTooWide: number): void {
  const left = x + level.offsetWidth > innerWidth - 6 ? ifTooWide : x;
  const top = Math.max(4, Math.min(y, innerHeight - level.offsetHeight - 6));
  level.style.left = `${Math.max(4, left)}px`;
  level.style.top = `${top}px`;
  level.style.maxHeight = `${innerHeight - top - 6}px`; // what is searched for may be many
}

function openLevel(opened: OpenMenu, items: readonly MenuItem[], from: HTMLElement | null): Level {
  const root = el("div", { class: "ctxmenu", role: "menu", tabindex: -1 });
  const level: Level = { el: root, from, active: null };
  const list = el(
    "div",
    null,
    items.map((item) => draw(level, item)),
  );
  const search = items.find((item): item is SearchItem => !!item && "search" in item);
  if (search) level.el.append(...searchBox(level, search, items, list));
  level.el.append(list);
  // what happens in the menu stays in the menu
  level.el.addEventListener("pointerdown", (event) => event.stopPropagation());
  level.el.addEventListener("contextmenu", (event) => event.preventDefault());
  level.el.addEventListener("mousedown", (event) => {
    // a press on an item leaves the keyboard where it is
    const inBox = event.target instanceof Element && event.target.closest("input, textarea");
    if (!inBox) event.preventDefault();
  });
  opened.levels.push(level);
  floatOver(level.el);
  return level;
}

function draw(level: Level, item: MenuItem): HTMLElement | null {
  if (!item) return el("hr");
  if ("heading" in item) return el("div", { class: "menu-heading", text: item.heading });
  if ("search" in item) return null; // stands first, above the list
  if ("input" in item) return valueBox(item);
  return itemLine(level, item, "submenu" in item ? "▸" : item.hint);
}

function itemLine(level: Level, item: PickItem | SubmenuItem, hint?: string): HTMLElement {
  const line = el(
    "div",
    {
      class: item.disabled ? "menu-item disabled" : "menu-item",
      role: "menuitem",
      "aria-disabled": item.disabled ? "true" : null,
      "aria-haspopup": "submenu" in item ? "menu" : null,
      onpointerenter: () => {
        activate(level, line);
        closeBelow(level, line);
        openSubmenu(line);
      },
      onpointerup: ({ button }) => {
        if (button === 0) choose(line);
      },
    },
    el("span", { text: item.label }),
    hint && el("span", { class: "menu-hint", text: hint }),
  );
  entries.set(line, item);
  return line;
}

function valueBox(item: ValueItem): HTMLElement {
  const refusal = el("div", { class: "bad", hidden: true });
  const box: HTMLElement & { value: string } = item.lines
    ? el("textarea", { rows: 4, placeholder: item.placeholder }, item.value)
    : el("input", { type: "text", value: item.value, placeholder: item.placeholder });
  if (item.width) box.style.width = `${item.width}px`;
  const refuse = (why: string) => {
    refusal.textContent = t(why);
    refusal.hidden = why === "";
    box.classList.toggle("refused", why !== "");
  };
  box.addEventListener("input", () => refuse(""));
  box.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || (item.lines && event.shiftKey)) return;
    event.preventDefault();
    event.stopPropagation();
    const why = item.onEnter(box.value);
    if (why) refuse(why);
    else closeContextMenu();
  });
  return el("label", { class: "menu-input" }, el("span", { text: item.label }), box, refusal);
}

function searchBox(
  level: Level,
  item: SearchItem,
  items: readonly MenuItem[],
  list: HTMLElement,
): HTMLElement[] {
  const choices = pickable(items);
  const results = el("div", { hidden: true });
  const box = el("input", {
    type: "search",
    class: "menu-search",
    placeholder: item.placeholder,
    "aria-label": t(item.placeholder ?? "Search"),
  });
  box.addEventListener("input", () => {
    const hits = found(choices, box.value);
    closeBelow(level, null);
    list.hidden = hits !== null;
    results.hidden = hits === null;
    results.replaceChildren(
      ...(hits ?? []).map((hit) =>
        itemLine(level, hit.item, hit.path.join(" › ") || hit.item.hint),
      ),
    );
    if (hits?.length === 0) results.append(el("div", { class: "menu-heading", text: "—" }));
    activate(level, hits ? (usable(level)[0] ?? null) : null);
  });
  return [box, results];
}

function activate(level: Level, line: HTMLElement | null): void {
  level.active?.classList.remove("active");
  level.active = line;
  line?.classList.add("active");
  line?.scrollIntoView({ block: "nearest" });
}

/** The level's items that can be picked, as they are shown. */
function usable(level: Level): HTMLElement[] {
  const items = level.el.querySelectorAll<HTMLElement>(".menu-item:not(.disabled)");
  return [...items].filter((line) => line.offsetParent !== null);
}

/** Closes what cascades from the level, save the list that the kept item has opened. */
function closeBelow(level: Level, keep: HTMLElement | null): void {
  const levels = menu?.levels ?? [];
  const next = levels.indexOf(level) + 1;
  const from = keep && levels[next]?.from === keep ? next + 1 : next;
  for (const deeper of levels.splice(from)) deeper.el.remove();
}

function openSubmenu(line: HTMLElement): Level | null {
  const item = entries.get(line);
  if (!menu || !item || !("submenu" in item) || item.disabled) return null;
  const open = menu.levels.find((level) => level.from === line);
  if (open) return open;
  const box = line.getBoundingClientRect();
  const level = openLevel(menu, item.submenu, line);
  place(level.el, box.right + 2, box.top - 5, box.left - 2 - level.el.offsetWidth);
  return level;
}

function choose(line: HTMLElement): void {
  const item = entries.get(line);
  if (!item || item.disabled) return;
  if ("submenu" in item) {
    openSubmenu(line);
    return;
  }
  closeContextMenu();
  item.onPick();
}

function onKey(event: KeyboardEvent): void {
  const level = menu?.levels.at(-1);
  if (!menu || !level) return;
  const typing = document.activeElement?.closest(".menu-input");
  if (event.key !== "Escape" && event.key !== "Tab" && typing) return;
  if (!answerKey(menu, level, event.key)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Whether the key meant something to the menu. */
function answerKey({ levels }: OpenMenu, level: Level, key: string): boolean {
  const above = levels.at(-2);
  switch (key) {
    case "Escape":
      if (above) closeBelow(above, null);
      else closeContextMenu();
      return true;
    case "Tab": {
      // between the value box and the items, and never out of the menu
      const box = level.el.querySelector<HTMLElement>(".menu-input :is(input, textarea)");
      const toItems = box === document.activeElement;
      if (box) activate(level, toItems ? (usable(level)[0] ?? null) : null);
      (toItems ? level.el : box)?.focus();
      return true;
    }
    case "ArrowDown":
    case "ArrowUp": {
      const items = usable(level);
      const from = level.active ? items.indexOf(level.active) : -1;
      const next = key === "ArrowDown" ? from + 1 : Math.max(from, 0) - 1;
      activate(level, items.at(next % items.length) ?? null);
      return true;
    }
    case "ArrowLeft":
      if (above) closeBelow(above, null);
      return above !== undefined;
    case "ArrowRight":
    case "Enter": {
      const opened = level.active && openSubmenu(level.active);
      if (opened) activate(opened, usable(opened)[0] ?? null);
      else if (key === "Enter" && level.active) choose(level.active);
      return key === "Enter" || !!opened;
    }
    default:
      return false;
  }
}
