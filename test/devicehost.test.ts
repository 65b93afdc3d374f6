/*
 * Checks a host process from outside: how it lists units, reads them, captures, writes firmware
 * and ends. Each test resets the simulator, plugs in its units through start and then talks to the
 * host by calls, while the simulator's counters and settings show what really reached the unit.
 * Many bounds are times, so several tests assert both that something happened and that it was
 * neither too early nor too late. Files from captures are judged by capinfos and tshark, which
 * must be installed.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  simFail,
  simGet,
  simPlug,
  simReset,
  simSet,
  simUnplug,
  useScenario,
} from "../sim/control.ts";
import { bitstream } from "../sim/images.ts";
import { HostProcess } from "./hostprocess.ts";

const TAP = "00:00:5e:00:53:10";
const GENERATOR = "00:00:5e:00:53:20";
const COPPER = "00:00:5e:00:53:40";
const HERON_PLUS = 12;

let folder: string;
let host: HostProcess;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "devicehost-"));
  simReset();
});
afterEach(() => host.quit());

/**
 * Plugs in the named units before the host runs, so it finds them present. With no names it takes
 * the simulator as it stands, which suits a scenario set beforehand.
 */
function start(...units: string[]): HostProcess {
  // Links are not read while the cable test runs that a host begins by itself.
  if (units.includes("cu")) simSet("*", "speed", 20);
  for (const unit of units) simPlug(unit);
  host = new HostProcess({ HOME: folder, KELVANE_LINKSTATE: join(folder, "links.json") });
  return host;
}

const macs = () => host.devices.map(({ mac }) => mac);

/** How long it takes until the list holds exactly these units. */
async function listed(...wanted: string[]): Promise<number> {
  const started = performance.now();
  // toEqual minds the order, so the units must be named as the host lists them; without names it
  // waits for an empty list. The short interval keeps the measured time accurate to some 10 ms.
  await vi.waitFor(() => expect(macs()).toEqual(wanted), { timeout: 15_000, interval: 10 });
  return performance.now() - started;
}

describe("units that come and go", () => {
  test("are listed and read at once, and the last one goes only after three empty scans", async () => {
    start("tap", "cu");
    expect(await listed(TAP, COPPER)).toBeLessThan(1500);
    await vi.waitFor(() => expect(host.readings.length).toBeGreaterThanOrEqual(2));
    const [tap, copper] = [host.idOf(TAP), host.idOf(COPPER)];
    await vi.waitFor(
      () => {
        expect(host.lastReading(tap)).toMatchObject({
          links: { a: false, b: false },
          capture: { running: false },
          timing: { boardState: 0 },
          stream: { resyncs: 0 },
        });
        expect(host.lastReading(copper)).toMatchObject({ rj45: [{ speed: 2 }, { speed: 2 }] });
      },
      { timeout: 3000 },
    );

    simUnplug("cu");
    expect(await listed(TAP)).toBeLessThan(2500);

    simUnplug("tap");
    const gone = await listed();
    // The lower bound is the point here: an empty list could be a failed scan, so the last unit
    // stays until three have agreed. The copper unit above went faster because another was still
    // seen.
    expect(gone).toBeGreaterThan(3900);
    expect(gone).toBeLessThan(6500);

    // Emptied so that a reading found below was surely made after the return.
    host.readings.length = 0;
    simPlug("cu");
    simPlug("tap");
    // The order has turned round, since the copper unit was plugged in first this time.
    expect(await listed(COPPER, TAP)).toBeLessThan(2500);
    await vi.waitFor(() => expect(host.lastReading(host.idOf(TAP))).toBeDefined(), {
      timeout: 500,
    });
  });

  test("a restarted unit is seen to leave and to return, also alone and under its old id", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    simSet("tap", "restart", "same");
    expect(await host.call({ kind: "dev", id, method: "restart" })).toBe(true);
    // Changed while the unit is away. Finding 495 under the same id proves that the host read the
    // unit anew and did not revive its old record.
    simSet("tap", "fpga", 495);
    // Far below the 3.9 seconds of a last unit that was unplugged: after a restart that the host
    // ordered itself, the absence is believed sooner.
    expect(await listed()).toBeLessThan(1500);
    expect(await listed(TAP)).toBeLessThan(5000);
    expect(host.devices[0]).toMatchObject({ id, fpga: 495 });
  });
});

