/** What a field's menu offers: values to pick, its text and bytes to copy, a column of its own. */

import { hexOf } from "../dissect/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { PRESETS } from "../dissect.ts";
import { rebase } from "../frameedit.ts";
import type { MenuItem } from "../ui.ts";
import { typedNode } from "./edits.ts";
import type { ShownFrame } from "./frames.ts";
import { isBit, isColumn } from "./line.ts";
import type { MergedNode } from "./merge.ts";

/** The fields that are usually set to one of a few values, by their layer. */
const PRESET_OF: ReadonlyMap<string, keyof typeof PRESETS> = new Map([
  ["eth/type", "ethertype"],
  ["vlan/type", "ethertype"],
  ["gre/ptype", "ethertype"],
  ["geneve/ptype", "ethertype"],
  ["ip/proto", "ipproto"],
  ["ipv6/nxt", "ipproto"],
  ["ext/nxt", "ipproto"],
  ["udp/sport", "port"],
  ["udp/dport", "port"],
  ["tcp/sport", "port"],
  ["tcp/dport", "port"],
]);

export interface FieldMenuOptions {
  readonly frames: readonly ShownFrame[];
  readonly type: (text: string) => void;
  readonly edit: () => void;
  readonly copy: (text: string) => void;
  readonly addColumn: (path: string) => void;
}

function presetEntries(merged: MergedNode, type: (text: string) => void): MenuItem[] {
  const { ed, len = 0 } = typedNode(merged)?.node ?? {};
  const [layer = "", field = ""] = merged.path.split("/").slice(-2).map(baseKey);
  const presets = PRESET_OF.get(`${layer}/${field}`);
  if (!ed || !presets) return [];
  return PRESETS[presets].map(([value, name]) => {
    const shown = rebase(ed, len, value, ed.hex === true) ?? value;
    return { label: `${shown} — ${name}`, onPick: () => type(value) };
  });
}

/** The bytes of the first frame that has the field. */
function bytesOf({ members }: MergedNode, frames: readonly ShownFrame[]): string {
  const { node, place = 0 } = members[0] ?? {};
  const bytes = frames[place]?.bytes;
  return node && bytes ? hexOf(bytes, node.start, node.start + node.len) : "";
}

/** The menu's sections, of which some may be empty. */
export function fieldMenu(
  node: MergedNode,
  { frames, type, edit, copy, addColumn }: FieldMenuOptions,
): readonly (readonly MenuItem[])[] {
  const presets = presetEntries(node, type);
  const entries: MenuItem[] = [];
  if (isBit(node)) {
    entries.push(
      { label: "Set the bit", onPick: () => type("1") },
      { label: "Clear the bit", onPick: () => type("0") },
    );
  } else if (typedNode(node)) {
    const label = presets.length > 0 ? "Other value…" : "Edit…";
    entries.push({ label, hint: "Double-click", onPick: edit });
  }
  const { value, path } = node;
  if (value !== null) entries.push({ label: "Copy value", onPick: () => copy(value) });
  const bytes = bytesOf(node, frames);
  if (bytes !== "") entries.push({ label: "Copy field bytes (hex)", onPick: () => copy(bytes) });
  if (isColumn(node)) {
    entries.push({
      label: "Add as a column in the generator list",
      onPick: () => addColumn(path),
    });
  }
  return [presets, entries];
}
