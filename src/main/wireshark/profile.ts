/** The maker's configuration profile for Wireshark: columns, filter buttons and colours. */

import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "../../core/tempfiles.ts";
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
    hasOurColours(source, target);
  return { state: isCurrent ? "current" : "old", target, source };
}

/** Rules that the user added after the maker's are the user's own. */
function hasOurColours(source: string, target: string): boolean {
  try {
    return readLines(join(target, "colorfilters")).startsWith(ourColours(source));
  } catch {
    return false;
  }
}

const readLines = (path: string) => readFileSync(path, "utf8").replaceAll("\r\n", "\n");
const ourColours = (source: string) => readLines(join(source, "colorfilters.kelvane"));

/** A profile's colours replace Wireshark's whole, so its own rules follow the maker's. */
export function installProfile(source: string, wireshark: string | null): void {
  const target = profileDir();
  const colours = ourColours(source) + globalColours(wireshark);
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
