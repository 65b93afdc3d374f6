/** The timestamp stability bench, from its start to whatever ends it. */

import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { simPlug, simSet, simUnplug, useScenario } from "../../sim/control.ts";
import { playFrames } from "../../sim/framefiles.ts";
import { ENDLESS } from "../../src/core/shared/generatorframe.ts";
import type { MonitorRequest, StabilitySnapshot } from "../../src/core/shared/stability.ts";
import type { DeviceFeatures, SyncState } from "../../src/core/shared/unitrecords.ts";
import { start as startTool, tool } from "../program/tool.ts";
import { COPPER, folder, GENERATOR, host, LOOP, soon, start, startAnother, TAP } from "./host.ts";

/**
 * Bit 0x02 here is set during a run that asks for holdTakeover, and has to be clear again after
 * the run or when it could not begin.
 */
const LATCH_CONTROL = 0x0184;
const SYNC_OVERRIDE = 0x0185;

afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * Ids as the first host knows them, filled anew by begin. A second host is asked for its own ids.
 */
let tap = 0;
let gen = 0;

async function begin(): Promise<void> {
  useScenario("bench");
  start();
  await soon(() => {
    [tap, gen] = [host.idOf(TAP), host.idOf(GENERATOR)];
    expect([host.idOf(LOOP), host.idOf(COPPER)]).toBeDefined();
  });
}

const diag = <Answer = StabilitySnapshot | null>(id: number, op: string, ...args: unknown[]) =>
  host.call<Answer>({ kind: "diag", id, op, args });

/**
 * A run that cannot begin resolves to an object with an error instead of rejecting, so the tests
 * compare the answer itself.
 */
const run = (id: number, request: MonitorRequest) =>
  diag<StabilitySnapshot | { error: string }>(id, "tsStart", request, 31);

/**
 * Unlike a diag call, a device call that the bench forbids rejects, with the reason as its
 * message.
 */
const dev = <Answer>(id: number, method: string, ...args: unknown[]) =>
  host.call<Answer>({ kind: "dev", id, method, args });

/**
 * The default is looked up at each call, so it is the host of the current test. The generator's id
 * comes from the host that is asked, not from gen.
 */
async function sends(asked = host): Promise<boolean> {
  const id = asked.idOf(GENERATOR);
  const status = { kind: "dev" as const, id, method: "pktgenStatus", args: [0] };
  return (await asked.call<{ running: boolean }>(status)).running;
}

async function register(address: number): Promise<number | undefined> {
  return (await dev<number[]>(tap, "fpgaPeek", address, 1))[0];
}

/** The figures once each interface has so many deltas. */
function measured(frames: number): Promise<StabilitySnapshot> {
  // Polls until both interfaces have enough. The count runs from the start of the run, so a caller
  // that wants fresh frames adds to what it has: after 100, measured(600) waits for 500 more. A
  // null answer fails the comparison and is asked for again, which is why the cast holds.
  return soon(async () => {
    const told = await diag(tap, "tsGet", 31, 600);
    expect(told?.frames.map(({ overall }) => (overall?.n ?? 0) >= frames)).toEqual([true, true]);
    return told as StabilitySnapshot;
  });
}

