/*
 * Plugs, unplugs, restarts and breaks simulated units under a running device host, and checks when
 * they are listed, how they are described and what is cleared in them. The tests act on the
 * simulation, then wait for the host's device list, readings or output to follow. Readings and
 * output pile up, so tests that look for something new empty them first. The later tests write
 * registers, take locks or leave notes before the host finds a unit, because finding it is when
 * leftovers are cleared.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, test, vi } from "vitest";
import { simFail, simGet, simPlug, simSet, simUnplug, useScenario } from "../../sim/control.ts";
import { run } from "../../src/cli/testing.ts";
import { unitLock } from "../../src/core/basics/unitlock.ts";
import { cutNotes } from "../../src/core/tunnel/cut.ts";
import * as capture from "../../src/main/capture.ts";
import type { HostMessage } from "../../src/main/devicehost/messages.ts";
import { COPPER, folder, GENERATOR, host, listed, milestone, soon, start, TAP } from "./host.ts";

/** What a unit is asked when it is found, beside its family. */
const QUESTIONS = [
  ...["FirmwareUpdateGetProgress", "GetDeviceCapabilitiesEx", "GetDeviceType", "GetDeviceMAC"],
  ...["GetVersions", "GetDeviceExtraInfo", "GetPortMap", "FpgaRead"],
];

/** A scan every two seconds, and what a busy machine adds. */
const NEXT_SCAN_MS = 3500;

test("a host whose application ends before it is ready ends too", async () => {
  start("tap");
  // Cuts the message channel right after the start, before the host has reported any unit; it must
  // end by itself, with code 0.
  host.process.disconnect();
  expect(await host.exited()).toBe(0);
});

