/** The questions before a unit restarts: what it does ends then, and a network link through it is cut. */

import { t } from "../../i18n.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { confirmDialog, unitKey } from "../../ui.ts";

interface Question {
  readonly title: string;
  readonly confirmLabel: string;
  readonly danger?: boolean;
  /** What else it says, told what becomes of the network link through the unit; null without one. */
  lines(link: string | null): readonly (string | null)[];
}

/** Units whose user is being asked: a second click is no second answer. */
const asked = new Set<string>();

/** A unit that has nothing to lose, and of which there is nothing to say, may without a question. */
export async function mayRestart(
  context: PageContext,
  unit: DeviceRecord,
  { lines, ...question }: Question,
): Promise<boolean> {
  const key = unitKey(unit);
  if (asked.has(key)) return false;
  asked.add(key);
  const page = document.querySelector(".page");
  try {
    const fate = await linkThrough(context);
    // A slow unit takes seconds to answer: by now, another one may be on screen.
    if (!page?.isConnected) return false;
    const link = fate && t(fate);
    const ended = [endedBy(unit), unit.mirrored && MIRRORED].map((line) => line && t(line));
    const body = [...ended, ...lines(link)].filter(Boolean).join("\n");
    return body === "" || (await confirmDialog({ ...question, body }));
  } finally {
    asked.delete(key);
  }
}

const MIRRORED = "Another program is capturing from this Kelvane.";

function endedBy({ running, fpgaKind }: DeviceRecord): string | null {
  if (!running) return null;
  return fpgaKind === "generator"
    ? "It is generating packets. The restart stops them."
    : "It is capturing. The restart ends the capture; what it has written stays.";
}

async function linkThrough(context: PageContext): Promise<string | null> {
  const { inline, speedMode } = context.ports();
  if (inline === false) return null;
  const saved = await kelvane.featuresGetSaved(context.deviceId()).catch(() => null);
  if (inline && saved && saved.InlineMode !== 1) {
    return "The network link through this Kelvane goes down and stays down: inline mode was not saved on the Ports page.";
  }
  // Nothing tells the speeds that a unit has saved.
  return inline && saved && !speedMode?.includes(true)
    ? "The network link through this Kelvane goes down while it restarts."
    : "The network link through this Kelvane goes down while it restarts, and stays down if the settings of the Ports page were not saved.";
}
