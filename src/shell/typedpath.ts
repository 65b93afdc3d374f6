import { homedir } from "node:os";
import { join, resolve } from "node:path";

/**
 * What a typed path stands for, in the system's own form, the only one that the device library takes.
 * `~` is the home folder, and what begins nowhere lies in the folder given, as nothing at all does.
 */
export function typedPath(typed: string | undefined, folder: string): string {
  const text = (typed ?? "").trim();
  return resolve(folder, /^~(?:$|[\\/])/.test(text) ? join(homedir(), text.slice(1)) : text);
}
