/*
 * Checks which fields a POWERLINK frame yields when it is cut, padded or of a type without a
 * layout of its own.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { ether, fromHex } from "../testing/frames.ts";
import { keysOf } from "../testing/look.ts";

describe("POWERLINK", () => {
  it.each([
    ["a start of cycle that is cut", "01 ff f0 00 8000 0000", "type dst src data"],
    ["a response and its padding", "04 ff 01 00 0000 12 00 0200 aabb 00", "size payload data"],
    ["a payload that is cut", "04 ff 01 00 0000 12 00 0900 aabb", "pdov size payload"],
    ["another message", "06 ff 01 01 02", "type dst src data"],
  ])("%s", (_what, hex, keys) => {
    const fields = keysOf(dissect(ether(0x88ab, fromHex(hex))).at(-1)?.children ?? []);
    // Just the tail of the keys is compared, so a row need not repeat the header fields before it.
    expect(fields.endsWith(keys)).toBe(true);
  });
});