test("a port that reads down once stays up, one that stays down is logged", async () => {
  start("cu");
  await listed(COPPER);
  const id = host.idOf(COPPER);
  const links = async () =>
    (await host.events(id)).map(({ source, message }) => `${source}: ${message}`);
  // The host needs readings with the link up first, or the blip would have nothing to be compared
  // with.
  await vi.waitFor(() => expect(host.readings.length).toBeGreaterThan(1), { timeout: 3000 });
  host.readings.length = 0;
  simSet("cu", "link.a", "blip");
  await vi.waitFor(() => expect(host.readings.length).toBeGreaterThan(2), { timeout: 5000 });
  // Neither the readings nor the log may show the blip: the log holds just the two first entries,
  // with no down and no second up.
  expect(host.readings.map(({ links }) => links?.a)).not.toContain(false);
  expect(await links()).toEqual(["Port A: Link up", "Port B: Link up"]);

  simSet("cu", "link.a", "down");
  await vi.waitFor(async () => expect(await links()).toContain("Port A: Link down"), {
    timeout: 5000,
  });
});

test("a unit that answers slowly is left alone for five seconds", async () => {
  start("cu");
  await listed(COPPER);
  const id = host.idOf(COPPER);
  await vi.waitFor(() => expect(host.lastReading(id)?.links?.a).toBe(true), { timeout: 3000 });
  // 2200 ms for one call makes the reading count as slow, and the log line below must put the
  // blame on the links part.
  simFail("cu", "GetLinkStatus", 2200);
  await vi.waitFor(() => expect(host.lastReading(id)?.slow).toBe(true), { timeout: 5000 });
  const since = performance.now();
  // The slow reading is still a valid one and holds what was learned.
  expect(host.lastReading(id)).toMatchObject({ selfTest: true, links: { a: true, b: true } });
  expect(host.output).toMatch(/\[device \d+: slow, 2\d{3} ms \(links 2\d{3} ms\)/);
  await vi.waitFor(() => expect(host.lastReading(id)?.counters).toHaveLength(16), {
    timeout: 7000,
  });
  // Readings come about once a second otherwise, so full counters after more than three seconds
  // show that the unit was given its pause.
  expect(performance.now() - since).toBeGreaterThan(3000);
});

describe("a capture to disk", () => {
  test("that cannot begin says why, and the next one begins", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    const missing = join(folder, "missing");
    expect(await host.cap(id, "start", { directory: missing })).toEqual({
      error: `cannot create the capture file - check the folder, permissions, or a file open in another program (folder ${missing}, file name capture_%N_%Y%M%D%H%m%s.pcapng)`,
    });
    // Fails a single call, so the start after it meets a unit that works again.
    simFail("tap", "DiskDumpSetConfigEx", -18);
    expect(await host.cap(id, "start", { directory: folder })).toEqual({
      error: "configuration rejected",
    });
    // The unit enumerated again: its handle fails once.
    simFail("tap", "GetDeviceFeatures", -4);
    expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
    expect(await host.cap(id, "stop")).toBe(true);
  });

  test("holds every frame of its seconds and says what took them", async () => {
    // The cables of the one lead to the other.
    start("tap", "gen");
    await listed(TAP, GENERATOR);
    const id = host.idOf(TAP);
    const config = { directory: folder, pattern: "three.pcapng", comment: "lab 3" };
    expect(await host.cap(id, "start", config)).toEqual({ ok: true });
    await vi.waitFor(() => expect(host.lastReading(id)?.capture?.running).toBe(true), {
      timeout: 3000,
    });
    await sleep(3000);
    expect(await host.cap(id, "stop")).toBe(true);

    const file = join(folder, "three.pcapng");
    const about = execFileSync("capinfos", [file], { encoding: "utf8" });
    expect(about).toContain(`Ostevar Kelvane Heron+, ${TAP}`);
    expect(about).toMatch(/Capture application: +Kelvane Manager \d+\.\d+, API/);
    expect(about).toContain("lab 3");
    expect(about).toMatch(/File timestamp precision: +nanoseconds/);

    const fields = ["-e", "frame.interface_id", "-e", "_ws.malformed"];
    const frames = execFileSync("tshark", ["-r", file, "-T", "fields", ...fields], {
      encoding: "utf8",
      maxBuffer: 1 << 28,
      stdio: ["ignore", "pipe", "ignore"],
    }).split("\n");
    // Each line is the interface number, a tab and the malformed field. Anything after the tab
    // marks a frame that tshark could not dissect.
    expect(frames.filter((line) => /\t./.test(line))).toEqual([]);
    // Port 0 brings 2000 frames a second and port 1 brings 800. In the file they are interfaces 2
    // and 3, hence the port + 2 below.
    for (const [port, perSecond] of [2000, 800].entries()) {
      const count = frames.filter((line) => line.startsWith(`${port + 2}\t`)).length;
      const accepted = lastAccepted(file, port + 2);
      // More than one second's worth, so that two counts near zero cannot pass as equal.
      expect(accepted).toBeGreaterThan(perSecond);
      // The last statistics block need not coincide with the last frame, so the counts may differ
      // by one and a half seconds: 3000 frames on the first port, 1200 on the second.
      expect(Math.abs(count - accepted)).toBeLessThan(perSecond * 1.5);
    }
  });

  test("is ended by a host told to quit, so that its cache reaches the disk", async () => {
    start("tap");
    await listed(TAP);
    expect(await host.cap(host.idOf(TAP), "start", { directory: folder })).toEqual({ ok: true });
    // Read before the quit, so exactly one further stop can be demanded.
    const stops = Number(simGet("tap", "calls.DiskDumpStop"));
    expect(await host.quit()).toBe(0);
    expect(Number(simGet("tap", "calls.DiskDumpStop"))).toBe(stops + 1);
  });
});

