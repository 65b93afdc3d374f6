/** What the capture on the unit is doing, and why the last one went wrong. */

import type { CaptureStateReading, Reading } from "../../../../core/shared/reading.ts";
import { captureFailure, capturesHere, hasFinished } from "../../diskcapture/control.ts";
import { CaptureProgress } from "../../diskcapture/progress.ts";
import { totalOf } from "../../diskcapture/unitdrops.ts";
import { t } from "../../i18n.ts";
import { perUnit } from "../../perunit.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { bytesText, grouped } from "../../ui/figures.ts";
import { hideTooltip, showTooltip } from "../../ui/tooltip.ts";
import { bitsText, card, cardTitle, chip, el, setChip, setText } from "../../ui.ts";
import { createElsewhere } from "./elsewhere.ts";

/**
 * The order is shared with `texts` in `paint`, which fills the cells by position. A row that is
 * added or moved here has to be added or moved there too.
 */
const ROWS = [
  "Written to file",
  "Write speed",
  "Packets dropped",
  "Bytes dropped",
  "Buffer in use",
  "Files written",
] as const;

/**
 * Has the fields that `paint` takes from a `CaptureProgress`, so that it can stand in for one.
 * With all of them null, speed and dropped packets show a dash and the other figures show zero.
 */
const NOTHING_YET = { status: null, speed: null, lost: null };

/** What the readings have told of the unit's captures. */
interface Told {
  /**
   * Created once with its `Told` and never replaced, so `createStatus` can take it out once and
   * still see what later readings add.
   */
  readonly progress: CaptureProgress;
  captureState: CaptureStateReading | null;
  /** The time of the last reading that was taken. */
  takenAt: number;
}

const toldOf = perUnit(
  (): Told => ({ progress: new CaptureProgress(), captureState: null, takenAt: 0 }),
);

/**
 * Data comes in through `take`, which stores it in the unit's `Told`; `paint` then draws from
 * there and from the device record. The signal is written along the way: `paint` sets `busy` anew
 * each time, while `alert` and `good` are only raised here, not lowered.
 */
export function createStatus(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();
  const told = toldOf(context);
  const { progress } = told;

  const state = chip("Idle", "muted");
  state.classList.add("state");
  const why = el("div", { class: "subtitle bad selectable", role: "status" });
  const values = ROWS.map(() => el("td", { class: "num" }, "—"));
  const lines = ROWS.map((label, at) => el("tr", null, el("th", { text: label }), values[at]));
  const elsewhere = createElsewhere(id);
  const root = card(
    el(
      "div",
      { class: "status-head" },
      cardTitle("STATUS"),
      el("span", { class: "spacer" }),
      state,
    ),
    why,
    el("table", { class: "capture-status" }, el("tbody", null, lines)),
    elsewhere.root,
  );

  root.classList.add("capture-status-card");

  // Found by its label, so the tooltip stays on the right cell if the rows change places.
  const dropped = values[ROWS.indexOf("Packets dropped")];
  dropped?.addEventListener("pointerenter", () => {
    // Read when the pointer enters, so the split is that of this moment and does not move while
    // the pointer rests. With no figures yet both sides show zero, though the cell itself shows a
    // dash.
    const { software: sw, hardware: hw } = progress.lost ?? { software: 0, hardware: 0 };
    const counts = { sw: grouped(sw), hw: grouped(hw) };
    showTooltip(dropped, t("software drops {sw} — hardware drops {hw}", counts));
  });
  dropped?.addEventListener("pointerleave", hideTooltip);

  function alertTo(why: string): void {
    signal.alert = true;
    signal.alertWhy = why;
  }

  const running = () => {
    const device = context.device();
    return device !== null && capturesHere(device);
  };
  const failure = () => {
    const device = context.device();
    return device && captureFailure(device);
  };
  // The state goes to the `elsewhere` block only while no capture runs here; during one of our
  // own, this gives null and the block gets nothing to show.
  const other = () =>
    told.captureState?.kind === "memory" && !running() ? told.captureState : null;

  function paint(): void {
    // Wider than `other()`: a mirrored capture counts as well, even where its kind is not
    // "memory".
    const isElsewhere = other() !== null || told.captureState?.mirrored === true;
    // Must come before the check below: `busy` has to stay right while the page is out of the
    // document, when only the drawing is skipped.
    signal.busy = running() || isElsewhere;
    if (!root.isConnected) return;
    // The first match wins. A capture under way hides an older failure from the chip, and a
    // failure shows only when nobody is capturing.
    if (running()) setChip(state, "Capturing", "ok");
    else if (isElsewhere) setChip(state, "Capturing elsewhere", "ok");
    else if (failure()) setChip(state, "Error", "bad");
    else setChip(state, "Idle", "muted");
    setText(why, t(failure() ?? ""));

    // a capture that no reading has shown yet starts from nothing
    const { status, speed, lost } = running() && !progress.running ? NOTHING_YET : progress;
    // In the order of `ROWS`. A missing status counts as zero, but an unknown speed or loss gets a
    // dash, since zero would claim that it was measured.
    const texts = [
      bytesText(status?.bytesWritten ?? 0),
      speed === null ? "—" : bitsText(speed),
      lost ? grouped(totalOf(lost)) : "—",
      bytesText(status?.bytesDropped ?? 0),
      bytesText(status?.usedCache ?? 0),
      String(status?.filesWritten ?? 0),
    ];
    for (const [at, cell] of values.entries()) setText(cell, texts[at] ?? "");
    elsewhere.paint(other());
  }

  return {
    root,
    paint,

    take(reading: Reading): void {
      if (reading.at === told.takenAt) return; // a page that is shown gets the newest one again
      told.takenAt = reading.at;
      // A reading without a capture state leaves the former one in place.
      if (reading.captureState) told.captureState = reading.captureState;
      if (progress.take(reading, performance.now())) {
        alertTo("frames dropped during this capture");
      }
      // Runs after the check for drops, so a failure replaces that text in `alertWhy`; of several
      // failures the last one stays.
      for (const { failure } of reading.captureEnds ?? []) if (failure) alertTo(failure);
      const device = context.device();
      if (device && hasFinished(device)) signal.good = true;
      paint();
    },

    /** What a start led to, in sight. */
    show(): void {
      // Needed besides `take`, because a start can fail without any new reading coming in.
      const why = failure();
      if (why) alertTo(why);
      paint();
      root.scrollIntoView({ block: "nearest" });
    },

    report(): FactsBlock | null {
      // Goes by what the readings have shown, not by the device record: a capture that was started
      // but not yet seen in a reading is left out of the report.
      const { running, status, lost } = progress;
      if (!running) return null;
      return facts(t("Capture in progress"), [
        [t("Written"), `${(status?.bytesWritten ?? 0).toLocaleString()} B`],
        [t("Dropped"), lost ? totalOf(lost) : "—"],
      ]);
    },
  };
}
