/*
 * Checks the memories of a unit that can be reached from outside: registers, transceiver words,
 * EEPROM and identity record. The tests write through one path and read back through the capture
 * binding or the control functions. Some writes last, some are ignored and some count only after a
 * restart. The fleet is set up once, so changes carry over from test to test.
 */
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simGet, simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf, restarted } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const hex = (bytes: Buffer | null) => bytes?.toString("hex") ?? null;
/**
 * The first two bytes stay the same, and the third is the offset at which the access begins.
 */
const eeprom = (offset: number) => Buffer.from([0xf5, 0x5a, offset]);

test("registers are memory, but for those that show the unit itself", async () => {
  const [tap, gen, cu] = [handleOf("tap"), handleOf("gen"), handleOf("cu")];
  // The FPGA version stands here low byte first: f0 01 is 0x01f0, or 496. The write below does not
  // change it.
  expect(hex(capture.fpgaRead(tap, 0x0002, 4))).toBe("f0010000");
  expect(hex(capture.fpgaRead(gen, 0x0005, 1))).toBe("01");
  capture.fpgaWrite(tap, 0x0002, Uint8Array.of(1, 2));
  expect(hex(capture.fpgaRead(tap, 0x0002, 2))).toBe("f001");

  capture.fpgaWrite(tap, 0x4000, Uint8Array.of(1, 2, 3));
  // The read begins one byte into the written 01 02 03, so it gives 02 03 and then an untouched
  // 00.
  expect(hex(capture.fpgaRead(tap, 0x4001, 3))).toBe("020300");
  expect(hex(capture.fpgaRead(await restarted("tap"), 0x4000, 1))).toBe("00");

  expect(hex(capture.fpgaRead(cu, 0x0002, 2))).toBe("5401");
  expect(capture.fpgaRead(cu, 0x4000, 1)).toBeNull();
  simSet("loop", "fpga", 379);
  expect(capture.fpgaRead(handleOf("loop"), 0x0120, 1)).toBeNull();
  // Two bytes from 0xffff would run past the 16-bit address space, so the read fails as a whole.
  expect(capture.fpgaRead(handleOf("tap"), 0xffff, 2)).toBeNull();
});

test("registers that were set on an unplugged unit are there when it is plugged", () => {
  simUnplug("tap");
  simSet("tap", "reg.4000", "0a0b");
  simPlug("tap");
  expect(hex(capture.fpgaRead(handleOf("tap"), 0x4000, 2))).toBe("0a0b");
});

test("the transceivers keep words of 16 bits, by port and 9-bit address", () => {
  const tap = handleOf("tap");
  expect(capture.gtDrp(tap, 0, 0x082, false, 0)).toEqual({ data: 0x2050, timeout: false });
  expect(capture.gtDrp(tap, 1, 0x244, true, 0xbeef)).toMatchObject({ timeout: false });
  // Only nine bits of the address count: 0x244 without its tenth bit is 0x044. Port 0 keeps its
  // own word at that address.
  expect(capture.gtDrp(tap, 1, 0x044, false, 0)).toEqual({ data: 0xbeef, timeout: false });
  expect(capture.gtDrp(tap, 0, 0x044, false, 0)).toEqual({ data: 0, timeout: false });
  expect(capture.gtDrp(handleOf("cu"), 0, 0, false, 0)).toBeNull();
});

test("the EEPROM wraps, and its upper half keeps what the factory wrote", () => {
  const tap = handleOf("tap");
  simSet("tap", "ee.00", "abcd");
  // Six bytes reach from 0xfa to 0xff, and the last two come from offsets 0x00 and 0x01, which
  // were just set.
  expect(hex(capture.tunnelRead(tap, eeprom(0xfa), 8))).toBe("00005e005310abcd");
  // The record is followed by its complement: 0c and f3 add up to ff, as do 12 and ed.
  expect(hex(capture.tunnelRead(tap, eeprom(0x7c), 4))).toBe("0c12f3ed");
  expect(capture.tunnelWrite(tap, eeprom(0x7e), Buffer.from([1, 2, 3]))).toBe(true);
  // Offsets 0x7e and 0x7f take the new bytes; 0x80 lies in the upper half and stays ff.
  expect(hex(capture.tunnelRead(tap, eeprom(0x7e), 3))).toBe("0102ff");
  // The record no longer matches its complement.
  expect(capture.typeRecordGet(tap)).toBeNull();
  expect(hex(capture.tunnelRead(tap, Buffer.from([0xf5, 0x11]), 2))).toBe("eeee");
});

test("a new identity record counts from the next boot", async () => {
  const loop = handleOf("loop");
  expect([capture.typeRecordGet(loop), capture.identifier(loop)]).toEqual([null, 0x120b]);
  capture.typeRecordSet(loop, 0x120c);
  // The stored record has changed, but the running unit still answers with the identity it booted
  // with.
  expect([capture.typeRecordGet(loop), capture.identifier(loop)]).toEqual([0x120c, 0x120b]);
  // The type is the low byte of the identity: 0x0c is 12.
  expect(capture.deviceType(await restarted("loop"))).toBe(12);
  expect(simGet("loop", "ident")).toBe("0x120c");
});
