/**
 * Tells the programs that have another home folder of a load, and sees theirs: other users', and
 * jobs' of the same one. On Linux there is a file for each of them and each generator in the
 * temporary folder that all share, a new one with every load. Nobody reads it: what others put
 * there can cost a load and no more.
 */

import { createHash, randomUUID } from "node:crypto";
import { lstatSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sharedFolder } from "../../core/basics/sharedfolder.ts";
import { replaceFile } from "../../core/basics/tempfiles.ts";

const isShared = process.platform === "linux";

function own(generator: string): string {
  const home = createHash("sha1").update(sharedFolder()).digest("hex").slice(0, 8);
  return `kelvane-${generator}-${process.getuid?.()}-${home}`;
}

export function tellOthers(generator: string): void {
  if (!isShared) return;
  try {
    replaceFile(join(tmpdir(), own(generator)), randomUUID());
  } catch {
    // The disk is full, or the name is taken by somebody else.
  }
}

/** The same text as long as no such program loads the generator; a new one when none can tell. */
export function othersLoads(generator: string): string {
  const seen = createHash("sha1");
  try {
    for (const name of isShared ? readdirSync(tmpdir()).sort() : []) {
      if (!name.startsWith(`kelvane-${generator}-`) || name === own(generator)) continue;
      const file = lstatSync(join(tmpdir(), name), { bigint: true, throwIfNoEntry: false });
      seen.update(`${name} ${file?.ino} ${file?.mtimeNs} `);
    }
  } catch {
    return randomUUID();
  }
  return seen.digest("hex");
}
