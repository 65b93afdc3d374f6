/*
 * Checks the BER reader on object identifiers and integers of unusual sizes, and on trees with
 * unknown lengths, cut values, deep nesting and long levels.
 */
import { describe, expect, it } from "vitest";
import { type BerNaming, berTree, intOf, oidText } from "./ber.ts";
import { ber } from "./testing/ber.ts";
import { fromHex, join } from "./testing/frames.ts";

const whole = (read: (f: Uint8Array, from: number, to: number) => unknown, hex: string) => {
  const f = fromHex(hex);
  return String(read(f, 0, f.length));
};

describe("values", () => {
  // In 883703 the first number is 8 * 128 + 55 = 1079; less 80 for the leading 2, that leaves 999.
  // A number whose last byte is missing, as in 2b0681, is dropped.
  it.each([
    ["2b06010201", "1.3.6.1.2.1"],
    ["883703", "2.999.3"],
    ["2b0681", "1.3.6"],
    ["2bffffffffffffffff7f", "1.3.9223372036854775807"],
    ["", ""],
  ])("the object identifier %s is %s", (hex, text) => {
    expect(whole(oidText, hex)).toBe(text);
  });

  it.each([
    ["ff", "-1"],
    ["00ff", "255"],
    ["8000000000", "-549755813888"],
    ["", "0"],
  ])("the integer %j is %s", (hex, text) => {
    expect(whole(intOf, hex)).toBe(text);
  });
});

describe("the tree", () => {
  const treeOf = (f: Uint8Array, naming?: BerNaming) => berTree(f, 0, f.length, naming);

  it("ends a level at a length it doesn't know, and keeps what stands before", () => {
    // 0x83 announces a length of three bytes, which the reader refuses, so the integer 2 behind it
    // is never reached.
    const [list] = treeOf(ber(0x30, ber(2, [1]), [4, 0x83, 0, 0, 1, 65], ber(2, [2])));
    expect(list?.children.map(({ key, value }) => `${key}=${value}`)).toEqual(["b0.0=1"]);
  });

  it("cuts a value at the region's end, but counts all of it", () => {
    // Five bytes are announced and two are there: the field ends at 4, its length still counts to
    // 7.
    const [text, ...rest] = treeOf(fromHex("04 05 6162"));
    expect(text).toMatchObject({ value: "ab", start: 2, len: 2 });
    expect(text?.lenOf).toEqual({ at: 1, enc: "ber", from: 2, to: 7 });
    expect(rest).toEqual([]);
  });

  it("shows bytes that no real message nests so deeply as data", () => {
    let nested = ber(5);
    for (let i = 0; i < 20; i++) {
      nested = ber(0x30, nested);
    }
    let level = treeOf(nested);
    let depth = 0;
    while (level[0]?.children.length) {
      level = level[0].children;
      depth++;
    }
    // Sixteen of the twenty sequences are opened; the rest stays closed.
    expect([depth, level[0]?.key]).toEqual([16, "data"]);
  });

  it("takes at most 64 elements of a level", () => {
    expect(treeOf(join(...Array.from({ length: 80 }, () => ber(5))))).toHaveLength(64);
  });
});
