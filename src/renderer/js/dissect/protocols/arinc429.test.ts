/*
 * Checks the ARINC 429 dissector through whole UDP frames to its port: the text and label of one
 * word, both parities, and the limit on words shown.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { le, udp } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";

/** Label 203 in octal, its eight bits turned round. */
const LABEL = 0b11000001;
/**
 * Label, SDI, data and SSM set 3, 1, 7 and 2 bits, 13 in all, so parity is odd until bit 31 is
 * added.
 */
const WORD = LABEL + (1 << 8) + 0x12345 * 2 ** 10 + 3 * 2 ** 29;

it("reads a word's label backwards and counts its bits", () => {
  const text = "label 203, SDI 1, data 0x12345, SSM 3, parity";
  const layers = dissect(udp(4317, le(4, WORD)));
  expect(valueAt(layers, "/arinc429/w0")).toBe(`${text} odd [correct]`);
  expect(valueAt(layers, "/arinc429/w0/label")).toBe("203 (octal)");
  const even = dissect(udp(4317, le(4, WORD + 2 ** 31)));
  expect(valueAt(even, "/arinc429/w0")).toBe(`${text} even [incorrect]`);
});

// Ten bytes leave two over; 300 hold 75 words, which the heading counts though only 64 are listed.
it.each([
  [10, "ARINC 429 words (2)", 2],
  [300, "ARINC 429 words (75)", 64],
])("shows the whole words of %i bytes, 64 at most", (size, name, words) => {
  const layer = dissect(udp(4317, new Uint8Array(size))).at(-1);
  expect([layer?.name, layer?.children.length]).toEqual([name, words]);
});
