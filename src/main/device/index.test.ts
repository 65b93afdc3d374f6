import { beforeAll, expect, test, vi } from "vitest";
import { simSet } from "../../../sim/control.ts";
import * as device from "./index.ts";

let units: Map<string, device.Device>;

beforeAll(async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const manager = new device.Manager();
  // The library lists nothing while it still asks the driver.
  const found = await vi.waitUntil(() => {
    const listed = manager.list();
    return listed.length > 0 && listed;
  }, 10_000);
  units = new Map(found.map((unit) => [device.mac(unit)?.slice(-2) ?? "", unit]));
});

function unit(lastMacByte: string): device.Device {
  const found = units.get(lastMacByte);
  if (!found) throw new Error(`no unit ${lastMacByte}`);
  return found;
}

test("every unit tells who it is", () => {
  expect(unit("10").info).toEqual({
    name: "Kelvane Heron+",
    model: "Kelvane Heron+",
    variant: null,
    type: 12,
    sfp: true,
    tenG: true,
    gps: true,
    portMap: [1, 0],
  });
  expect(unit("10").id).toBe(0);
  expect(unit("40").info).toMatchObject({ name: "Kelvane Wren v7", variant: "v7", tenG: false });
});

test("settings written to a unit are read back", () => {
  const tap = unit("10");
  expect(device.setTypeFilter(tap, { valid: true, tcp: true })).toBe(true);
  expect(device.typeFilter(tap)).toMatchObject({ valid: true, tcp: true, udp: false });

  const filter = { ...device.unpackFieldRec(new Uint8Array(64)), flags: 0x82, vlanId: 0x1005 };
  expect(device.setFieldFilter(tap, { ...filter, enabled: true })).toBe(true);
  expect(device.fieldFilter(tap)).toEqual({ ...filter, enabled: true, vlanId: 5 });

  expect(device.setDpi(tap, Uint8Array.of(1, 2), 3, true)).toBe(true);
  expect(device.dpi(tap)).toMatchObject({ mask: 3, enabled: true });

  expect(device.eepromWrite(tap, 0x10, Uint8Array.of(0xab, 0xcd))).toBe(true);
  expect([...(device.eepromRead(tap, 0x0f, 4) ?? [])].slice(1, 3)).toEqual([0xab, 0xcd]);
  expect(device.featureMask(tap, 0x20)).toBe(true);
  expect((device.fpgaPeek(tap, 0x120)?.[0] ?? 0) & 0x20).toBe(0x20);
});

test("the readings of a 10 Gb/s unit and of a copper one", () => {
  const tap = unit("10");
  expect(device.speedMode(tap)).toEqual([expect.any(Boolean), expect.any(Boolean)]);
  expect(device.sfpModule(tap, 0)).toMatchObject({ present: true, ccBaseOk: true, ccExtOk: true });
  expect(device.sfpDom(tap, 0)?.vccV).toBeCloseTo(3.3, 0);
  expect(device.xadc(tap)?.tempC).toBeGreaterThan(10);
  expect(device.usbMode(tap)).toBe(3);

  const copper = unit("40");
  expect(device.links(copper)).toMatchObject({ a: true, rj45: [{ speed: 2 }, {}] });
  expect(device.counters(copper)?.counters).toHaveLength(16);
  expect(device.sfpModule(copper, 0)).toBeNull();
  expect(device.speedMode(copper)).toBeNull();
});

test("a module that leaves its calibration to the reader tells no raw values", () => {
  const tap = unit("10");
  simSet("tap", "a0.b.5c", "58");
  expect(device.sfpDom(tap, 1)).toBeNull();
  simSet("tap", "a2.b.58", "00800000");
  expect(device.sfpDom(tap, 1)?.vccV).toBeCloseTo(1.65, 1);
});

test("the window's calls are looked up in a table of their own", () => {
  expect(device.OPERATIONS.size).toBe(37);
  expect(device.OPERATIONS.get("constructor")).toBeUndefined();
  expect(device.OPERATIONS.get("fpgaPeek")?.(unit("10"), 2, 2)).toHaveLength(2);
});
