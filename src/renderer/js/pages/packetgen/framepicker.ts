/** LOAD FRAMES: what a file or a set offers on the left, the list that the unit is to send on the right. */

import { MAX_READ_FRAMES } from "../../../../core/shared/generatorframe.ts";
import { chainText } from "../../dissect.ts";
import { t } from "../../i18n.ts";
import { cardTitle, dialogButtons, el, longTable, openDialog } from "../../ui.ts";
import { createPickList } from "./framepicker/picklist.ts";
import { fits, fitting, inSequence } from "./framepicker/picks.ts";
import type { GeneratorRow } from "./records.ts";
import { addressText } from "./table/columns.ts";

const INTRO =
  "Left: the frames of {file}. Right: the list the generator will replay, in order. Add frames, drag to reorder, and pick the output port of each frame. A two-interface capture arrives with its ports already assigned.";
const SKIPPED = " {n} sliced or oversized frame(s) were skipped.";
const FIRST = " Only the first {n} frames of a file are read.";

export interface Offer {
  readonly rows: readonly GeneratorRow[];
  /** Where they come from, in the window's language. */
  readonly file: string;
  /** How many frames of the file the generator cannot replay. */
  readonly skipped: number;
}

/** Answers the new list, which starts as the one in the table; null when it stays as it is. */
export function pickFrames(
  table: readonly GeneratorRow[],
  { rows, file, skipped }: Offer,
): Promise<readonly GeneratorRow[] | null> {
  const offered = longTable<GeneratorRow>({
    label: "Capture file",
    columns: [
      { label: "#", width: "60px", num: true },
      { label: "Bytes", width: "64px", num: true },
      { label: "Source", width: "3fr" },
      { label: "Type", width: "4fr" },
      { label: "Port", width: "66px" },
    ],
    cells: (row, place) => [
      (place + 1).toLocaleString(),
      row.data.length.toLocaleString(),
      addressText(row, "src"),
      chainText(row.data, row.preamble),
      row.port === 1 ? "B" : "A",
    ],
    onOpen: (row) => list.add([row]),
  });
  offered.setRows(rows);

  const ok = el("button", { type: "button", class: "primary", text: "OK" });
  const list = createPickList(table, (picks) => {
    ok.disabled = !fits(picks);
  });

  function addSelected(): void {
    list.add(rows.filter((_, place) => offered.selection.has(place)));
    offered.clearSelection();
  }

  const intro = [
    t(INTRO, { file: file || t("the capture") }),
    skipped > 0 && t(SKIPPED, { n: skipped }),
    rows.length >= MAX_READ_FRAMES && t(FIRST, { n: MAX_READ_FRAMES.toLocaleString() }),
  ];
  return openDialog({
    title: "LOAD FRAMES",
    width: 1180,
    tall: true,
    content(answer) {
      ok.onclick = () => answer(inSequence(list.picks));
      return [
        el("div", { class: "subtitle" }, intro),
        el(
          "div",
          { class: "row picker" },
          el(
            "div",
            null,
            cardTitle("Capture file"),
            offered.el,
            el(
              "div",
              { class: "actions" },
              el("button", { type: "button", text: "Add selected", onclick: addSelected }),
              el("button", {
                type: "button",
                text: "Add as many as fit",
                onclick: () => list.add(fitting(list.picks, rows)),
              }),
            ),
          ),
          list.root,
        ),
        dialogButtons(
          el("button", { type: "button", text: "Cancel", onclick: () => answer(null) }),
          ok,
        ),
      ];
    },
  });
}
