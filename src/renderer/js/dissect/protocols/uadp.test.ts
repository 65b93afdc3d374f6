/*
 * Sends hand-made UADP messages through the whole dissector on UDP port 4840 and compares the last
 * layer's children, flattened to key=value text.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";

it.each([
  [
    "all headers",
    "f1 01 0700 0f 0100 10000000 0200 0500 02 0300 0400 aa",
    "vf=0xf1 ef1=0x01 pubid=7 gflags=0x0f wg=1 gver=16 nmn=2 seq=5 count=2 dsw0=3 dsw1=4 data=1 byte",
  ],
  [
    "a named publisher with a class",
    "91 8c 00 02000000 6162 00112233445566778899aabbccddeeff aabb",
    "vf=0x91 ef1=0x8c ef2=0x00 publen=2 pubid=ab dscid=00112233445566778899aabbccddeeff data=2 bytes",
  ],
  ["writers that are cut off", "41 03 0100 02", "vf=0x41 count=3 dsw0=1 data=1 byte"],
])("reads the fields that a message announces: %s", (_what, hex, fields) => {
  const layer = dissect(udp(4840, fromHex(hex))).at(-1);
  // Joining keeps the order, so a field that is missing, added or moved fails the case as surely
  // as a wrong value.
  expect(layer?.children.map(({ key, value }) => `${key}=${value}`).join(" ")).toBe(fields);
});
