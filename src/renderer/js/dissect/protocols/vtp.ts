/*
 * Lays out a VTP message by its code byte: version and code, then a domain at a fixed place, then
 * rows that depend on the code. Each readSpec call adds its rows to the same layer, and the last
 * two pass on the offset where unread bytes begin.
 */
import { txt } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Cisco's VLAN Trunking Protocol, which has no public standard.

const SUMMARY = 1;
const SUBSET = 2;

const CODES = new Map([
  [SUMMARY, "Summary Advertisement"],
  [SUBSET, "Subset Advertisement"],
  [3, "Advertisement Request"],
  [4, "Join"],
]);

/** The domain fills as much of its field as the byte before it says. */
function domainText(f: Uint8Array, at: number, size: number): string {
  // A length byte of 0 shows the full field, and one above 32, say 40, is cut to 32.
  return txt(f, at, at + Math.min(f[at - 1] || size, size));
}

const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["code", "Code", 1, "hex", { map: CODES }],
];
const FOLLOWERS: readonly SpecRow[] = [["followers", "Followers", 1]];
const DOMAIN: readonly SpecRow[] = [
  ["dlen", "Management Domain Length", 1],
  ["domain", "Management Domain", 32, domainText],
];
const REVISION: readonly SpecRow[] = [["rev", "Configuration Revision Number", 4]];
const SUMMARY_ROWS: readonly SpecRow[] = [
  ...REVISION,
  ["updater", "Updater Identity", 4, "ip4"],
  ["ts", "Update Timestamp", 12, "text"],
  ["md5", "MD5 Digest", 16, "bytes"],
];

export const vtp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const code = f[at + 1];
  const made = push(ctx, layer("vtp", "VLAN Trunking Protocol", at, end - at));
  readSpec(f, made, at, end, HEAD);
  // The third byte gets a row just in a summary; the domain starts at offset 3 whatever the code.
  readSpec(f, made, at + 2, end, code === SUMMARY ? FOLLOWERS : []);
  let o = readSpec(f, made, at + 3, end, DOMAIN);
  o = readSpec(f, made, o, end, code === SUMMARY ? SUMMARY_ROWS : code === SUBSET ? REVISION : []);
  if (o < end) {
    made.children.push(data(f, o, end));
  }
};
