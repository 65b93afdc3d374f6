/** A capture that another program runs on the unit, and the way to stop one left behind. */

import type { CaptureStateReading } from "../../../../core/shared/reading.ts";
import { t } from "../../i18n.ts";
import { sentences } from "../../phrases.ts";
import { grouped } from "../../ui/figures.ts";
import { confirmDialog, el, setText, table, whileDisabled } from "../../ui.ts";

/**
 * Builds a block that stays hidden until paint receives a capture started outside the Manager,
 * then shows when it began, its counters per port and whether its program is still there. paint
 * keeps the latest reading in state, and the stop button looks there when clicked to decide
 * whether mayCutOff has to ask first. Stopping changes nothing in the block itself; that is left
 * to the next paint.
 */
const COUNTS = ["received", "accepted", "dropped"] as const;

/** A program that still listens is cut off only when the user says so. */
export const mayCutOff = (): Promise<boolean> =>
  confirmDialog({
    title: "Stop the capture of another program?",
    body: "A program still holds this capture - Wireshark through its capture plugin, or another program. Stop it only if that program is gone or stuck: it will get no more frames.",
    confirmLabel: "Stop it",
    danger: true,
  });

export function createElsewhere(id: number) {
  let state: CaptureStateReading | null = null;
  const note = el("div", { class: "subtitle" });
  const counts = table(
    [
      "",
      { label: "Received", num: true },
      { label: "Kept", num: true },
      { label: "Dropped", num: true },
    ],
    [{ cells: ["Port A", "—", "—", "—"] }, { cells: ["Port B", "—", "—", "—"] }],
  );
  // The number cells of each body row without the port label, so cells[0][1] is what Port A kept.
  // paint writes into these same cells instead of building the table anew.
  const cells = [...(counts.tBodies[0]?.rows ?? [])].map((line) => [...line.cells].slice(1));
  const whose = el("span");
  const stop = el("button", {
    type: "button",
    text: "Stop it",
    title: "Stop the capture the closed program left running on this Kelvane",
    onclick: () => void stopIt(),
  });
  const root = el(
    "div",
    { class: "elsewhere", hidden: true },
    note,
    counts,
    el("div", { class: "actions" }, whose, el("span", { class: "spacer" }), stop),
  );

  async function stopIt(): Promise<void> {
    // With no reading yet, this is true as well, so the user is asked in doubt. It is settled
    // before the dialog opens: a paint that comes while the question stands does not change what
    // is passed on below.
    const live = !state?.orphan;
    if (live && !(await mayCutOff())) return;
    // the next reading shows whether it went
    await whileDisabled(stop, () => kelvane.captureStopLeftover(id, live));
  }

  return {
    root,
    /** Null while no other program captures. */
    paint(now: CaptureStateReading | null): void {
      // Stored before the early return, null included, so that stopIt does not judge by a capture
      // that has already gone.
      state = now;
      root.hidden = !now;
      if (!now) return;
      const when = now.startMs === null ? "?" : new Date(now.startMs).toLocaleTimeString();
      const since = t(
        "A capture started outside the Manager - Wireshark through the extcap, or another program - is running since {when}.",
        { when },
      );
      const silent = t(
        "Its counters are not available: statistics are off for it, or it has only just started.",
      );
      setText(note, sentences(since, !now.statsValid && silent));
      for (const [port, line] of cells.entries()) {
        // The column index ties COUNTS to the table header, so both must keep the same order:
        // "accepted" fills the column labelled Kept. The port index likewise picks the entry in
        // each count's list, 0 for Port A and 1 for Port B.
        for (const [column, name] of COUNTS.entries()) {
          const count = now[name][port] ?? null;
          // A count of 0 is shown as a number; just null or a missing entry reads as not known.
          // Without valid statistics both give way to the dash.
          const known = count === null ? t("not known per port") : grouped(count);
          const cell = line[column];
          if (cell) setText(cell, now.statsValid ? known : "—");
        }
      }
      const orphaned =
        "The program that started it has closed: the Kelvane kept capturing on its own.";
      setText(whose, t(now.orphan ? orphaned : "Another program is capturing from this Kelvane."));
    },
  };
}
