/**
 * What table a unit's generator holds. Any program can load one, so every load leaves a mark of its
 * own in a file that they all see. The table is known while the file still has this process's mark.
 */

import { createHash, randomUUID } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { makeSharedFolder, sharedFolder } from "../../core/basics/sharedfolder.ts";
import type { GeneratorDescriptor } from "../capture.ts";
import type { Device } from "./device.ts";
import { othersLoads, tellOthers } from "./othersloads.ts";

export interface LoadedTable {
  readonly stamp: string;
  readonly file: string;
  /** Ends with the stamp of the frames' bytes, which tells every program what they are. */
  readonly mark: string;
}

/**
 * Pushes the table unless the unit has it already. A push that is to leave the frames' bytes alone
 * takes them with it when the unit holds others.
 */
export function loadOnce(
  device: Device,
  frames: readonly GeneratorDescriptor[],
  withFrames: boolean,
  push: (withFrames: boolean) => boolean,
): boolean {
  const stamps = stampsOf(frames, withFrames);
  const { table } = device;
  if (stamps && table?.stamp === stamps.table && markIn(table.file) === table.mark) return true;

  const file = markFile(device);
  const bytesAreThere = holdsFrames(device, frames);
  forget(device, file);
  const others = file && othersLoads(basename(file));
  const loaded = push(withFrames || !bytesAreThere);
  // Once more: another user's program that loaded meanwhile may have been the first.
  if (file) tellOthers(basename(file));
  if (loaded && stamps && file) {
    const mark = `${randomUUID()} ${others} ${stamps.bytes}`;
    keep(device, { stamp: stamps.table, file, mark });
  }
  return loaded;
}

/** Whether the unit's frame memory has these frames, whichever program put them there. */
export function holdsFrames(device: Device, frames: readonly GeneratorDescriptor[]): boolean {
  const stamps = stampsOf(frames, false);
  return stamps !== null && markIn(markFile(device))?.endsWith(stamps.bytes) === true;
}

function keep(device: Device, table: LoadedTable): void {
  try {
    makeSharedFolder();
    // A mark that is there by now is of a load at the same time: either may have been the last.
    writeFileSync(table.file, table.mark, { flag: "wx" });
    device.table = table;
  } catch {
    forget(device, table.file);
  }
}

/** The unit may have lost its table: every program pushes its next one whole. */
export function forgetTable(device: Device): void {
  forget(device, markFile(device));
}

function forget(device: Device, file: string | null): void {
  device.table = null;
  try {
    if (file !== null) rmSync(file, { force: true });
  } catch {
    // Where no file can be removed, none can be written either.
  }
  if (file) tellOthers(basename(file));
}

function markFile(device: Device): string | null {
  const mac = device.ctrl.mac(device.id);
  return mac && join(sharedFolder(), `generator-${mac.replaceAll(":", "")}`);
}

/** Null once any program loaded the generator that did not leave this mark. */
function markIn(file: string | null): string | null {
  try {
    const mark = file && readFileSync(file, "utf8");
    return mark && mark.split(" ")[1] === othersLoads(basename(file)) ? mark : null;
  } catch {
    return null;
  }
}

/** Null for frames that no load would take. */
function stampsOf(frames: readonly GeneratorDescriptor[], withFrames: boolean) {
  if (!Array.isArray(frames) || frames.length === 0) return null;
  const table = createHash("sha1").update(withFrames ? "1" : "0");
  const bytes = createHash("sha1");
  for (const frame of frames as readonly GeneratorDescriptor[]) {
    if (!frame.data) return null;
    const parameters = [
      frame.gapWords ?? 0,
      frame.gapMaxWords ?? 0,
      frame.port ?? 0,
      frame.srcMode ?? 0,
      frame.dstMode ?? 0,
      frame.srcOffset ?? 0,
      frame.dstOffset ?? 0,
      frame.ck1Offset ?? 0,
      frame.ck2Offset ?? 0,
      Boolean(frame.badFcs),
      frame.rawPreamble ?? 0,
      frame.sportMode ?? 0,
      frame.dportMode ?? 0,
      frame.sportOffset ?? 0,
      frame.dportOffset ?? 0,
    ];
    table.update(frame.data).update(JSON.stringify(parameters));
    // A raw frame takes no padding, so the ones behind it may lie elsewhere.
    bytes.update(`${frame.data.length} ${frame.rawPreamble ?? 0} `).update(frame.data);
  }
  return { table: table.digest("hex"), bytes: bytes.digest("hex") };
}
