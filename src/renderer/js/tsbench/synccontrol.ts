/** What the timestamps are synchronized to, and the choice that forces it. */

import {
  NO_FORCED_SYNC,
  type SyncSource,
  type SyncState,
} from "../../../core/shared/unitrecords.ts";
import { t } from "../i18n.ts";
import { named, withAside } from "../phrases.ts";
import { type ChipKind, chip, select, setChip, setTip } from "../ui.ts";
import { NONE } from "./format.ts";

/**
 * The first of each pair is what `force` sends, and what `show` looks for in `mode`: a mode that
 * is not among them leaves the list blank.
 */
const SOURCES = [
  ["auto", "Automatic"],
  ["host", "Host tick (USB sync)"],
  ["gps", "GPS PPS"],
  ["ext", "External PPS"],
  ["none", "Oscillator alone"],
] as const;

/**
 * Goes by the source in use, not by the chosen mode: on `auto` with a `gps` source the chip is
 * `ok`.
 */
const LOOKS: Record<SyncSource["key"], ChipKind> = {
  host: "warn",
  gps: "ok",
  ext: "ok",
  none: "bad",
};

export function createSyncControl(id: number, refused: (why: string) => void) {
  const lamp = chip(NONE, "bad");
  const choice = select(SOURCES, "auto", force);
  choice.ariaLabel = t("synchronized to");
  // Set while `syncSet` is pending: a state that arrives meanwhile still updates the chip, but
  // neither enables the list nor replaces the user's pick.
  let switching = false;
  let supported = true;

  function show(state: SyncState | null): void {
    if (!state) return;
    const { mode, source } = state;
    supported = state.supported;
    choice.disabled = switching || !supported;
    setTip(choice, supported ? "" : t(NO_FORCED_SYNC));
    if (document.activeElement !== choice && !switching) choice.value = mode;
    const label = t(source.label);
    const told = source.forced ? withAside(label, t("forced")) : label;
    setChip(lamp, named(t("synchronized to"), told), LOOKS[source.key]);
  }

  /** The unit takes seconds to follow. */
  async function force(word: string): Promise<void> {
    // Asked before the list is disabled, which can cost it the focus.
    const focused = document.activeElement === choice;
    switching = true;
    choice.disabled = true;
    // A call that fails becomes null and ends in `refused`, with the fallback words.
    const answer = await kelvane.syncSet(id, word).catch(() => null);
    // Must come before `show`, which would otherwise keep the list disabled and skip its value.
    switching = false;
    choice.disabled = !supported;
    if (answer && "source" in answer) show(answer);
    else refused(answer?.error ?? "The device did not answer.");
    // Comes last, since `show` leaves a focused list's value alone. Focus that has moved to
    // another control stays there.
    if (focused && document.activeElement === document.body) choice.focus();
  }

  return { nodes: [lamp, choice], show };
}
