import { expect, test } from "vitest";
import type { ControlDevice } from "./driver/control.ts";
import {
  eepromErase,
  eepromEraseConfig,
  eepromWrite,
  featureMask,
  fpgaPeek,
  links,
} from "./registers.ts";
import { FakeUnit } from "./testing.ts";

test("a function bit is written only when it changes, beside the bits of others", () => {
  const unit = new FakeUnit();
  unit.registers.set(0x120, 0x23);
  expect(featureMask(unit.device, 4)).toBe(true);
  expect(unit.taken()).toEqual(["read 120", "write 120 27"]);
  expect(featureMask(unit.device, 0, 8)).toBe(true);
  expect(unit.taken()).toEqual(["read 120"]);
  unit.refused = ["read 120"];
  expect(featureMask(unit.device, 0x20)).toBe(false);
  expect(unit.taken()).toEqual(["read 120"]);
});

test("erasing the EEPROM keeps the type record unless all of it goes, and stops at a refusal", () => {
  const unit = new FakeUnit();
  expect(eepromEraseConfig(unit.device)).toBe(true);
  const pages = (...lengths: number[]) =>
    lengths.map((length, page) => `tunnel f55a${["00", "20", "40", "60"][page]}000000 ${length}`);
  expect(unit.taken()).toEqual(pages(32, 32, 32, 28));
  expect(eepromErase(unit.device)).toBe(true);
  expect(unit.taken()).toEqual(pages(32, 32, 32, 32));
  unit.refused = ["tunnel f55a20"];
  expect(eepromErase(unit.device)).toBe(false);
  expect(unit.taken()).toEqual(pages(32, 32));
});

test("an EEPROM write that would wrap onto the settings is refused", () => {
  const unit = new FakeUnit();
  const write = (offset: number, length: number) =>
    eepromWrite(unit.device, offset, new Uint8Array(length));
  expect([write(-1, 1), write(256, 1), write(0xfa, 7), write(0, 0)]).toEqual(
    new Array(4).fill(false),
  );
  expect(unit.taken()).toEqual([]);
  expect(write(0xfa, 6)).toBe(true);
});

test("registers read as numbers", () => {
  const unit = new FakeUnit();
  unit.registers.set(0x3, 7);
  expect(fpgaPeek(unit.device, 2, 2)).toEqual([0, 7]);
});

type LinkStatus = ReturnType<ControlDevice["linkStatusOf"]>;

const none = { rj45: null, phy: null, sfp: null };
const copper = (speed: number) => ({ mode: 1, speed, duplex: 0 });
const cage = (linkValid: boolean, linkUp: boolean) => ({
  present: true,
  mode: 1,
  linkValid,
  linkUp,
  nominalRate: 10300,
});

test.each<[string, LinkStatus, unknown]>([
  ["no answer", null, null],
  ["no ports", none, null],
  [
    "copper",
    { ...none, rj45: [copper(2), copper(5)] },
    {
      raw: 0,
      a: true,
      b: false,
      rj45: [
        { speed: 2, duplex: 0 },
        { speed: 5, duplex: 0 },
      ],
    },
  ],
  ["cages", { ...none, sfp: [cage(true, false), cage(true, true)] }, { raw: 0, a: false, b: true }],
  [
    "port B not valid",
    { ...none, sfp: [cage(true, true), cage(false, true)] },
    { raw: 0, a: true, b: false },
  ],
  ["port A not valid", { ...none, sfp: [cage(false, true), cage(true, true)] }, null],
])("links: %s", (_, status, expected) => {
  const unit = new FakeUnit({ linkStatusOf: () => status });
  expect(links(unit.device)).toEqual(expected);
});
