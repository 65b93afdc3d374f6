/*
 * Pins down the exact texts that the tool prints, from single numbers and field names up to whole
 * records. The records go through `render` with the vocabularies of `labels.ts`, so a changed
 * label or word shows up here as well. No unit is needed: the input is made up in each test.
 */
import { expect, test } from "vitest";
import { DISK_CAPTURE, humanise, TIMING } from "./labels.ts";
import { fixed, harmless, hexdump, jsonText, num } from "./output.ts";
import { render } from "./render.ts";

test("numbers read the same on every machine", () => {
  // 0.00049 vanishes because the format keeps three decimals at most, and -0 gets no minus sign.
  expect([1234567, -1234.5, 0.00049, -0, 2n ** 53n].map(num)).toEqual([
    "1,234,567",
    "-1,234.5",
    "0",
    "0",
    "9,007,199,254,740,992",
  ]);
  // -0.001 becomes "-0.00" first, which equals zero as a number, so the sign is dropped; -0.93
  // keeps its own.
  expect([fixed(-0.001, 2), fixed(-0.93, 2)]).toEqual(["0.00", "-0.93"]);
});

test("a text from outside gives the terminal no orders", () => {
  expect(harmless("a\tb\r\n\x1b[2J\x9b1mü")).toBe("a\tb\ufffd\n\ufffd[2J\ufffd1mü");
});

test("a dump shows addresses, bytes and characters", () => {
  // The cut at 20 bytes leaves a second row of four. Their 11 characters are padded to 48 and one
  // space follows, hence the 38 spaces before the text column.
  const bytes = Buffer.from("Kelvane\0 sixteen twenty", "latin1").subarray(0, 20);
  expect(hexdump(bytes, 0x100)).toEqual([
    "0100  4b 65 6c 76 61 6e 65 00 20 73 69 78 74 65 65 6e  Kelvane. sixteen",
    `0110  20 74 77 65${" ".repeat(38)} twe`,
  ]);
});

test("a JSON answer writes 64-bit integers and bytes as texts", () => {
  const record = {
    ...{ mask: 2n ** 63n, data: Buffer.of(0, 255), none: null, list: [1n] },
    figures: [5.199999999999999, 0.30000000000000004, 0.1234567890123456, 2 ** 53 - 1],
  };
  // 0.1234567890123456 stays whole: rounding to 15 digits makes it only one character shorter, and
  // more than three are needed to count as a remainder of computing.
  expect(JSON.parse(jsonText(record))).toEqual({
    mask: "9223372036854775808",
    data: "00ff",
    none: null,
    list: ["1"],
    figures: [5.2, 0.3, 0.1234567890123456, 2 ** 53 - 1],
  });
});

test("field names become words", () => {
  const names = ["tempC", "vccintMin", "_1000_FullDuplex", "KeepCRC32Field", "GPSPPS", "__a_b"];
  expect(names.map(humanise)).toEqual([
    "Temp C",
    "Vccint Min",
    "1000 Full Duplex",
    "Keep CRC32 Field",
    "GPSPPS",
    "A b",
  ]);
  expect(["lpEeeAble", "PHYRegisters", "usb_mode", "Voltage2V4"].map(humanise)).toEqual([
    "Lp Eee Able",
    "PHY Registers",
    "Usb mode",
    "Voltage 2 V4",
  ]);
});

test("a record prints field by field, with the words of its values", () => {
  const status = { running: false, bytesWritten: 1234567, error: -13 };
  expect(render(DISK_CAPTURE, status)).toEqual([
    "\tCapture Is Running : no",
    "\tTotal bytes written to disk : 1,234,567",
    "\tLast direct capture error : Again",
  ]);
  // A code without a word prints as its number, so an unknown error is still visible.
  expect(render(DISK_CAPTURE, { error: -99 })).toEqual(["\tLast direct capture error : -99"]);
  const timing = { boardState: 2, deviation: 12.3456, gpsTime: { hour: 5, year: 2026 } };
  expect(render(TIMING, timing)).toEqual([
    "\tTiming board state : Locked",
    "\tDeviation : 12.346",
    "\tCurrent GPS Time :",
    "\t\tHour : 5",
    "\t\tYear : 2026",
  ]);
  expect(render({}, { ports: [{ state: 3 }, { state: 4 }] })).toEqual([
    "\tPorts :",
    "\t\tPort A :",
    "\t\t\tState : 3",
    "\t\tPort B :",
    "\t\t\tState : 4",
  ]);
});
