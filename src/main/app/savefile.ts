/** Saves what the user asked for under the name that the user chose. */

import { randomBytes } from "node:crypto";
import { chmod, lstat, realpath, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { fileReason } from "../../core/shared/failure.ts";
import { writeToPipe } from "./pipes.ts";

const ROOT = 0;

/** In a folder that all can write to, a link of somebody else's leads to a file of the user's. */
async function isOwnLink(path: string): Promise<boolean> {
  const link = await lstat(path).catch(() => null);
  return !!link?.isSymbolicLink() && [ROOT, process.getuid?.() ?? ROOT].includes(link.uid);
}

/**
 * Captures fill disks: the file that was there stays until the new one is whole. Nothing else waits
 * for a disk that sleeps. What it throws is the system's reason alone.
 */
export async function saveFile(path: string, content: string | Uint8Array): Promise<void> {
  const target = (await isOwnLink(path)) ? await realpath(path).catch(() => path) : path;
  const old = await lstat(target).catch(() => null);
  const mode = old?.isFile() ? old.mode & 0o777 : undefined;
  const fresh = join(dirname(target), `.${basename(target)}.${randomBytes(8).toString("hex")}`);
  try {
    // A file in its place would be in the way of all who use it.
    if (old?.isFIFO() || old?.isCharacterDevice()) return await writeToPipe(target, content);
    await writeFile(fresh, content, { flag: "wx", mode });
    // What the process would take away of it; some file systems have no modes.
    if (mode !== undefined) await chmod(fresh, mode).catch(() => {});
    await rename(fresh, target);
  } catch (failure) {
    await rm(fresh, { force: true });
    throw new Error(fileReason(failure));
  }
}
