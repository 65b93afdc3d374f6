import { txt } from "../bytes.ts";
import { fixed } from "./readers.ts";

const CODES = new Map([
  [1, "Summary Advertisement"],
  [2, "Subset Advertisement"],
  [3, "Advertisement Request"],
  [4, "Join"],
]);

/** The domain fills as much of its field as the byte before it says. */
function domainText(f: Uint8Array, at: number, size: number): string {
  return txt(f, at, at + Math.min(f[at - 1] || size, size));
}

export const vtp = fixed("vtp", "VLAN Trunking Protocol", [
  ["ver", "Version", 1],
  ["code", "Code", 1, "hex", { map: CODES }],
  ["followers", "Followers", 1],
  ["dlen", "Management Domain Length", 1],
  ["domain", "Management Domain", 32, domainText],
  ["rev", "Configuration Revision Number", 4],
  ["updater", "Updater Identity", 4, "ip4"],
  ["ts", "Update Timestamp", 12, "text"],
  ["md5", "MD5 Digest", 16, "bytes"],
]);
