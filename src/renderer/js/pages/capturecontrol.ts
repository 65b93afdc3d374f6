/** All units on one screen, started and stopped together. */

import { messageOf } from "../../../core/shared/failure.ts";
import { batchConfigs } from "../diskcapture/names.ts";
import { startCapture } from "../diskcapture/start.ts";
import { t } from "../i18n.ts";
import { shortfalls } from "../requires.ts";
import type { BatchContext, BatchView, DeviceRecord } from "../types.ts";
import { arrange } from "../ui/arrange.ts";
import { card, el, keyboardRows, sectionTitle, subtitle, table } from "../ui.ts";
import {
  createUnitRow,
  isGenerator,
  type UnitRow,
  type UnitState,
} from "./capturecontrol/unitrow.ts";

/** Holds over another id after a replug. */
const keyOf = ({ mac, id }: DeviceRecord) => mac ?? String(id);

export function createCaptureControl({ devices, generatorOf }: BatchContext): BatchView {
  /** In the order of picking. */
  const selection = new Set<string>();
  const rows = new Map<string, UnitRow>();
  const errors = new Map<string, string>();
  /** What was learnt here, and no reading has told yet. */
  const ahead = new Map<number, boolean>();
  /** When a capture was started that no reading has shown yet: a second start would break it off. */
  const begun = new Map<number, number>();
  const asking = new Set<number>();
  let mounted = false;
  let busy = false;

  const start = el("button", {
    type: "button",
    class: "primary",
    text: "▷ Start Selected",
    onclick: () => act(true),
  });
  const stop = el("button", { type: "button", text: "□ Stop Selected", onclick: () => act(false) });
  const list = table(["Alias", "Model", "MAC", "Mode", "State"], []);
  list.classList.add("picks");
  list.role = "grid";
  list.ariaMultiSelectable = "true";
  const lines = list.tBodies[0] as HTMLTableSectionElement;
  keyboardRows(lines);
  const empty = el("div", { class: "empty", text: "no devices connected" });
  const panel = el(
    "div",
    { class: "batch-panel" },
    subtitle("Select multiple devices in the table"),
    start,
    stop,
    el("div", {
      class: "subtitle batch-note",
      text: "A capture unit captures with the configuration of its Capture page, a generator unit sends the frames of its Packet Generator page",
    }),
  );
  const units = card(el("div", { class: "batch-units" }, list, empty), panel);
  units.classList.add("batch");

  function stateOf(device: DeviceRecord): UnitState {
    const { id, running, elsewhere } = device;
    const known = ahead.get(id);
    return {
      running: known ?? running,
      elsewhere: known === undefined && elsewhere,
      error: errors.get(keyOf(device)) ?? null,
    };
  }

  function draw(device: DeviceRecord): UnitRow {
    const key = keyOf(device);
    const row = rows.get(key) ?? createUnitRow(() => pick(key));
    rows.set(key, row);
    row.draw(device, stateOf(device), selection.has(key));
    return row;
  }

  function refresh(): void {
    const listed = devices();
    const keys = new Set(listed.map(keyOf));
    for (const key of rows.keys()) if (!keys.has(key)) rows.delete(key);
    for (const key of selection) if (!keys.has(key)) selection.delete(key);
    arrange(
      lines,
      listed.map((device) => draw(device).root),
    );
    list.hidden = listed.length === 0;
    empty.hidden = listed.length > 0;
    enable();
  }

  function enable(): void {
    start.disabled = busy || selection.size === 0;
    stop.disabled = busy || selection.size === 0;
  }

  function pick(key: string): void {
    if (!selection.delete(key)) selection.add(key);
    refresh();
  }

  /** Captures run before the first frame is generated, and until after the last. */
  function inTurn(starting: boolean): DeviceRecord[] {
    const listed = devices();
    const picked = [...selection].flatMap(
      (key) => listed.find((device) => keyOf(device) === key) ?? [],
    );
    const generators = picked.filter(isGenerator);
    const captures = picked.filter((device) => !isGenerator(device));
    return starting ? [...captures, ...generators] : [...generators, ...captures];
  }

  async function act(starting: boolean): Promise<void> {
    if (busy) return;
    busy = true;
    enable();
    try {
      const turn = inTurn(starting);
      if (starting) await startAll(turn);
      else await stopAll(turn);
    } finally {
      busy = false;
      refresh();
    }
  }

  async function startAll(turn: readonly DeviceRecord[]): Promise<void> {
    const defaultDir = (await kelvane.defaultDir()) ?? "";
    const captures = turn.filter((device) => !isGenerator(device));
    const configs = batchConfigs(captures, defaultDir);
    for (const device of turn) {
      const { id } = device;
      const config = configs.get(id);
      const [behind] = shortfalls(device);
      if (behind) {
        const versions = t("{what}: {have}, {want} needed.", { ...behind });
        errors.set(
          keyOf(device),
          `${versions} ${t("Update the device first: see the Device page.")}`,
        );
      } else if (!config) {
        await drive(device, "startAll");
      } else if (!stateOf(device).running && !begun.has(id)) {
        errors.delete(keyOf(device));
        const refusal = await startCapture(device, config, devices());
        if (refusal === null) begun.set(id, Date.now());
        else errors.set(keyOf(device), refusal);
      }
      refresh();
    }
  }

  async function stopAll(turn: readonly DeviceRecord[]): Promise<void> {
    for (const device of turn) {
      if (isGenerator(device)) await drive(device, "stopAll");
      else {
        await kelvane.captureStop(device.id);
        errors.delete(keyOf(device));
        begun.delete(device.id);
        ahead.set(device.id, false);
      }
      refresh();
    }
  }

  async function drive(device: DeviceRecord, action: "startAll" | "stopAll"): Promise<void> {
    const { id } = device;
    const engine = generatorOf(id);
    if (!engine) {
      errors.set(keyOf(device), `${t("Packet Generator")}: ${t("This page is not there yet.")}`);
      return;
    }
    errors.delete(keyOf(device));
    try {
      await engine[action]();
      ahead.set(id, engine.anyRunning());
    } catch (failure) {
      ahead.set(id, false);
      errors.set(keyOf(device), messageOf(failure));
    }
  }

  async function askEngine(device: DeviceRecord): Promise<void> {
    const { id } = device;
    if (asking.has(id)) return;
    asking.add(id);
    try {
      const running = await generatorOf(id)?.syncRunning();
      if (running === undefined) return;
      ahead.set(id, running);
      if (running) errors.delete(keyOf(device));
      draw(device);
    } catch {
      // the next reading asks again
    } finally {
      asking.delete(id);
    }
  }

  return {
    title: "Batch control",
    root: el("div", { class: "page" }, sectionTitle("Batch control"), units),
    refresh,

    mount() {
      mounted = true;
      ahead.clear();
      begun.clear();
      refresh();
    },

    unmount() {
      mounted = false;
    },

    onSample({ id, at, capture, captureState }) {
      const device = devices().find((each) => each.id === id);
      if (!mounted || !device) return;
      if (isGenerator(device)) {
        void askEngine(device);
        return;
      }
      if (capture === undefined && captureState === undefined) return;
      ahead.delete(id);
      if (at >= (begun.get(id) ?? 0)) begun.delete(id);
      if (device.running) errors.delete(keyOf(device));
      draw(device);
    },
  };
}
