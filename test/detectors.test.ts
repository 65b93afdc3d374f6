/*
 * Runs a host process against simulated units and checks what its microburst detectors deliver:
 * seconds that arrive in the readings, a choice that survives an unplugged unit, and detectors
 * that a capture turns on and puts back. A test fills the shared host through start or by itself,
 * and afterEach quits the process held there and removes its home folder. Detector state is seen
 * from two sides, through the host's answers and readings and through the command-line tool, so a
 * wrong belief of the host shows up against the unit.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { simFail, simGet, simPlug, simSet, simUnplug, useScenario } from "../sim/control.ts";
import type { Reading } from "../src/core/shared/reading.ts";
import { ENABLES, SILENCED } from "../src/core/shared/scanregisters.ts";
import { HostProcess } from "./hostprocess.ts";
import { tool } from "./program/tool.ts";

const TAP = "00:00:5e:00:53:10";

/**
 * Made anew for each test. It is the host's HOME and also the folder that the captures write to.
 */
let home: string;
/**
 * afterEach quits whichever process stands here last, so a test that assigns a second one must
 * first have seen the earlier one end.
 */
let host: HostProcess;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "detectors-"));
});
afterEach(async () => {
  // The host has to be gone before its home folder is deleted from under it.
  await host.quit();
  rmSync(home, { recursive: true });
});

async function start(): Promise<number> {
  useScenario("second-half");
  for (const other of ["gen", "loop", "cu", "spe"]) simUnplug(other);
  host = new HostProcess({ HOME: home, KELVANE_LINKSTATE: join(home, "links.json") });
  return listed();
}

/**
 * idOf throws while the unit is not listed, and waitFor tries again after a throw, so this serves
 * a first start as well as a return.
 */
async function listed(): Promise<number> {
  await vi.waitFor(() => expect(host.idOf(TAP)).toBeTypeOf("number"), { timeout: 10_000 });
  return host.idOf(TAP);
}

/** The seconds of port A that readings of the unit carried, once there are so many. */
async function seconds(id: number, count: number): Promise<NonNullable<Reading["summary"]>> {
  // Index 0 is port A. A reading without summaries adds nothing, and one that holds two seconds
  // adds both.
  const carried = () =>
    host.readings.filter((reading) => reading.id === id).flatMap((one) => one.summaries?.[0] ?? []);
  // The limit grows with the count, since the unit yields one entry a second: three may take 7 s,
  // seven may take 11 s.
  await vi.waitFor(() => expect(carried().length).toBeGreaterThanOrEqual(count), {
    timeout: (count + 4) * 1000,
    interval: 100,
  });
  // Asked afresh, so there may be more than count. The readings are not emptied in between, so a
  // later call counts the earlier seconds again: 3 after 1 waits for two more.
  return carried() as NonNullable<Reading["summary"]>;
}

test("a watched detector's seconds reach the reading to the digit", async () => {
  const id = await start();
  expect(await host.call({ kind: "feat", id, args: ["microburst", 0, true] })).toEqual({
    microburst: [true, false],
  });
  const heard = await seconds(id, 3);
  const count = heard.length; // a late reading carries two at once
  // The scenario's first second bears the number 7. Three seconds must be 7, 8, 9 and four must be
  // 7 to 10; a hole or a repeat breaks the equality.
  expect(heard.map((second) => second?.sequence)).toEqual([7, 8, 9, 10].slice(0, count));

  // The newest reading may carry no second, so the last one with a summary is sought.
  const reading = host.readings.findLast((one) => one.id === id && one.summary);
  expect(reading?.summary?.[0]).toMatchObject({
    saturatedPercent: 10,
    linkLoadPercent: 50,
    ifgMin: 12,
    ifgMax: 65535,
  });
  // 625,000,000 bytes are 5 Gb, half of what a 10 Gb/s link carries in one second, which agrees
  // with the load of 50 percent. After three seconds the sum is 1,875,000,000.
  expect(reading?.microburst).toMatchObject([
    { enabled: true, windowPct: [50, 50, 50], wireBytes: count * 625_000_000 },
    { enabled: false },
  ]);
  expect(reading?.senders?.[0]?.entries).toMatchObject([{ ip: "10.0.0.5", bursts: count }]);
});

