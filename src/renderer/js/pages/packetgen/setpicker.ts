/** PREPARED FRAMES: the ready-made sets, each to be loaded whole or to choose frames from. */

import type { FrameSet } from "../../../../core/shared/bridge.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { dialogButtons, el, frow, openDialog, sectionTitle, subtitle } from "../../ui.ts";

const INTRO =
  "Built for testing rather than replaying real traffic. Hover a set for what it is for. Choose frames opens it in the frame picker, where it can be combined with anything already loaded; Load all puts the whole set in the table as it is, in place of what was there. The conversations bring their own spacing, and replay in a loop.";

export interface PickedSet {
  readonly set: FrameSet;
  /** Otherwise its frames are offered one by one. */
  readonly whole: boolean;
}

const NS_PER_MS = 1_000_000;

function cycleText(ns: number): string {
  if (ns < NS_PER_MS) return `${fixed(ns / 1000)} µs`;
  const ms = ns / NS_PER_MS;
  return `${fixed(ms, ms < 100 ? 1 : 0)} ms`;
}

function setLine(set: FrameSet, answer: (picked: PickedSet) => void): HTMLElement {
  const size = t("{n} frames, {b} B", { n: set.frames, b: set.bytes.toLocaleString() });
  const cycle = set.spanNs > 0 ? ` · ${cycleText(set.spanNs)}` : "";
  const load = (text: string, whole: boolean) =>
    el("button", {
      type: "button",
      class: whole && "primary",
      text,
      onclick: () => answer({ set, whole }),
    });
  const line = frow(set.name, set.why, [
    el("span", { class: "muted" }, size + cycle),
    load("Choose frames", false),
    load("Load all", true),
  ]);
  line.title = t(set.why);
  return line;
}

/** Null when none is wanted. */
export function pickSet(sets: readonly FrameSet[]): Promise<PickedSet | null> {
  const isProtocol = ({ kind }: FrameSet) => kind === "protocol";
  const groups = [
    ["The link", sets.filter((set) => !isProtocol(set))],
    ["What reads the link", sets.filter(isProtocol)],
  ] as const;
  return openDialog({
    title: "PREPARED FRAMES",
    width: 760,
    content: (answer) => [
      subtitle(INTRO),
      el(
        "div",
        { class: "scroll" },
        groups.flatMap(([title, members]) =>
          members.length > 0
            ? [sectionTitle(title), ...members.map((set) => setLine(set, answer))]
            : [],
        ),
      ),
      dialogButtons(el("button", { type: "button", text: "Cancel", onclick: () => answer(null) })),
    ],
  });
}
