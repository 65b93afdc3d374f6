/** Starts Wireshark, which then lives on its own. */

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isThere } from "../../core/basics/diskquestions.ts";
import { replaceFile } from "../../core/basics/tempfiles.ts";
import type { Done } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { wording } from "../../core/shared/wording.ts";
import { wiresharkFound } from "./find.ts";
import { profileArgs } from "./profile.ts";
import { commandFor } from "./sandbox.ts";

/**
 * Resolves as soon as the process has started, not when it ends, so a capture that Wireshark then
 * fails to open is not reported.
 */
export async function launch(args: readonly string[], wireshark = wiresharkFound()): Promise<Done> {
  if (!wireshark || wireshark.endsWith("tshark")) {
    return { error: wording("Wireshark was not found on this machine") };
  }
  // The profile goes before the caller's arguments, and commandFor may put another program in
  // front when sandboxes are involved.
  const [program, ...rest] = commandFor(wireshark, [...profileArgs(), ...args], { desktop: true });
  try {
    // Detached, without shared streams and unreferenced, the child neither ends with this process
    // nor keeps it alive.
    const child = spawn(program, rest, { detached: true, stdio: "ignore" });
    child.unref();
    // A missing or non-executable program emits "error" instead, on which once rejects, and the
    // catch below turns that into an answer.
    await once(child, "spawn");
    return { ok: true };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export async function openFile(
  path: string,
  filter?: string,
  wireshark = wiresharkFound(),
): Promise<Done> {
  if (!(await isThere(path))) return { error: wording("The capture file is not there") };
  // An empty filter is left out altogether instead of being passed as an empty "-Y".
  return launch(["-r", path, ...(filter ? ["-Y", filter] : [])], wireshark);
}

/** The capture source offers each unit under its MAC. */
export async function openLive(mac: string, wireshark = wiresharkFound()): Promise<Done> {
  if (!mac) return { error: wording("No Kelvane selected") };
  const name = `Kelvane${mac.replace(/[:-]/g, "").toLowerCase()}`;
  return launch(["-k", "-i", name], wireshark);
}

/** The maker's plugin in a Wireshark that captures live picks the filter up from this file. */
export function liveFilter(folder: string, filter: string): Done {
  try {
    mkdirSync(folder, { recursive: true });
    // The time in the first line makes the content differ even when the same filter is sent twice.
    replaceFile(join(folder, "wireshark-filter.txt"), `${Date.now()}\n${filter}\n`);
    return { ok: true };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
