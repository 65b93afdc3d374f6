/** All units on one screen, started and stopped together. */

import { messageOf } from "../../../core/shared/failure.ts";
import {
  captureFailure,
  isHeldElsewhere,
  isOthersCapture,
  startCapture,
  stopCapture,
} from "../diskcapture/control.ts";
import { batchConfigs } from "../diskcapture/names.ts";
import { t } from "../i18n.ts";
import { sentences } from "../phrases.ts";
import { shortfalls } from "../requires.ts";
import type { BatchContext, BatchView, DeviceRecord } from "../types.ts";
import { arrange } from "../ui/arrange.ts";
import { card, el, keyboardRows, sectionTitle, subtitle, table, unitKey } from "../ui.ts";
import {
  createUnitRow,
  isGenerator,
  type UnitRow,
  type UnitState,
} from "./capturecontrol/unitrow.ts";

/**
 * Rows, picks and errors are kept by `unitKey`, what generators do by device id. `refresh` brings
 * them in line with the list of devices, `act` runs a start or stop over the picked units one
 * after the other, and `onSample` redraws single rows in between.
 */
export function createCaptureControl({ devices, generatorOf, changed }: BatchContext): BatchView {
  /** In the order of picking. */
  const selection = new Set<string>();
  const rows = new Map<string, UnitRow>();
  /** Why a unit was not started, or its generator failed. */
  const errors = new Map<string, string>();
  /** What a generator was last seen to do. */
  const generates = new Map<number, boolean>();
  // Ids of generators whose answer is still awaited.
  const asking = new Set<number>();
  let mounted = false;
  // True from a click until the last unit has been dealt with; it blocks both buttons and any
  // second `act`.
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
  // Only the body is handed to `arrange` and `keyboardRows`, so the header row is left out of
  // both.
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
    const { id, running } = device;
    // What was seen of a generator wins over the device record, even when it is false. Only a
    // generator not yet asked, or a capture unit, falls back to `running`.
    return {
      running: (isGenerator(device) ? generates.get(id) : undefined) ?? running,
      elsewhere: isHeldElsewhere(device) || isOthersCapture(device),
      error: errors.get(unitKey(device)) ?? captureFailure(device),
    };
  }

  function draw(device: DeviceRecord): UnitRow {
    const key = unitKey(device);
    // The click handler holds the key, not the device, so a row goes on working when the device
    // record behind it is replaced.
    const row = rows.get(key) ?? createUnitRow(() => pick(key));
    rows.set(key, row);
    row.draw(device, stateOf(device), selection.has(key));
    return row;
  }

  function refresh(): void {
    const listed = devices();
    const keys = new Set(listed.map(unitKey));
    // A unit that is gone loses its row and its pick, or the buttons would stay enabled for
    // something that is no longer listed. Deleting from a Map or Set while walking through it is
    // allowed in JavaScript.
    for (const key of rows.keys()) if (!keys.has(key)) rows.delete(key);
    for (const key of selection) if (!keys.has(key)) selection.delete(key);
    arrange(
      lines,
      listed.map((device) => draw(device).root),
    );
    list.hidden = listed.length === 0;
    empty.hidden = listed.length > 0;
    // Comes last, since the selection may just have shrunk.
    enable();
  }

  /** The unit's tab says the same. */
  function tell(): void {
    refresh();
    changed();
  }

  function enable(): void {
    start.disabled = busy || selection.size === 0;
    stop.disabled = busy || selection.size === 0;
  }

  function pick(key: string): void {
    // `delete` tells whether the key was there, so one line both drops and adds. A unit picked
    // again goes to the end of the order: A, B, then A twice gives B, A.
    if (!selection.delete(key)) selection.add(key);
    refresh();
  }

  const listedAs = (key: string) => devices().find((device) => unitKey(device) === key);

  /** Captures run before the first frame is generated, and until after the last. */
  function inTurn(starting: boolean): DeviceRecord[] {
    // A picked unit that is not listed any more yields an empty array and so drops out.
    const picked = [...selection].flatMap((key) => listedAs(key) ?? []);
    const generators = picked.filter(isGenerator);
    const captures = picked.filter((device) => !isGenerator(device));
    // With G, C1, C2 picked in that order, where G is a generator, a start runs C1, C2, G and a
    // stop runs G, C1, C2.
    return starting ? [...captures, ...generators] : [...generators, ...captures];
  }

  async function act(starting: boolean): Promise<void> {
    if (busy) return;
    busy = true;
    enable();
    try {
      // Settled before the first wait, so picks changed during the run do not alter it.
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
    // All capture units go into one call, not one call each, because their configurations have to
    // be fitted to each other. Generators are left out, and that is how the loop below tells them
    // apart.
    const configs = batchConfigs(captures, defaultDir);
    for (const picked of turn) {
      // Looked up by the id from before the run: the device listed anew may have another id, under
      // which the map holds nothing.
      const config = configs.get(picked.id);
      // One that was just plugged in anew may be listed anew by now.
      const device = listedAs(unitKey(picked)) ?? picked;
      // Only the first shortfall is told. The unit is passed over and the run goes on with the
      // next.
      const [behind] = shortfalls(device);
      if (behind) {
        const versions = t("{what}: {have}, {want} needed.", { ...behind });
        errors.set(
          unitKey(device),
          sentences(versions, t("Update the device first: see the Device page.")),
        );
      } else if (!config) {
        // No configuration means a generator.
        await drive(device, "startAll");
      } else {
        errors.delete(unitKey(device));
        // A unit that already captures is left as it is, with its old error cleared.
        if (!device.running) await startCapture(device, config, devices());
      }
      tell();
    }
  }

  async function stopAll(turn: readonly DeviceRecord[]): Promise<void> {
    for (const device of turn) {
      if (isGenerator(device)) await drive(device, "stopAll");
      else {
        errors.delete(unitKey(device));
        // A capture that belongs to another program is not ended from here.
        if (!isOthersCapture(device)) await stopCapture(device);
      }
      tell();
    }
  }

  // Does not throw: a refusal that the engine returns and an error that it throws both end up in
  // `errors`, so one bad generator does not keep the units after it from their turn.
  async function drive(device: DeviceRecord, action: "startAll" | "stopAll"): Promise<void> {
    const { id } = device;
    const engine = generatorOf(id);
    errors.delete(unitKey(device));
    try {
      const refusal = await engine?.[action]();
      if (refusal) errors.set(unitKey(device), refusal);
      // Asked after the action, so a refused stop still shows the generator as running. Without an
      // engine this is false.
      generates.set(id, !!engine?.anyRunning());
    } catch (failure) {
      generates.set(id, false);
      errors.set(unitKey(device), messageOf(failure));
    }
  }

  async function askEngine(device: DeviceRecord): Promise<void> {
    const { id } = device;
    // A sample that comes while the answer is pending asks nothing, so questions do not pile up on
    // a slow unit.
    if (asking.has(id)) return;
    asking.add(id);
    try {
      const running = await generatorOf(id)?.syncRunning();
      // No engine or no answer: what was last known stays.
      if (running === undefined) return;
      generates.set(id, running);
      if (running) errors.delete(unitKey(device));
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
      // What generators did may have changed while the page was away. Until each has answered,
      // `stateOf` uses the device record.
      generates.clear();
      refresh();
    },

    unmount() {
      mounted = false;
    },

    onSample({ id }) {
      const device = devices().find((each) => each.id === id);
      // Nothing is drawn or asked while the page is not mounted; a run begun by `act` goes on all
      // the same.
      if (!mounted || !device) return;
      if (isGenerator(device)) {
        void askEngine(device);
        return;
      }
      // A unit that runs has outlived the reason why it was not started.
      if (device.running) errors.delete(unitKey(device));
      draw(device);
    },
  };
}