test("a broken block and a gap cost a second each, and a capture start stops nothing", async () => {
  const id = await start();
  await host.call({ kind: "feat", id, args: ["microburst", 0, true] });
  await seconds(id, 1);
  simSet("tap", "blocks", "broken");
  await seconds(id, 3);
  simSet("tap", "blocks", "gap");
  const times = (await seconds(id, 5)).map((second) => second?.ts ?? 0);
  // The slice shifts the list by one, so times[index] is the predecessor of ts. Stamps are in
  // nanoseconds: seconds 5, 6 and 8 give the steps 1 and 2, and a 2 means that one second is lost.
  const steps = times.slice(1).map((ts, index) => Math.round((ts - (times[index] ?? 0)) / 1e9));
  expect(Math.max(...steps), steps.join(" ")).toBeLessThanOrEqual(2);

  // The unit begins its count of seconds again, takes the stream's bit down and turns both
  // detectors on.
  expect(await host.cap(id, "memStart")).toBe(true);
  // Counting on from 7, the seventh second would bear at least 13, so a number below 10 proves the
  // new count.
  expect((await seconds(id, 7)).at(-1)?.sequence).toBeLessThan(10);
  // Port B's detector runs for the capture only. Nobody chose to watch it, so its list stays
  // empty.
  expect(host.lastReading(id)?.summaries?.[1]).toEqual([]);
  await host.cap(id, "memStop");
});

test("the choice outlives a drop-out of the unit", async () => {
  const before = await start();
  // Port B is chosen here, so that a restored pair of [false, true] cannot be confused with port
  // A's setting in the other tests.
  await host.call({ kind: "feat", id: before, args: ["microburst", 1, true] });
  simUnplug("tap");
  // The host must have noticed the loss before the unit returns. Otherwise listed could answer
  // with the old entry and nothing would have been restored.
  await vi.waitFor(() => expect(() => host.idOf(TAP)).toThrow(), { timeout: 10_000 });
  simPlug("tap");
  const id = await listed();
  await vi.waitFor(() => expect(host.lastReading(id)?.features).toBeDefined(), { timeout: 5000 });
  expect(host.lastReading(id)?.features).toEqual({ microburst: [false, true] });
});

test("a capture leaves the detectors of an older unit as they were", async () => {
  useScenario("bursts");
  for (const other of ["gen", "tap", "cu", "spe"]) simUnplug(other);
  host = new HostProcess({ HOME: home });
  const id = await vi.waitFor(() => host.idOf("00:00:5e:00:53:ff"), { timeout: 10_000 });
  const enabled = async () => {
    // Two further readings are awaited, because the first may have been under way already when the
    // step before ended: from 4 readings it waits for 6.
    const count = host.readings.length;
    await vi.waitFor(() => expect(host.readings.length).toBeGreaterThan(count + 1), {
      timeout: 10_000,
    });
    return host.lastReading(id)?.microburst?.map((port) => port?.enabled);
  };
  expect(await enabled()).toEqual([false, false]);
  expect(await host.cap(id, "start", { directory: home })).toEqual({ ok: true });
  expect(await enabled()).toEqual([false, false]);
  expect(await host.cap(id, "stop")).toBe(true);
});

/** What the unit itself says. */
async function enabled(): Promise<boolean[]> {
  // Both tools run at once, and Promise.all keeps the order, so the result is [A, B] whichever
  // ends first.
  const status = ["A", "B"].map((port) => tool(`microburst status --port ${port} --json`));
  return (await Promise.all(status)).map(({ output }) => JSON.parse(output).enabled);
}

