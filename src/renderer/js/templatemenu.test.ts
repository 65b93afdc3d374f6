/*
 * Reduces the menu from templateMenu to nested arrays of labels and compares it whole; the mocked
 * t appends "!", so a label that skipped translation would show.
 */
import { expect, it, vi } from "vitest";
import { templateMenu } from "./templatemenu.ts";
import type { MenuItem } from "./ui.ts";

// a search goes through the labels as they are given
vi.mock("./i18n.ts", () => ({ t: (text: string) => `${text}!` }));

const outline = (items: readonly MenuItem[]): unknown[] =>
  items.flatMap((item) => {
    if (!item || !("label" in item)) return [];
    // flatMap removes one level only, so a submenu's labels stay nested behind its own.
    return "submenu" in item ? [item.label, outline(item.submenu)] : item.label;
  });

it("groups stand in their order, the unknown ones last, all in the window's language", () => {
  const templates = [
    ["Own", "a"],
    ["Tunnels", "b"],
    ["Application › Mail", "c"],
    ["Ethernet / IP", "d"],
    ["Application", "e"],
    ["Application › Mail", "f"],
  ].map(([group = "", name = ""]) => ({ group, name }));
  // Mail precedes "e" because "c" came first and created its submenu; "f" then joins it.
  expect(outline(templateMenu(templates, () => {}))).toEqual([
    ...["Ethernet / IP!", ["d!"], "Tunnels!", ["b!"]],
    ...["Application!", ["Mail!", ["c!", "f!"], "e!"], "Own!", ["a!"]],
  ]);
});
