/** A line of the tree: what it says of its node, and how it is drawn. */

import { headingOf } from "../dissect.ts";
import { fieldText } from "../frameedit.ts";
import { t } from "../i18n.ts";
import { el, setTip, switchInput, toggle } from "../ui.ts";
import { typedNode } from "./edits.ts";
import type { ShownFrame } from "./frames.ts";
import { DIVERGE_PATH, type MergedNode } from "./merge.ts";

/** A layer, or a group of fields without a value of its own. */
export const isLayer = ({ value, varies }: MergedNode) => value === null && !varies;

/** One bit, which a click sets or clears. */
export const isBit = (node: MergedNode) => {
  const ed = typedNode(node)?.node.ed;
  return ed?.t === "num" && ed.bit === true;
};

export const isSaid = ({ path }: MergedNode) => path.startsWith(DIVERGE_PATH);

/** Whether the table can have a column of it. */
export const isColumn = (node: MergedNode) => node.value !== null && !isSaid(node);

export const variesText = (values: readonly string[]) =>
  t("≠ varies ({k} values)", { k: values.length });

const valueText = ({ value, varies }: MergedNode) => (varies ? variesText(varies) : value);

/** The text by which the field is typed, as the first frame that has it shows it. */
export function typedText(merged: MergedNode, frames: readonly ShownFrame[]): string {
  const { node, place = 0 } = typedNode(merged) ?? {};
  const bytes = frames[place]?.bytes;
  return node && bytes ? fieldText(bytes, node.ed, node.start, node.len) : "";
}

/** What stands behind the bits. */
function textOf(node: MergedNode): string {
  const { name, present: k, total: n } = node;
  const value = valueText(node);
  const said = isLayer(node) ? headingOf(node, valueText) : value ? `${name}: ${value}` : name;
  return k < n ? `${said} ${t("(in {k} of {n} frames)", { k, n })}` : said;
}

const MOST_VALUES = 6;

function tipOf(node: MergedNode): string {
  const varies = node.varies ?? [];
  const more = varies.length - MOST_VALUES;
  return [
    isBit(node) ? t("Click to set or clear") : typedNode(node) && t("Double-click to edit"),
    isColumn(node) && t("Drag onto the GENERATOR LIST header to add it as a column"),
    ...varies.slice(0, MOST_VALUES),
    more > 0 && `… ${more} ${t("more")}`,
    isLayer(node) &&
      !isSaid(node) &&
      t("Right-click to insert or remove a header, encapsulate, or add an application layer"),
  ]
    .filter(Boolean)
    .join("\n");
}

/** The keyboard sets the bit on its line, and needs no second stop. */
function bitSwitch(set: boolean | null, onSwitch: (on: boolean) => void): HTMLElement {
  const made = toggle(null, set, onSwitch);
  const input = switchInput(made);
  input.indeterminate = set === null;
  input.tabIndex = -1;
  return made;
}

export interface TreeLine {
  readonly node: MergedNode;
  readonly root: HTMLElement;
  readonly text: HTMLElement;
}

export interface LineState {
  readonly depth: number;
  /** Null for a line that has nothing to unfold. */
  readonly open: boolean | null;
  /** Whether a bit is set; null where the frames differ. */
  readonly bit: boolean | null;
}

export function createLine(
  node: MergedNode,
  { depth, open, bit }: LineState,
  onSwitch: (on: boolean) => void,
): TreeLine {
  const text = el(
    "span",
    { class: "text", draggable: isColumn(node) ? "true" : null },
    node.mask !== null && el("span", { class: "mono" }, `${node.mask} = `),
    textOf(node),
  );
  setTip(text, tipOf(node));
  const looks = [
    "line",
    isLayer(node) && "layer",
    node.varies && "varies",
    typedNode(node) && "editable",
  ];
  const root = el(
    "div",
    {
      class: looks.filter(Boolean).join(" "),
      style: `--depth: ${depth}`,
      role: "treeitem",
      "aria-level": depth + 1,
      "aria-expanded": open === null ? null : String(open),
    },
    el("span", { class: "unfold" }, open === null ? "" : open ? "▾" : "▸"),
    text,
    isBit(node) && bitSwitch(bit, onSwitch),
  );
  return { node, root, text };
}
