/** Several captures as one, by time. */

import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import type { Done } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { EventSpan } from "../../core/shared/wireshark.ts";
import { wiresharkFound } from "./find.ts";
import { openFile } from "./open.ts";
import { commandFor, hostPrefix } from "./sandbox.ts";
import { captureFiles } from "./spans.ts";

const LONGEST_MERGE_MS = 600_000;

const run = promisify(execFile);

export function mergecap(wireshark = wiresharkFound()): string | null {
  if (!wireshark) return null;
  const name = process.platform === "win32" ? "mergecap.exe" : "mergecap";
  const host = hostPrefix();
  const places = [
    join(dirname(wireshark), name),
    `${host}/usr/bin/mergecap`,
    `${host}/usr/local/bin/mergecap`,
  ];
  return places.find((path) => existsSync(path)) ?? null;
}

/** Answers why not, or an empty text. */
async function merge(
  inputs: readonly string[],
  output: string,
  wireshark: string | null,
): Promise<string> {
  const merger = mergecap(wireshark);
  if (!merger) return "mergecap was not found beside Wireshark";
  // The output may be one of the inputs: it is replaced when all of them have been read.
  const fresh = join(dirname(output), `.${randomUUID()}-${basename(output)}`);
  const [program, ...args] = commandFor(merger, ["-w", fresh, ...inputs]);
  try {
    await run(program, args, { timeout: LONGEST_MERGE_MS, windowsHide: true });
    await rename(fresh, output);
    return "";
  } catch (error) {
    const said = (error as { stderr?: string }).stderr?.trim();
    return said || messageOf(error).trim();
  } finally {
    await rm(fresh, { force: true });
  }
}

export async function mergeAndOpen(
  inputs: readonly string[],
  output: string,
  wireshark = wiresharkFound(),
): Promise<Done<{ file: string }>> {
  const error = await merge(inputs, output, wireshark);
  return error ? { error } : opened(output, "", wireshark);
}

/** Opens what was captured in a span of seconds; `tmp` takes the merged file. */
export async function openEvents(
  { dir, pattern, lo, hi, filter, tmp }: EventSpan & { tmp: string },
  wireshark = wiresharkFound(),
): Promise<Done<{ file: string }>> {
  const files = await captureFiles(dir, pattern);
  if (!files) return { error: "The capture folder cannot be read" };
  const hits = files.filter(({ from, to }) => from <= hi && to >= lo).map(({ file }) => file);
  const [first] = hits;
  if (!first) {
    return {
      error:
        "No capture file holds these events: the capture was not running then, or the ring buffer has deleted that file",
    };
  }
  const merged = join(tmp, "kelvane-microbursts.pcapng");
  const isMerged = hits.length > 1 && !(await merge(hits, merged, wireshark));
  return opened(isMerged ? merged : first, filter, wireshark);
}

const opened = async (file: string, filter: string, wireshark: string | null) => ({
  ...(await openFile(file, filter, wireshark)),
  file,
});
