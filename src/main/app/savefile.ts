/** Saves what the user asked for under the name that the user chose. */

import { randomBytes } from "node:crypto";
import { realpath, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { fileReason } from "../../core/shared/failure.ts";

/**
 * Captures fill disks: the file that was there stays until the new one is whole. Nothing else waits
 * for a disk that sleeps. What it throws is the system's reason alone.
 */
export async function saveFile(path: string, content: string | Uint8Array): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const fresh = join(dirname(target), `.${basename(target)}.${randomBytes(8).toString("hex")}`);
  try {
    await writeFile(fresh, content, { flag: "wx" });
    await rename(fresh, target);
  } catch (failure) {
    await rm(fresh, { force: true });
    throw new Error(fileReason(failure));
  }
}
