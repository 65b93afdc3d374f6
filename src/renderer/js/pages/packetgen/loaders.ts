/** Lists from outside: capture files, Wireshark, ready-made sets and configuration files. */

import type { FrameSet, ImportedFrames } from "../../../../core/shared/bridge.ts";
import { t } from "../../i18n.ts";
import { named } from "../../phrases.ts";
import { notice, unitName } from "../../ui.ts";
import { changesFromConfig, configOf } from "./configfile.ts";
import { pickFrames } from "./framepicker.ts";
import { type Pacing, pacedFrames } from "./gaps.ts";
import type { Loaders, PacketGen } from "./parts.ts";
import { CAPTURE_DELTAS, FIXED_GAP, type GeneratorRow, NO_SELECTION } from "./records.ts";
import type { Changes } from "./rows.ts";
import { rowFrom } from "./saved.ts";
import { pickSet } from "./setpicker.ts";

/** A capture of one interface says nothing about ports. */
function capturedRows({ frames, ifaces }: ImportedFrames): readonly GeneratorRow[] {
  // SFP units capture on the interfaces 2 and 3
  const portB = frames.every(({ iface }) => iface >= 2) ? 3 : 1;
  return frames
    .map(({ iface, ...frame }) =>
      rowFrom({ ...frame, port: ifaces > 1 && iface === portB ? 1 : 0 }),
    )
    .filter((row) => row !== null);
}

type BuiltFrames = NonNullable<Awaited<ReturnType<typeof kelvane.pktgenFrameSet>>>;

/** Whichever row comes to be the last waits for the rest of the set's cycle. */
const preparedRows = (built: BuiltFrames, { spanNs }: FrameSet): readonly GeneratorRow[] =>
  built
    .map(({ mods, ...frame }) => rowFrom({ ...frame, ...mods }))
    .filter((row) => row !== null)
    .map((row) => (spanNs > 0 ? { ...row, loopNs: BigInt(spanNs) - row.tsNs } : row));

/** The list with its new rows spaced as the gap mode says; a gap that was typed before stays. */
function spaced(frames: readonly GeneratorRow[], pacing: Pacing): readonly GeneratorRow[] {
  const paced = pacedFrames(frames, pacing);
  if (pacing.gapMode === FIXED_GAP) return paced;
  return frames.map((row, place) => (row.gapWords > 0 ? row : (paced[place] ?? row)));
}

export function createLoaders({ context, state, load }: PacketGen): Loaders {
  const id = context.deviceId();
  const unit = context.device();
  const say = (text: string, values = {}) => state.change({ message: t(text, values) });

  /** The new list goes into the unit while the user already works on it. */
  function replace(changes: Changes): void {
    if (unit && context.device() !== unit) {
      // nobody sees this page any more, even if the unit is back by now
      const why = t("the unit was unplugged meanwhile, and keeps its old list");
      void notice("LOAD FRAMES", named(unitName(unit), why));
      return;
    }
    state.change({ ...NO_SELECTION, ...changes });
    void load();
  }

  function replaceRows(
    rows: readonly GeneratorRow[],
    { gapMode = state.now.gapMode, skipped = 0 } = {},
  ): void {
    const label = t("{n} frame(s) loaded", { n: rows.length });
    // only so does each frame leave by its own port
    const route = rows.some(({ port }) => port === 1) ? 4 : state.now.route;
    replace({
      gapMode,
      route,
      frames: spaced(rows, { ...state.now, gapMode, route }),
      fileLabel: skipped > 0 ? label + t(" ({n} skipped)", { n: skipped }) : label,
    });
  }

  return {
    async loadCapture(given) {
      const capture = given ?? (await kelvane.pktgenOpenCapture());
      if (!capture) return;
      if (!("frames" in capture) || capture.error) return say(capture.error ?? "");
      const { name: file, skipped } = capture;
      const offer = { rows: capturedRows(capture), file, skipped };
      const rows = await pickFrames(state.now.frames, offer);
      if (rows) replaceRows(rows, { skipped });
    },

    async loadPrepared() {
      const sets = await kelvane.pktgenFrameSets(id);
      if (!sets?.length) return say("No prepared frames available.");
      const picked = await pickSet(sets);
      if (!picked) return;
      const { set, whole } = picked;
      const built = await kelvane.pktgenFrameSet(id, set.id);
      if (!built?.length) return say("The frames could not be built.");
      const offered = preparedRows(built, set);
      const offer = { rows: offered, file: t(set.name), skipped: 0 };
      const rows = whole ? offered : await pickFrames(state.now.frames, offer);
      // a conversation keeps its own pace
      const gapMode = set.kind === "protocol" ? CAPTURE_DELTAS : state.now.gapMode;
      if (rows) replaceRows(rows, { gapMode });
    },

    async saveConfig() {
      if (state.now.frames.length === 0) return say("There are no frames to save.");
      const saved = await kelvane.pktgenSaveConfig(configOf(state.now));
      if (saved === true) state.change({ message: t("Configuration saved."), done: true });
      else if (saved) say("The configuration was not saved: {error}", saved);
    },

    async loadConfig() {
      const config = await kelvane.pktgenLoadConfig();
      if (!config) return;
      if ("error" in config) return say(config.error);
      const { name: file, frames } = config;
      const fileLabel = t("{n} frame(s) from {file}", { n: frames.length, file });
      replace({ ...changesFromConfig(config, state.now), fileLabel });
    },
  };
}
