/*
 * Checks how ports, cables and modules of the simulated units act on each other. The tests change
 * one end through the control functions and read the result through the capture binding, often at
 * the other end. Links go down at once but return after a delay, so the tests wait only for the
 * way up. The wiring is rewritten freely, which is why the fleet is reset and plugged before each
 * test.
 */
import { beforeEach, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simAdd, simGet, simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf } from "./testing.ts";

/**
 * A copper port reports its speed as a code; codes below this one stand for a link.
 */
const DOWN = 5;

/** Whether each port of a unit has a link, in the unit's own words. */
function links(name: string): boolean[] {
  // A unit answers with either SFP or copper ports. Without a status the result is an empty list,
  // which matches no expected pair.
  const status = capture.linkStatus(handleOf(name));
  if (status?.sfp) return status.sfp.map((port) => port.linkUp);
  return (status?.rj45 ?? []).map((port) => port.speed < DOWN);
}

beforeEach(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

test("both ends of a wire agree, whatever breaks it", async () => {
  const breaks: [string, () => void, () => void][] = [
    ["an order", () => simSet("gen", "link.a", "down"), () => simSet("gen", "link.a", "auto")],
    ["a module", () => simSet("gen", "module.a", "none"), () => simSet("gen", "module.a", "sr")],
    ["no wire", () => simSet("gen", "wire.a", "none"), () => simSet("gen", "wire.a", "tap.a")],
    ["no power", () => power(0), () => power(1)],
    ["other rates", () => simSet("gen", "rate.a", "1g"), () => simSet("gen", "rate.a", "10g")],
  ];
  // The closures above name this constant before it exists, which works because none of them runs
  // until the loop below.
  const power = (on: number) => capture.setPortPower(handleOf("gen"), 0, on === 1);
  for (const [what, cut, mend] of breaks) {
    cut();
    // Only the pair of A ports was cut, so both B ports have to keep their link.
    expect([links("tap"), links("gen")], what).toEqual([
      [false, true],
      [false, true],
    ]);
    mend();
    // Only tap is waited for; gen is then read once, so the two ends must come up together.
    await until(() => links("tap")[0] === true);
    expect(links("gen"), what).toEqual([true, true]);
  }
  simUnplug("gen");
  // Both cables of tap lead to gen, so both of its links go with it.
  expect(links("tap")).toEqual([false, false]);
});

test("a cable belongs to two ports at most", () => {
  // The new cable pushes out two old ones: loop.a was joined to loop.b and tap.a to gen.a, so
  // loop.b and gen.a are left with none.
  simSet("tap", "wire.a", "loop.a");
  expect(simGet("loop", "wire.a")).toBe("tap.a");
  expect([simGet("loop", "wire.b"), simGet("gen", "wire.a")]).toEqual(["none", "none"]);
  expect([links("tap"), links("gen"), links("loop")]).toEqual([
    [true, true],
    [false, true],
    [true, false],
  ]);
});

test("a reset unit gets its cables back, and an added one takes none from the others", () => {
  simSet("gen", "wire.a", "none");
  simReset("gen");
  expect([simGet("gen", "wire.a"), simGet("tap", "wire.a")]).toEqual(["tap.a", "gen.a"]);
  simAdd("loop2", "loop");
  simAdd("tap2", "tap");
  // A cable between two ports of the same unit is copied, with the new unit's own name in it. One
  // that leads to another unit is not, as its far end is taken.
  expect([simGet("loop2", "wire.a"), simGet("loop", "wire.a")]).toEqual(["loop2.b", "loop.b"]);
  expect([simGet("tap2", "wire.a"), simGet("tap", "wire.a")]).toEqual(["none", "gen.a"]);
  expect(simGet("tap2", "traffic.a")).toBe("lab");
});

test("copper ports settle on the best speed that both can do", async () => {
  const cu = handleOf("cu");
  const speeds = () => capture.linkStatus(cu)?.rj45?.map((port) => [port.speed, port.duplex]);
  const write = (a: object, b: object) => {
    // The present settings are read first and the changes laid over them, so fields that are not
    // named keep their values.
    const [one, other] = capture.portsSpeed(cu) ?? [];
    if (!one || !other) throw new Error("no speeds");
    return capture.setPortsSpeed(cu, [
      { ...one, ...a },
      { ...other, ...b },
    ]);
  };
  expect(speeds()).toEqual([
    [2, 0],
    [2, 0],
  ]);
  // With both full-duplex modes gone on one side, the pair moves from [2, 0] to [1, 1]: speed 1 at
  // half duplex is the best left in common.
  const slower = { _1000_FullDuplex: 0, _100_FullDuplex: 0 };
  expect(write(slower, {})).toBe(true);
  // A write drops the link on both ports while they negotiate again.
  expect(speeds()).toEqual([
    [DOWN, 0],
    [DOWN, 0],
  ]);
  await until(() => speeds()?.[0]?.[0] !== DOWN);
  expect(speeds()).toEqual([
    [1, 1],
    [1, 1],
  ]);

  // One side alone forced to a speed gives no link, and 1000BASE-T needs the negotiation.
  write({ ...slower, Autonegotiation: 0, _1000_FullDuplex: 1 }, {});
  // The mode does not take effect without negotiation, so it reads back as 0.
  expect(capture.portsSpeed(cu)?.[0]?._1000_FullDuplex).toBe(0);
  // Port B gets another partner and climbs back to speed 2, while A has lost its own and stays
  // down.
  simSet("cu", "wire.b", "out");
  await until(() => speeds()?.[1]?.[0] === 2);
  expect(speeds()?.[0]?.[0]).toBe(DOWN);
});

test("one blip is seen by one look only, an invalid state says nothing", () => {
  simSet("tap", "link.b", "blip");
  // Each call reads the status once, so the order matters: the first look uses up the blip and the
  // second finds the link up again.
  expect([links("tap"), links("tap")]).toEqual([
    [true, false],
    [true, true],
  ]);
  simSet("tap", "link.b", "invalid");
  expect(capture.linkStatus(handleOf("tap"))?.sfp?.map((port) => port.linkValid)).toEqual([
    true,
    false,
  ]);
});

test("the registers tell the links by pipe, port B first", () => {
  const tap = handleOf("tap");
  simSet("tap", "link.a", "down");
  // The mask ignores bits 2 and 3. In the remaining 0xf1, bit 0 is set for port B, which is up,
  // and bit 1 is clear for port A, which is down.
  expect((capture.fpgaRead(tap, 0x011d, 1)?.[0] ?? 0) & 0xf3).toBe(0xf1);
  simSet("tap", "rate.b", "1g");
  expect(capture.fpgaRead(tap, 0x0121, 1)?.[0]).toBe(0x01);
  expect([capture.speedMode10G(tap, 0), capture.speedMode10G(tap, 1)]).toEqual([false, true]);
});

test("module pages carry right checksums, and a module keeps its password", () => {
  const tap = handleOf("tap");
  const sum = (page: Uint8Array, from: number, to: number) =>
    page.subarray(from, to).reduce((total, byte) => (total + byte) & 0xff, 0);
  for (const kind of ["sr", "1g", "dac", "rj45", "nodom", "dim"]) {
    simSet("tap", "module.a", kind);
    const page = capture.sfpEepromRead(tap, 0, 0, 0, 128);
    if (!page) throw new Error("no page");
    // Byte 63 holds the sum of bytes 0 to 62 and byte 95 that of bytes 64 to 94, both modulo 256.
    expect([page[63], page[95]], kind).toEqual([sum(page, 0, 63), sum(page, 64, 95)]);
  }
  // The loop ended with the "dim" module, which is still in port A and answers here.
  expect(capture.sfpEepromRead(tap, 0, 1, 104, 2)).toEqual(Buffer.from([0x01, 0x3c]));
  simSet("tap", "module.a", "none");
  // An empty cage is read successfully and gives 0xff throughout, not null.
  expect(capture.sfpEepromRead(tap, 0, 0, 0, 128)?.every((byte) => byte === 0xff)).toBe(true);

  const change = () => capture.sfpEepromWrite(tap, 1, 0, 40, Buffer.from("X"));
  // The probe and the write are evaluated in this order, before and again after the password is
  // given.
  expect([capture.sfpEepromProbe(tap, 1), change()]).toEqual(["protected", false]);
  capture.sfpEepromPassword(tap, 1, Buffer.from([1, 2, 3, 4]));
  expect([capture.sfpEepromProbe(tap, 1), change()]).toEqual(["writable", true]);
});
