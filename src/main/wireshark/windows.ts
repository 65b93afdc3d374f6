/** Where Wireshark may lie on Windows: its installer lets the user choose. */

import { execFileSync } from "node:child_process";
import { join, win32 } from "node:path";

const REGISTRY_MS = 3000;
/** The registry takes a process for each question, and the Home screen asks every few seconds. */
const KEPT_MS = 60_000;

const MACHINE = "HKLM\\SOFTWARE";
const USER = "HKCU\\SOFTWARE";
const APP_PATH = "Microsoft\\Windows\\CurrentVersion\\App Paths\\Wireshark.exe";
const UNINSTALL = "Microsoft\\Windows\\CurrentVersion\\Uninstall\\Wireshark";

/** Keys with the name of the value; the unnamed one without a name. */
const REGISTRY: readonly (readonly [key: string, name?: string])[] = [
  [`${MACHINE}\\${APP_PATH}`],
  [`${USER}\\${APP_PATH}`],
  [`${MACHINE}\\${UNINSTALL}`, "InstallLocation"],
  [`${MACHINE}\\WOW6432Node\\${UNINSTALL}`, "InstallLocation"],
  [`${USER}\\${UNINSTALL}`, "InstallLocation"],
];

let kept = { at: Number.NEGATIVE_INFINITY, candidates: [] as string[] };

export function windowsCandidates(): string[] {
  if (performance.now() - kept.at >= KEPT_MS) {
    kept = { candidates: lookUp(), at: performance.now() };
  }
  return kept.candidates;
}

function lookUp(): string[] {
  const {
    ProgramW6432,
    ProgramFiles,
    "ProgramFiles(x86)": programFiles32,
    PATH = "",
  } = process.env;
  const inFolder = (folder: string) => win32.join(folder, "Wireshark.exe");
  const present = (text: string | null | undefined): text is string => !!text;
  const candidates = [
    ...REGISTRY.map(([key, name]) => regValue(key, name))
      .filter(present)
      .map((value) => (/\.exe$/i.test(value) ? value : inFolder(value))),
    ...[ProgramW6432, ProgramFiles, programFiles32]
      .filter(present)
      .map((folder) => inFolder(win32.join(folder, "Wireshark"))),
    ...PATH.split(";").filter(present).map(inFolder),
  ];
  return [...new Set(candidates)];
}

function regValue(key: string, name?: string): string | null {
  try {
    // By its full path: a bare name would be looked for in the current folder first.
    const program = join(process.env.SystemRoot ?? "", "System32", "reg.exe");
    const output = execFileSync(program, ["query", key, ...(name ? ["/v", name] : ["/ve"])], {
      timeout: REGISTRY_MS,
      windowsHide: true,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    });
    const value = /REG_(?:EXPAND_)?SZ[^\S\r\n]+(.*)/.exec(output)?.[1];
    return value?.trim().replace(/^"|"$/g, "") || null;
  } catch {
    return null;
  }
}
