/** The cable tester of the single-pair unit, whose PHYs watch their pair all the time. */

import { TICK_MS } from "../../chart/surface.ts";
import type { Page, PageContext, PageSignal } from "../../types.ts";
import { card, el, row, sectionTitle, subtitle } from "../../ui.ts";
import { whileShown } from "../../whileshown.ts";
import { createPairCards } from "./singlepairport.ts";

const READ_EVERY_MS = 1000;

const WORDS =
  "The PHY watches its pair continuously and keeps this report current - length, fault and signal quality need nothing started. The TDR button measures the distance to a fault: it drops that port's link for a moment, and a transmitting link partner interferes with it, so unplug the far end for an accurate distance.";

export function speTester(context: PageContext): Page {
  const id = context.deviceId();
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const ports = [createPairCards(id, 0, signal), createPairCards(id, 1, signal)] as const;
  const root = el(
    "div",
    { class: "page cabletester" },
    sectionTitle("Cable Tester"),
    row(ports.map((port) => port.root)),
    row(ports.map((port) => port.quality)),
    card(subtitle(WORDS)),
  );
  const refresh = whileShown(root, READ_EVERY_MS, async () => {
    const told = await kelvane.cableDiag(id);
    for (const [p, port] of ports.entries()) port.show(told?.ports[p] ?? null);
  });
  const tick = () => {
    for (const { chart } of ports) chart.tick();
  };
  let ticking = 0;

  function paint(): void {
    for (const port of ports) port.paint();
  }

  return {
    title: "Cable Tester",
    root,
    signal,

    mount() {
      paint();
      tick();
      ticking = window.setInterval(tick, TICK_MS);
      void refresh.now();
    },

    unmount: () => clearInterval(ticking),
    onSample: refresh.withReading,
    onTheme: paint,

    async report() {
      await refresh.now();
      return ports.flatMap((port) => port.report());
    },
  };
}
