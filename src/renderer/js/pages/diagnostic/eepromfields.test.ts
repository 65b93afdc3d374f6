/*
 * Checks how EEPROM bytes turn into rows and a dump, with a type record that holds, three that do
 * not, and a read that stops after 18 bytes.
 */
import { expect, it } from "vitest";
import { eepromDump, eepromLines } from "./eepromfields.ts";

/**
 * Finds the first row whose name contains the given words and answers its value column.
 */
const read = (name: string, bytes: Uint8Array) =>
  eepromLines(bytes).find(([each]) => each.includes(name))?.[2];

it.each([
  ["34 12 cb ed", "0x1234"],
  ["ff ff 00 00", "no valid record"],
  ["00 00 ff ff", "no valid record"],
  ["34 12 cb ec", "no valid record"],
])("the type record %s reads %s", (record, identifier) => {
  const bytes = new Uint8Array(256);
  bytes.set(Buffer.from(record.replaceAll(" ", ""), "hex"), 0x7c);
  expect(read("device type record", bytes)).toBe(record);
  expect(read("identifier", bytes)).toBe(identifier);
});

it("tells what was read when that is not all", () => {
  // Each byte equals its offset, so an expected value also tells where it was read.
  const bytes = Uint8Array.from({ length: 18 }, (_, at) => at);
  expect(read("capture features", bytes)).toBe("0c 0d 0e 0f");
  expect(read("extended features", bytes)).toBe("10 11");
  expect(read("identifier", bytes)).toBe("no valid record");
  expect(read("MAC", bytes)).toBe("");
  expect(eepromDump(bytes)).toBe("00  00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f\n10  10 11");
});
