/*
 * Checks the pieces that layers are built from: `bits` reads and draws bit fields, `push` numbers
 * repeated layers, and `data` words its byte count. The last group covers `annotate`, which gives
 * a field the descriptor `ed` that tells how its text is typed back. Shifts count from the lowest
 * bit of the word that is read.
 */
import { describe, expect, it } from "vitest";
import { annotate } from "./annotate.ts";
import { bits, checked, contextOf, data, type FrameNode, field, layer, push } from "./nodes.ts";
import { fromHex } from "./testing/frames.ts";

describe("bits", () => {
  const frame = fromHex("a002 80000001 0102030405060708");

  it("shows its digits in the picture of the whole word", () => {
    // 0xa002 shifted right by 13 leaves 101 in binary, which is 5.
    expect(bits(frame, "x", "X", 0, 2, 13, 3)).toMatchObject({
      value: "5",
      mask: "101. .... .... ....",
      ed: { t: "num", shift: 13, width: 3 },
    });
    expect(bits(frame, "x", "X", 1, 1, 1, 1)).toMatchObject({ value: "Set", mask: ".... ..1." });
    // The span leaves the top four bits of the word out of the picture.
    expect(bits(frame, "x", "X", 0, 2, 1, 1, { span: 12 }).mask).toBe(".... .... ..1.");
  });

  it.each([
    ["the highest bit of 32", 2, 4, 31, 1, false, "Set"],
    ["all of 32 bits", 2, 4, 0, 32, false, "2147483649"],
    ["32 bits in the middle of 8 bytes", 6, 8, 12, 32, false, String(0x30405060)],
    ["the same from the other end", 6, 8, 12, 32, true, String(0x60504030)],
  ])("reads %s", (_name, at, len, shift, width, le, value) => {
    // 0x80000001 has to stay unsigned, though JavaScript's bit operators give signed results. The
    // 8-byte word is beyond the integers that a number holds exactly, so the bits in its middle
    // show whether precision is lost.
    expect(bits(frame, "x", "X", at, len, shift, width, { le }).value).toBe(value);
  });
});

describe("push", () => {
  it("numbers the layers of one key, and those alone", () => {
    const ctx = contextOf(new Uint8Array(1));
    for (const key of ["eth", "ip", "eth", "eth"]) {
      push(ctx, layer(key, key, 0, 1)).children.push(field("x", "X", 1, 0, 1));
    }
    // The first layer of a key keeps it bare, and the count starts with "#2" at the second.
    expect(ctx.layers.map(({ key }) => key)).toEqual(["eth", "ip", "eth#2", "eth#3"]);
  });
});

describe("data", () => {
  it("counts its bytes in words", () => {
    const texts = [1, 2, 0].map((end) => data(new Uint8Array(2), 0, end).value);
    // An end before the start counts as empty, not as a negative length.
    expect([...texts, data(new Uint8Array(2), 2, 1)]).toMatchObject([
      "1 byte",
      "2 bytes",
      "0 bytes",
      { value: "0 bytes", len: 0 },
    ]);
  });
});

describe("annotate", () => {
  const frame = fromHex("0800 0007");
  const site = { at: 0, size: 2, compute: () => 0 } as const;

  function described(key: string, fields: FrameNode[]) {
    const parent = layer(key, key, 0, 1);
    parent.children.push(...fields);
    // The descriptors are set on the field objects themselves, so they can be read from `fields`
    // afterwards.
    annotate([parent], frame);
    return fields.map(({ ed }) => ed);
  }

  it("tells by a field's size and look how it is typed back", () => {
    const sized = (value: string | number, len: number) => field("x", "X", value, 0, len);
    // Size and text both matter: six bytes with colons are a MAC address, while the same digits
    // without them get no descriptor. "IPv4 (2048)" is a number by its bracket, but "8.5 s" and
    // "-248" fall back to bytes.
    expect(
      described("x", [
        sized("00:1b:21:3a:4f:5e", 6),
        sized("001b213a4f5e", 6),
        sized("10.0.0.1", 4),
        sized("fd00::1", 16),
        sized("0x0800 (IPv4)", 2),
        sized("IPv4 (2048)", 2),
        sized("8 bytes (2)", 1),
        sized("true", 1),
        sized("8.5 s", 1),
        sized("-248", 1),
        sized("MSS 7", 4),
        sized("words", 5),
        sized("", 0),
      ]),
    ).toEqual([
      { t: "mac" },
      undefined,
      { t: "ip4" },
      { t: "ip6" },
      { t: "num", hex: true },
      { t: "num" },
      { t: "num" },
      { t: "num" },
      { t: "bytes" },
      { t: "bytes" },
      { t: "bytes" },
      undefined,
      undefined,
    ]);
    // Fields with these keys get no descriptor, even when the value is a plain number.
    expect(
      described(
        "x",
        ["data", "options", "qname", "line", "place"].map((key) => field(key, "X", 1, 0, 1)),
      ),
    ).toEqual(Array(5).fill(undefined));
  });

  it("marks a checksum without touching the descriptor that others share", () => {
    const [id, flags] = ["id", "flags"].map((key) => field(key, "X", 1, 0, 2));
    const summed = checked("id", "X", new Uint8Array(2), 0, true, site.compute);
    // The repeat "ip#2" has to find the same descriptors as "ip". The third field shares the key
    // "id" with the first, but is a checksum.
    const [first, , second] = described("ip#2", [id as FrameNode, flags as FrameNode, summed]);
    expect(first).toEqual({ t: "num", shift: 0, width: 16 });
    expect(second).toEqual({ t: "num", shift: 0, width: 16, hex: true, sum: true });
    // A fresh "id" field gets the plain descriptor again; had the marks been written into the
    // shared one, `hex` and `sum` would show here.
    expect(described("ip", [field("id", "X", 1, 0, 2)])).toEqual([first]);
  });
});
