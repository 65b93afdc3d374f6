import { homedir } from "node:os";
import { join } from "node:path";

/**
 * Where the programs of one user tell each other of the units. It lies in the home folder, not in
 * the temporary one: a sandboxed program shares only the home.
 */
export const sharedFolder = () => join(homedir(), ".local", "share", "kelvane");