describe("units that come and go", () => {
  test("are listed and read at once, and the last one goes only after three empty scans", async () => {
    start("tap", "cu");
    await listed(TAP, COPPER);
    const begun = await milestone("devicehost evaluated");
    expect((await milestone("scan: 2 device(s)")) - begun).toBeLessThan(1500);
    // Two seconds on, the quick scans of the start are over.
    await soon(() => expect(host.readings.length).toBeGreaterThanOrEqual(6));
    const [tap, copper] = [host.idOf(TAP), host.idOf(COPPER)];
    await soon(() => {
      expect(host.lastReading(tap)).toMatchObject({
        links: { a: false, b: false },
        capture: { running: false },
        timing: { boardState: 0 },
        stream: { resyncs: 0 },
      });
      expect(host.lastReading(copper)).toMatchObject({ rj45: [{ speed: 2 }, { speed: 2 }] });
    });

    simUnplug("cu");
    // While another unit is still there, a missing one goes with the next scan; only an empty list
    // needs more proof.
    expect(await listed(TAP)).toBeLessThan(NEXT_SCAN_MS);

    simUnplug("tap");
    const gone = await listed();
    // If the first empty scan comes right after the unplugging, the third follows two intervals
    // later, at 4000 ms; the bound leaves 100 ms for timers. At worst the first one takes
    // NEXT_SCAN_MS, hence 7500 ms as the upper bound.
    expect(gone).toBeGreaterThan(3900);
    expect(gone).toBeLessThan(4000 + NEXT_SCAN_MS);

    host.readings.length = 0;
    // The start has already printed the same scan line, so without this the milestone below would
    // find the old one.
    host.output = "";
    simPlug("cu");
    simPlug("tap");
    expect(await listed(COPPER, TAP)).toBeLessThan(NEXT_SCAN_MS);
    const found = await milestone("scan: 2 device(s)");
    await soon(() => expect(host.readings.length).toBeGreaterThan(0));
    expect((host.readings[0]?.at ?? 0) - found).toBeLessThan(100);
  });

  test("one that refuses a question while it is found is the same unit", async () => {
    start("gen");
    const told = await soon(() => {
      expect(host.devices).toHaveLength(1);
      return host.devices[0];
    });
    simSet("gen", "restart", "same");
    await host.call({ kind: "dev", id: told?.id ?? 0, method: "restart" });
    // The failures are set only when the unit has left the list, so that they meet the questions
    // of its return.
    await listed();
    for (const question of ["GetDeviceFamily", ...QUESTIONS]) simFail("gen", question, -1);
    await listed(GENERATOR);
    // The whole record must be equal, so a refused question may neither blank a field nor give the
    // unit another id.
    expect(host.devices).toEqual([told]);
  });

  test("one that hangs is soon given up, and asked at once when it is plugged in anew", async () => {
    start("tap");
    await listed(TAP);
    // Reads from the simulation how often a function was called on the hanging unit.
    const [id, calls] = [host.idOf(TAP), (name: string) => Number(simGet("gen", `calls.${name}`))];
    expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
    const kinds: string[] = [];
    host.process.on("message", ({ kind }: HostMessage) => kinds.push(kind));
    // It tells its family, and nothing else.
    for (const question of QUESTIONS) simFail("gen", question, -1, -1);
    simSet("gen", "latency", 2100);
    simPlug("gen");
    // Waits until the host is busy with the hanging unit; what is asked of the other one from here
    // on shows whether it is held up.
    await soon(() => expect(calls("FirmwareUpdateGetProgress")).toBeGreaterThan(0));
    const asked = Date.now();
    await host.call({ kind: "dev", id, method: "fpgaPeek", args: [0] });
    // A reading younger than the question proves that the rounds continue, and the next line that
    // the capture does too.
    await soon(() => expect(host.lastReading(id)?.at).toBeGreaterThan(asked));
    expect(host.lastReading(id)?.capture?.running).toBe(true);
    expect(kinds).toContain("alive");
    // Nobody asks it anything else, not even to find another unit's handle.
    simPlug("cu");
    await soon(() => expect(host.lastReading(host.idOf(COPPER))?.capture).toBeDefined());
    expect(["GetDeviceFamily", "GetDeviceMAC", "GetDeviceType"].map(calls)).toEqual([0, 0, 0]);

    simUnplug("gen");
    for (const question of QUESTIONS) simFail("gen", question, -1, 0);
    simSet("gen", "latency", 0);
    // The unit has to stay away for a full scan, or the host would not see it leave and would have
    // no reason to ask it anew.
    await sleep(NEXT_SCAN_MS);
    simPlug("gen");
    expect(await listed(TAP, COPPER, GENERATOR)).toBeLessThan(NEXT_SCAN_MS);
  });

  test("a restarted unit is seen to leave and to return, also alone and under its old id", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    simSet("tap", "restart", "same");
    expect(await host.call({ kind: "dev", id, method: "restart" })).toBe(true);
    // The version changes while the unit is away. The id stays the same, so only the new number
    // shows that the unit was described again.
    simSet("tap", "fpga", 495);
    // The list becomes empty here as well, but after a restart that the host ordered it does not
    // wait for three empty scans.
    expect(await listed()).toBeLessThan(NEXT_SCAN_MS);
    await listed(TAP);
    expect(host.devices[0]).toMatchObject({ id, fpga: 495 });
  });

  test("one that does not tell its versions at once is described when it does", async () => {
    simFail("tap", "GetVersions", -4);
    start("tap");
    // The unit is listed even though its versions could not be read; they are filled in later.
    await listed(TAP);
    await soon(() => expect(host.devices[0]).toMatchObject({ fpga: 496, fpgaKind: "capture" }));
  });

  test("one that another program restarts on new firmware is described anew", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    simSet("tap", "restart", "same");
    expect(await capture.handleForMac(TAP)).toBe(id);
    // The restart comes from the test process, so the host gets no order that would announce it.
    expect(capture.restartDevice(id)).toBe(true);
    simSet("tap", "fpga", 495);
    await soon(() => expect(host.devices[0]).toMatchObject({ id, fpga: 495 }));
  });
});

test("what a killed program left armed in a unit is cleared when the unit is found", async () => {
  useScenario("left-armed");
  const tap = (await capture.handleForMac(TAP)) ?? -1;
  // Written past the host and before it starts, as by a program that is no longer there; no lock
  // is held for the unit.
  expect(capture.fpgaWrite(tap, 0x0140, Uint8Array.of(0x06))).toBe(true);
  expect(capture.fpgaWrite(tap, 0x0184, Uint8Array.of(0x02))).toBe(true);
  start();
  await soon(() => expect(host.devices).toHaveLength(5));
  await soon(() => {
    expect(host.output).toContain("was left with its capture branches silenced - cleared]");
    expect(host.output).toContain("was left de-tunnelling at 0x188 - cleared]");
  });
  const peek = (address: number) =>
    host.call({ kind: "dev", id: host.idOf(TAP), method: "fpgaPeek", args: [address] });
  expect(await peek(0x0188)).toEqual([0]);
  expect(await peek(0x0140)).toEqual([0]);
  expect(await peek(0x0184)).toEqual([0]);
});

