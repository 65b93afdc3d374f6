/**
 * The Packet Generator page of the SFP units: a list of frames, and how the unit sends it.
 *
 * Its state is one record. Every card draws from it and changes it in one way, so a card knows nothing
 * of the others; what they ask of each other is in `parts.ts`. In `packetgen/` are
 *
 *   records, saved: the rows and settings; the same as text, for storage, clipboard and files
 *   state, expert: how they change, are kept for the next start, undone and redone; the one switch
 *   timing, gaps: what frames and gaps cost the engine; the gaps of a capture
 *   run, descriptors, pps: the unit is loaded, started and watched, also for runs on the second
 *     fulllink: the load that a running engine may be given any shape for
 *     behind: whether it sends something else than the page shows, also a page that came later
 *   listcard: the GENERATOR LIST card, with what stands in it
 *     table, cellmenu: the rows on the screen, and the menus on them
 *     rows, edits, clipboard: what is done to whole rows and to their cells; rows on the clipboard
 *     sending, addpacket: the line of settings under the table; ready-made frames one by one
 *   viewlink: the selected rows in PACKET VIEW, its edits in the list
 *   keys: undo, copy and paste from anywhere
 *   loaders, framepicker, setpicker, configfile: lists from files, Wireshark and ready-made sets
 *   shaping, shapebar, shapes: the TRAFFIC SHAPING card and what its boxes may hold
 *     profile, profilesender: the same as the unit takes it, and on its way there
 *   statusbar, summary: the foot, with what will be on the wire
 *     outgoing, prediction: the frames that leave by each port; what a second of them can hold
 *   report: the page in a report
 *   firmwarecard, fit: the page without a generator; how high the list wants to be
 *
 * Beside the page, and without a word of it: `frameedit`, `fieldcols`, `headers` and `payloadlayers`
 * change frames, `packetview` shows them, `genplan` draws what a load looks like over time.
 */

import { t } from "../i18n.ts";
import { has, notGenerator, OPT } from "../opts.ts";
import { createSplitter } from "../splitter.ts";
import type { GeneratorPage, PageContext, PageSignal } from "../types.ts";
import { el, help, setText, subtitle, switchInput, toggle } from "../ui.ts";
import { createFirmwareCard } from "./packetgen/firmwarecard.ts";
import { heightAround, heightToFit } from "./packetgen/fit.ts";
import { createPageKeys } from "./packetgen/keys.ts";
import { createListCard } from "./packetgen/listcard.ts";
import { createLoaders } from "./packetgen/loaders.ts";
import type { PacketGen } from "./packetgen/parts.ts";
import { findings } from "./packetgen/report.ts";
import { createEngine, SPAN_ONLY } from "./packetgen/run.ts";
import { rowFrom } from "./packetgen/saved.ts";
import { createShapingCard } from "./packetgen/shaping.ts";
import { createState } from "./packetgen/state.ts";
import { createStatusBar } from "./packetgen/statusbar.ts";
import { createSummary } from "./packetgen/summary.ts";
import { createViewCard } from "./packetgen/viewlink.ts";

/** The first bitstream with a generator. */
const FIRST_FPGA = 333;
/** Readings from one look at the unit's mode to the next. */
const MODE_EVERY = 5;
/** What PACKET VIEW keeps, however long the list is. */
const VIEW_HEIGHT = 300;

const EXPERT_HELP =
  "Off: the frames go out evenly spaced, at the inter-frame gap of the generator card. On: the traffic shaping card appears - a load that walks between two bounds, with jitter and a swing - and each frame gets a Gap max, the far end of a random spread drawn anew for every frame sent.";

