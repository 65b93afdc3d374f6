/**
 * Files in the system's temporary folder, which every user can write to. A name there that others
 * can guess may already be a link to a file of ours, so nothing is ever written through an
 * existing name.
 */

import { randomBytes } from "node:crypto";
import { lstatSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";

let folder: string | undefined;

/**
 * The folder for our own temporary files, open to this user alone. It keeps its name from one run
 * to the next, so that what a killed run left behind can be swept.
 */
export function privateFolder(): string {
  if (folder === undefined || !isPrivate(folder)) {
    // By number: not every user has a name, as in a container, and Windows needs neither.
    folder = join(tmpdir(), `kelvane-${process.getuid?.() ?? "files"}`);
    try {
      mkdirSync(folder, { mode: 0o700 });
    } catch {
      // It is there already, or cannot be made: the test tells.
    }
    if (!isPrivate(folder)) {
      folder = newFolder();
    }
  }
  return folder;
}

function newFolder(): string {
  try {
    return mkdtempSync(join(tmpdir(), "kelvane-"));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(`The temporary folder ${tmpdir()} cannot be used (${code}).`);
  }
}

/**
 * Puts a whole file under a fixed name that other programs read: they see the old file or the new
 * one, never a part, and a link of that name is replaced, not followed.
 */
export function replaceFile(path: string, content: string | Uint8Array): void {
  const fresh = join(dirname(path), `.${basename(path)}.${randomBytes(8).toString("hex")}`);
  try {
    writeFileSync(fresh, content, { flag: "wx" });
    renameSync(fresh, path);
  } catch (failure) {
    rmSync(fresh, { force: true });
    throw failure;
  }
}

/** Windows gives every user a temporary folder of their own and knows neither owner nor mode. */
function isPrivate(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) {
    return false;
  }
  return (
    process.getuid === undefined || (found.uid === process.getuid() && (found.mode & 0o077) === 0)
  );
}
