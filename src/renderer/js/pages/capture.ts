/** Sets up, starts and watches a unit's capture to disk. */

import type { CaptureConfig } from "../../../core/shared/captureconfig.ts";
import { createCapturePlan } from "../captureplan.ts";
import { loadCaptureConfig, saveCaptureConfig } from "../diskcapture/config.ts";
import { startCapture } from "../diskcapture/start.ts";
import { notGenerator } from "../opts.ts";
import type { CapturePage, PageContext, PageSignal } from "../types.ts";
import { card, cardTitle, el, row } from "../ui.ts";
import { createFiles } from "./capture/files.ts";
import { createFormat } from "./capture/format.ts";
import { createMarker } from "./capture/marker.ts";
import { createOutput } from "./capture/output.ts";
import { createStatus } from "./capture/status.ts";

/** How long a start or stop may take to show in a reading. */
const SEEN_WITHIN_MS = 5000;

export function createCapture(context: PageContext): CapturePage {
  const id = context.deviceId();
  const mac = context.device()?.mac;
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const plan = createCapturePlan();
  const files = createFiles(updatePlan);
  const output = createOutput(context.device(), updatePlan);
  const format = createFormat(context);
  const status = createStatus(id, signal);
  const marker = createMarker(id);
  void format.load(); // the header can start a capture before the page was ever shown
  format.refresh(); // and once it is shown, no late answer moves its cards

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

  /** A start or stop under way: asked for, then answered and not yet seen in a reading. */
  let turning: { readonly to: boolean; answered: number | null } | null = null;

  function seen(at: number): void {
    if (turning?.answered == null) return;
    // a short capture may be over before any reading saw it run
    if (status.running() === turning.to || at >= turning.answered) turning = null;
  }

  const switching = () =>
    turning !== null && (turning.answered ?? Date.now()) + SEEN_WITHIN_MS > Date.now();

  async function start(): Promise<boolean> {
    const unit = context.device() ?? { id, mac: mac ?? null, alias: null };
    const refusal = await startCapture(unit, store(), context.devices());
    if (refusal !== null) status.refuse(refusal);
    return refusal === null;
  }

  async function toggleCapture(): Promise<void> {
    if (switching()) return;
    fill();
    updatePlan();
    status.forgetRefusal();
    const mine = { to: !status.running(), answered: null as number | null };
    turning = mine;
    let turned = false;
    try {
      if (mine.to) turned = await start();
      else turned = (await kelvane.captureStop(id)) === true;
    } finally {
      mine.answered = Date.now();
      if (!turned) turning = null;
    }
  }

  return {
    title: "Capture",
    signal,
    root: el(
      "div",
      { class: "page capture-page" },
      row(format.root, files.root),
      output.root,
      card(cardTitle("CAPTURE PLAN"), plan.el),
      status.root,
      marker.root,
    ),
    available: notGenerator,
    toggleCapture,
    switching,

    mount() {
      void format.load();
      format.refresh();
      status.paint();
      fill();
      updatePlan();
      void output.fillDirectory();
    },

    unmount() {
      store(); // several units at once start with the latest edits, too
      marker.stop();
    },

    onSample(reading) {
      if (reading.selfTest) return;
      status.take(reading);
      if (reading.capture !== undefined) seen(reading.at);
    },

    onTheme: plan.refresh,
    report: async () => [await format.report(), status.report()],
  };
}
