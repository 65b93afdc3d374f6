import { expect, test } from "vitest";
import {
  type FieldSettings,
  maskOf,
  packFieldRec,
  selectionOf,
  unpackFieldRec,
} from "./filters.ts";

const settings: FieldSettings = {
  flags: 0,
  mode: 5,
  dstMac: [6, 5, 4, 3, 2, 1],
  srcMac: [16, 15, 14, 13, 12, 11],
  dstIp: [4, 3, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0],
  srcIp: Array.from({ length: 16 }, (_, i) => 200 + i),
  dstPort: 443,
  srcPort: 50000,
  vlanId: 100,
};

test("the type mask blocks what is not selected and leaves unnamed bits set", () => {
  expect(maskOf({})).toBe(0x5fffc0001c018000n);
  const all = selectionOf(0xffff_ffff_ffff_ffffn);
  expect(maskOf(all)).toBe(0xffff_ffff_ffff_ffffn);
  expect(selectionOf(0xffff_ffff_ffff_fffen)).toEqual({ ...all, valid: false });
});

test.each([
  [0x02, "3f0000000000"],
  [0x08, "00f000000000"],
  [0x09, "00f0ff0f0000"],
  [0x60, "0000000000f0"],
])("field flags %i compare every byte of the field", (flags, compare) => {
  const rec = Buffer.from(packFieldRec({ ...settings, flags }));
  expect(rec.toString("hex", 48, 54)).toBe(compare);
});

test("a packed field filter gives its settings back", () => {
  const vlan = { ...settings, flags: 0x80 };
  const rec = Buffer.from(packFieldRec(vlan));
  expect(rec.readUInt16LE(58)).toBe(3);
  expect(unpackFieldRec(rec)).toEqual(vlan);
});