export function createPacketGen(context: PageContext): GeneratorPage {
  const state = createState(context);
  const engine = createEngine({ context, state }, () => shaping.send());
  const page: PacketGen = {
    context,
    state,
    load: engine.load,
    settle: engine.settle,
    keepChecksums: () => view.keepChecksums(),
  };
  const loaders = createLoaders(page);
  const list = createListCard(page, loaders);
  const view = createViewCard(page);
  const shaping = createShapingCard(page);
  const keys = createPageKeys(page, list, view);
  const signal: PageSignal = { busy: false, alert: false, good: false };
  let readings = 0;

  const expert = toggle("Expert", state.now.expert, (on) => {
    const { mode, ...shape } = state.now.shaping;
    // a shape left running would go on from a card that nobody sees
    state.change({ expert: on, shaping: { mode: on ? mode : "off", ...shape } });
  });
  const spanOnly = subtitle("");
  const firmware = createFirmwareCard(context);
  const splitter = createSplitter({
    before: list.root,
    after: view.root,
    fit: () => heightToFit(list),
    minAfter: VIEW_HEIGHT,
    watch: list.tableHolder.firstElementChild,
    resetOn: () => state.now.frames.length,
  });
  // the settings under the list take more lines when there are more of them
  const around = new ResizeObserver(() => {
    list.root.style.setProperty("--around", `${heightAround(list)}px`);
    splitter.apply();
  });
  for (const part of list.tableHolder.parentElement?.children ?? []) {
    if (part !== list.tableHolder) around.observe(part);
  }
  const generator = el(
    "div",
    { class: "generator-column" },
    el(
      "div",
      { class: "generator-tools" },
      expert,
      help(EXPERT_HELP),
      el("span", { class: "separator" }),
      list.fileButtons,
    ),
    list.root,
    splitter.el,
    view.root,
    shaping.root,
    createStatusBar(page, createSummary(page), engine.isBehind),
  );
  const root = el("div", { class: "page packetgen" }, spanOnly, firmware, generator);

  state.onChange((now, drawn) => {
    switchInput(expert).checked = now.expert;
    spanOnly.hidden = !now.inline;
    setText(spanOnly, now.inline ? t(SPAN_ONLY) : "");
    shaping.root.hidden = !now.expert;
    generator.classList.toggle("shaped", now.expert);
    // at once, and not when their sizes have changed: the picture with other rows has room for them
    if (now.frames.length !== drawn?.frames.length || now.gapMode !== drawn.gapMode)
      splitter.apply();
  });

  const generates = () => !notGenerator(context.device());

  function followFirmware(): void {
    generator.hidden = !generates();
    firmware.hidden = generates();
  }
  followFirmware();
  void engine.readMode();
  if (generates()) engine.follow(); // a report tells of it also before the page is shown
  // built anew in another language, it must not offer to start what runs
  state.change({ running: generates() && !!context.device()?.running });

  return {
    title: "Packet Generator",
    root,
    signal,
    available: (device) => has(device, OPT.SFP) && (device.fpga ?? 0) >= FIRST_FPGA,

    mount() {
      state.restore();
      void engine.readMode();
      keys.attach();
    },

    unmount: keys.detach,

    onSample(reading) {
      followFirmware();
      const before = state.now;
      engine.take(reading);
      if (engine.isResting()) shaping.forget();
      else shaping.follow(before);
      signal.busy = generates() && state.now.running;
      if (!root.isConnected) return;
      if (readings % MODE_EVERY === 0) void engine.readMode();
      readings += 1;
      if (generates()) engine.follow();
    },

    onTheme: shaping.onTheme,

    report() {
      if (!generates()) return []; // a list of old, which nothing sends
      state.restore();
      return findings(state.now);
    },

    async startAll() {
      state.restore();
      return state.now.running ? null : engine.start();
    },

    async stopAll() {
      return state.now.running ? engine.stop() : null;
    },

    anyRunning: () => generates() && state.now.running,
    syncRunning: engine.sync,

    importCapture(frames) {
      state.restore();
      return loaders.loadCapture(frames);
    },

    async importToPacketView({ frames }) {
      state.restore();
      const rows = frames.map(rowFrom).filter((row) => row !== null);
      const taken = list.insertFrames(rows, "{n} frame(s) from Wireshark");
      if (taken) view.root.scrollIntoView({ block: "nearest" });
      return taken;
    },
  };
}
