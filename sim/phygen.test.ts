/*
 * Checks the frame generators of the copper and single-pair units by comparing what one port sends
 * with what the other port counts. The setup silences the single-pair unit and wires its two ports
 * together before the fleet is plugged. The tests then start a generator on port 0 and read the
 * counters of port 1.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test, vi } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  // Without other traffic the counters hold nothing but the ordered frames, so exact numbers can
  // be expected.
  for (const port of ["a", "b"]) simSet("spe", `traffic.${port}`, "none");
  simSet("spe", "wire.a", "spe.b");
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const options = {
  ...{ Continuous: 1, LengthBytes: 64, DestinationNibble: 1, SourceNibble: 0 },
  ...{ RandomPayload: 1, PayloadPattern: 0, LowRate: 0, BadFcs: 0 },
};

test("a copper PHY sends at line rate until it is stopped, in the middle of a frame", async () => {
  const cu = handleOf("cu");
  const arrived = () => capture.statisticsV1(cu)?.ports[1];
  const running = () => capture.pktGenStats(cu)?.map((port) => port.running);
  expect(capture.pktGenStartEx(cu, 0, options)).toBe(true);
  // The start is accepted before the port runs, hence the wait that follows.
  expect(running()).toEqual([false, false]);
  await until(() => running()?.[0] === true);

  // Again where a busy machine came between a count and its time.
  await vi.waitFor(async () => {
    const from = performance.now();
    const first = arrived()?.totalValid ?? 0;
    await sleep(500);
    const rate = ((arrived()?.totalValid ?? 0) - first) / ((performance.now() - from) / 1000);
    // A 64-byte frame takes 84 bytes on the wire with preamble and gap, so 1 Gbit/s carries
    // 1,488,095 frames a second. The measured rate may differ by about 5 percent.
    expect(rate / 1_488_095).toBeCloseTo(1, 1);
  }, 5000);

  expect(capture.pktGenStop(cu, 0)).toBe(true);
  expect(running()).toEqual([false, false]);
  const after = arrived();
  expect(after?.crcError).toBe(1);
  // The frame that the stop cut off is counted with its full 64 bytes, but as a CRC error and not
  // as valid.
  expect(after?.bytes).toBe(((after?.totalValid ?? 0) + 1) * 64);
  await sleep(50);
  expect(arrived()).toEqual(after);
  expect(capture.statisticsV1(cu)?.ports[0]?.totalValid).toBe(0);
});

test("a single-pair PHY sends what was ordered and counts it", async () => {
  const spe = handleOf("spe");
  const [a, b] = [0, 1];
  const hundred = 2;
  expect(capture.pktGenStartT1L(spe, a, hundred, 46)).toBe(true);
  await until(() => capture.pktGenStats(spe)?.[b]?.rx === 100);
  expect(capture.pktGenStats(spe)).toEqual([
    { tx: 100, txErr: 0, rx: 0, rxErr: 0, running: false },
    { tx: 0, txErr: 0, rx: 100, rxErr: 0, running: false },
  ]);
  // A payload of 46 bytes makes a frame of 64 with header and checksum, so 100 frames give 6400
  // bytes. 45 would fall below the Ethernet minimum and is refused.
  expect(capture.statisticsV1(spe)?.ports[b]).toMatchObject({ totalValid: 100, bytes: 6400 });
  expect(capture.pktGenStartT1L(spe, a, hundred, 45)).toBe(false);
});
