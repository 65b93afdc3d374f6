import { mkdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/**
 * Where the programs of one user tell each other of the units. It lies in the home folder, not in
 * the temporary one: a sandboxed program shares only the home.
 */
export const sharedFolder = () => join(homedir(), ".local", "share", "kelvane");

/** `sudo` can leave root the user's home. What root made there would shut the user out. */
export const isGuest = () => process.getuid?.() === 0 && statSync(homedir()).uid !== 0;

export function makeSharedFolder(): void {
  if (!isGuest()) mkdirSync(sharedFolder(), { recursive: true, mode: 0o700 });
}
