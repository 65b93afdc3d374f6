/** The cable tester of the copper units, whose PHYs time a pulse on each pair when they are asked. */

import { keptWithUnit } from "../../keptwithunit.ts";
import { has, OPT } from "../../opts.ts";
import type { Page, PageContext, PageSignal } from "../../types.ts";
import { card, el, row, sectionTitle, subtitle } from "../../ui.ts";
import { createPortCard, untested } from "./copperport.ts";

const WORDS =
  "Distance resolution is about 3 m; faults in the first few metres read as 0 m. For an accurate distance, unplug the far end of the cable. A test takes up to about 30 seconds, during which the device cannot read its PHYs: a gigabit link keeps running, a 10/100 link drops and comes back, and an inline tap cannot react to a link event meanwhile. The unit also runs this test by itself - in SPAN mode on a gigabit link only, once per link-up and at most every five minutes per port, never while the generator or the EEE diagnostic holds the PHYs.";

/** The page may be made anew while a test is under way: its end is told all the same. */
const testsOf = keptWithUnit(() => {
  const signal: PageSignal = { busy: false, alert: false, good: false };
  return { signal, ports: [untested(), untested()] as const };
});

export function copperTester(context: PageContext): Page {
  const id = context.deviceId();
  const { signal, ports: tests } = testsOf(context);
  const ports = [
    createPortCard(id, 0, tests[0], signal),
    createPortCard(id, 1, tests[1], signal),
  ] as const;

  return {
    title: "Cable Tester",
    root: el(
      "div",
      { class: "page cabletester" },
      sectionTitle("Cable Tester"),
      row(ports.map(({ root }) => root)),
      card(subtitle(WORDS)),
    ),
    signal,
    available: (device) => has(device, OPT.PHY_VSC8502) || has(device, OPT.CABLE_DIAG),

    onSample({ selfTest, cableTest, cableTestRunning }) {
      if (selfTest) return;
      for (const [p, port] of ports.entries()) port.follow(cableTest?.[p], !!cableTestRunning);
    },

    report: () => ports.map((port) => port.report()),
  };
}
