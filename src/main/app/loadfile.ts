/** Loads what the user has chosen. */

import { constants } from "node:fs";
import { open } from "node:fs/promises";
import type { Refused } from "../../core/shared/bridge.ts";
import { wording } from "../../core/shared/wording.ts";
import { readPipe } from "./pipes.ts";

const TOO_LARGE = { error: wording("File too large") };
const NO_FILE = { error: wording("This is not a file") };

export async function loadFile(path: string, mostBytes: number): Promise<Buffer | Refused> {
  // O_NONBLOCK makes the open of a pipe return at once even when nobody writes to it; without the
  // flag the call would wait for a writer.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const found = await file.stat();
    if (found.size > mostBytes) return TOO_LARGE;
    if (found.isFile()) return await file.readFile();
    const piped = found.isFIFO() ? await readPipe(file, mostBytes) : null;
    // Null here is neither file nor pipe, and no bytes mean a pipe without a writer. An empty
    // regular file has already returned its empty buffer above.
    if (!piped?.length) return NO_FILE;
    return piped.length > mostBytes ? TOO_LARGE : piped;
  } finally {
    await file.close();
  }
}
