/** The maker's configuration profile for Wireshark: columns, filter buttons and colours. */

import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "../../core/basics/tempfiles.ts";
import { isFile, type PieceState, sameFile } from "./copies.ts";
import { personalDir } from "./folders.ts";
import { hostPrefix } from "./sandbox.ts";

const NAME = "Kelvane";

/** What is copied as it is; the colours are joined with Wireshark's own. */
const COPIED = ["preferences", "dfilter_buttons"];

const profileDir = () => join(personalDir(), "profiles", NAME);

let useProfile = false;

/** Whether Wireshark started from here opens in the profile. */
export function setUseProfile(on: boolean): void {
  useProfile = on;
}

export const usesProfile = () => useProfile;

/** Wireshark refuses to start in a profile that is not there. */
export const profileArgs = () => (useProfile && existsSync(profileDir()) ? ["-C", NAME] : []);

export function profileState(sources: readonly string[]): PieceState {
  const target = profileDir();
  const source = sources
    .map((folder) => join(folder, "profile"))
    .find((folder) => isFile(join(folder, "preferences")));
  if (!source) return { state: "missing", target };
  if (!existsSync(target)) return { state: "absent", target, source };
  const isCurrent =
    COPIED.every((name) => sameFile(join(source, name), join(target, name))) &&
    rulesBehindOurs(source, target) !== null;
  return { state: isCurrent ? "current" : "old", target, source };
}

/** What follows the maker's rules is the user's own; null when the maker's do not come first. */
function rulesBehindOurs(source: string, target: string): string | null {
  try {
    const ours = ourColours(source);
    const rules = readLines(join(target, "colorfilters"));
    return rules.startsWith(ours) ? rules.slice(ours.length) : null;
  } catch {
    return null;
  }
}

const readLines = (path: string) => readFileSync(path, "utf8").replaceAll("\r\n", "\n");
const ourColours = (source: string) => readLines(join(source, "colorfilters.kelvane"));

/** A profile's colours replace Wireshark's whole, so its own rules follow the maker's. */
export function installProfile(source: string, wireshark: string | null): void {
  const target = profileDir();
  const others = rulesBehindOurs(source, target) || globalColours(wireshark);
  const colours = ourColours(source) + others;
  mkdirSync(target, { recursive: true });
  for (const name of COPIED) replaceFile(join(target, name), readFileSync(join(source, name)));
  replaceFile(join(target, "colorfilters"), colours);
}

function globalColours(wireshark: string | null): string {
  const program = wireshark && dirname(wireshark);
  const folders = [
    ...(program
      ? [
          program,
          join(program, "../Resources/share/wireshark"),
          join(program, "../share/wireshark"),
        ]
      : []),
    `${hostPrefix()}/usr/share/wireshark`,
  ];
  for (const folder of folders) {
    try {
      return readLines(join(folder, "colorfilters"));
    } catch {
      // The next one may have it.
    }
  }
  return "";
}
