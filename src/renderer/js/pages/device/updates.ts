/**
 * The units' firmware updates, by address: a restarted unit comes back with new pages, and what its
 * update has to tell must not go with the old ones.
 */

import { messageOf } from "../../../../core/shared/failure.ts";
import { RESULT } from "../../../../core/shared/results.ts";
import type { FirmwareImage } from "../../../../core/shared/unitrecords.ts";
import { capturesHere, stopCapture } from "../../diskcapture/control.ts";
import { type FlashClass, type FlashKind, flashFirmware } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import { named } from "../../phrases.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { notice, unitKey, unitName } from "../../ui.ts";
import { mayRestart } from "./restart.ts";

export interface Update {
  readonly kind: FlashKind;
  readonly running: boolean;
  /** Null until the write has begun, and when it has ended. */
  readonly percent: number | null;
  readonly words: string;
  readonly look: FlashClass | "muted";
}

const updates = new Map<string, Update>();

export const updateOf = (unit: DeviceRecord): Update | null => updates.get(unitKey(unit)) ?? null;

/** How it ended has been read. */
export function forgetUpdate(unit: DeviceRecord): void {
  if (!updateOf(unit)?.running) updates.delete(unitKey(unit));
}

let draw: (() => void) | null = null;

/** The page on screen is drawn at each step; null when it is left. */
export function followUpdates(drawn: (() => void) | null): void {
  draw = drawn;
}

/** The image that an update would write: the unit keeps its role. */
export async function imageFor(
  { type, fpgaKind }: DeviceRecord,
  kind: FlashKind,
): Promise<FirmwareImage | null> {
  if (kind === "fx3") return kelvane.fwBundled(type, kind);
  const role = fpgaKind === "generator" ? "generator" : "capture";
  return (await kelvane.fwBundledList(type, kind, role))?.[0] ?? null;
}

/** Something of the unit's has moved on. */
export const redraw = () => draw?.();

const QUESTION = {
  title: "Update this Kelvane now?",
  confirmLabel: "Update",
  danger: true,
  lines: (link: string | null) => [link],
};

export async function updateUnit(context: PageContext, kind: FlashKind): Promise<void> {
  const device = context.device();
  if (!device || updateOf(device)?.running) return;
  if (!(await mayRestart(context, device, QUESTION))) return;
  const key = unitKey(device);
  let update: Update = { kind, running: true, percent: null, words: "", look: "subtitle" };
  const tell = (news: Partial<Update>) => {
    update = { ...update, ...news };
    updates.set(key, update);
    redraw();
  };
  const now = () => context.devices().find((unit) => unitKey(unit) === key);
  tell({});
  let wentAway = false;
  try {
    if (capturesHere(device)) await stopCapture(device);
    const image = await imageFor(device, kind);
    if (image) {
      const { ret } = await flashFirmware({
        deviceId: device.id,
        path: image.path,
        kind,
        onProgress: (percent) => tell({ percent }),
        onStatus: (words, look = "subtitle") => tell({ words, look }),
        present: () => now() !== undefined,
        idNow: () => now()?.id ?? null,
      });
      wentAway = ret === RESULT.NO_DEVICE;
    } else {
      tell({ words: t("no image shipped for this model"), look: "muted" });
    }
  } catch (failure) {
    tell({ words: messageOf(failure), look: "bad" });
  }
  tell({ running: false, percent: null });
  if (now() && !wentAway) return;
  updates.delete(key); // its page is gone, or will soon be
  void notice("Firmware update", named(unitName(device), update.words));
}
