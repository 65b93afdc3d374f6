import { describe, expect, it } from "vitest";
import { configRead, configWrite, type ListedFrame } from "../pktgen.ts";

const plain: ListedFrame = {
  data: Buffer.from("00ff10", "hex"),
  tsNs: 0n,
  preamble: 0,
  gapWords: 0,
  gapMaxWords: 0,
  badFcs: false,
  srcMode: 0,
  dstMode: 0,
  srcOffset: 0,
  dstOffset: 0,
  ck1Offset: 0,
  ck2Offset: 0,
  sportMode: 0,
  dportMode: 0,
  sportOffset: 0,
  dportOffset: 0,
  port: 0,
};
const list = { gap: 1500, count: 7, captureGaps: true, manager: null };

describe("a list written and read again", () => {
  it("is the same, its time stamps to the nanosecond", () => {
    const frames: ListedFrame[] = [
      plain,
      { ...plain, tsNs: 1_798_606_800_123_456_789n, gapWords: 5, gapMaxWords: 9, port: 1 },
      { ...plain, badFcs: true, srcMode: 1, srcOffset: 26, ck1Offset: 24, ck2Offset: 40 },
      { ...plain, dportMode: 3, dportOffset: 36, ck2Offset: 40 },
    ];
    const config = { ...list, manager: { profile: [{ words: 'a "timestampNs": 5' }] }, frames };
    expect(configRead(configWrite(config))).toEqual(config);
    expect(configRead(`\uFEFF${configWrite(config)}`)).toEqual(config); // as some editors save it
  });

  it("is laid out for other readers", () => {
    const raw = { ...plain, preamble: 2, badFcs: true, srcMode: 3, srcOffset: 26 };
    const text = configWrite({
      ...list,
      gap: -1,
      manager: { a: [1] },
      frames: [{ ...plain, tsNs: 5n, port: 1 }, raw, plain],
    });
    expect(text).toBe(`{
  "format": "kelvane-pktgen10g",
  "version": 1,
  "gap": 4294967295,
  "count": 7,
  "captureGaps": true,
  "manager": {"a":[1]},
  "frames": [
    { "data": "00ff10", "timestampNs": 5, "port": "B" },
    { "data": "00ff10", "preamble": 2, "srcOffset": 26 },
    { "data": "00ff10" }
  ]
}
`);
    expect(configRead(text)?.frames[1]).toEqual({ ...raw, badFcs: false, srcMode: 0 });
  });
});

const file = (more: object, ...frames: unknown[]) => JSON.stringify({ frames, ...more });

it("reads what scripts write, and steps over what it does not know", () => {
  const row = { data: "00FF10", srcMode: "increment", dstMode: 7, sportMode: "Increment", x: 1 };
  const gaps = { gap: -3, gapMax: 1e12 };
  const read = configRead(file({ later: true, manager: [1] }, { ...row, ...gaps, port: "b" }));
  expect(read).toEqual({
    ...{ gap: 0, count: 0, captureGaps: false, manager: null },
    frames: [{ ...plain, srcMode: 1, dstMode: 3, gapMaxWords: 2 ** 36 - 1 }],
  });
});

it.each([
  ["no JSON", "{"],
  ["null", "null"],
  ["a list", "[]"],
  ["another format", file({ format: "other" }, { data: "00" })],
  ["a later version", file({ version: 2 }, { data: "00" })],
  ["no frames", file({})],
  ["too many frames", file({}, ...Array(256).fill({ data: "00" }))],
  ["a row that is no record", file({}, { data: "00" }, null)],
  ["no data", file({}, { data: "" })],
  ["half a byte", file({}, { data: "000" })],
  ["a frame longer than the unit takes", file({}, { data: "00".repeat(16384) })],
  ["a preamble longer than its frame", file({}, { data: "0000", preamble: 8 })],
  ["a time stamp in words", file({}, { data: "00", timestampNs: "now" })],
  ["a prefix", file({}, { data: "0x00" })],
  ["a blank", file({}, { data: "00 00 " })],
])("refuses %s", (_, text) => {
  expect(configRead(text)).toBeNull();
});

it("takes 255 frames", () => {
  expect(configRead(file({}, ...Array(255).fill({ data: "00" })))?.frames).toHaveLength(255);
});
