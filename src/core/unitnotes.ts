/**
 * Notes on what a program changes in a unit for a while. A unit does not tell whether its user wanted
 * it so, and a program that was killed cannot: whoever finds the unit next reads it here and puts it
 * right. A note is left before the unit is changed, and removed once it is as it was.
 */

import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makeSharedFolder, sharedFolder } from "./sharedfolder.ts";

/** The notes of one purpose, a unit has one at most. Units without a MAC have none. */
export interface UnitNotes<Note> {
  /** Takes the place of the one before. False when there could be none. */
  leave(mac: string | null, note: Note): boolean;
  find(mac: string | null): Note | null;
  remove(mac: string | null): void;
}

export function unitNotes<Note extends object>(purpose: string): UnitNotes<Note> {
  const fileOf = (mac: string | null) =>
    mac && join(sharedFolder(), `${purpose}-${mac.replaceAll(":", "")}.json`);
  return {
    leave(mac, note) {
      const file = fileOf(mac);
      if (!file) return false;
      try {
        makeSharedFolder();
        // Whoever is killed while writing leaves the former note whole.
        const draft = `${file}.${process.pid}`;
        writeFileSync(draft, JSON.stringify(note));
        renameSync(draft, file);
        return true;
      } catch {
        return false; // the work is worth more than what a note could save of it
      }
    },
    find(mac) {
      const file = fileOf(mac);
      try {
        return file && JSON.parse(readFileSync(file, "utf8"));
      } catch {
        return null;
      }
    },
    remove(mac) {
      const file = fileOf(mac);
      try {
        if (file) rmSync(file, { force: true });
      } catch {
        // Where no file can be removed, none can be written either.
      }
    },
  };
}
