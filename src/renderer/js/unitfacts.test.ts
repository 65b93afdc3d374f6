/** What the window concludes from a unit's info record and readings. */

import { afterEach, expect, it, vi } from "vitest";
import type { PortIndex } from "../../core/shared/ports.ts";
import { adoptLegend, has, isSpe, notGenerator, OPT } from "./opts.ts";
import { cmpVersion, driverHas, shortfalls } from "./requires.ts";
import { bitsText, portDuplex, portRateBps, portSpeed, shortModel } from "./ui/units.ts";

// Gives console.warn back after the test that silences it.
afterEach(() => vi.restoreAllMocks());

it("takes the library's value of a capability bit, once", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const entry = (key: string, bit: number) => ({ key, bit, label: "", description: "" });
  const legend = [entry("sfp", 0x80), entry("basic", 1), entry("teleport", 2)];
  adoptLegend(legend);
  adoptLegend(legend);
  adoptLegend(null);
  // Three calls, one warning: the second finds SFP already at 0x80, and neither the unknown
  // "teleport" nor a null legend adds another.
  expect(warn.mock.calls).toEqual([
    ["[opts] SFP was 0x40, the library says 0x80 - taking the library's"],
  ]);
  expect([has({ opts: 0x80 }, OPT.SFP), has({ opts: 0x40 }, OPT.SFP)]).toEqual([true, false]);
  // adoptLegend writes into the shared OPT object, which restoring mocks does not undo, so the
  // tests below need the old value put back here.
  OPT.SFP = 0x40;
});

it("tells the kinds of unit apart", () => {
  const { CABLE_DIAG, PHY_VSC8502 } = OPT;
  expect([CABLE_DIAG, CABLE_DIAG | PHY_VSC8502, 0].map((opts) => isSpe({ opts }))).toEqual([
    true,
    false,
    false,
  ]);
  // A missing unit or record has no capability, yet counts as not a generator.
  expect([has(null, OPT.BASIC), has({}, OPT.BASIC), notGenerator(null)]).toEqual([
    false,
    false,
    true,
  ]);
  expect(notGenerator({ fpgaKind: "generator" })).toBe(false);
  // "Kelvane Heron+" contains "Heron" too, so the order of the badges decides. The last two names
  // match no badge and fall back to "Wren".
  const names = ["Kelvane Heron+", "Kelvane Heron", "Kelvane Wren+", "Kelvane Wren", "Tessel"];
  expect(names.map((name) => shortModel({ name }))).toEqual([
    "Heron+",
    "Heron",
    "Wren+",
    "Wren",
    "Wren",
  ]);
});

it.each([
  [{ firmware: "0.2.5.9", driver: "1.4.9.0" }, ["SW firmware", "driver"]],
  [{ firmware: "0.2.5.17", apiVersion: "2.6.2.0", driver: "1.13.0" }, []],
  [{ firmware: null, apiVersion: null, driver: null, fpga: null, sfp: true }, []],
  [{ fpga: 330, sfp: true }, ["HW firmware"]],
  [{ fpga: 330, sfp: false }, []],
  [{ fpga: 0, sfp: false }, ["HW firmware"]],
])("judges %j", (device, what) => {
  expect(shortfalls(device).map((shortfall) => shortfall.what)).toEqual(what);
});

it("compares versions as numbers and words shortfalls", () => {
  // Parts left out count as zero.
  expect([cmpVersion("1.4", "1.4.0.0"), cmpVersion("1.4.9.0", "1.4.17.0")]).toEqual([0, -1]);
  expect(cmpVersion("1.4.18b", null)).toBe(1);
  expect(shortfalls({ fpga: 99, sfp: true })).toEqual([
    { what: "HW firmware", have: "0099", want: "0332" },
  ]);
  // An unknown driver gives null rather than false, so callers can tell the two apart.
  const drivers = ["1.4.18.0", "1.4.17.0", null];
  expect(drivers.map((driver) => driverHas({ driver }, "captureMetadata"))).toEqual([
    true,
    false,
    null,
  ]);
  // A feature that has no requirement counts as present, even without a unit.
  expect(driverHas(null, "telepathy")).toBe(true);
});

it("says how fast a port runs only when something said so", () => {
  const copper = (speed: number, duplex = 0) => ({ speed, duplex });
  const both = (reading: Parameters<typeof portSpeed>[0]) =>
    ([0, 1] as PortIndex[]).map((p) => [
      portSpeed(reading, p),
      portDuplex(reading, p),
      portRateBps(reading, p),
    ]);
  // Speed code 5 is in neither table: speed and duplex become null, while the rate falls through
  // to 1.25e9 because a counter needs some scale.
  expect(both({ rj45: [copper(2, 1), copper(5)] })).toEqual([
    ["1 Gb/s", "HDX", 125e6],
    [null, null, 1.25e9],
  ]);
  expect(both({ speedMode: [false, true] })).toEqual([
    ["10 Gb/s", null, 1.25e9],
    ["1 Gb/s", null, 125e6],
  ]);
  expect(both({})[0]).toEqual([null, null, 1.25e9]);
  // The unit is chosen before rounding, so 999.6 stays in b/s and shows as 1000.
  expect([1.5e9, 12345678, 1000, 999.6].map(bitsText)).toEqual([
    "1.5 Gb/s",
    "12.3 Mb/s",
    "1.0 Kb/s",
    "1000 b/s",
  ]);
});
