import { expect, it } from "vitest";
import { templateMenu } from "./templatemenu.ts";
import type { MenuItem } from "./ui.ts";

const outline = (items: readonly MenuItem[]): unknown[] =>
  items.flatMap((item) => {
    if (!item || !("label" in item)) return [];
    return "submenu" in item ? [item.label, outline(item.submenu)] : item.label;
  });

it("groups stand in their order, the unknown ones last", () => {
  const templates = [
    ["Own", "a"],
    ["Tunnels", "b"],
    ["Application › Mail", "c"],
    ["Ethernet / IP", "d"],
    ["Application", "e"],
    ["Application › Mail", "f"],
  ].map(([group = "", name = ""]) => ({ group, name }));
  expect(outline(templateMenu(templates, () => {}))).toEqual([
    ...["Ethernet / IP", ["d"], "Tunnels", ["b"]],
    ...["Application", ["Mail", ["c", "f"], "e"], "Own", ["a"]],
  ]);
});
