/** The line of settings for a cable's delay, which takes ns or the length of the cable. */

import type { Scale } from "../../../../core/shared/ppsdelay.ts";
import { el, frow, setText } from "../../ui.ts";
import { delayText, lengthLabel, parseDelayNs, withinScale } from "./delay.ts";

export interface DelayLineOptions {
  readonly label: string;
  readonly help: string;
  readonly scale: Scale;
  /** An emptied field means no delay; otherwise it is an entry that cannot be read. */
  readonly emptyIsNone?: boolean;
  typed(steps: number): void;
}

export function createDelayLine({ label, help, scale, emptyIsNone, typed }: DelayLineOptions) {
  /** As the unit last told it. */
  let told = 0;
  let written = "";
  const length = el("span", { class: "muted" });
  const field = el("input", { type: "text", step: scale.step, onchange: commit });

  function write(steps: number): void {
    written = delayText(steps, scale);
    field.value = written;
    setText(length, lengthLabel(withinScale(steps, scale) * scale.step));
  }
  write(told);

  function commit(): void {
    const none = emptyIsNone && field.value.trim() === "";
    const ns = none ? 0 : parseDelayNs(field.value);
    const steps = Number.isNaN(ns) ? null : withinScale(ns / scale.step, scale);
    write(steps ?? told);
    if (steps !== null) typed(steps);
  }

  return {
    row: frow(label, help, [length, field, el("span", { text: "ns" })]),
    field,
    /** Leaves alone what is being typed. */
    show(steps: number): void {
      told = steps;
      if (document.activeElement !== field || field.value === written) write(steps);
    },
  };
}
