/** Several captures as one, by time. */

import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, rmSync } from "node:fs";
import { rename, rm, stat, statfs } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import type { Done } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { EventSpan } from "../../core/shared/wireshark.ts";
import { wording } from "../../core/shared/wording.ts";
import { wiresharkFound } from "./find.ts";
import { openFile } from "./open.ts";
import { commandFor, hostPrefix } from "./sandbox.ts";
import { captureFiles } from "./spans.ts";

/** Whoever looks a burst up has then waited long enough, and gets the first file. */
const LONGEST_LOOK_MS = 600_000;

const TOO_LONG = wording("Merging the captures takes too long");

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

/** Not where the disk cannot tell, as some shares, or where an input has gone: mergecap says that. */
async function lacksRoom(inputs: readonly string[], output: string, times: number) {
  try {
    const sizes = await Promise.all(inputs.map(async (path) => (await stat(path)).size));
    const { blocks, bavail, bsize } = await statfs(dirname(output));
    return blocks > 0 && bavail * bsize < times * sizes.reduce((sum, size) => sum + size, 0);
  } catch {
    return false;
  }
}

/**
 * Answers why not, or an empty text. A capture that still runs needs room for itself, and its last file
 * may end within a packet: mergecap calls that a failure when it has merged everything before.
 */
async function merge(
  inputs: readonly string[],
  output: string,
  wireshark: string | null,
  { running = false } = {},
): Promise<string> {
  const merger = mergecap(wireshark);
  if (!merger) return wording("mergecap was not found beside Wireshark");
  if (await lacksRoom(inputs, output, running ? 2 : 1)) {
    return wording("There is too little room on the disk to merge the captures");
  }
  // The output may be one of the inputs: it is replaced when all of them have been read.
  const fresh = join(dirname(output), `.${randomUUID()}-${basename(output)}`);
  const [program, ...args] = commandFor(merger, ["-w", fresh, ...inputs]);
  const merging = run(program, args, {
    timeout: running ? LONGEST_LOOK_MS : 0,
    windowsHide: true,
  });
  // Nobody would find the half of a large file under its hidden name.
  const abandon = () => {
    merging.child.kill();
    rmSync(fresh, { recursive: true, force: true, maxRetries: 5 });
  };
  process.once("exit", abandon);
  try {
    await merging.catch((error: unknown) => {
      if (!running || !isCutShort(inputs.at(-1), error)) throw error;
    });
    await rename(fresh, output);
    return "";
  } catch (error) {
    const isLate = (error as { killed?: boolean }).killed;
    return saidBy(error) || (isLate ? TOO_LONG : messageOf(error).trim());
  } finally {
    process.off("exit", abandon);
    await rm(fresh, { force: true });
  }
}

const saidBy = (error: unknown) => (error as { stderr?: string }).stderr?.trim() ?? "";

const isCutShort = (file: string | undefined, error: unknown) =>
  saidBy(error).includes(`"${file}" appears to have been cut short`);

/** A failure beside a `file` is Wireshark's: the merged captures are there. */
export async function mergeAndOpen(
  inputs: readonly string[],
  output: string,
  wireshark = wiresharkFound(),
): Promise<Done<{ file: string }> & { file?: string }> {
  const error = await merge(inputs, output, wireshark);
  return error ? { error } : opened(output, "", wireshark);
}

/**
 * Opens what was captured in a span of seconds; `tmp` takes the merged file. Files that cannot be
 * merged leave the first of them, and `unmerged` tells why.
 */
export async function openEvents(
  { dir, pattern, lo, hi, filter, tmp }: EventSpan & { tmp: string },
  wireshark = wiresharkFound(),
): Promise<Done<{ file: string; unmerged?: string }>> {
  const files = await captureFiles(dir, pattern);
  if (!files) return { error: wording("The capture folder cannot be read") };
  const hits = files.filter(({ begun, to }) => begun <= hi && to >= lo).map(({ file }) => file);
  const [first] = hits;
  if (!first) {
    return {
      error: wording(
        "No capture file holds these events: the capture was not running then, or the ring buffer has deleted that file",
      ),
    };
  }
  if (hits.length === 1) return opened(first, filter, wireshark);
  const merged = join(tmp, "kelvane-microbursts.pcapng");
  const unmerged = await merge(hits, merged, wireshark, { running: true });
  if (!unmerged) return opened(merged, filter, wireshark);
  const answer = await opened(first, filter, wireshark);
  return answer.ok ? { ...answer, unmerged } : answer;
}

const opened = async (file: string, filter: string, wireshark: string | null) => ({
  ...(await openFile(file, filter, wireshark)),
  file,
});