test("measures the frames of a generator and the references beside them", async () => {
  await begin();
  simSet("tap", "extpps", 1);
  await dev(gen, "pktgenPpsSet", true, 120); // as a run on its page has left it
  expect(await run(tap, { genId: gen })).toMatchObject({ running: true, error: null });
  const { frames, pairs, sync } = await measured(4000);
  for (const { period, rate, overall, lost, odd } of frames) {
    // Period and rate belong together: 1e9 / 1,000,435.2 ns is 999.565 frames a second, rounded
    // here to 999.6. A missing figure becomes NaN and fails.
    expect([period, rate, overall?.min, overall?.max].map((x) => Number(x?.toFixed(1)))).toEqual([
      1_000_435.2, 999.6, -0.2, 4.8,
    ]);
    expect([lost, odd]).toEqual([0, 0]);
  }
  expect(pairs["gps-host"].overall?.mean).toBe(-85_000);
  expect(pairs["ext-gps"].overall?.mean).toBe(100);
  expect(sync.key).toBe("ext");

  // The next run takes the place of this one, and is slower than its loss.
  simSet("tap", "cap.lose", 1500);
  expect(await run(tap, { genId: gen, holdTakeover: true })).toMatchObject({ running: true });
  const lossy = await measured(1500);
  // One frame is missing on one interface; sorting leaves open which of the two it is.
  expect(lossy.frames.map(({ lost }) => lost).sort()).toEqual([0, 1]);
  expect(((await register(LATCH_CONTROL)) ?? 0) & 0x02).toBe(0x02);
  // The run holds the unit's memory capture, so a page cannot begin one.
  expect(await host.cap(tap, "memStart")).toBe(false);
  const taken = /^the generator is in use by the/;
  await expect(dev(gen, "pktgenStop", 0)).rejects.toThrow(taken);
  // Reading the status stays allowed, and carries the same reason that the refused stop gave.
  expect(await dev(gen, "pktgenStatus", 0)).toMatchObject({
    running: true,
    taken: expect.stringMatching(taken),
  });
  expect(await run(host.idOf(LOOP), { genId: gen })).toEqual({
    error:
      "the generator is in use by the timestamp stability bench (Diagnostic page) - stop it there first",
  });

  // Stopping hands out the last figures once more; after it the generator is silent, the latch bit
  // is clear and there is no run left to ask about.
  expect(await diag(tap, "tsStop", 31)).toMatchObject({ running: false, frames: [{}, {}] });
  expect([await sends(), ((await register(LATCH_CONTROL)) ?? 0) & 0x02]).toEqual([false, 0]);
  expect(await diag(tap, "tsGet", 31)).toBeNull();
});

test("keeps the stream and the generator to itself", async () => {
  await begin();
  await run(tap, { genId: gen });
  await measured(100);
  expect(await host.cap(tap, "start", { directory: folder })).toEqual({
    error: "the Manager is capturing from this Kelvane into memory",
  });
  await host.call({ kind: "self", id: gen, op: "start", options: {} });
  // The self test is accepted and then ends with a single message, the refusal.
  await soon(() =>
    expect(host.selfTest).toMatchObject([
      { error: expect.stringMatching(/^the generator is in use/) },
    ]),
  );
  const counted = (await measured(100)).frames[0]?.overall?.n ?? 0;
  // Losses add up over the whole run, so zeros after 500 more frames show that the refused capture
  // and self test disturbed nothing.
  expect((await measured(counted + 500)).frames).toMatchObject([
    { lost: 0, odd: 0 },
    { lost: 0, odd: 0 },
  ]);
  simUnplug("gen");
  await soon(async () =>
    expect(await diag(tap, "tsGet", 31, 600)).toMatchObject({ error: "the generator is gone" }),
  );
});

test("no other program gets at the generator it drives", async () => {
  await begin();
  vi.stubEnv("HOME", folder);
  const other = startAnother();
  await soon(() => [other.idOf(LOOP), other.idOf(GENERATOR)]);
  const list = join(folder, "list.json");
  writeFileSync(list, JSON.stringify([{ hex: "00".repeat(60) }]));
  const words = ["pktgen", "serve", "--file", list, "-d", GENERATOR];
  const served = startTool("kelvane-cmd.cjs", words);
  // The tool must be up before the run begins: this is the case of a program that already had the
  // generator at hand when the bench took it.
  await once(served.child.stdout, "data"); // ready
  await run(tap, { genId: gen });
  await measured(100);

  const taken = /the generator is in use by the timestamp stability bench/;
  served.child.stdin.end("start\nstop\n");
  expect(await served.ended).toMatchObject({ code: 1, errors: expect.stringMatching(taken) });
  // Neither the start nor the stop from the tool got through, as the generator still sends.
  expect(await sends()).toBe(true);
  const generator = other.idOf(GENERATOR);
  const stop = { kind: "dev" as const, id: generator, method: "pktgenStop", args: [0] };
  await expect(other.call(stop)).rejects.toThrow(taken);
  const request = { id: other.idOf(LOOP), op: "tsStart", args: [{ genId: generator }, 31] };
  expect(await other.call({ kind: "diag", ...request })).toHaveProperty(
    "error",
    expect.stringMatching(taken),
  );
  for (const line of ["pktgen start", "pktgen route A", "selftest"]) {
    const { code, output, errors } = await tool(`${line} -d ${GENERATOR}`);
    // Output and errors are joined, so the reason may stand in either; the exit code has to be 1
    // for each command.
    expect([code, output + errors]).toEqual([1, expect.stringMatching(taken)]);
  }
  expect((await tool(`pktgen status -d ${GENERATOR}`)).output).toMatch(/: running, \d+ sent/);

  await diag(tap, "tsStop", 31);
  // The same command and the same call that were refused during the run work once it has stopped.
  expect(await tool(`pktgen start -d ${GENERATOR}`)).toMatchObject({ code: 0 });
  expect(await other.call(stop)).toBe(true);
});

