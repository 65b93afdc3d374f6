/** Which clock stamps a unit's frames, and how well it keeps time. */

import { TICK_MS } from "../chart/surface.ts";
import { has, OPT } from "../opts.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import { el, sectionTitle } from "../ui.ts";
import { noticeReturns } from "../unitreturns.ts";
import { whileShown } from "../whileshown.ts";
import { createControl } from "./timing/control.ts";
import { createDeviceTime } from "./timing/devicetime.ts";
import { createStatus } from "./timing/status.ts";

/** A script may change what the page shows. */
const ASK_AGAIN_MS = 2000;

export function createTiming(context: PageContext): Page {
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const control = createControl(context, signal);
  const time = createDeviceTime(context.deviceId(), signal);
  const status = createStatus(signal, time.showTime);
  const root = el(
    "div",
    { class: "page timing" },
    sectionTitle("Timing Control"),
    control.cards,
    time.root,
    control.save,
    sectionTitle("Timing Status"),
    status.root,
  );
  const settings = whileShown(root, ASK_AGAIN_MS, control.load);
  const available: Page["available"] = (device) => has(device, OPT.GPS);
  const device = context.device();
  if (device && available(device)) void settings.now();
  const isBack = noticeReturns();
  let ticking = 0;

  return {
    title: "Timing",
    root,
    signal,
    available,

    mount() {
      void settings.now();
      void time.refresh();
      status.paint();
      status.tick();
      ticking = window.setInterval(status.tick, TICK_MS);
    },

    unmount: () => clearInterval(ticking),

    onSample(reading) {
      status.withReading(reading);
      if (isBack(reading)) void settings.now();
      else settings.withReading(reading);
    },

    onTheme: status.paint,
    report: status.report,
  };
}
