/** What a cell's menu does with rows: it selects them, and hands them on whole. */

import { b64 } from "../../../base64.ts";
import { t } from "../../../i18n.ts";
import type { MenuItem } from "../../../ui.ts";
import { copyToClipboard, pasteFromClipboard } from "../clipboard.ts";
import type { PacketGen } from "../parts.ts";
import type { GeneratorRow } from "../records.ts";
import { deleteSelected, selectedPlaces, selecting } from "../rows.ts";
import type { Target } from "./target.ts";

/** Selections by what the rows have in common. */
export function selectItems({ page: { state }, column, place, row }: Target): readonly MenuItem[] {
  const { frames, sel } = state.now;
  const value = (each: GeneratorRow, at: number) =>
    column.value ? column.value(each) : column.text?.(each, at);
  const own = value(row, place);
  const select = (wanted: (each: GeneratorRow, at: number) => boolean) => () =>
    state.change(
      selecting([...frames.keys()].filter((at) => wanted(frames[at] as GeneratorRow, at))),
    );
  const rest =
    sel.size === 0
      ? "Select all"
      : sel.size === frames.length
        ? "Select none"
        : "Reverse the selection";
  return [
    {
      label: t("Select the same {col}", { col: t(column.word) }),
      onPick: select((each, at) => value(each, at) === own),
    },
    { label: "Select the others", onPick: select((each, at) => value(each, at) !== own) },
    null,
    { label: rest, onPick: select((_, at) => !sel.has(at)) },
  ];
}

async function openInWireshark({ state }: PacketGen): Promise<void> {
  const rows = selectedPlaces(state.now).flatMap((place) => state.now.frames[place] ?? []);
  const opened = await kelvane.wiresharkOpenFrames(
    rows.map(({ data, tsNs, port, preamble }) => ({
      data: b64(data),
      tsNs: String(tsNs),
      port,
      preamble,
    })),
  );
  state.change({ message: opened.error ? t(opened.error) : "" });
}

/** What is done with whole rows. */
export function rowItems({ page, place, many }: Target): readonly MenuItem[] {
  const { state } = page;
  const withRow = (action: () => unknown) => () => {
    if (!state.now.sel.has(place)) state.change({ ...selecting([place]), cursor: place });
    void action();
  };
  return [
    { label: many("Copy"), hint: "Ctrl+C", onPick: withRow(() => copyToClipboard(page)) },
    { label: many("Open in Wireshark"), onPick: withRow(() => openInWireshark(page)) },
    { label: "Paste after", hint: "Ctrl+V", onPick: withRow(() => pasteFromClipboard(page)) },
    {
      label: many("Delete"),
      hint: "Del",
      onPick: withRow(() => state.change(deleteSelected(state.now))),
    },
    { label: "Undo", hint: "Ctrl+Z", disabled: !state.canUndo(), onPick: state.undo },
    { label: "Redo", hint: "Ctrl+Y", disabled: !state.canRedo(), onPick: state.redo },
  ];
}
