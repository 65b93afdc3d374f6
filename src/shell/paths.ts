/** Where this user's things lie, by the rules of each system. */

import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { ShellPaths } from "./shell.ts";

export function userPaths(application: string): ShellPaths {
  const appData = applicationData();
  return {
    appData,
    userData: join(appData, application),
    documents: documentsFolder(),
  };
}

function applicationData(): string {
  const home = homedir();
  switch (process.platform) {
    case "win32":
      return process.env.APPDATA || join(home, "AppData", "Roaming");
    case "darwin":
      return join(home, "Library", "Application Support");
    default:
      return process.env.XDG_CONFIG_HOME || join(home, ".config");
  }
}

/** Desktops on Linux name the folder in the user's language and write the name down. */
function documentsFolder(): string {
  const home = homedir();
  if (process.platform === "linux") {
    try {
      const named = readFileSync(join(applicationData(), "user-dirs.dirs"), "utf8");
      const folder = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(named)?.[1];
      if (folder) return folder.replace(/^\$HOME/, home);
    } catch {
      // No desktop has named one.
    }
  }
  return join(home, "Documents");
}
