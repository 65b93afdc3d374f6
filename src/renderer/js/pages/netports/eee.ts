/** The switch that makes a copper port's link partner tell whether it can save energy. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { t } from "../../i18n.ts";
import { setTip, switchLine } from "../../ui.ts";

/** The 802.3az advertisement of 100BASE-TX and 1000BASE-T. */
const EEE_ALL = 0x6;
/** The unit shows what was asked of it only once the link has negotiated anew. */
const HOLD_MS = 8000;

const SPAN_ONLY =
  "Only available in SPAN mode: the diagnostic renegotiates the link, which inline operation cannot afford.";

export function createEee(id: number, p: PortIndex, answered: (well: boolean) => void) {
  const { row, input } = switchLine(
    t("EEE diagnostic (port {p})", { p: "AB"[p] }),
    "Advertise 802.3az to make the link partner reveal its EEE advertisement. The link drops for a few seconds; SPAN mode only.",
    false,
    (on) => void setEee(on),
  );
  row.hidden = true; // until the PHY is known to have it
  let eeeHold = 0;

  async function setEee(on: boolean): Promise<void> {
    eeeHold = performance.now() + HOLD_MS;
    const taken = (await kelvane.portsEeeSet(id, p, on ? EEE_ALL : 0)) === true;
    answered(taken);
    if (taken) return;
    eeeHold = 0;
    input.checked = !on;
  }

  return {
    row,

    /** The switch goes off at once; the advertisement is withdrawn when the unit is inline. */
    off(): void {
      eeeHold = 0;
      input.checked = false;
    },

    withdraw: () => kelvane.portsEeeSet(id, p, 0),

    arrange(inline: boolean): void {
      input.disabled = inline;
      if (inline) input.checked = false;
      setTip(row, inline ? t(SPAN_ONLY) : "");
    },

    /** What the PHY tells; `advertising` is null while it cannot say. */
    show(capable: boolean, advertising: boolean | null): void {
      row.hidden = !capable;
      if (advertising === null || performance.now() < eeeHold) return;
      input.checked = advertising && !input.disabled;
    },
  };
}