test("loses none of 20,000 frames a second, and the readings go on", async () => {
  await begin();
  // The rate counts for each of the two interfaces, so 40,000 deltas on both take about four
  // seconds.
  await run(tap, { genId: gen, rate: 10_000 });
  const before = host.readings.length;
  const { frames } = await measured(40_000);
  expect(frames.map(({ lost, odd }) => [lost, odd])).toEqual([
    [0, 0],
    [0, 0],
  ]);
  // As many different ids as there are units means that each unit was read at least once during
  // the load.
  const ids = new Set(host.readings.slice(before).map(({ id }) => id));
  expect(ids.size).toBe(host.devices.length);
});

test("other frames, and a source that changes by itself, leave the figures as they were", async () => {
  await begin();
  const features = await host.cap<DeviceFeatures>(tap, "featuresGet");
  const follow = (SyncTimestamps: number) => {
    // The record given as read has the opposite value, so the two differ in this field whatever
    // the unit had at first: follow(1) claims to have read 0.
    const asRead = { ...features, SyncTimestamps: 1 - SyncTimestamps };
    return host.cap(tap, "featuresSet", { ...features, SyncTimestamps }, asRead);
  };
  await follow(1);
  await run(tap, { genId: gen, holdTakeover: true });
  await measured(2000);
  // One frame that is not the generator's, sent into one port; it must count as odd on that
  // interface and as lost on none.
  playFrames("tap", 0, [{ at: 0n, badFcs: false, bytes: Buffer.alloc(60) }], 1, 0);
  await measured(4000);
  // The timestamps step from the host's second to that of the GPS.
  await follow(0);
  await soon(async () => expect(await diag(tap, "tsGet")).toMatchObject({ sync: { key: "gps" } }));
  // Counts on from here, so that 5000 of the deltas lie behind the change of source.
  const counted = (await measured(4000)).frames[0]?.overall?.n ?? 0;
  const { frames, signals } = await measured(counted + 5000);
  expect(frames.map(({ odd }) => odd > 0).sort()).toEqual([false, true]);
  for (const { overall, lost, tie } of frames) {
    expect(lost).toBe(0);
    // ns; the host's ticks, each up to 36 µs early or late, make the clock glide nearly so far.
    expect(overall?.max).toBeLessThan(100);
    // The seconds behind the step are calm; those before it stay, and none has the step itself.
    for (const { lo, hi } of tie?.band.slice(-4) ?? []) expect(hi - lo).toBeLessThan(20);
    expect(tie?.peakToPeak).toBeLessThan(90_000);
  }
  // ppm, of some 85 that the step would make
  for (const { clock } of [signals.host, signals.gps]) {
    expect(clock.overall?.n).toBeGreaterThan(5);
    // A step of 85 µs within one second would read as 85 ppm, so a bound of 75 catches it.
    // Negating the minimum covers a clock that is off the other way.
    expect(Math.max(clock.overall?.max ?? 0, -(clock.overall?.min ?? 0))).toBeLessThan(75);
  }
});

