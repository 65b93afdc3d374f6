/** How a capture is cut into files, and how their sequence ends. */

import type { CaptureConfig } from "../../../../core/shared/captureconfig.ts";
import type { PlanConfig } from "../../captureplan/plan.ts";
import { amountField, card, cardTitle, countField, frow, numberIn, switchLine } from "../../ui.ts";

/**
 * Builds the card that decides when a capture file is closed and when the sequence ends, and
 * translates between its controls and the stored settings. A turned switch goes through changed:
 * arrange settles and hides lines first, then onChange lets the page renew its plan. read gives
 * the stored form, where 0 stands for a limit that is off, while plan passes on the switches and
 * amounts themselves. show fills the controls without calling onChange, so its caller has to renew
 * the plan.
 */
type FileSettings = Pick<
  CaptureConfig,
  "loop" | "fileSize" | "fileDuration" | "alignToClock" | "filesNumber"
>;

/**
 * Factors to bytes, in powers of 1024: 5 megabytes are 5 × 1048576 = 5242880 bytes.
 */
const SIZES = [
  [2 ** 10, "kilobytes"],
  [2 ** 20, "megabytes"],
  [2 ** 30, "gigabytes"],
] as const;

/**
 * Factors to seconds, the unit in which fileDuration is stored.
 */
const DURATIONS = [
  [1, "seconds"],
  [60, "minutes"],
  [3600, "hours"],
] as const;

const MOST_FILES = 2 ** 31 - 1;

export function createFiles(onChange: () => void) {
  // The lines are arranged before the page is told, so that it reads switches that are already
  // settled.
  const changed = () => {
    arrange();
    onChange();
  };
  const split = switchLine(
    "Split the capture into files",
    "Cut the capture into several files instead of one long file.",
    true,
    changed,
  );
  const bySize = switchLine(
    "New file after a size",
    "Close the file and open the next one when it reaches the size below.",
    true,
    changed,
  );
  const size = amountField(SIZES, 2 ** 20, Number.MAX_SAFE_INTEGER, changed);
  const sizeRow = frow("    File size", null, size.controls);
  const byTime = switchLine(
    "New file after a duration",
    "Close the file and open the next one after this much time.",
    false,
    changed,
  );
  const duration = amountField(DURATIONS, 3600, 2 ** 32 - 1, changed);
  const durationRow = frow("    File duration", null, duration.controls);
  const align = switchLine(
    "    New file at each absolute time interval",
    "File boundaries fall on round clock times: a capture started at 10:44 with one-hour files closes the first at 11:00, then 12:00, and so on. Only for a pure duration split - a size limit can close a file early, so it disables the alignment.",
    false,
    changed,
  );
  // a sequence either ends or goes round
  const stopAfter = switchLine(
    "Stop after a number of files",
    "End the capture once this many files are written.",
    true,
    (on) => {
      // Setting checked from code fires no event, so the other switch's handler does not run and
      // changed is called once. Both switches may be off, which means no limit on the number of
      // files. ring is declared further down, so this handler must not run before createFiles has
      // got that far.
      if (on) ring.input.checked = false;
      changed();
    },
  );
  const stopCount = countField(MOST_FILES, changed);
  const stopRow = frow("    Number of files", null, stopCount);
  const ring = switchLine(
    "Ring buffer",
    "Keep only the most recent files: when the count is reached, the oldest file is deleted to make room for the next one.",
    false,
    (on) => {
      if (on) stopAfter.input.checked = false;
      changed();
    },
  );
  const ringCount = countField(MOST_FILES, changed);
  const ringRow = frow("    Number of files", null, ringCount);

  // What counts, as opposed to what is checked: with split off, all of it is off, yet the switches
  // below keep their own state and count again when split is turned back on.
  const chosen = () => ({
    split: split.input.checked,
    size: split.input.checked && bySize.input.checked,
    time: split.input.checked && byTime.input.checked,
    stop: split.input.checked && stopAfter.input.checked,
    ring: split.input.checked && ring.input.checked,
  });

  /** Shows the lines that count. */
  function arrange(): void {
    const on = chosen();
    if (on.size) align.input.checked = false; // a size limit may close a file before its time
    const shown = [
      [bySize.row, on.split],
      [sizeRow, on.size],
      [byTime.row, on.split],
      [durationRow, on.time],
      [align.row, on.time && !on.size],
      [stopAfter.row, on.split],
      [stopRow, on.stop],
      [ring.row, on.split],
      [ringRow, on.ring],
    ] as const;
    for (const [row, show] of shown) row.hidden = !show;
  }
  // Brings the lines in step with the defaults before anything is shown: split, size and stop are
  // on, so the duration, alignment and ring count lines start hidden.
  arrange();

  // The same conditions as for showing the align line, so a switch that is checked but hidden has
  // no effect, for example after show was given alignToClock without a duration.
  const aligned = () => chosen().time && !chosen().size && align.input.checked;
  // At least 1, because 0 files would be read as no limit: 0.4 rounds to 0 and becomes 1, 2.6
  // becomes 3.
  const count = (field: HTMLInputElement) => Math.max(1, Math.round(numberIn(field)));
  for (const field of [stopCount, ringCount]) {
    // On change rather than input, so that a number is not rewritten while it is being typed.
    // Afterwards the field shows the very count that read returns.
    field.addEventListener("change", () => {
      field.value = String(count(field));
    });
  }

  return {
    root: card(
      cardTitle("FILES"),
      split.row,
      bySize.row,
      sizeRow,
      byTime.row,
      durationRow,
      align.row,
      stopAfter.row,
      stopRow,
      ring.row,
      ringRow,
    ),

    read(): FileSettings {
      const on = chosen();
      return {
        loop: on.ring,
        fileSize: on.size ? size.amount() : 0,
        fileDuration: on.time ? duration.amount() : 0,
        alignToClock: aligned(),
        filesNumber: on.ring ? count(ringCount) : on.stop ? count(stopCount) : 0,
      };
    },

    show({ loop, fileSize, fileDuration, alignToClock, filesNumber }: FileSettings): void {
      // Whether to split is not stored by itself but follows from the limits: a duration of 3600
      // with size and number 0 turns on split and the duration, and leaves size and stop off.
      // Settings read with split off come back as all zeros, so split stays off.
      split.input.checked = fileSize !== 0 || fileDuration !== 0 || filesNumber !== 0;
      bySize.input.checked = fileSize !== 0;
      // A stored 0 means the limit is off, not an amount, so the field keeps the one it has for
      // when the limit is turned on again.
      if (fileSize !== 0) size.show(fileSize);
      byTime.input.checked = fileDuration !== 0;
      if (fileDuration !== 0) duration.show(fileDuration);
      align.input.checked = alignToClock;
      ring.input.checked = loop;
      stopAfter.input.checked = !loop && filesNumber !== 0;
      // The count goes to the field of the chosen ending alone; the other keeps its own.
      if (filesNumber !== 0) (loop ? ringCount : stopCount).value = String(filesNumber);
      arrange();
    },

    // Unlike read, this does not fold split into the other switches or turn unused amounts into 0:
    // the plan gets split beside them. Just the alignment is already worked out.
    plan: (): Omit<PlanConfig, "pattern" | "localTime"> => ({
      split: split.input.checked,
      bySize: bySize.input.checked,
      sizeBytes: size.amount(),
      byTime: byTime.input.checked,
      seconds: duration.amount(),
      alignToClock: aligned(),
      stopAfter: stopAfter.input.checked,
      count: count(stopCount),
      ring: ring.input.checked,
      ringCount: count(ringCount),
    }),
  };
}
