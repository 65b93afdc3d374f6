/** A unit's line in the table of all units. */

import { t } from "../../i18n.ts";
import type { DeviceRecord } from "../../types.ts";
import { chip, el, setChip, setText, setTip, unitName } from "../../ui.ts";

/**
 * Put together by the caller for each drawing; the row itself keeps none of it.
 */
export interface UnitState {
  readonly running: boolean;
  /** It is another program that captures. */
  readonly elsewhere: boolean;
  /** Why the last start or stop went wrong. */
  readonly error: string | null;
}

/**
 * Shown when the device record itself says `elsewhere`; otherwise `TO_DISK` is used.
 */
const ELSEWHERE =
  "Another program - Wireshark through the Kelvane capture plugin - is capturing from this unit.";

const TO_DISK = "Another program is capturing from this Kelvane.";

/**
 * Any other kind, an unknown one included, is treated as a capture unit.
 */
export const isGenerator = ({ fpgaKind }: DeviceRecord) => fpgaKind === "generator";

/**
 * The cells are made once and `draw` only rewrites them, so the row element stays the same from
 * one drawing to the next.
 */
export function createUnitRow(pick: () => void) {
  const [alias, model, mac] = [el("td"), el("td"), el("td")];
  const mode = chip("Capture");
  const state = chip("Idle");
  const why = el("div", { class: "refusal selectable" });
  const root = el(
    "tr",
    { onclick: pick },
    alias,
    model,
    mac,
    el("td", null, mode),
    el("td", null, state, why),
  );

  function drawState(device: DeviceRecord, { running, elsewhere, error }: UnitState): void {
    // Null alone means no error; the line for the reason is then emptied and hidden.
    setText(why, error === null ? "" : t(error));
    why.hidden = error === null;
    // An error comes first, even for a unit that is running, then a capture elsewhere, then the
    // unit's own work.
    if (error !== null) setChip(state, "Error", "bad");
    else if (elsewhere) setChip(state, "Capturing elsewhere", "ok");
    else if (running) setChip(state, isGenerator(device) ? "Generating" : "Capturing", "ok");
    else setChip(state, "Idle");
    // Matters only when `elsewhere` is set and there is no error, as the tip below shows the error
    // first.
    const whose = device.elsewhere ? ELSEWHERE : TO_DISK;
    setTip(state, error ?? (elsewhere ? t(whose) : ""));
  }

  return {
    root,
    draw(device: DeviceRecord, now: UnitState, selected: boolean): void {
      setText(alias, unitName(device));
      setText(model, device.name);
      setText(mac, device.mac ?? "—");
      setChip(mode, isGenerator(device) ? "Generator" : "Capture");
      drawState(device, now);
      // The class is for the eye, `ariaSelected` for screen readers; both must change together.
      root.classList.toggle("sel", selected);
      root.ariaSelected = String(selected);
    },
  };
}

export type UnitRow = ReturnType<typeof createUnitRow>;
