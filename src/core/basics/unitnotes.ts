/**
 * Notes on what a program changes in a unit for a while. A unit does not tell whether its user wanted
 * it so, and a program that was killed cannot: whoever finds the unit next reads it here and puts it
 * right. A note is left before the unit is changed, and removed once it is as it was.
 */

import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { makeSharedFolder, sharedFolder } from "./sharedfolder.ts";
import { replaceFile } from "./tempfiles.ts";

/** The notes of one purpose, a unit has one at most. Units without a MAC have none. */
interface UnitNotes<Note> {
  /** Takes the place of the one before. False for a unit that has none. */
  leave(mac: string | null, note: Note): boolean;
  find(mac: string | null): Note | null;
  remove(mac: string | null): void;
}

export function unitNotes<Note extends object>(purpose: string): UnitNotes<Note> {
  /** What no file could be written for: this program at least puts it right when it ends in order. */
  const unsaved = new Map<string, Note>();
  const fileOf = (mac: string | null) =>
    mac && join(sharedFolder(), `${purpose}-${mac.replaceAll(":", "")}.json`);
  return {
    leave(mac, note) {
      const file = fileOf(mac);
      if (!file) return false;
      try {
        makeSharedFolder();
        replaceFile(file, JSON.stringify(note));
        unsaved.delete(file);
      } catch {
        unsaved.set(file, note); // the work is worth more than what a file could save of it
      }
      return true;
    },
    find(mac) {
      const file = fileOf(mac);
      if (!file) return null;
      const note = unsaved.get(file);
      if (note) return note;
      try {
        return JSON.parse(readFileSync(file, "utf8"));
      } catch {
        return null;
      }
    },
    remove(mac) {
      const file = fileOf(mac);
      if (!file) return;
      unsaved.delete(file);
      try {
        rmSync(file, { force: true });
      } catch {
        // Where no file can be removed, none can be written either.
      }
    },
  };
}