test("the Link Scope may write the mask of the unit's functions, and turns no detector on", async () => {
  const id = await start();
  // The tool turns this one on, so the host has not chosen it and must still leave it running when
  // the mask is written.
  await tool("microburst enable --port A");
  const call = (method: string, ...args: unknown[]) => host.call({ kind: "dev", id, method, args });
  const [mask = 0] = (await call("fpgaPeek", ENABLES, 1)) as number[];
  // The bit is added to the mask just read. Writing SILENCED alone would clear the bits of the
  // running detector.
  expect(await call("fpgaPoke", ENABLES, [mask | SILENCED])).toBe(true);
  expect(await enabled()).toEqual([true, false]);
  expect(await call("fpgaPeek", ENABLES, 1)).toEqual([mask | SILENCED]);
});

test("the detectors run for a capture's records, and are off again afterwards", async () => {
  const id = await start();
  /** The reading after a start or a stop turns both on, and a unit may be long in turning them off. */
  const bothAre = (on: boolean) =>
    vi.waitFor(async () => expect(await enabled()).toEqual([on, on]), { timeout: 10_000 });
  // Without records a capture must leave both detectors off, and with them both must run.
  for (const microburst of [false, true]) {
    // Both may begin within one second, which the usual name would not tell apart.
    const config = { directory: home, pattern: `${microburst}.pcapng`, microburst };
    expect(await host.cap(id, "start", config)).toEqual({ ok: true });
    await bothAre(microburst);
    expect(await host.cap(id, "stop")).toBe(true);
    await bothAre(false);
  }
});

test("one that is switched on while a capture begins stays on", async () => {
  const id = await start();
  // A positive number delays the call by so many milliseconds, a negative one makes it fail with
  // that code. The second gained here is the window for the switch below.
  simFail("tap", "DiskDumpStart", 1000);
  const started = host.cap(id, "start", { directory: home });
  // Once the unit has been asked to start, the switch surely falls into the middle of the start.
  await vi.waitFor(() => expect(simGet("tap", "calls.DiskDumpStart")).toBe("1"));
  await host.call({ kind: "feat", id, args: ["microburst", 0, true] });
  expect(await started).toEqual({ ok: true });
  expect(await enabled()).toEqual([true, false]);
  expect(await host.cap(id, "stop")).toBe(true);
});

test("a capture's records are of both ports, whatever is watched beside it", async () => {
  const id = await start();
  const watch = (on: boolean) => host.call({ kind: "feat", id, args: ["microburst", 0, on] });
  await watch(true);
  const config = { directory: home, microburst: true };
  expect(await host.cap(id, "start", config)).toEqual({ ok: true });
  // Its start has taken the stream's bit down, and each write of the mask concerns the detectors.
  await seconds(id, 3);
  expect(await enabled()).toEqual([true, true]);
  // The answer tells what is chosen for watching, not what runs: the capture still needs both
  // detectors, as the next line confirms.
  expect(await watch(false)).toEqual({ microburst: [false, false] });
  expect(await enabled()).toEqual([true, true]);
  expect(await watch(true)).toEqual({ microburst: [true, false] });
  expect(await host.cap(id, "stop")).toBe(true);
  // The stop goes by the latest choice: A is watched again and stays on, B ran for the capture
  // alone.
  expect(await enabled()).toEqual([true, false]);
});

test("those of a capture that was killed are off again, too", async () => {
  const id = await start();
  // Port B is on before the capture, so putting things back means [false, true] and not simply
  // both off.
  await tool("microburst enable --port B");
  const config = { directory: home, microburst: true };
  expect(await host.cap(id, "start", config)).toEqual({ ok: true });
  // SIGKILL leaves the process no chance to tidy up, so both detectors are still on afterwards.
  host.process.kill("SIGKILL");
  await host.exited();
  expect(await enabled()).toEqual([true, true]);
  // The next host gets the same home folder and has to restore the state from before the capture
  // without being asked.
  host = new HostProcess({ HOME: home });
  await vi.waitFor(async () => expect(await enabled()).toEqual([false, true]), { timeout: 10_000 });
  expect(
    await host.call({ kind: "feat", id: await listed(), args: ["microburst", 1, true] }),
  ).toEqual({
    microburst: [false, true],
  });
});