/** The accepted count of the interface's last statistics block in a pcapng file. */
function lastAccepted(file: string, wanted: number): number {
  const bytes = readFileSync(file);
  let accepted = 0;
  // Each pcapng block tells its whole length at offset 4, which leads to the next one. The numbers
  // are read as little-endian.
  for (let at = 0; at < bytes.length; at += bytes.readUInt32LE(at + 4)) {
    // Type 5 is an interface statistics block, and the interface number follows the type and the
    // length.
    const isStatistics = bytes.readUInt32LE(at) === 5 && bytes.readUInt32LE(at + 8) === wanted;
    // The options begin behind the 64-bit time stamp and end with code 0, on which this loop
    // relies to stop.
    for (let option = at + 20; isStatistics && bytes.readUInt16LE(option) !== 0; ) {
      // Option 6 is the count of accepted frames. Each later block overwrites the value, so the
      // last one wins; without any the result is 0.
      if (bytes.readUInt16LE(option) === 6) accepted = Number(bytes.readBigUInt64LE(option + 4));
      // Four bytes of code and length, then the value padded to a multiple of four: a length of 5
      // and one of 8 both advance by 12.
      option += 4 + ((bytes.readUInt16LE(option + 2) + 3) & ~3);
    }
  }
  return accepted;
}

test("a unit's memory capture has one owner, and what a killed one leaves can be stopped", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  const other = new HostProcess({ HOME: folder });
  try {
    await vi.waitFor(() => expect(other.devices).toHaveLength(1), { timeout: 3000 });
    expect(await other.cap(id, "memStart")).toBe(true);
    expect(await host.cap(id, "memStart")).toBe(false);
    // While the owner lives, its capture is no leftover and must not be stopped from here.
    expect(await host.cap(id, "stopLeftover", false)).toEqual({
      error: "a program is still capturing from this Kelvane: stop it there",
    });
  } finally {
    // afterEach quits only host, so this one has to end here even when an expectation above
    // failed. Killing it also makes the leftover that the rest of the test needs.
    other.process.kill("SIGKILL");
    await other.exited();
  }
  // The host learns from its readings that the owner is gone, so the stop has to wait for that.
  await vi.waitFor(
    () =>
      expect(host.lastReading(id)?.captureState).toMatchObject({ kind: "memory", orphan: true }),
    { timeout: 3000 },
  );
  expect(await host.cap(id, "stopLeftover", false)).toEqual({ ok: true });
  expect(await host.cap(id, "memStart")).toBe(true);
  expect(await host.cap<Buffer>(id, "memRead")).toBeInstanceOf(Buffer);
  expect(await host.cap(id, "memStop")).toBe(true);
});

