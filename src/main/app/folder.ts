/** What a folder's name, as the user typed it, stands for. */

import { homedir } from "node:os";
import { join, resolve } from "node:path";

/**
 * In the system's own form, the only one that the device library takes. `~` is the home folder, and
 * what begins nowhere lies in the documents folder, as nothing at all does.
 */
export function typedFolder(typed: string | undefined, documents: string): string {
  const text = (typed ?? "").trim();
  return resolve(documents, /^~(?:$|[\\/])/.test(text) ? join(homedir(), text.slice(1)) : text);
}
