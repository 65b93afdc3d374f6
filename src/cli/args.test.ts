/*
 * Pins down how a command line splits into words and options, and what the option readers make of
 * the texts. The table sends whole lines through `parse`, and the later tests hand its options, or
 * a Map built by hand, to the readers. No unit is involved. A reader shows a bad value in one of
 * two ways, and both are checked: it returns undefined, or it throws through `die`.
 */
import { expect, test } from "vitest";
import { decimalOf, given, hexBytes, inRange, numberOf, onOff, parse, portOf } from "./args.ts";

const read = (line: string) => {
  const { words, opts } = parse(line.split(" "));
  return { words, opts: Object.fromEntries(opts) };
};

// What follows an option decides whether it is eaten. `--offset -4 -5` takes -4, since only a word
// with two dashes is held off, and leaves -5 as a word; `-d` takes even `--json`. A switch takes
// nothing but an on or off word, so `maybe` stays a word. Of a repeated option the last one wins.
test.each<[string, string[], Record<string, string | true>]>([
  ["list help", ["list", "help"], {}],
  ["pktgen load --file a.json -p b", ["pktgen", "load"], { file: "a.json", port: "b" }],
  ["x --file=a=b --file", ["x"], { file: true }],
  ["x --file=a=b", ["x"], { file: "a=b" }],
  ["x --gap --json", ["x"], { gap: true, json: true }],
  ["x --offset -4 -5", ["x", "-5"], { offset: "-4" }],
  ["x -d --json", ["x"], { device: "--json" }],
  ["x -d", ["x"], { device: true }],
  ["x --inline off --loopback", ["x"], { inline: "off", loopback: true }],
  ["x --inline maybe", ["x", "maybe"], { inline: true }],
  ["x --inline=maybe --save on", ["x", "on"], { inline: "maybe", save: true }],
])("%s", (line, words, opts) => {
  expect(read(line)).toEqual({ words, opts });
});

test("a presence option with an empty value was not given", () => {
  expect(given(parse(["--json=no"]).opts, "json")).toBe(true);
  expect(given(parse(["--json="]).opts, "json")).toBe(false);
});

test("option values become what they say or nothing", () => {
  const numbers = ["0x10", " 42 ", "-3", "1.5", "1e3", "-0x10", "", "0b101", "0o17"];
  const values = [16, 42, -3, undefined, undefined, undefined, undefined, 5, 15];
  expect(numbers.map((text) => numberOf(text))).toEqual(values);
  // This value lies beyond what a number holds exactly; the wide form keeps every bit.
  expect(numberOf("0xffffffffffffffff", true)).toBe(0xffffffffffffffffn);
  expect(numberOf(true)).toBeUndefined();
  expect(hexBytes("00:11-22 33")).toEqual(Buffer.of(0, 0x11, 0x22, 0x33));
  expect([hexBytes("abc"), hexBytes("0g"), hexBytes(""), hexBytes(true)]).toEqual(
    new Array(4).fill(undefined),
  );
  expect(["Yes", true, "0", undefined].map((value) => onOff(value as string))).toEqual([
    1,
    1,
    0,
    undefined,
  ]);
  expect(() => onOff("maybe")).toThrow('expected on or off, got "maybe"');
  expect(["B", "1", "a", "x"].map((port) => portOf(new Map([["port", port]])))).toEqual([
    1, 1, 0, 0,
  ]);
  expect(() => portOf(new Map([["port", "x"]]), true)).toThrow("--port takes A or B");
  expect(["-2.5", " 1e3 ", "", "1,5", true].map((value) => decimalOf(value as string))).toEqual([
    -2.5,
    1000,
    undefined,
    undefined,
    undefined,
  ]);
});

test("a number out of its range ends the run with the option's message", () => {
  // `--length` finds another option behind it and so holds true: present, but without an integer,
  // which ends the run instead of counting as absent.
  const { opts } = parse(["--gap=9", "--length", "--count=ten"]);
  expect(inRange(opts, "gap", 0, 9)).toBe(9);
  expect(inRange(opts, "vlan", 0, 9)).toBeUndefined();
  expect(() => inRange(opts, "gap", 0, 8)).toThrow("--gap takes 0 to 8");
  expect(() => inRange(opts, "length", 0, 8)).toThrow("--length takes 0 to 8");
  expect(() => inRange(opts, "count", 0, 8, "a count of 0 to 8")).toThrow("a count of 0 to 8");
});