test("what a killed program left armed in a unit is cleared when the unit is found", async () => {
  useScenario("left-armed");
  // No names: the scenario has plugged in its five units already.
  start();
  await vi.waitFor(() => expect(host.devices).toHaveLength(5), { timeout: 3000 });
  expect(host.output).toContain("was left with its capture branches silenced - cleared]");
  expect(host.output).toContain("was left de-tunnelling at 0x188 - cleared]");
  const peek = (address: number) =>
    host.call({ kind: "dev", id: host.idOf(TAP), method: "fpgaPeek", args: [address] });
  expect(await peek(0x0188)).toEqual([0]);
});

test("a host told to quit leaves a running cable test behind", async () => {
  start("cu");
  await listed(COPPER);
  // start had sped the simulator up to 20. At speed 1 the cable test is still running when the
  // host is told to quit.
  simSet("*", "speed", 1);
  // Not awaited, since the answer would come only at the end of the cable test.
  host.cap(host.idOf(COPPER), "cableTest", 0);
  await vi.waitFor(() => expect(simGet("cu", "calls.CableTest1G")).toBe("1"));
  const started = performance.now();
  expect(await host.quit()).toBe(0);
  expect(performance.now() - started).toBeLessThan(2000);
});

describe("calls", () => {
  test("that fail say why", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    // Each entry pairs a call with a part of its error. The names constructor and toString exist
    // on ordinary JavaScript objects, so a plain lookup by name would find them; the host has to
    // refuse them as unknown.
    const failing: [Parameters<HostProcess["call"]>[0], string][] = [
      [{ kind: "dev", id: 99, method: "xadc" }, "device gone"],
      [{ kind: "cap", id: 99, op: "featuresGet" }, "device gone"],
      [{ kind: "dev", id, method: "constructor" }, "no method constructor"],
      [{ kind: "cap", id, op: "toString" }, "no capture op toString"],
      [{ kind: "diag", id, op: "what" }, "diag: unknown what"],
      [{ kind: "feat", id, args: ["magic", 0, true] }, "unknown feature magic"],
    ];
    for (const [call, error] of failing) await expect(host.call(call)).rejects.toThrow(error);
    // Only a board in its boot loader has no unit.
    expect(await host.cap(99, "recoveryBoot", join(folder, "none.img"))).toBe(-4);
    // These kinds answer with a value even for an id that is not listed, where dev and cap reject.
    expect(await host.call({ kind: "self", id: 99, op: "stop" })).toBe(false);
    expect(await host.call({ kind: "log", id: 99, op: "clear" })).toBe(true);
    expect(await host.call({ kind: "frames", op: "what" })).toBeNull();
  });
});

/** An image that the unit takes, in a file. */
function image(version: number): string {
  const path = join(folder, "image.bit");
  writeFileSync(path, bitstream(version, false, [HERON_PLUS]));
  return path;
}

describe("a firmware write", () => {
  test.each([
    ["told to quit", () => host.process.send({ kind: "quit" })],
    ["left alone by its application", () => host.process.disconnect()],
  ])("is ended by a host %s", async (_, leave) => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    expect(await host.cap(id, "fwUpdateStart", image(495), 2)).toBe(true);
    await vi.waitFor(() => expect(host.devices[0]?.updating).toBe(true));
    const started = performance.now();
    // By default either signal would end a process. During a write the host must survive both, as
    // a half-written image is at stake.
    host.process.kill("SIGINT");
    host.process.kill("SIGHUP");
    // One of the two ways from the table: a quit message, or the loss of the channel to the
    // parent.
    leave();
    expect(await host.exited()).toBe(0);
    // Together with exit code 0 this shows that the host stayed until the write was over.
    expect(performance.now() - started).toBeGreaterThan(3000);
    expect(simGet("tap", "violations")).toBe("0");
    // The unit tells the new version after it has been plugged in again.
    simUnplug("tap");
    simPlug("tap");
    expect(simGet("tap", "fpga")).toBe("495");
  });

  test("that nobody follows any more unlocks the unit, and its end is kept", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    // Nobody asks for the progress while it runs, so the host itself has to notice the end and
    // unlock the unit.
    await host.cap(id, "fwUpdateStart", image(495), 2);
    await vi.waitFor(() => expect(host.lastReading(id)?.updating).toBe(true), { timeout: 3000 });
    await vi.waitFor(() => expect(host.devices[0]?.updating).toBe(false), { timeout: 20_000 });
    // The result must still be there for someone who asks late.
    expect(await host.cap(id, "fwUpdateProgress")).toEqual({ ret: 0, progress: 100 });
  });
});
