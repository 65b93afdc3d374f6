/*
 * Checks that typed addresses and byte patterns become the arrays a unit compares, that they turn
 * back into text, and that filters which compare the same things normalise to the same record. The
 * functions are called with literal values, so no test needs a unit or the result of another test.
 * The last test ties the page's table of packet types to the shared bit table: a type added to one
 * alone fails there.
 */
import { expect, it } from "vitest";
import { TYPE_BITS } from "../../../../core/shared/filters.ts";
import {
  dpiOf,
  ipText,
  macText,
  normDpi,
  normField,
  parseIp,
  parseMac,
  parsePattern,
  patternOf,
  patternText,
} from "./parse.ts";
import { TYPE_GROUPS } from "./typegroups.ts";

const zeros = (count: number) => new Array(count).fill(0);

it("reads addresses into the unit's order, and shows them again", () => {
  // The last typed byte comes first. The second spelling has a lone "c", which must read as 0c.
  const mac = [0xff, 0xee, 0xdd, 0x0c, 0xbb, 0xaa];
  expect([parseMac("AA-bb-0C-dd-ee-ff"), parseMac("aa:bb:c:dd:ee:ff")]).toEqual([mac, mac]);
  expect(macText(mac)).toBe("aa:bb:0c:dd:ee:ff");

  const v4 = [2, 1, 168, 192, ...zeros(12)];
  expect([parseIp(" 192.168.1.2 ", false), ipText(v4, false)]).toEqual([v4, "192.168.1.2"]);

  // Each group is swapped within itself: 2001 becomes 01 20, and the final 1 becomes 01 00.
  const v6 = [0x01, 0x20, 0xb8, 0x0d, ...zeros(10), 0x01, 0x00];
  expect([parseIp("2001:db8::1", true), ipText(v6, true)]).toEqual([v6, "2001:db8:0:0:0:0:0:1"]);
});

it.each([
  [parseMac, ["", "aa:bb:cc:dd:ee", "aa:bb:cc:dd:ee:100", "aa:bb:cc:dd:ee:fg"]],
  [(text: string) => parseIp(text, false), ["", "10.0.0", "10.0.0.256", "10.0.0.-1", "::1"]],
  [(text: string) => parseIp(text, true), ["", "1:2:3", "1::2::3", "12345::", "10.0.0.5"]],
  [parsePattern, ["4g", "414", "41 4243a"]],
])("refuses what is no address or pattern (%#)", (parse, texts) => {
  expect(texts.map((text) => parse(text))).toEqual(texts.map(() => null));
});

it("a pattern is as long as its mask, zeros included", () => {
  // Splits into 0, 50, 56 and 00, so four bytes give the mask 2 ** 4 - 1 = 0xf.
  const bytes = parsePattern("0 5056 00");
  expect(bytes && patternText(bytes)).toBe("00 50 56 00");
  const filter = dpiOf(bytes as Uint8Array, true);
  expect(filter.mask).toBe(0xf);
  expect(patternText(patternOf(filter))).toBe("00 50 56 00");
  expect(patternText(patternOf({ ...filter, mask: 0 }))).toBe("");
  expect(dpiOf(parsePattern("41 ".repeat(20)) as Uint8Array, true).mask).toBe(0xffff);
  // Mask 0x3 covers 00 50 only, so the 56 behind it is blanked.
  expect(normDpi({ ...filter, mask: 0x3 })).toEqual({ ...dpiOf(Uint8Array.of(0, 0x50), true) });
});

it("fields that are not compared make no difference", () => {
  const blank = {
    ...{ enabled: true, flags: 0, mode: 0, dstPort: 0, srcPort: 0, vlanId: 0 },
    ...{ dstMac: zeros(6), srcMac: zeros(6), dstIp: zeros(16), srcIp: zeros(16) },
  };
  const left = { ...blank, dstMac: [1, 2], srcIp: [5, 0, 0, 10], dstPort: 80, vlanId: 7 };
  expect(normField(left)).toEqual(blank);
  // Here 0x90 keeps the source address and the VLAN, while port 80 is still blanked.
  expect(normField({ ...left, flags: 0x90 })).toEqual({
    ...{ ...blank, flags: 0x90, vlanId: 7 },
    srcIp: [5, 0, 0, 10, ...zeros(12)],
  });
});

it("every packet type has one chip", () => {
  const shown = TYPE_GROUPS.flatMap(({ types }) => types.map(({ name }) => name));
  // "valid" is added by hand because its chip stands outside the groups. A name listed twice would
  // fail, too.
  expect(["valid", ...shown].sort()).toEqual(Object.keys(TYPE_BITS).sort());
});
