/*
 * Checks how rows of a header's layout become fields, and how `fixed` makes a layer of them.
 * `read` puts the given bytes in the middle of a larger frame and answers the fields that
 * `readSpec` appended. The tests compare the shown text, the place and the edit descriptor, then
 * the cases at a region's end, and last the layer as a whole.
 */
import { describe, expect, it } from "vitest";
import { contextOf, type FrameNode, layer } from "../nodes.ts";
import { fromHex, join } from "../testing/frames.ts";
import { fixed, readSpec, type SpecRow } from "./rows.ts";

/**
 * The region does not start at 0, so an offset counted from the region instead of the frame shows
 * up as a wrong start or value.
 */
const AT = 3;

/** The fields that rows make of bytes which stand in the middle of a frame. */
function read(hex: string, rows: readonly SpecRow[]): readonly FrameNode[] {
  const bytes = fromHex(hex);
  const parent = layer("x", "X", AT, bytes.length);
  // The filler on both sides is there to be noticed: a row that read past its region would take in
  // 0xbb bytes.
  const frame = join([0xaa, 0xaa, 0xaa], bytes, [0xbb, 0xbb, 0xbb, 0xbb, 0xbb, 0xbb]);
  readSpec(frame, parent, AT, AT + bytes.length, rows);
  return parent.children;
}

const CODES = new Map([[9, "PADI"]]);

