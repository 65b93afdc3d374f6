/*
 * Runs memory captures on simulated units and checks when a start succeeds and which frames follow
 * it. Each test sets a scenario, gets a unit from `open`, which waits for its handle, and passes
 * that object to `memStart`, `framesFor` and `memStop`. What `memStart` leaves on the object, such
 * as `ddHandle`, carries over to the next start.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { simFail, simGet, simPlug, simUnplug, useScenario } from "../../../sim/control.ts";
import { until } from "../../../test/until.ts";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import { type CaptureUnit, memRead, memStart, memStop } from "../memcapture.ts";

const home = mkdtempSync(join(tmpdir(), "kelvane-units-"));

beforeAll(() => {
  vi.stubEnv("HOME", home);
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterAll(() => rmSync(home, { recursive: true }));

async function open(name: string): Promise<CaptureUnit> {
  const mac = simGet(name, "mac");
  await until(() => capture.handleForMacSync(mac) !== null);
  const found = new device.Manager().list().find((each) => device.mac(each) === mac);
  if (!found) throw new Error(`${name} is not listed`);
  return { device: found, info: { mac, tenG: true } };
}

/** The times, in ms, of the frames that a unit's stream brings in a while; it holds nothing else. */
async function framesFor(unit: CaptureUnit, ms: number): Promise<number[]> {
  const end = Date.now() + ms;
  const parts: Buffer[] = [];
  while (Date.now() < end) {
    // An empty read pauses for 10 ms, so that other timers and I/O get their turn; data is
    // followed by the next read at once.
    const bytes = memRead(unit);
    if (bytes?.length) parts.push(bytes);
    else await sleep(10);
  }
  const stream = Buffer.concat(parts);
  const times: number[] = [];
  // Each step adds the block's own length. The time is a 64-bit count of nanoseconds, high word
  // first: high 1 and low 0 make 4294967296 ns, about 4295 ms.
  for (let at = 0; at + 32 <= stream.length; at += stream.readUInt32LE(at + 4)) {
    expect(stream.readUInt32LE(at), `block ${times.length}`).toBe(6);
    times.push((stream.readUInt32LE(at + 12) * 2 ** 32 + stream.readUInt32LE(at + 16)) / 1e6);
  }
  return times;
}

test("a capture over running traffic holds its own frames, in order", async () => {
  useScenario({});
  const unit = await open("tap");
  // When the second one begins, the ring has stood full for longer than a capture survives.
  for (const pause of [0, 3500]) {
    await sleep(pause);
    const asked = Date.now();
    expect(await memStart(unit)).toBe(true);
    const times = await framesFor(unit, 700);
    expect(times.length).toBeGreaterThan(1000);
    // A frame left in the ring from before the start would carry a time earlier than `asked`.
    expect(times[0]).toBeGreaterThan(asked);
    // `sort` works in place, so without the copy the list would be compared with itself.
    expect(times).toEqual([...times].sort((a, b) => a - b));
    expect(await memStop(unit)).toBe(true);
  }
});

test("no capture begins over a ring that the unit refuses to empty; a single refusal is nothing", async () => {
  useScenario({});
  const unit = await open("tap");
  simFail("tap", "FpgaWrite", -1, 2);
  expect(await memStart(unit)).toBe(true);
  expect((await framesFor(unit, 300)).length).toBeGreaterThan(50);
  expect(await memStop(unit)).toBe(true);
  // One failure more than the start above got over, and `memStart` answers false.
  simFail("tap", "FpgaWrite", -1, 3);
  expect(await memStart(unit)).toBe(false);
  expect(device.fpgaPeek(unit.device, 0x0140)?.[0]).toSatisfy((ring: number) => (ring & 6) === 0);
  expect(await memStart({ ...unit, info: { ...unit.info, tenG: false } })).toBe(true);
});

test("a unit that came back under another handle is armed all the same", async () => {
  useScenario({});
  const unit = await open("tap");
  expect(await memStart(unit)).toBe(true);
  expect(await memStop(unit)).toBe(true);
  // The same object is started again after the replug, so `memStart` has to replace the handle it
  // kept.
  const before = unit.ddHandle;
  simUnplug("tap");
  simPlug("tap");
  expect(await memStart(unit)).toBe(true);
  expect(unit.ddHandle).not.toBe(before);
  expect((await framesFor(unit, 300)).length).toBeGreaterThan(50);
  expect(await memStop(unit)).toBe(true);
});
