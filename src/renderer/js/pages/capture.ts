/** Sets up, starts and watches a unit's capture to disk. */

import type { CaptureConfig } from "../../../core/shared/captureconfig.ts";
import { createCapturePlan } from "../captureplan.ts";
import { loadCaptureConfig, saveCaptureConfig } from "../diskcapture/config.ts";
import {
  beforeCapture,
  capturesHere,
  isOthersCapture,
  isTurning,
  startCapture,
  stopCapture,
} from "../diskcapture/control.ts";
import { notGenerator } from "../opts.ts";
import type { CapturePage, PageContext, PageSignal } from "../types.ts";
import { card, cardTitle, el, row } from "../ui.ts";
import { mayCutOff } from "./capture/elsewhere.ts";
import { createFiles } from "./capture/files.ts";
import { createFormat } from "./capture/format.ts";
import { createMarker } from "./capture/marker.ts";
import { createOutput } from "./capture/output.ts";
import { createStatus } from "./capture/status.ts";

export function createCapture(context: PageContext): CapturePage {
  const id = context.deviceId();
  const unit = context.device();
  const mac = unit?.mac;
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const plan = createCapturePlan();
  const files = createFiles(updatePlan);
  const output = createOutput(unit, updatePlan);
  const format = createFormat(context);
  const status = createStatus(context, signal);
  const marker = createMarker(id, signal);
  void format.load(); // the header can start a capture before the page was ever shown
  format.refresh(); // and once it is shown, no late answer moves its cards

  if (unit) beforeCapture(unit, format.writeLength);

  function updatePlan(): void {
    plan.setConfig({ ...files.plan(), ...output.read() });
  }

  /** The controls hold what was stored for the unit, from the first time they are needed. */
  let filled = false;
  function fill(): void {
    if (filled) return;
    filled = true;
    const stored = mac ? loadCaptureConfig(mac) : null;
    if (!stored) return;
    files.show(stored);
    output.show(stored);
    format.show(stored);
  }

  function store(): CaptureConfig {
    const config = { ...files.read(), ...output.read(), ...format.read() };
    if (mac) saveCaptureConfig(mac, config);
    return config;
  }

  async function toggleCapture(): Promise<void> {
    const device = context.device();
    if (!device || isTurning(device)) return;
    fill();
    updatePlan();
    if (capturesHere(device)) {
      if (isOthersCapture(device) && !(await mayCutOff())) return;
      await stopCapture(device);
      status.paint();
    } else {
      await startCapture(device, store(), context.devices());
      if (capturesHere(device)) void format.load(); // whether frames are raw is in no reading
      status.show();
    }
  }

  // at once: nothing tells when the program will end
  const settings = row(format.root, files.root, output.root);
  for (const moment of ["input", "change"]) settings.addEventListener(moment, store);

  return {
    title: "Capture",
    signal,
    root: el(
      "div",
      { class: "page capture-page" },
      settings,
      card(cardTitle("CAPTURE PLAN"), plan.el),
      status.root,
      marker.root,
    ),
    available: notGenerator,
    toggleCapture,

    mount() {
      void format.load();
      format.refresh();
      status.paint();
      fill();
      updatePlan();
      void output.fillDirectory();
    },

    unmount() {
      store(); // with what the unit has told since
      const device = context.device();
      if (device && !isTurning(device)) void format.writeLength(); // not into one that begins
      marker.stop();
    },

    onSample(reading) {
      if (reading.selfTest) return;
      status.take(reading);
      format.take(reading);
    },

    onTheme: plan.refresh,
    report: async () => [await format.report(), status.report()],
  };
}
