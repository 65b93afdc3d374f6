/**
 * For the bench: what a strange board measures of itself, and what brings a broken one back, or
 * breaks it for a test. Only there when the Manager was started with `--diagnostic`.
 */

import { createGpsCard } from "../gpsdetail.ts";
import { has, isSpe, OPT } from "../opts.ts";
import { canBench, createStabilityCard } from "../tsbench.ts";
import type { Page, PageContext } from "../types.ts";
import { el, sectionTitle, subtitle } from "../ui.ts";
import { createEeprom } from "./diagnostic/eeprom.ts";
import { createFlash } from "./diagnostic/flash.ts";
import { createOutput } from "./diagnostic/output.ts";
import { createSupply } from "./diagnostic/supply.ts";
import { createTestMode } from "./diagnostic/testmode.ts";

export function createDiagnostic(context: PageContext): Page {
  const id = context.deviceId();
  const device = context.device();
  const output = createOutput();
  const supply = createSupply(id);
  const flash = createFlash(context, output);
  const bench = device && canBench(device) ? createStabilityCard(context) : null;
  const gps = has(device, OPT.GPS) ? createGpsCard(context) : null;
  const root = el(
    "div",
    { class: "page diagnostic" },
    sectionTitle("Diagnostic"),
    subtitle(
      "Hidden in production. The measurements come first; every action below them is destructive.",
    ),
    supply.root,
    bench?.nodes,
    isSpe(device) && createTestMode(id, output),
    flash.root,
    createEeprom(id, output),
    output.root,
    gps?.root, // last, as its list of satellites grows and shrinks
  );

  return {
    title: "Diagnostic",
    root,
    available: () => kelvane.diagEnabled,

    mount() {
      void flash.offerImages();
      void supply.now();
      bench?.mount();
      gps?.poll();
    },

    onSample(reading) {
      if (!root.isConnected) return;
      supply.withReading(reading);
      gps?.poll(reading);
      void bench?.poll();
    },

    onTheme() {
      gps?.theme();
      bench?.theme();
    },
  };
}
