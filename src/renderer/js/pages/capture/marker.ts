/** Numbered marker packets, put into the unit's capture stream by hand or at a steady pace. */

import { changeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";
import type { PageSignal } from "../../types.ts";
import { card, cardTitle, el, setText } from "../../ui.ts";

/**
 * Sends markers on a click or from an interval that flip starts and stops. Both ways go through
 * send and take their number from the same field, so they share one sequence. timer is 0 while no
 * interval runs, and the page has to call stop when it is left, or the markers go on.
 */
const LEAST_PERIOD_MS = 100;
/** A day: timers take much more for nothing at all, and would flood the unit. */
const LONGEST_PERIOD_S = 86_400;

export function createMarker(id: number, signal: PageSignal) {
  const next = el("input", { type: "number", value: 0, min: 0 });
  const period = el("input", {
    type: "number",
    value: "1.0",
    min: 0.1,
    max: LONGEST_PERIOD_S,
    step: 0.1,
  });
  const button = el("button", { type: "button", class: "marker-run", onclick: flip });
  const line = changeLine(signal);
  let timer = 0;

  function send(): void {
    // Kept to 32 bits without a sign: 4294967295 is followed by 0, and an empty field counts as 0.
    const number = Math.trunc(Number(next.value)) >>> 0;
    // Moves on before the unit answers, so a quick second call does not repeat the number; a
    // refused marker uses its number up too.
    next.value = String((number + 1) >>> 0);
    void kelvane
      .injectMarker(id, number)
      .catch(() => false)
      .then((taken) => line.answered(taken === true));
  }

  function flip(): void {
    if (timer) {
      stop();
      return;
    }
    const seconds = period.value === "" ? 1 : Number(period.value);
    // 0.05 seconds would be 50 ms and is raised to 100. The period is read at the start alone, so
    // a later edit waits for the next start, and the first marker comes after one full period.
    timer = window.setInterval(send, Math.max(LEAST_PERIOD_MS, Math.round(seconds * 1000)));
    setText(button, t("Stop"));
  }

  function stop(): void {
    clearInterval(timer);
    timer = 0;
    setText(button, t("Start"));
  }
  // Gives the button its first label; clearing timer 0 does nothing.
  stop();

  const named = (text: string, control: HTMLElement) =>
    el("label", { class: "marker-field" }, el("span", { text }), control);
  return {
    stop,
    root: card(
      cardTitle("MARKER PACKET"),
      el(
        "div",
        { class: "markers" },
        el("button", { type: "button", text: "Inject Marker", onclick: send }),
        named("Next marker:", next),
        el("span", { class: "marker-field" }, el("span", { text: "Periodic marker:" }), button),
        named("Period (s):", period),
      ),
      line,
    ),
  };
}
