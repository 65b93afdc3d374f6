/** The ports of the units with SFP cages: how they sit in the link, and what is in the cages. */

import type { Reading } from "../../../core/shared/reading.ts";
import { has, OPT } from "../opts.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import { el } from "../ui.ts";
import { createCages } from "./ports/cages.ts";
import { createLinkMode } from "./ports/linkmode.ts";

export function createPorts(context: PageContext): Page {
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const cages = createCages(context.deviceId(), settle);
  const mode = createLinkMode(context, signal, cages.module);
  const root = el("div", { class: "page" }, mode.root, cages.root);
  void mode.load();

  let newest: Reading | null = null;
  let seated: string | null = null;
  let bothDown = false;

  /** Only what is on screen is brought in line: a report changes nothing on the link. */
  function settle(): void {
    if (root.isConnected) mode.settle();
  }

  function learn({ modules, links }: Reading): void {
    const before = seated;
    if (modules) seated = String(modules);
    if (before !== null && seated !== before) {
      if (root.isConnected) void cages.read();
      else Object.assign(signal, { busy: true, busyWhy: "a module was plugged or unplugged" });
    }
    if (!links) return;
    const down = !links.a && !links.b;
    if (down && !bothDown) Object.assign(signal, { alert: true, alertWhy: "both ports are down" });
    bothDown = down;
  }

  return {
    title: "Ports",
    root,
    signal,
    available: (device) => has(device, OPT.SFP),

    mount() {
      signal.busy = false;
      void mode.load();
      void cages.read();
    },

    onSample(reading) {
      if (reading.selfTest) return;
      // the newest comes again when the page is shown, and may be older than a change made here
      if (reading !== newest) {
        newest = reading;
        learn(reading);
        mode.learn(reading);
      }
      mode.withReading(reading);
      cages.withReading(reading);
    },

    async report() {
      await Promise.all([mode.load(), cages.read()]);
      return [mode.report(), ...cages.report()];
    },
  };
}
