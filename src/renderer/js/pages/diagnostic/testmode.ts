/** The transmitter test modes of a single-pair port, for a measurement on the pair. */

import { RESULT } from "../../../../core/shared/results.ts";
import { t } from "../../i18n.ts";
import { listed } from "../../phrases.ts";
import { cardTitle, el, foldableCard, type Option, select, setText, subtitle } from "../../ui.ts";
import { failedWith, type Outcome, type Output } from "./output.ts";

/**
 * Sent to the unit to end a test, and also the mark in modes for a port without one.
 */
const NORMAL = 0;

/**
 * Listed in the order of the menu, with mode 2 on top, which is also the one chosen at the start.
 */
const T1L_MODES: readonly Option[] = [
  [2, "Test mode 2 - output droop"],
  [1, "Test mode 1 - output voltage and timing jitter"],
  [3, "Test mode 3 - transmit PSD and power level"],
];

/**
 * The numbers go to the unit, and they also index modes and the letters "AB". A further port would
 * need all three extended.
 */
const PORTS: readonly Option[] = [
  [0, "Port A"],
  [1, "Port B"],
];

export function createTestMode(id: number, { action }: Output): HTMLElement {
  /** What was set from here, by port: a unit does not tell it. */
  const modes = [NORMAL, NORMAL];
  // Choosing a port or a mode does nothing by itself. The values are read when a button is
  // pressed.
  const port = select(PORTS, 0, () => {});
  const mode = select(T1L_MODES, 2, () => {});
  port.setAttribute("aria-label", t("Port"));
  mode.setAttribute("aria-label", t("10BASE-T1L TEST MODE"));
  const state = el("span", { class: "muted" });

  function showState(): void {
    // Ports in normal operation drop out: modes of [0, 2] leave one entry, port B in test mode 2.
    const tested = modes.flatMap((m, index) =>
      m === NORMAL ? [] : t("port {p} in test mode {m}", { p: "AB"[index], m }),
    );
    // With neither port in a test there is nothing to list, and the words for normal operation
    // stand there.
    setText(state, listed(...tested) || t("normal operation"));
  }
  showState();

  async function set(m: number): Promise<Outcome> {
    // Read once before the call, so that choosing another port while the unit answers does not
    // record the mode for the wrong one.
    const index = Number(port.value);
    const code = await kelvane.t1lTestMode(id, index, m);
    // Told apart from other failures because it concerns what the unit is, so trying again would
    // not help.
    if (code === RESULT.UNSUPPORTED) {
      return {
        error: t("this unit has no 10BASE-T1L PHY, or its SW firmware has no MDIO tunnel"),
      };
    }
    if (code !== 0) return failedWith(code);
    // Noted after the unit has accepted it. A refused change leaves the state line at what was set
    // before.
    modes[index] = m;
    showState();
    const p = "AB"[index];
    return m === NORMAL
      ? t("port {p} back in normal operation, auto-negotiation restarted", { p })
      : t("port {p} in test mode {m}: the link is down until Normal operation", { p, m });
  }

  return foldableCard(
    [cardTitle("10BASE-T1L TEST MODE"), el("span", { class: "spacer" }), state],
    subtitle(
      "The IEEE 802.3cg transmitter test modes of a port’s PHY, for a measurement on the pair. Test mode 2 is the output droop test: ten +1 symbols then ten -1 symbols, over and over. The port’s link drops and auto-negotiation is off for the test; the transmit level is the port’s (1.0 or 2.4 Vpp, on the Ports page). While a port is in a test mode the firmware leaves both PHYs alone, so the port status stops updating: end the test with Normal operation.",
    ),
    el(
      "div",
      { class: "actions" },
      port,
      mode,
      action("Start test mode", "Put the port’s PHY in the chosen test mode.", () =>
        set(Number(mode.value)),
      ),
      action(
        "Normal operation",
        "Leave the test mode: the PHY transmits normally again and auto-negotiation restarts.",
        () => set(NORMAL),
      ),
    ),
  );
}