test("what a living program has armed in a unit stays when another one finds the unit", async () => {
  useScenario("left-armed");
  simSet("tap", "reg.0139", "14");
  const locks = [unitLock("capture"), unitLock("tunnel")];
  vi.stubEnv("HOME", folder);
  // This process plays the living program, so it must hold both locks before the host starts and
  // until the unit has been read.
  for (const lock of locks) lock.take(TAP);
  start();
  await soon(() => expect(host.lastReading(host.idOf(TAP))).toBeDefined());
  for (const lock of locks) lock.release(TAP);
  // A scan of this bitstream needs no capture: the one that runs says nothing of it.
  const left = host.output.split("\n").filter((line) => line.startsWith("[device 0 was left"));
  // The locks cover the capture and the tunnel, not the equalisers, so those are the one thing
  // released.
  expect(left).toEqual(["[device 0 was left with its equalisers held - released]"]);
  expect(simGet("tap", "reg.0139")).toBe("00");
});

test("beside a capture, a script's cut stays and a killed program's is cleared", async () => {
  useScenario("left-armed");
  simSet("tap", "reg.01c0", "01");
  vi.stubEnv("HOME", folder);
  // The note marks the cut at 0x1c0 as a program's own. The one at 0x188 has no note and, beside a
  // running capture, is left alone as a script's.
  cutNotes[1].leave(TAP, {});
  const lock = unitLock("capture");
  lock.take(TAP);
  start();
  await soon(() => expect(host.lastReading(host.idOf(TAP))?.captureState).toBeDefined());
  lock.release(TAP);
  expect(host.output).toContain("was left de-tunnelling at 0x1c0 - cleared]");
  expect([simGet("tap", "reg.0188"), simGet("tap", "reg.01c0")]).toEqual(["01", "00"]);
  expect(cutNotes[1].find(TAP)).toBeNull();
});

test("a cut that a script sets as soon as a unit is back stays", async () => {
  start("tap", "gen");
  await listed(TAP, GENERATOR);
  simUnplug("tap");
  await listed(GENERATOR);
  // Drops the readings from before the unplugging, so that the wait below needs one of the
  // returned unit.
  host.readings.length = 0;
  simPlug("tap");
  simSet("tap", "reg.0188", "01");
  await listed(GENERATOR, TAP);
  await soon(() => expect(host.lastReading(host.idOf(TAP))?.captureState).toBeDefined());
  expect(simGet("tap", "reg.0188")).toBe("01");
});

test("an endpoint that a script has switched off stays off, until it is asked for here", async () => {
  vi.stubEnv("HOME", folder);
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  const tunnel = (op: string, ...args: unknown[]) => host.call({ kind: "tun", id, op, args });
  const portA = (state: object) =>
    soon(async () => expect(await tunnel("get")).toMatchObject({ ports: [state, {}] }));
  const endpoint = { enabled: true, ip: "10.0.0.5" };
  await tunnel("set", 0, endpoint);
  // The host must be watching before the command line changes the endpoint, as the rest of the
  // test needs it to notice that.
  await soon(async () => expect(await tunnel("get")).toMatchObject({ watching: true }));

  await run("tunnel endpoint --port A off");
  const off = { enabled: false, yields: expect.stringMatching(/switched it off/) };
  await portA(off);
  // With again set, the host repeats an earlier wish, and that does not overrule the script: the
  // endpoint stays off in the unit too.
  await tunnel("set", 0, { ...endpoint, again: true });
  await portA({ ...off, device: { enabled: false } });
  await run("tunnel endpoint --port A 10.0.0.9");
  await portA({ enabled: false, yields: expect.stringMatching(/an address/) });
  // The same endpoint without again is a fresh request, so it takes the port back and clears the
  // reason for yielding.
  await tunnel("set", 0, endpoint);
  await portA({ enabled: true, yields: null, device: { enabled: true } });
});
