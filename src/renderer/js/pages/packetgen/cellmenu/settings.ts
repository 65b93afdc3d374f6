/** What a cell's menu sets, column by column. */

import { formOf } from "../../../dissect.ts";
import { layersOf, pathOf, resolvePath } from "../../../fieldcols.ts";
import { fieldText, layout } from "../../../frameedit.ts";
import { t } from "../../../i18n.ts";
import type { MenuItem } from "../../../ui.ts";
import { randomCells, resizeCells, takes, typeCells, typeField, typeGaps } from "../edits.ts";
import { readFrom } from "../gaps.ts";
import type { GeneratorRow } from "../records.ts";
import { gapOf, LAPS, lapOf } from "../table/cells.ts";
import { fmtUs } from "../timing.ts";
import { box, setting, type Target } from "./target.ts";

function gapBox(target: Target, key: "gap" | "gapmax"): MenuItem {
  const { page, places, row } = target;
  const { now } = page.state;
  const [label, words, placeholder] =
    key === "gap"
      ? ["Gap", gapOf(now, row), "e.g. 2 µs"]
      : ["Gap max", row.gapMaxWords, "empty: fixed"];
  const value = words > 0 ? fmtUs(words) : "";
  return box(target, { label, value, placeholder }, (text) =>
    typeGaps(page.state.now, places, key, text),
  );
}

const RANDOM = {
  ipid: "Random IP-ID, a different one per row",
  seq: "Random sequence number, a different one per row",
} as const;

/** An address, a port or a number of the frame's own. */
function valueItems(target: Target): readonly MenuItem[] {
  const { page, column, places, place, row } = target;
  const { key, label, text } = column;
  if (!takes(row, key)) return [];
  const value = text?.(row, place) ?? "";
  const width = value.includes(":") ? 260 : value.includes(".") ? 130 : 110;
  const typed = box(target, { label: column.box ?? label, value, width }, (typedText) =>
    typeCells(page.state.now, places, key, typedText),
  );
  if (key !== "ipid" && key !== "seq") return [typed];
  const draw = () => {
    const drawn = randomCells(page.state.now, places, key);
    if (typeof drawn !== "string") page.state.change(drawn);
  };
  return [typed, { label: target.many(RANDOM[key]), onPick: draw }];
}

const STEPS = ["Unchanged", "Increment", "Decrement", "Random"];

/** What the unit makes of an address or a port each time the list starts over. */
export function stepItems(target: Target): readonly MenuItem[] {
  const { modified } = target.column;
  if (!modified) return [];
  const { mode, offset } = modified;
  const now = lapOf(target.row, modified);
  return STEPS.map((step, value) => {
    const lap = LAPS[value] ? ` (${t(LAPS[value])})` : "";
    const chosen = now === value ? "✓ " : "";
    return setting(target, `${chosen}${t(step)}${lap}`, ({ data, preamble }) =>
      preamble === 0 && layout(data)[offset] ? { [mode]: value } : {},
    );
  });
}

function fieldItems(target: Target, path: string): readonly MenuItem[] {
  const { page, column, places, place, row } = target;
  const { data, preamble } = row;
  const form = formOf(page.state.now.frames, place);
  const field = resolvePath(layersOf(data, preamble, form), path);
  if (!field?.ed) return [];
  const value = fieldText(data, field.ed, field.start, field.len);
  const look = { label: column.label, value, width: 180, lines: /[\r\n]/.test(value) };
  return [
    box(target, look, (text) =>
      typeField(page.state.now, places, path, text, page.keepChecksums(), field),
    ),
  ];
}

/** What there is to set in the cell's column. */
export function columnItems(target: Target): readonly MenuItem[] {
  const { page, column, places, row } = target;
  const { state } = page;
  const path = pathOf(column.key);
  if (path !== null) return fieldItems(target, path);
  switch (column.key) {
    case "on":
      return [
        setting(target, "Send", () => ({ enabled: true })),
        setting(target, "Skip", () => ({ enabled: false })),
      ];
    case "port":
      return [
        setting(target, "Port A", () => ({ port: 0 })),
        setting(target, "Port B", () => ({ port: 1 })),
        setting(target, "Alternate A, B", (_, index) => ({ port: index % 2 })),
      ];
    case "fcs":
      return [
        setting(target, "Bad FCS", ({ preamble }) => ({ badFcs: preamble === 0 })),
        setting(target, "Good FCS", () => ({ badFcs: false })),
      ];
    case "sfd": {
      const read = (sfd: boolean) => (_: GeneratorRow, index: number) =>
        readFrom(state.now, places[index] ?? 0, sfd);
      return [
        setting(target, "Gap from SFD to SFD", read(true)),
        setting(target, "Gap after the frame", read(false)),
      ];
    }
    case "gap":
    case "gapmax":
      return [gapBox(target, column.key)];
    case "bytes": {
      const look = { label: "Frame size", value: row.data.length, width: 90 };
      return [
        box(target, look, (text) => resizeCells(state.now, places, text, page.keepChecksums())),
      ];
    }
    default:
      return valueItems(target);
  }
}