describe("readSpec", () => {
  // Each case gives the bytes, the row, the text shown and the exact descriptor for typing the
  // value back. With a width of 6, for example, 0xc7 keeps its low six bits and shows 0x07.
  it.each<[string, SpecRow, string, object]>([
    ["07", ["k", "K", 1], "7", { t: "num" }],
    ["0102", ["k", "K", 2, "u"], "258", { t: "num" }],
    ["0102", ["k", "K", 2, "le"], "513", { t: "num", le: true }],
    ["010203", ["k", "K", 3, "u"], "66051", { t: "num" }],
    // Three bytes are read, and typed back, most significant first whatever the row says.
    ["010203", ["k", "K", 3, "le"], "66051", { t: "num" }],
    ["fffffffe", ["k", "K", 4, "u"], "4294967294", { t: "num" }],
    ["feffffff", ["k", "K", 4, "le"], "4294967294", { t: "num", le: true }],
    ["0800", ["k", "K", 2, "hex"], "0x0800", { t: "num", hex: true }],
    ["0800", ["k", "K", 2, "lehex"], "0x0008", { t: "num", hex: true, le: true }],
    ["09", ["k", "K", 1, "hex", { map: CODES }], "PADI (0x09)", { t: "num", hex: true }],
    ["07", ["k", "K", 1, "u", { map: CODES }], "unknown (7)", { t: "num" }],
    ["07", ["k", "K", 1, "u", { show: (v) => `${v} s` }], "7 s", { t: "num" }],
    ["c7", ["k", "K", 1, "hex", { width: 6 }], "0x07", { t: "num", hex: true, width: 6 }],
    ["001b213a4f5e", ["k", "K", 6, "mac"], "00:1b:21:3a:4f:5e", {}],
    ["c0a80001", ["k", "K", 4, "ip4"], "192.168.0.1", {}],
    ["010203040506", ["k", "K", 6, "u"], "010203040506", { t: "bytes" }],
    ["0102", ["k", "K", 2, "bytes"], "0102", { t: "bytes" }],
    ["11".repeat(40), ["k", "K", 40, "bytes"], `${"11".repeat(32)}…`, { t: "bytes" }],
    ["61c3a9", ["k", "K", -1, "text"], "aé", { t: "text" }],
    // No length field would follow a text of a given size, unless the row says that one does.
    ["6162", ["k", "K", 2, "text"], "ab", { t: "text", fixed: true }],
    ["6162", ["k", "K", 2, "text", { counted: true }], "ab", { t: "text" }],
    // Typed back as text, bytes that are none would come out as others.
    ["61ff", ["k", "K", -1, "text"], "a\ufffd", { t: "bytes" }],
    ["0102", ["k", "K", 2, (f, at, size) => `${f[at]}+${size}`], "1+2", { t: "bytes" }],
  ])("reads %s by its row", (hex, row, value, ed) => {
    const [field] = read(hex, [row]);
    // Spreading turns a missing descriptor into an empty object, so the address rows can expect
    // `{}` in the same table.
    expect({ ...field?.ed }).toEqual(ed);
    expect(field).toMatchObject({ key: "k", name: "K", value, start: AT, len: hex.length / 2 });
  });

  it("stops at the region's end and cuts the field that crosses it", () => {
    // The region has three bytes. A size of 0 makes no field, `b` wants four bytes and gets two,
    // 0x0203 or 515, and `c` starts at the end and is not read.
    const fields = read("01 0203", [
      ["a", "A", 1],
      ["none", "None", 0],
      ["b", "B", 4, "u", { len: () => [0, 9], bits: [["top", "Top", 31, 1]] }],
      ["c", "C", 1],
    ]);
    expect(fields.map(({ key, value, start, len }) => [key, value, start, len])).toEqual([
      ["a", "1", AT, 1],
      ["b", "515", AT + 1, 2],
    ]);
    // What half a number counts or holds in its bits is not known.
    expect(fields[1]?.lenOf).toBeUndefined();
    expect(fields[1]?.children).toEqual([]);
    // Two bytes are too few for an address, so they are shown as plain bytes.
    expect(read("0102", [["ip", "IP", 4, "ip4"]])[0]).toMatchObject({ value: "0102", len: 2 });
  });

  it("passes a text's zero byte without covering it", () => {
    // The zero byte moves the offset on but is not part of the field: "ab" takes three bytes and
    // covers two. The second text is a zero byte alone, so its field is empty, and the last one
    // runs to the region's end with no zero byte.
    const fields = read("616200 00 6364", [
      ["a", "A", -1, "cstr"],
      ["empty", "Empty", -1, "cstr"],
      ["open", "Open", -1, "cstr"],
    ]);
    expect(fields.map(({ value, start, len }) => [value, start, len])).toEqual([
      ["ab", AT, 2],
      ["", AT + 3, 0],
      ["cd", AT + 4, 2],
    ]);
  });

  it("gives a length field its region, in the order of its bytes", () => {
    // The counted region starts after the two-byte field itself. The values 4 and 5 thus end at
    // `AT` + 2 + 4 and, for the second field, at `AT` + 4 + 5.
    const len = (at: number, _f: Uint8Array, value: number) => [at + 2, at + 2 + value] as const;
    const [big, little] = read("0004 0500", [
      ["a", "A", 2, "u", { len }],
      ["b", "B", 2, "le", { len }],
    ]);
    expect(big?.lenOf).toEqual({ at: AT, enc: "be16", from: AT + 2, to: AT + 6 });
    expect(little?.lenOf).toEqual({ at: AT + 2, enc: "le16", from: AT + 4, to: AT + 9 });
  });

  it("shows packed fields by their place in the whole number", () => {
    // Read least significant byte first, 01 80 is 0x8001, so bit 15 is set and the low four bits
    // are 1. In the other order it would be 0x0180, with the top bit clear.
    const [flags] = read("0180", [
      [
        "flags",
        "Flags",
        2,
        "lehex",
        {
          bits: [
            ["top", "Top", 15, 1],
            ["low", "Low", 0, 4, (v) => `<${v}>`],
          ],
        },
      ],
    ]);
    expect(flags?.value).toBe("0x8001");
    // The format `bits` leaves out the field itself and answers only its parts: the upper half of
    // 0xa1 is 10.
    const alone = read("a1", [["vt", "VT", 1, "bits", { bits: [["v", "V", 4, 4]] }]]);
    expect(alone.map(({ key, value }) => [key, value])).toEqual([["v", "10"]]);
    expect(flags?.children).toMatchObject([
      { key: "top", value: "Set", mask: "1... .... .... ....", ed: { shift: 15, le: true } },
      { key: "low", value: "<1>", mask: ".... .... .... 0001", ed: { width: 4, le: true } },
    ]);
  });
});

describe("fixed", () => {
  it("covers the region, and lists what its rows leave as data", () => {
    // The first byte lies before the region, so the title shows 1 only if it is read at the offset
    // given.
    const ctx = contextOf(fromHex("ff 01 0203"));
    const title = (f: Uint8Array, at: number) => `One ${f[at]}`;
    fixed("one", title, [["a", "A", 1]], { rest: "Body", sum: ["a"] })(ctx, 1, 4);
    // The same region is read again with rows from a function and `rest` set to null, so the two
    // bytes left over get no field.
    fixed("two", "Two", () => [["b", "B", 1]], { rest: null })(ctx, 1, 4);
    expect(ctx.layers).toMatchObject([
      { key: "one", name: "One 1", start: 1, len: 3, sum: ["a"] },
      { key: "two", children: [{ key: "b" }] },
    ]);
    // The row takes one byte of the three, and the other two are listed from offset 2.
    expect(ctx.layers[0]?.children[1]).toMatchObject({ name: "Body", value: "2 bytes", start: 2 });
    expect(ctx.layers[1]?.children).toHaveLength(1);
  });
});
