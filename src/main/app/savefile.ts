/** Saves what the user asked for under the name that the user chose. */

import { randomBytes } from "node:crypto";
import type { Stats } from "node:fs";
import { lstat, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { fileReason } from "../../core/shared/failure.ts";

const ROOT = 0;

/** In a folder that all can write to, a link of somebody else's leads to a file of the user's. */
async function isOwnLink(path: string): Promise<boolean> {
  const link = await lstat(path).catch(() => null);
  return !!link?.isSymbolicLink() && [ROOT, process.getuid?.() ?? ROOT].includes(link.uid);
}

const modeOf = ({ mode }: Stats) => mode & 0o777;

/**
 * Captures fill disks: the file that was there stays until the new one is whole. Nothing else waits
 * for a disk that sleeps. What it throws is the system's reason alone.
 */
export async function saveFile(path: string, content: string | Uint8Array): Promise<void> {
  const target = (await isOwnLink(path)) ? await realpath(path).catch(() => path) : path;
  const mode = await stat(target).then(modeOf, () => undefined);
  const fresh = join(dirname(target), `.${basename(target)}.${randomBytes(8).toString("hex")}`);
  try {
    await writeFile(fresh, content, { flag: "wx", mode });
    await rename(fresh, target);
  } catch (failure) {
    await rm(fresh, { force: true });
    throw new Error(fileReason(failure));
  }
}