test("the source of the timestamps is forced, and the clock set, in the middle of a run", async () => {
  await begin();
  // With no source to correct it, a clock 2000 ppm slow loses 2 ms a second: 4000 frames take
  // about four seconds, so it falls some 8 ms behind, or eight frame periods.
  simSet("tap", "ppm", -2000);
  await run(tap, { genId: gen });
  await measured(100);
  const forced = await diag<SyncState>(tap, "syncSet", "none");
  const source = { key: "none", label: "oscillator alone", forced: true };
  expect(forced).toEqual({ supported: true, mode: "none", source });
  // The choice must reach the unit itself, not just the answer.
  expect(await register(SYNC_OVERRIDE)).toBe(4);
  await measured(4000); // the clock is late by some frames
  expect(await host.cap(tap, "timingSet", "system")).toEqual({ ok: true });
  // The steps of the timestamps are neither lost frames nor foreign ones.
  const counted = (await measured(100)).frames[0]?.overall?.n ?? 0;
  expect((await measured(counted + 500)).frames).toMatchObject([
    { lost: 0, odd: 0 },
    { lost: 0, odd: 0 },
  ]);
});

test("the time comes with the new source of the timestamps, whether or not a page reads the receiver", async () => {
  await begin();
  const timeSource = () => host.readings.findLast(({ id }) => id === tap)?.timing?.timeSource;
  // The two sources have different numbers, so the second wait cannot be met by a reading from
  // before the change.
  for (const [source, number] of [
    ["host", 0],
    ["gps", 2],
  ] as const) {
    await diag<SyncState>(tap, "syncSet", source);
    await soon(() => expect(timeSource()).toBe(number));
  }
});

test("leaves both units as they were, whatever ends the run", async () => {
  await begin();
  const other = startAnother();
  const taken = await soon(() => other.idOf(TAP));
  // Arming from another program is the probe for whether the unit is free. When it succeeds it
  // also occupies the unit, until memStop.
  const captures = () => other.cap<boolean>(taken, "memStart");

  // A run sends nothing in the place of the user's frames, and nothing when it cannot begin.
  await dev(gen, "pktgenLoad", 0, [{ data: Buffer.alloc(60) }]);
  await dev(gen, "pktgenStart", 0, 1e6, ENDLESS);
  expect(await run(tap, { genId: gen })).toEqual({
    error: "the generator is already sending - stop it first, or choose another one",
  });
  // The refused run must leave the user's own frames going.
  expect(await sends()).toBe(true);
  await dev(gen, "pktgenStop", 0);
  expect(await captures()).toBe(true);
  expect(await run(tap, { genId: gen, holdTakeover: true })).toEqual({
    error: "the memory capture would not arm - is a capture already running on this device?",
  });
  // The run failed at its capture, so neither the generator nor the latch may show a trace of it,
  // although holdTakeover was asked for.
  expect([await sends(), await register(LATCH_CONTROL)]).toEqual([false, 0]);
  await other.cap(taken, "memStop");

  // This host itself does, for another page.
  expect(await host.cap(tap, "memStart")).toBe(true);
  expect(await run(tap, { genId: gen })).toHaveProperty("error", expect.stringMatching(/not arm/));
  expect(await host.cap(tap, "memStop")).toBe(true);

  await run(tap, { genId: gen });
  expect([await sends(), await captures()]).toEqual([true, false]);
  simUnplug("tap");
  // With the capturing unit gone nobody measures the frames, so the host has to stop the generator
  // by itself.
  await soon(async () => expect(await sends()).toBe(false));
  simPlug("tap");
  await soon(async () => {
    // The id is asked for anew at each try, since the unit has been away.
    expect(await other.cap(other.idOf(TAP), "memStart")).toBe(true);
  });

  await run(host.idOf(LOOP), { genId: gen });
  expect(await sends()).toBe(true);
  await host.quit();
  // The first host is gone, so the other one has to tell whether the generator fell silent.
  expect(await sends(other)).toBe(false);
});

test("a generator does not outlive the host that sent with it, unless somebody wants it to", async () => {
  for (const isWanted of [false, true]) {
    await begin();
    vi.stubEnv("HOME", folder);
    await run(tap, { genId: gen });
    host.process.kill("SIGKILL");
    await host.exited();
    // A start by hand after the kill makes the stream somebody's own, and the next host then
    // leaves it running.
    if (isWanted) {
      const tried = await tool(`pktgen start -d ${GENERATOR}`);
      expect(tried).toMatchObject({ code: 0 });
    }
    const next = startAnother();
    await soon(() => next.idOf(GENERATOR));
    expect(await sends(next)).toBe(isWanted);
    // Ends the second host before the next round begins with a fresh scenario.
    await next.quit();
  }
});
