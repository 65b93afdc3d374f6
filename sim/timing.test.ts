/*
 * Checks that a unit's clock, its status register and the latches of its time references agree,
 * that the receiver's sentences arrive whole, and that setting the time leaves the phase alone.
 * `phase` does the measuring: it picks a reference through one register and reads from another
 * what the clock showed at that reference's last edge. Where a change must show in a latch, the
 * tests sleep 1.1 s so that a new edge has come. They share one fleet, so the first test gives the
 * clock back its free choice before it ends.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf, restarted } from "./testing.ts";

const LATCH_CONTROL = 0x0184;
const LATCH = 0x01f6;
const OVERRIDE = 0x0185;

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const write = (handle: number, address: number, value: number) =>
  capture.fpgaWrite(handle, address, Buffer.from([value]));

/** How far the unit's clock was from its full second at the last edge of a reference, ns. */
function phase(handle: number, window: number): number {
  write(handle, LATCH_CONTROL, window);
  const latch = capture.fpgaRead(handle, LATCH, 10);
  // The same byte stands first and last in the latch, so a difference shows that it changed during
  // the read.
  if (!latch || latch[0] !== latch[9]) throw new Error("a torn latch");
  const after = Number(latch.readBigUInt64LE(1) % 1_000_000_000n);
  // 85,000 stays as it is, for the clock was past its full second; 999,999,900 becomes -100, for
  // the edge came that much before it.
  return after > 500_000_000 ? after - 1_000_000_000 : after;
}

test("the timing status, its register and the latches tell one clock", async () => {
  const tap = handleOf("tap");
  const status = () => capture.fpgaRead(tap, 0x0118, 1)?.[0];
  expect(capture.timingStatus(tap)).toMatchObject({
    ...{ boardState: 0, fix: 2, usedSats: 14, gpsSats: 10, gpsUsedSats: 7, glonassSats: 7 },
    ...{ glonassUsedSats: 4, galileoSats: 6, galileoUsedSats: 3, gpsPps: 1, externalPps: 0 },
    ...{ timestampSync: 1, precision: 15, timeSource: 2 },
  });
  expect([status(), capture.fpgaRead(handleOf("loop"), 0x0118, 1)?.[0]]).toEqual([0x15, 0x04]);
  const HOST = 0;
  const GPS = 1;
  const EXTERNAL = 4;
  expect([phase(tap, GPS), phase(tap, HOST)]).toEqual([0, 85_000]);

  // The external PPS comes first, and is a little late.
  simSet("tap", "extpps", 1);
  await sleep(1100);
  // The clock now follows the external edge, which therefore lies at 0, and the GPS edge falls 100
  // ns before the full second.
  expect([status(), phase(tap, EXTERNAL), phase(tap, GPS)]).toEqual([0x37, 0, -100]);

  // A reference that is kept from the clock is still seen, but no longer what the clock follows.
  const forced = [2, 3, 4].map((source) => {
    write(tap, OVERRIDE, source);
    return status();
  });
  expect(forced).toEqual([0x35, 0x36, 0x34]);
  simSet("tap", "extpps", 0);

  // Forced to the host's tick, the clock follows its jitter instead.
  write(tap, OVERRIDE, 1);
  await until(() => capture.timingStatus(tap)?.timestampSync === 0);
  await sleep(1100);
  // Both phases move with the clock, but the distance between the references stays near 0 -
  // 85,000, apart from jitter between the two reads.
  const apart = phase(tap, GPS) - phase(tap, HOST);
  expect(Math.abs(apart + 85_000)).toBeLessThan(100);
  write(tap, OVERRIDE, 0);
  await until(() => capture.timingStatus(tap)?.timestampSync === 1);
});

test("the receiver's fixed second arrives in two answers", async () => {
  simSet("tap", "gnss", "fixed");
  const tap = handleOf("tap");
  const read = (flush: number) => capture.tunnelRead(tap, Buffer.from([0xf5, 0x5e, flush]), 256);
  const first = read(1);
  const second = read(0);
  // Each answer opens with a little-endian length: 0xfc is 252, which fills the 256 bytes asked
  // for, and 0xd0 is 208, so the rest of the text ends at byte 212.
  expect(first?.subarray(0, 10).toString("hex")).toBe("fc00000024474e474e53");
  expect(second?.subarray(0, 4).toString("hex")).toBe("d0000000");
  const text = `${first?.toString("latin1", 4)}${second?.toString("latin1", 4, 212)}`;
  const lines = text.split("\r\n").slice(0, -1);
  expect(lines).toHaveLength(10);
  for (const line of lines) {
    // The checksum is the XOR of the characters between "$" and "*", written in hex after the
    // star.
    const [body = "", sum = ""] = line.slice(1).split("*");
    const wanted = [...body].reduce((total, sign) => total ^ sign.charCodeAt(0), 0);
    expect(Number.parseInt(sum, 16), line).toBe(wanted);
  }
  expect(capture.timingStatus(tap)).toMatchObject({ usedSats: 5, gpsSats: 4, deviation: 3 });
});

test("the time can be set, and the clock keeps its phase", async () => {
  const tap = handleOf("tap");
  const years = 30 * 365 * 86_400;
  const now = Math.floor(Date.now() / 1000);
  expect(capture.timingSet(tap, { source: 4, sec: now - years, nsec: 0 })).toBe(true);
  expect(capture.timingStatus(tap)?.timeSource).toBe(4);
  await sleep(1100);
  expect(phase(tap, 1)).toBe(0);
  const seconds = (handle: number) =>
    Number(capture.fpgaRead(handle, LATCH, 10)?.readBigUInt64LE(1) ?? 0n) / 1e9;
  expect(Math.abs(seconds(tap) - (now - years))).toBeLessThan(3);

  // Nothing sets it at the start: the detectors still find the seconds that they look back on.
  simSet("tap", "saved.TimeInitSource", 3);
  const anew = await restarted("tap");
  // Such a small number shows that the clock counts from the restart and holds no date, yet begins
  // with some seconds already behind it.
  expect(seconds(anew)).toBeGreaterThan(18);
  expect(seconds(anew)).toBeLessThan(60);
  expect(capture.microburstStatus(anew, 0, false)).toMatchObject({ enabled: false });
});
