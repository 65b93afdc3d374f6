import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

let root: string | undefined;

/**
 * The application's folder. Bundling moves this code, so the folder is found by the package
 * description that lies in it and not by counting levels.
 */
export function appRoot(): string {
  if (root === undefined) {
    let folder = dirname(fileURLToPath(import.meta.url));
    while (!existsSync(join(folder, "package.json")) && dirname(folder) !== folder) {
      folder = dirname(folder);
    }
    root = folder;
  }
  return root;
}
