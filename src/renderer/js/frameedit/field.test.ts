import { describe, expect, it } from "vitest";
import { fromHex } from "../dissect/testing/frames.ts";
import type { EditDescriptor } from "../dissect.ts";
import { fieldText, isFlagNames, rebase, writeField } from "../frameedit.ts";

/** Types into the field between two bytes that must stay; answers its bytes, or the refusal. */
function type(ed: EditDescriptor, hex: string, text: string): string | object {
  const len = hex.length / 2;
  const frame = fromHex(`aa${hex}bb`);
  const result = writeField(frame, ed, 1, len, text);
  expect(Buffer.from(frame).toString("hex")).toBe(`aa${hex}bb`);
  if ("error" in result) {
    return result;
  }
  const { data, delta = 0 } = result;
  expect([data[0], data.at(-1), data.length]).toEqual([0xaa, 0xbb, len + 2 + delta]);
  return Buffer.from(data.subarray(1, -1)).toString("hex");
}

const text = (value: string) => Buffer.from(value).toString("hex");

const FLAGS: EditDescriptor = {
  t: "num",
  width: 9,
  hex: true,
  names: [
    [0x40, "ECE"],
    [0x10, "ACK"],
    [0x02, "SYN"],
  ],
};
const OFFSET: EditDescriptor = { t: "num", width: 13, scale: 8 };
const TEXT: EditDescriptor = { t: "text" };
const NAME: EditDescriptor = { t: "dnsname" };

describe("writeField", () => {
  it.each<[string, EditDescriptor, string, string, string | object]>([
    ["flag names", FLAGS, "a000", "syn, ack", "a012"],
    ["flag names otherwise", FLAGS, "a000", "SYN|ACK+ece", "a052"],
    ["a number of flags", FLAGS, "a000", "0x12", "a012"],
    ["no flag", FLAGS, "a000", "SYN XYZ", { w: "XYZ" }],
    ["a multiple", OFFSET, "e000", "16", "e002"],
    ["no multiple", OFFSET, "e000", "12", { k: 8 }],
    ["too large a multiple", OFFSET, "e000", "65536", { max: "65528" }],
    ["a number, least byte first", { t: "num", le: true }, "00000000", "1", "01000000"],
    ["64 bits", { t: "num" }, "0000000000000000", "18446744073709551615", "ffffffffffffffff"],
    [
      "65 bits",
      { t: "num" },
      "0000000000000000",
      "18446744073709551616",
      { max: `${2n ** 64n - 1n}` },
    ],
    ["no number", { t: "num" }, "00", "1e1", { error: expect.stringContaining("whole number") }],
    ["a longer text", TEXT, text("ab"), "abcé ", text("abcé ")],
    ["no text", TEXT, text("ab"), "", ""],
    ["a text of the same size", { t: "text", fixed: true }, text("abc"), "é1", text("é1")],
    ["a longer text in a fixed place", { t: "text", fixed: true }, text("ab"), "abc", { n: 2 }],
    [
      "a name",
      NAME,
      "00",
      " ns1.lab.test. ",
      `03${text("ns1")}03${text("lab")}04${text("test")}00`,
    ],
    ["a name with two dots in a row", NAME, "00", "a..b", "0161016200"],
    [
      "a label too long",
      NAME,
      "00",
      "é".repeat(32),
      { error: expect.stringContaining("DNS name") },
    ],
    ["no name", NAME, "016100", ".", { error: expect.stringContaining("DNS name") }],
    ["more bytes", { t: "resize-bytes", max: 3 }, "01", "0x01 0x02,03", "010203"],
    ["too many bytes", { t: "resize-bytes", max: 3 }, "01", "01020304", { n: 3 }],
    ["half a byte", { t: "resize-bytes", max: 3 }, "01", "012", { error: expect.any(String) }],
    ["as many bytes", { t: "bytes" }, "0102", "AA:bb", "aabb"],
    ["fewer bytes", { t: "bytes" }, "0102", "aa", { n: 2 }],
    ["a MAC address", { t: "mac" }, "020000000001", "02-00-00-00-00-0f", "02000000000f"],
    ["no IPv4 address", { t: "ip4" }, "01020304", "1.2.3", { error: expect.any(String) }],
    ["an IPv6 address", { t: "ip6" }, "00".repeat(16), "1::2", `0001${"00".repeat(12)}0002`],
  ])("%s", (_, ed, before, typed, after) => {
    expect(type(ed, before, typed)).toEqual(
      typeof after === "string" ? after : expect.objectContaining(after),
    );
  });

  it("refuses a field that is not there, or not to be typed", () => {
    const frame = new Uint8Array(4);
    expect(writeField(frame, undefined, 0, 1, "1")).toHaveProperty("error");
    expect(writeField(frame, { t: "num" }, 3, 2, "1")).toHaveProperty("error");
  });

  it.each<[string, EditDescriptor, string]>([
    ["a text that is no UTF-8", TEXT, "61ff62"],
    ["a name that is no UTF-8", NAME, "02ff6100"],
    ["a text with line ends", TEXT, text("a\r\nb\n")],
    ["a byte-order mark", TEXT, text("\ufeffa")],
    [
      "an own reader's text",
      { t: "custom", read: () => " 1 ", write: () => ({ error: "" }) },
      "01",
    ],
  ])("leaves the bytes of %s alone when it is typed as shown", (_, ed, hex) => {
    const shown = fieldText(fromHex(hex), ed, 0, hex.length / 2);
    expect(type(ed, hex, shown)).toBe(hex);
    // What a text area makes of it.
    expect(type(ed, hex, shown.replaceAll("\r\n", "\n"))).toBe(hex);
  });

  it("writes the line breaks of a text area as the field has them", () => {
    expect(type(TEXT, text("a\r\nb"), "a\nb\nc")).toBe(text("a\r\nb\r\nc"));
    const mixed = text("a\r\nb\n\nc\rd\n");
    expect(type(TEXT, mixed, "a\nb\n\ncx\nd\n")).toBe(text("a\r\nb\n\ncx\rd\n"));
    expect(type(TEXT, mixed, "a\nb\n\n\nc\nd\n")).toBe(text("a\r\nb\n\n\r\nc\rd\n"));
    expect(type(TEXT, mixed, "é\n")).toBe(text("é\n"));
  });
});

describe("fieldText", () => {
  it.each<[EditDescriptor, string, string]>([
    [FLAGS, "f012", "0x012"],
    [OFFSET, "e002", "16"],
    [{ t: "num", shift: 4, width: 4 }, "a5", "10"],
    [NAME, "036e73310474657374c00c", "ns1.test"],
    [{ t: "bytes" }, "01ff", "01 ff"],
    [{ t: "ip6" }, `0001${"00".repeat(12)}0a02`, "1:0:0:0:0:0:0:a02"],
  ])("%j %s", (ed, hex, shown) => {
    expect(fieldText(fromHex(hex), ed, 0, hex.length / 2)).toBe(shown);
  });
});

describe("the other base", () => {
  it("turns numbers and flag names into each other's digits", () => {
    const word: EditDescriptor = { t: "num" };
    expect(rebase(word, 2, "2048", true)).toBe("0x0800");
    expect(rebase(word, 2, "0x0800", false)).toBe("2048");
    expect(rebase(FLAGS, 2, "SYN ACK", true)).toBe("0x012");
    expect(rebase(word, 2, "abc", true)).toBeNull();
    expect([isFlagNames(FLAGS, "ECE"), isFlagNames(FLAGS, " "), isFlagNames(word, "ECE")]).toEqual([
      true,
      false,
      false,
    ]);
  });
});
