/** Writes to a unit's flash. The library does them on its own; nothing here may cut one off. */

import { setTimeout as sleep } from "node:timers/promises";
import { unitNotes } from "../../core/basics/unitnotes.ts";
import * as flashwrite from "../../core/flashwrite.ts";
import * as memcapture from "../../core/memcapture.ts";
import type { DeviceInfo, WrittenFirmware } from "../../core/shared/devices.ts";
import { RESULT } from "../../core/shared/results.ts";
import type { UpdateProgress } from "../../core/shared/unitrecords.ts";
import * as capture from "../capture.ts";
import { type UnitEntry, units } from "./entry.ts";

/** A firmware update that was started here, until somebody is told how it ended. */
export interface FirmwareUpdate {
  /** The window last asked for its progress, ms. */
  askedAt: number;
  /** What an earlier write had left to do. */
  readonly before: WriteNote | null;
  ended?: UpdateProgress;
}

/** Stays from the start of a write until the unit has started on what was written. */
interface WriteNote extends WrittenFirmware {
  /** What the unit ran, and goes on with until then; null once it was away. */
  readonly ran: string | null;
  /** The type of a unit that has none stored: the new firmware may not know it. */
  readonly ident: number | null;
}

const notes = unitNotes<WriteNote>("firmware");

const versionsOf = ({ firmware, fpga, fpgaKind }: DeviceInfo) => `${firmware} ${fpga} ${fpgaKind}`;

/** After so long without a question, the window that started the update may be gone. */
const UNASKED_MS = 5000;

const BITSTREAM = 2;

/** What the library ends an update with before it has touched the flash. */
const UNTOUCHED: ReadonlySet<number> = new Set([
  RESULT.UNSUPPORTED,
  RESULT.CANNOT_OPEN_FILE,
  RESULT.INVALID_FIRMWARE,
  RESULT.NOT_STARTED,
  RESULT.NO_MEMORY,
]);

export async function startUpdate(
  entry: UnitEntry,
  handle: number,
  path: string,
  kind: number,
): Promise<boolean> {
  const { info } = entry;
  const before = notes.find(info.mac);
  const isStored = capture.typeRecordGet(handle) !== null;
  notes.leave(info.mac, {
    flash: kind === BITSTREAM ? "fpga" : "fx3",
    whole: false,
    ran: versionsOf(info),
    ident: isStored ? null : (before?.ident ?? capture.identifier(handle)),
  });
  const started = await flashwrite.startUpdate(handle, path, kind);
  if (started) entry.update = { askedAt: performance.now(), before };
  else putBack(entry, before);
  return started;
}

function putBack({ info }: UnitEntry, before: WriteNote | null): void {
  if (before) notes.leave(info.mac, before);
  else notes.remove(info.mac);
}

/** What the window is told; the end is kept for it when nobody asked at that time. */
export function updateProgress(entry: UnitEntry, handle: number): UpdateProgress | null {
  const { update } = entry;
  if (update) update.askedAt = performance.now();
  const progress = update?.ended ?? flashwrite.updateProgress(handle);
  if (progress?.ret !== RESULT.AGAIN) {
    entry.update = undefined;
    if (progress?.ret === 0) noteWhole(entry);
    else if (update && progress && UNTOUCHED.has(progress.ret)) putBack(entry, update.before);
  }
  return progress;
}

/** Asks in the place of a window that has stopped asking: the unit would else stay locked for good. */
export function followUpdate(entry: UnitEntry, patienceMs = UNASKED_MS): void {
  const { update, ddHandle, info } = entry;
  if (!update || update.ended || performance.now() - update.askedAt < patienceMs) return;
  const progress = flashwrite.updateProgress(ddHandle ?? info.id);
  if (!progress || progress.ret === RESULT.AGAIN) return;
  update.ended = progress;
  if (progress.ret === 0) noteWhole(entry);
}

function noteWhole({ info: { mac } }: UnitEntry): void {
  const note = notes.find(mac);
  if (note) notes.leave(mac, { ...note, whole: true });
}

/** What the unit will start on, or fail to, when it restarts; null when that is what it runs. */
export function writtenFirmware({ info }: UnitEntry): WrittenFirmware | null {
  const note = notes.find(info.mac);
  return note?.ran === versionsOf(info) ? { flash: note.flash, whole: note.whole } : null;
}

/** The units that were found, by MAC. */
const found = new Set<string | null>();

/** By then a unit that restarted can be told its type. */
const SETTLE_MS = 4000;

/** A unit was found. What was written to it is done with once it has started on that. */
export async function finishUpdate(entry: UnitEntry): Promise<void> {
  const { id, mac } = entry.info;
  const note = notes.find(mac);
  const wasAway = found.has(mac);
  found.add(mac);
  if (!note || capture.flashWriter(id)) return;
  // The same versions may have been written once more.
  if (wasAway) notes.leave(mac, { ...note, ran: null });
  if (writtenFirmware(entry)) return;

  await sleep(SETTLE_MS);
  const handle = await memcapture.ddHandleOf(entry);
  // Another write may have begun meanwhile.
  if (handle === null || capture.flashWriter(id) || writtenFirmware(entry)) return;
  const { ident } = note;
  const hasType =
    !ident || capture.typeRecordGet(handle) !== null || capture.typeRecordSet(handle, ident);
  if (hasType) notes.remove(mac);
}

const POLL_MS = 250;

/** Completes when this process writes no unit's flash any more, or the time is up. */
export async function writesEnded(limitMs: number): Promise<void> {
  const deadline = performance.now() + limitMs;
  const isWriting = (entry: UnitEntry) => {
    followUpdate(entry, 0);
    return capture.flashWriter(entry.info.id) === "here";
  };
  while (performance.now() < deadline && [...units.values()].some(isWriting)) {
    await sleep(POLL_MS);
  }
}
