/*
 * Checks how a mask becomes a list of capabilities, with the device library's legend replaced by a
 * mock, and how bits are tested.
 */
import { expect, test, vi } from "vitest";
import * as capture from "../main/capture.ts";
import { CAPS, capsOf, has } from "./caps.ts";

vi.mock("../main/capture.ts", () => ({ optionLegend: vi.fn() }));

test("names the capabilities in the library's words, or else in our own", () => {
  const legend = vi.mocked(capture.optionLegend).mockReturnValue(null);
  // Bit 40 has no entry in the list and so drops out, while 0x41 yields 0x01 and 0x40.
  expect(
    capsOf(0x41n | (1n << 40n))
      .filter((cap) => cap.present)
      .map((cap) => cap.key),
  ).toEqual(["basic", "sfp"]);
  expect(capsOf(0)).toHaveLength(CAPS.length);
  const later = { key: "later", bit: 0x1000, label: "Later", description: "A newer bit" };
  legend.mockReturnValue([later]);
  expect(capsOf(0x1000)).toEqual([{ ...later, present: true }]);
});

test("has a capability only with all of its bits", () => {
  // 0x48 shares 0x40 with the mask but lacks 0x08, and a partial match counts as none.
  expect([0x40, 0x44, 0x48].map((bit) => has(0x45, bit))).toEqual([true, true, false]);
  expect(has(0x45n, 0x40)).toBe(true);
});
