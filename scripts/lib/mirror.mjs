import { cpSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

/**
 * Makes the copy hold what the folder holds, with the times by which the scripts know what to make
 * anew. Names that are not the folder's to tell, such as what is built from it, stay as they are.
 */
export function mirror(folder, copy, others) {
  const isOurs = (name) => !others.includes(name);
  mkdirSync(copy, { recursive: true });
  const names = readdirSync(folder).filter(isOurs);
  for (const name of readdirSync(copy).filter(isOurs)) {
    if (!names.includes(name)) rmSync(join(copy, name), { recursive: true });
  }
  for (const name of names) {
    const source = join(folder, name);
    if (statSync(source).isDirectory()) mirror(source, join(copy, name), others);
    else cpSync(source, join(copy, name), { preserveTimestamps: true });
  }
}
