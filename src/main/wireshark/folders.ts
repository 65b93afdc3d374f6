/** Where Wireshark looks for what a user adds to it, and where the maker's pieces come from. */

import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";

/** Wireshark's settings of this user. */
export function personalDir(): string {
  if (process.platform !== "win32") return join(homedir(), ".config/wireshark");
  return join(process.env.APPDATA || join(homedir(), "AppData", "Roaming"), "Wireshark");
}

const addedCode = (kind: string) =>
  process.platform === "win32"
    ? join(personalDir(), kind)
    : join(homedir(), ".local/lib/wireshark", kind);

export const pluginsDir = () => addedCode("plugins");
/** The programs that Wireshark captures through, beside its own interfaces. */
export const extcapDir = () => addedCode("extcap");

/** An installer keeps its folder newer than the application's own. */
export const sourceFolders = (): string[] => [
  join(dirname(process.execPath), "../wireshark"),
  join(appRoot(), "wireshark"),
];
