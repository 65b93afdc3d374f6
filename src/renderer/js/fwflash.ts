/** The one way the window writes firmware into a unit and follows it back. */

import { BEING_WRITTEN, isUpdatedHere, type ListedDevice } from "../../core/shared/devices.ts";
import { RESULT } from "../../core/shared/results.ts";
import { t } from "./i18n.ts";
import { pause } from "./pause.ts";

export type FlashKind = "fx3" | "fpga";

/** Words of progress, the end of the write (none), and how it all ended. */
export type FlashClass = "subtitle" | "ok" | "warn" | "bad";

export interface FlashOptions {
  readonly deviceId: number;
  readonly path: string;
  /** The software's boot flash, or the bitstream's. */
  readonly kind?: FlashKind;
  /** Whether to start the unit on what was written. */
  readonly restart?: boolean;
  onProgress?(percent: number): void;
  onStatus?(text: string, cls?: FlashClass): void;
  /** Whether the unit is listed now. */
  present?(): boolean;
  /** A sign that only the new firmware can give. */
  arrived?(): boolean;
  readonly backMs?: number;
  /** Whether a unit waits in its boot loader now. */
  inLoader?(): boolean;
  /** A unit may come back under another id. */
  idNow?(): number | null;
}

export interface FlashResult {
  /** The image was written. */
  readonly ok: boolean;
  readonly ret: number;
  /** The unit was seen back after the restart. */
  readonly rebooted: boolean;
}

export const FW_ERR: ReadonlyMap<number, string> = new Map([
  [RESULT.FAILED, "the device refused it"],
  [RESULT.NO_DEVICE, "the device went away"],
  [RESULT.UNSUPPORTED, "this model does not support the update"],
  [RESULT.CANNOT_OPEN_FILE, "the file could not be opened"],
  [RESULT.INVALID_FIRMWARE, "that file is not an update container for this model"],
  [RESULT.NOT_STARTED, "the update never started"],
  [RESULT.NO_MEMORY, "out of memory"],
]);

const LOOK_MS = 500;
const SILENCE_MS = 60_000;
const BACK_MS = 25_000;
const SETTLE_MS = 4000;

/** The bridge's answer, or null in place of a failure. */
const asked = <Answer>(call: Promise<Answer>) => call.catch(() => null);

/** The units whose update this window sees through, by id. */
const updated = new Set<number>();

/** What an update that nobody here sees through means for the user, in English. */
export function updateLeft(unit: ListedDevice): string | null {
  if (updated.has(unit.id)) return null;
  if (isUpdatedHere(unit)) return BEING_WRITTEN;
  if (unit.updating || !unit.written) return null;
  return unit.written.whole
    ? "written - restart the device to run it"
    : "its firmware is only written in part - update it again before it restarts";
}

/** Never fails: whatever goes wrong is in the result and in the words. */
export async function flashFirmware(options: FlashOptions): Promise<FlashResult> {
  updated.add(options.deviceId);
  try {
    return await update(options);
  } finally {
    updated.delete(options.deviceId);
  }
}

async function update(options: FlashOptions): Promise<FlashResult> {
  const { deviceId, path, kind = "fx3", restart = true, present } = options;
  const say = (text: string, cls?: FlashClass) => options.onStatus?.(t(text), cls);
  const progress = (percent: number) =>
    options.onProgress?.(Math.min(100, Math.max(0, percent || 0)));

  const ident = restart ? await unstoredType(deviceId) : null;
  progress(0);
  const started = await asked(kelvane.fwStart(deviceId, path, kind === "fpga" ? 2 : 1));
  if (started !== true) {
    say(started ? started.error : "refused", "bad");
    return { ok: false, ret: RESULT.FAILED, rebooted: false };
  }
  // the flash is erased first, for half a minute in which the bar stands still
  say("erasing the flash…", "subtitle");
  const ret = await followWrite(deviceId, progress, () => say("writing…", "subtitle"));
  if (ret !== 0) {
    const words = FW_ERR.get(ret);
    if (words) say(words, "bad");
    else options.onStatus?.(`${t("code")} ${ret}`, "bad");
    return { ok: false, ret, rebooted: false };
  }
  progress(100);
  if (!restart) {
    say("written", "ok");
    return { ok: true, ret, rebooted: false };
  }

  say("written — restarting…");
  await asked(kelvane.restartDevice(deviceId)); // the reset cuts its own answer off
  if (present && !(await cameBack(present, options))) {
    const loader = options.inLoader?.();
    say(
      loader
        ? "written, but it came back in its boot loader - use Recover firmware above"
        : "written, but it did not come back - power-cycle the unit",
      "bad",
    );
    return { ok: true, ret, rebooted: false };
  }
  if (ident !== null) {
    await pause(SETTLE_MS);
    // its old id may be another unit's by now
    const id = options.idNow ? options.idNow() : deviceId;
    if (id === null || !(await asked(kelvane.deviceTypeRecordSet(id, ident)))) {
      say(
        "restarted, but its model type could not be stored in it (it had none stored before the update): update it again to retry",
        "warn",
      );
      return { ok: true, ret, rebooted: true };
    }
  }
  say("done — restarted on the new firmware", "ok");
  return { ok: true, ret, rebooted: true };
}

/**
 * The type of a unit that has none stored: only the old firmware can still tell it, and the new
 * one needs it.
 */
async function unstoredType(id: number): Promise<number | null> {
  const identity = await asked(kelvane.deviceIdentity(id));
  return identity && identity.record === null ? identity.ident || null : null;
}

/** The code the write ended with. */
async function followWrite(
  id: number,
  progress: (percent: number) => void,
  onWriting: () => void,
): Promise<number> {
  let silentSince: number | null = null;
  let writing = false;
  for (;;) {
    await pause(LOOK_MS);
    const answer = await asked(kelvane.fwProgress(id));
    if (!answer) {
      silentSince ??= performance.now();
      if (performance.now() - silentSince > SILENCE_MS) return RESULT.NO_DEVICE;
      continue;
    }
    silentSince = null;
    if (answer.ret !== RESULT.AGAIN) return answer.ret;
    if (answer.progress > 0 && !writing) {
      writing = true;
      onWriting();
    }
    progress(answer.progress);
  }
}

/** Without a sign of the new firmware, a unit is back only once it has been seen gone. */
async function cameBack(
  present: () => boolean,
  { arrived, backMs = BACK_MS }: FlashOptions,
): Promise<boolean> {
  const deadline = performance.now() + backMs;
  let gone = false;
  while (performance.now() < deadline) {
    await pause(LOOK_MS);
    if (arrived?.()) return true;
    if (!present()) gone = true;
    else if (gone && !arrived) return true;
  }
  return false;
}
