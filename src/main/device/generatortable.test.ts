import { expect, test } from "vitest";
import type { GeneratorDescriptor } from "../capture.ts";
import { encodeTable, type GeneratorTable } from "./generatortable.ts";

const frame = (length: number, more: Partial<GeneratorDescriptor> = {}): GeneratorDescriptor => ({
  data: Uint8Array.from({ length }, (_, i) => i + 1),
  ...more,
});

function encode(...rows: GeneratorDescriptor[]): GeneratorTable {
  const table = encodeTable(rows);
  if (!table) throw new Error("refused");
  return table;
}

const hex = (bytes: Uint8Array, from = 0, to = bytes.length) =>
  Buffer.from(bytes.subarray(from, to)).toString("hex");

test("frames lie on word borders, short ones padded, and a zero descriptor ends the table", () => {
  const table = encode(frame(40), frame(61), frame(64, { port: 1 }));
  expect(table.frames.length).toBe(64 + 64 + 64);
  expect(hex(table.frames, 38, 66)).toBe(`2728${"00".repeat(24)}0102`);
  expect(hex(table.descriptors)).toBe(
    `${"3c80000000000000"}${"3d80080000000000"}${"4080104000000000"}${"00".repeat(8)}`,
  );
  expect(table.gapMaxima).toBeNull();
  expect(encode(...new Array(255).fill(frame(60))).descriptors.length).toBe(2048);
});

test("gaps carry 35 bits, and their maxima appear with the first random one", () => {
  const gapWords = 2 ** 33 + 5;
  expect(hex(encode(frame(60, { gapWords })).descriptors, 3, 8)).toBe("1005000000");
  expect(hex(encode(frame(60, { gapWords: 2 ** 40 })).descriptors, 3, 8)).toBe("38ffffffff");
  expect(encode(frame(60, { gapWords: 9, gapMaxWords: 9 })).gapMaxima).toBeNull();

  const random = encode(
    frame(60, { gapWords: 9 }),
    frame(60, { gapWords: 9, gapMaxWords: 2 ** 33 }),
  );
  expect(random.descriptors[1]).toBe(0x80);
  expect(random.descriptors[9]).toBe(0xc0);
  expect(hex(random.gapMaxima ?? new Uint8Array())).toBe("00000000ffffffff");
});

test("changing fields go into the modifier record with the values they start from", () => {
  const { modifiers } = encode(
    frame(300, {
      srcMode: 1,
      srcOffset: 26,
      dstMode: 3,
      dstOffset: 270,
      dportMode: 2,
      dportOffset: 36,
      sportOffset: 34,
      ck1Offset: 24,
      ck2Offset: 40,
      badFcs: true,
    }),
  );
  const places = "1a400ec118402800";
  const addresses = "1e1d1c1b1211100f";
  const ports = "0000248000002625";
  expect(hex(modifiers)).toBe(places + addresses + ports + "00".repeat(8));
});

test("a raw frame keeps its length and nothing in it changes", () => {
  const raw = frame(16, { rawPreamble: 8, srcMode: 3, srcOffset: 3, badFcs: true, ck2Offset: 5 });
  const { descriptors, modifiers } = encode(raw);
  expect(hex(descriptors, 0, 8)).toBe("1080008000000000");
  expect(hex(modifiers)).toBe("00".repeat(32));
});

test.each<[string, GeneratorDescriptor[]]>([
  ["no data", [frame(0)]],
  ["a raw frame under 16 bytes", [frame(15, { rawPreamble: 8 })]],
  ["an odd offset", [frame(60, { srcMode: 1, srcOffset: 27 })]],
  ["an offset of 0", [frame(60, { srcMode: 1 })]],
  ["an address past the end", [frame(60, { dstMode: 1, dstOffset: 58 })]],
  ["a port past the end, in the padding", [frame(40, { sportMode: 1, sportOffset: 40 })]],
  ["a checksum past the end", [frame(60, { sportMode: 1, sportOffset: 34, ck2Offset: 60 })]],
  ["more than the frame memory holds", [frame(16000), frame(400)]],
])("refuses %s", (_, rows) => {
  expect(encodeTable(rows)).toBeNull();
});
