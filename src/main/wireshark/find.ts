/** Finds the installed Wireshark and its version. */

import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { namesIn } from "./copies.ts";
import { flathubFolderOf, flathubFolders, hostPrefix } from "./sandbox.ts";
import { windowsCandidates } from "./windows.ts";

/**
 * Without this limit a program that hangs would block the whole process, since execFileSync waits
 * for it.
 */
const VERSION_MS = 5000;

/**
 * The order is the preference: wiresharkFound takes the first path that exists.
 */
export function wiresharkCandidates(): string[] {
  if (process.platform === "win32") return windowsCandidates();
  if (process.platform === "darwin")
    return ["/Applications/Wireshark.app/Contents/MacOS/Wireshark"];
  const host = hostPrefix();
  return [
    `${host}/usr/bin/wireshark`,
    `${host}/usr/local/bin/wireshark`,
    ...flathubFolders().map((folder) => join(folder, "bin/wireshark")),
    // It opens no window, but it tells the version and loads the same pieces.
    `${host}/usr/bin/tshark`,
  ];
}

export function wiresharkFound(candidates: readonly string[] = wiresharkCandidates()) {
  return candidates.find((path) => existsSync(path)) ?? null;
}

const PLUGIN_FOLDERS = [
  "/usr/lib/x86_64-linux-gnu/wireshark/plugins",
  "/usr/lib/aarch64-linux-gnu/wireshark/plugins",
  "/usr/lib64/wireshark/plugins",
  "/usr/lib/wireshark/plugins",
  "/usr/local/lib/wireshark/plugins",
  "/Applications/Wireshark.app/Contents/PlugIns/wireshark",
];

/** Its version as "major.minor": compiled plugins fit one such branch only. */
export function wiresharkBranch(wireshark = wiresharkFound()): string | null {
  if (!wireshark) return null;
  // Here the plugins lie beside the program, and without a readable folder name the answer is
  // null: the program is not asked.
  if (process.platform === "win32") return newestBranchIn(join(dirname(wireshark), "plugins"));
  const host = hostPrefix();
  const flathub = flathubFolderOf(wireshark);
  const folders = flathub
    ? [join(flathub, "lib/wireshark/plugins")]
    : PLUGIN_FOLDERS.map((folder) => host + folder);
  // The first folder with a branch decides, even if a later one holds a newer branch.
  for (const folder of folders) {
    const branch = newestBranchIn(folder);
    if (branch) return branch;
  }
  // What belongs to another sandbox, or to the host of ours, does not run here.
  return flathub || host ? null : toldBranch(wireshark);
}

/**
 * Parts are compared as numbers, so 4.10 comes before 4.9. A dash counts as a dot, "4-6" giving
 * "4.6", and names such as "5.x" or "epan" drop out.
 */
function newestBranchIn(folder: string): string | null {
  const [newest] = namesIn(folder)
    .flatMap((name) => {
      const [, major, minor] = /^(\d+)[.-](\d+)$/.exec(name) ?? [];
      return major && minor ? [{ major, minor }] : [];
    })
    .sort((a, b) => Number(b.major) - Number(a.major) || Number(b.minor) - Number(a.minor));
  return newest ? `${newest.major}.${newest.minor}` : null;
}

function toldBranch(wireshark: string): string | null {
  try {
    // A failed start, a non-zero exit or the time limit throws here, and the branch is then
    // unknown.
    const text = execFileSync(wireshark, ["--version"], {
      timeout: VERSION_MS,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    });
    // Three numbers are needed: "Wireshark 4.6.2" gives "4.6", a bare "4.6" gives null.
    return /(\d+\.\d+)\.\d+/.exec(text)?.[1] ?? null;
  } catch {
    return null;
  }
}
