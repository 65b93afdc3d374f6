/*
 * Checks captures to disk and to memory from start to end, including units that vanish, programs
 * that compete for one unit and hosts that are killed or quit midway. Delays and failures set in
 * the simulator open the time windows that each test needs, and the call counters tell when such a
 * window has been reached. What comes out is judged from the host's readings and event log, from
 * the simulator's own state, and from the files through capinfos and tshark. Some tests also open
 * the unit directly with the capture module, to see its detectors without the host.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, describe, expect, test, vi } from "vitest";
import { simFail, simGet, simPlug, simSet, simUnplug } from "../../sim/control.ts";
import { playFrames } from "../../sim/framefiles.ts";
import * as capture from "../../src/main/capture.ts";
import { start as startTool } from "../program/tool.ts";
import {
  COPPER,
  folder,
  GENERATOR,
  host,
  LOOP,
  listed,
  soon,
  start,
  startAnother,
  TAP,
} from "./host.ts";

afterEach(() => {
  vi.unstubAllEnvs();
});

describe("a capture to disk", () => {
  test("that cannot begin says why, and the next one begins and ends", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    const missing = join(folder, "missing");
    expect(await host.cap(id, "start", { directory: missing })).toEqual({
      error: `cannot create the capture file - check the folder, permissions, or a file open in another program (folder ${missing}, file name capture_%N_%Y%M%D%H%m%s.pcapng)`,
    });
    simFail("tap", "DiskDumpSetConfigEx", -18);
    expect(await host.cap(id, "start", { directory: folder })).toEqual({
      error: "configuration rejected",
    });
    // The unit enumerated again: its handle fails once.
    simFail("tap", "GetDeviceFeatures", -4);
    expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
    // The unit refuses its stop once, and the caller must still get a proper end.
    simFail("tap", "DiskDumpStop", -1);
    expect(await host.cap(id, "stop")).toBe(true);

    const again = { directory: folder, pattern: "again.pcapng" };
    // Both are sent without waiting in between. The stop has to take its turn behind the start, or
    // it would find nothing to end and the capture would run on.
    const answers = [host.cap(id, "start", again), host.cap(id, "stop")];
    expect(await Promise.all(answers)).toEqual([{ ok: true }, true]);
    // The short capture above has left again.pcapng behind. A fixed name must not overwrite it.
    expect(await host.cap(id, "start", again)).toEqual({
      error: `cannot create the capture file - there is a file of that name already (folder ${folder}, file name again.pcapng)`,
    });
    // The refused start must not leave the unit in a capturing state.
    expect(JSON.parse(simGet("tap", "state")).capture).toMatchObject({ kind: 0 });
  });

  test("takes the stream from another program's tunnel endpoint, and leaves it back", async () => {
    start("tap", "gen");
    await listed(TAP, GENERATOR);
    const id = host.idOf(TAP);
    const other = startAnother();
    await soon(() => other.idOf(TAP));
    const endpoint = (program: typeof host, port: number, enabled: boolean) => {
      const args = [port, { enabled, ip: `10.0.0.${port + 5}`, hw: port === 0 }];
      return program.call({ kind: "tun", id: program.idOf(TAP), op: "set", args });
    };
    // Polls until the program's tunnel status contains the given fields. Without a second argument
    // the other program is asked, not the host.
    const watches = (told: object, program = other) =>
      soon(async () => {
        const status = program.call({ kind: "tun", id: program.idOf(TAP), op: "get" });
        expect(await status).toMatchObject(told);
      });
    // A cut is a length in the open range from 0 to 9000; the exact value does not matter here. In
    // the lists below, {} accepts whatever the second port says.
    const cuts = { hw: { cutting: true, cut: expect.toSatisfy((cut) => cut > 0 && cut < 9000) } };
    simSet("tap", "traffic.a", "tunnel");
    await endpoint(other, 0, true);
    await watches({ watching: true, ports: [cuts, {}] });
    // The watch is neither a capture nor what a closed program left.
    const read = host.readings.length;
    await soon(() => {
      const readings = host.readings.slice(read).filter((reading) => reading.id === id);
      expect(readings[1]?.captureState).toMatchObject({ kind: "none", orphan: false });
    });
    expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
    // The capture has priority over the watch, which pauses without an error and must resume by
    // itself after the stop.
    await watches({ watching: false, paused: "another program", error: null });
    await soon(() => expect(host.lastReading(id)?.capture).toMatchObject({ running: true }));
    expect(await host.cap(id, "stop")).toBe(true);
    await watches({ watching: true, paused: null, ports: [cuts, {}] });

    // Two endpoints in two programs: the second one waits for the first.
    await endpoint(host, 1, true);
    // Between two endpoints the first one keeps the stream. The second goes on only when the first
    // is switched off.
    await watches({ watching: false, paused: "another program" }, host);
    await endpoint(other, 0, false);
    await watches({ watching: true, paused: null }, host);
  });

  test("is told of once, with how it ended, however short it was", async () => {
    start("tap", "gen");
    simSet("tap", "traffic.a", "steady");
    await listed(TAP, GENERATOR);
    const id = host.idOf(TAP);
    // Collects the ends from all readings so far, so an end that is told twice would show as a
    // surplus entry.
    const ends = () => host.readings.flatMap(({ captureEnds }) => captureEnds ?? []);
    // Two files of 262,144 bytes are soon full under steady traffic, so the capture ends by
    // itself, perhaps between two readings.
    const two = { directory: folder, fileSize: 2 ** 18, filesNumber: 2 };
    expect(await host.cap(id, "start", two)).toEqual({ ok: true });
    await soon(() => expect(ends()).toHaveLength(1));
    // Both files would bear the same fixed name, and this capture is expected to break off.
    expect(await host.cap(id, "start", { ...two, pattern: "same.pcapng" })).toEqual({ ok: true });
    await soon(() => expect(ends()).toHaveLength(2));

    const failure = expect.stringMatching(/^The capture broke off: the disk is full, or/);
    expect(ends()).toEqual([{ failure: null }, { failure }]);
    const told = (await host.events(id)).filter(({ source }) => source === "Capture");
    // The failure takes the place of a second "Capture stopped"; both must not appear.
    const words = ["Capture started", "Capture stopped", "Capture started", failure];
    expect(told.map(({ message }) => message)).toEqual(words);
  });

  test("with microburst records leaves the detectors as they were, however it ends", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    // The test opens the unit itself, so the detectors can still be asked after the host has quit.
    const handle = (await capture.handleForMac(TAP)) ?? -1;
    const detectors = () =>
      [0, 1].map((port) => capture.microburstStatus(handle, port, false)?.enabled);
    const begin = async (more: object) => {
      expect(await host.cap(id, "start", { directory: folder, ...more })).toEqual({ ok: true });
    };
    // One file of one second: the capture ends without a stop, and nobody but the host can put the
    // detectors back.
    const second = { fileDuration: 1, filesNumber: 1, microburst: true };
    // Asks the simulator and not the host, which in one case below is kept from knowing.
    const isOver = () =>
      soon(() => expect(JSON.parse(simGet("tap", "state")).diskDump.CaptureIsRunning).toBe(false));

    // By itself, on a unit whose reading takes longer than it may.
    await begin({ ...second, pattern: "slow.pcapng" });
    // Every call now takes 400 ms, so the end of the capture falls into a slow reading, which must
    // still tell it and restore the detectors.
    simSet("tap", "latency", 400);
    await soon(() => expect(host.readings.some(({ captureEnds }) => captureEnds)).toBe(true));
    simSet("tap", "latency", 0);
    await soon(() => expect(detectors()).toEqual([false, false]));

    // By itself, and the next one begins before any reading has told so.
    await host.call({ kind: "feat", id, args: ["microburst", 1, true] });
    await begin({ ...second, pattern: "first.pcapng" });
    // The status fails until it is reset below, so no reading can report the end. The next start
    // has to clear up after the first capture by itself.
    simFail("tap", "DiskDumpGetStatus", -1, -1);
    await isOver();
    await begin({ pattern: "second.pcapng" });
    expect(detectors()).toEqual([false, true]);
    simFail("tap", "DiskDumpGetStatus", 0, 0);
    await soon(() => expect(host.lastReading(id)?.capture?.running).toBe(true));
    expect(await host.cap(id, "stop")).toBe(true);

    // By itself, and the Manager is closed as soon as it says so.
    await begin({ ...second, pattern: "last.pcapng" });
    simSet("tap", "latency", 100);
    // Earlier ends are dropped, so the one awaited next belongs to the last capture.
    host.readings.length = 0;
    await soon(() => expect(host.readings.some(({ captureEnds }) => captureEnds)).toBe(true));
    // The quit follows the announcement directly, and the host must finish restoring the detectors
    // before it goes.
    await host.quit();
    expect(detectors()).toEqual([false, true]);
  });

  test("that lost its unit is told of in the log of the one that is back", async () => {
    // The second unit keeps the list from becoming empty, so the loss of the first is believed
    // without waiting for three empty scans.
    start("tap", "loop");
    await listed(TAP, LOOP);
    expect(await host.cap(host.idOf(TAP), "start", { directory: folder })).toEqual({ ok: true });
    simUnplug("tap");
    await listed(LOOP);
    simPlug("tap");
    await listed(LOOP, TAP);
    const id = host.idOf(TAP);
    const message = "The capture broke off: the Kelvane was unplugged or restarted";
    // The unit's log is asked under its new listing, so the host has carried the news over from
    // the lost one.
    expect(await host.events(id)).toContainEqual(expect.objectContaining({ message }));
    const next = { directory: folder, pattern: "next.pcapng" };
    expect(await host.cap(id, "start", next)).toEqual({ ok: true });
    expect(await host.cap(id, "stop")).toBe(true);
    simUnplug("tap");
    await listed(LOOP);
    simPlug("tap");
    await listed(LOOP, TAP);
    // This capture was stopped before the unit left, so the earlier message must not turn up
    // again.
    expect(await host.events(host.idOf(TAP))).not.toContainEqual(
      expect.objectContaining({ message }),
    );
  });

  test("that lost its unit for a moment is told of at once, and not after a later one", async () => {
    start("tap", "loop");
    await listed(TAP, LOOP);
    // Pulls the unit and returns it so quickly that it is never missing from a scan. Only the new
    // id shows that it was away. The old id is handed back for calls that come late.
    const replug = async () => {
      const before = host.idOf(TAP);
      simUnplug("tap");
      simPlug("tap"); // before the next scan
      await soon(() => expect(host.idOf(TAP)).not.toBe(before));
      return before;
    };
    const breaks = async () =>
      (await host.events(host.idOf(TAP))).filter(({ message }) => /broke off/.test(message)).length;
    expect(await host.cap(host.idOf(TAP), "start", { directory: folder })).toEqual({ ok: true });
    const before = await replug();
    expect(await breaks()).toBe(1);
    const next = { directory: folder, pattern: "next.pcapng" };
    // A click that was on its way when the unit was listed anew.
    expect(await host.cap(before, "start", next)).toEqual({ ok: true });
    expect(await host.cap(host.idOf(TAP), "stop")).toBe(true);
    await replug();
    expect(await breaks()).toBe(0);

    // It does not tell at once what it is, or does not come back.
    const last = { directory: folder, pattern: "last.pcapng" };
    const left = host.idOf(TAP);
    simUnplug("tap");
    simPlug("tap");
    // Three failures of GetVersions keep the returned unit from being recognised, so the late
    // click has nowhere to go. Once it is listed again, its new id works.
    simFail("tap", "GetVersions", -1, 3);
    expect(await host.cap(left, "start", last)).toEqual({ error: "device gone" });
    const back = await soon(() => host.idOf(TAP));
    expect(await host.cap(back, "start", last)).toEqual({ ok: true });
    simUnplug("tap");
    expect(await host.cap(back, "start", last)).toEqual({ error: "device gone" });
  });

  test("whose cache takes long to reach the disk is ended while the readings go on", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
    // The stop takes 3.5 seconds, and new readings must arrive before it answers. A stop that
    // blocked the host would leave the count unchanged.
    simFail("tap", "DiskDumpStop", 3500);
    const before = host.readings.length;
    expect(await host.cap(id, "stop")).toBe(true);
    expect(host.readings.length).toBeGreaterThan(before);
  });

  test("that is long in starting leaves other units alone, and still gets its frames", async () => {
    start("tap", "loop");
    simSet("loop", "traffic.a", "steady");
    await listed(TAP, LOOP);
    const [tap, loop] = [host.idOf(TAP), host.idOf(LOOP)];
    simFail("loop", "DiskDumpStart", 3500);
    const slow = host.cap(loop, "start", { directory: folder, pattern: "loop.pcapng" });
    // From here the slow start is under way, and the other unit's start and readings have to get
    // by beside it.
    await soon(() => expect(simGet("loop", "calls.DiskDumpStart")).toBe("1"));
    const before = host.readings.length;
    expect(await host.cap(tap, "start", { directory: folder })).toEqual({ ok: true });
    expect(await slow).toEqual({ ok: true });
    const since = host.readings.slice(before).filter(({ id }) => id === tap);
    expect(since.length).toBeGreaterThanOrEqual(2);
    // A late start is no empty one: the frames must flow into the file afterwards.
    await soon(() => expect(host.lastReading(loop)?.capture?.bytesWritten).toBeGreaterThan(50_000));
  });

  test("loses no frame because another unit became slow as it started", async () => {
    start("tap", "gen", "loop");
    simSet("tap", "traffic.a", "file");
    simSet("tap", "traffic.b", "none");
    await listed(TAP, GENERATOR, LOOP);
    const [tap, loop] = [host.idOf(TAP), host.idOf(LOOP)];
    const frame = { at: 0n, badFcs: false, bytes: Buffer.alloc(60) };
    // A refusal count of -1 keeps GetCaptureState failing without end, and 0 switches the failure
    // off, so both kinds of driver are covered.
    for (const { rate, refusals } of [
      { rate: 2000, refusals: -1 }, // an older driver does not tell its counts
      { rate: 100, refusals: 0 },
    ]) {
      playFrames("tap", 0, [frame], rate, 0);
      simFail("tap", "GetCaptureState", -5, refusals);
      simFail("tap", "DiskDumpStart", 300);
      // The counter runs on through both rounds, so each waits for one call more than it found.
      const before = Number(simGet("tap", "calls.DiskDumpStart"));
      const pattern = `${rate}.pcapng`;
      const started = host.cap(tap, "start", { directory: folder, pattern });
      await soon(() => expect(simGet("tap", "calls.DiskDumpStart")).toBe(String(before + 1)));
      // Falls into the 300 ms of the other unit's start, at which point frames already arrive that
      // someone has to collect.
      simFail("loop", "FpgaRead", 2500); // the host's thread waits with it
      await host.call({ kind: "dev", id: loop, method: "fpgaPeek", args: [0, 1] });
      expect(await started).toEqual({ ok: true });
      await sleep(200);
      expect(await host.cap(tap, "stop")).toBe(true);

      const args = ["-r", join(folder, pattern), "-T", "fields", "-e", "frame.time_delta"];
      const steps = execFileSync("tshark", args, { encoding: "utf8" }).trim().split("\n");
      // More than a second's worth of frames, so a nearly empty file cannot pass.
      expect(steps.length).toBeGreaterThan(rate);
      // At 100 frames a second the usual distance is 10 ms, and one lost frame makes it 20 ms,
      // which is too much. At 2000 a second the distance is 0.5 ms, so the limit catches gaps of
      // about forty frames.
      expect(Math.max(...steps.map(Number))).toBeLessThan(0.02);
    }
  });

  test("waits for no cable test", async () => {
    start("tap", "cu");
    await listed(TAP, COPPER);
    simFail("cu", "CableTest1G", 4000, 8);
    // Eight tests at once, each held for four seconds. If the capture's start shared their queue
    // or their threads, it could not be done within 2.5 seconds.
    const tests = Array.from({ length: 8 }, () => host.cap(host.idOf(COPPER), "cableTest", 0));
    await soon(() => expect(simGet("cu", "calls.CableTest1G")).toBe("8"));
    const started = performance.now();
    expect(await host.cap(host.idOf(TAP), "start", { directory: folder })).toEqual({ ok: true });
    expect(performance.now() - started).toBeLessThan(2500);
    // Waited for, so that no call is left open when the test ends.
    await Promise.all(tests);
  });

  test("holds every frame of its seconds and says what took them", async () => {
    // The cables of the one lead to the other.
    start("tap", "gen");
    await listed(TAP, GENERATOR);
    const id = host.idOf(TAP);
    const config = { directory: folder, pattern: "three.pcapng", comment: "lab 3" };
    expect(await host.cap(id, "start", config)).toEqual({ ok: true });
    await soon(() => expect(host.lastReading(id)?.capture?.running).toBe(true));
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
    // Behind the tab stands what tshark found malformed, so such a line means a damaged frame.
    expect(frames.filter((line) => /\t./.test(line))).toEqual([]);
    for (const [port, perSecond] of [2000, 800].entries()) {
      // The ports are interfaces 2 and 3 of the file. The tab keeps interface 2 from matching a
      // number such as 20.
      const count = frames.filter((line) => line.startsWith(`${port + 2}\t`)).length;
      const accepted = lastAccepted(file, port + 2);
      expect(accepted).toBeGreaterThan(perSecond);
      // Frames and statistics end at slightly different moments, so one and a half seconds of
      // traffic are allowed as difference, 3000 or 1200 frames.
      expect(Math.abs(count - accepted)).toBeLessThan(perSecond * 1.5);
    }
  });

  test("is ended by a host told to quit, so that its cache reaches the disk, before slow units", async () => {
    start("tap", "gen");
    await listed(TAP, GENERATOR);
    const begin = host.cap(host.idOf(GENERATOR), "start", { directory: folder });
    expect(await begin).toEqual({ ok: true });
    // Leaves something to be undone on the other unit: register 0139 stays at 14 until the hold is
    // released.
    await host.cap(host.idOf(TAP), "eyeHold", true);
    const stops = () => Number(simGet("gen", "calls.DiskDumpStop"));
    const before = stops();
    // Makes that clean-up slow. A host that began with it would let the capture's cache wait.
    simSet("tap", "latency", 100);
    const ended = host.quit();
    await soon(() => expect(stops()).toBe(before + 1));
    // Seen just after the stop has arrived: the slow unit has not been touched yet, which proves
    // the order.
    expect(simGet("tap", "reg.0139")).toBe("14");
    expect(await ended).toBe(0);
    expect(simGet("tap", "reg.0139")).toBe("00");
    // The quit must not stop the same capture a second time.
    expect(stops()).toBe(before + 1);
  });

  test("that is just starting is ended, too, by a host told to quit", async () => {
    start("tap", "gen", "loop");
    await listed(TAP, GENERATOR, LOOP);
    const begin = (mac: string, pattern: string) =>
      host.cap(host.idOf(mac), "start", { directory: folder, pattern, microburst: true });
    expect(await begin(LOOP, "running.pcapng")).toEqual({ ok: true });
    // One capture needs 4.5 seconds to stop while the other is still starting, so the host has to
    // see both through before it exits.
    simFail("loop", "DiskDumpStop", 4500); // both write to a slow disk
    simFail("tap", "DiskDumpStart", 1500);
    // The host is quitting while this call is open, so it may be rejected. That must not fail the
    // test.
    begin(TAP, "starting.pcapng").catch(() => {});
    await soon(() => expect(simGet("tap", "calls.DiskDumpStart")).toBe("1"));
    await host.quit();
    for (const mac of [TAP, LOOP]) {
      const handle = (await capture.handleForMac(mac)) ?? -1;
      const detectors = [0, 1].map((port) => capture.microburstStatus(handle, port, false));
      expect(detectors).toMatchObject([{ enabled: false }, { enabled: false }]);
    }
    // execFileSync throws if capinfos exits with an error, so the call itself checks that both
    // files exist and can be read.
    execFileSync("capinfos", [join(folder, "running.pcapng"), join(folder, "starting.pcapng")]);
  });
});

/** The accepted count of the interface's last statistics block in a pcapng file. */
function lastAccepted(file: string, wanted: number): number {
  const bytes = readFileSync(file);
  let accepted = 0;
  // Goes from block to block by the length stored at offset 4, up to the end of the file.
  for (let at = 0; at < bytes.length; at += bytes.readUInt32LE(at + 4)) {
    const isStatistics = bytes.readUInt32LE(at) === 5 && bytes.readUInt32LE(at + 8) === wanted;
    for (let option = at + 20; isStatistics && bytes.readUInt16LE(option) !== 0; ) {
      // Blocks of other types or interfaces never reach this line. Later blocks replace the count,
      // and 0 remains if there is none.
      if (bytes.readUInt16LE(option) === 6) accepted = Number(bytes.readBigUInt64LE(option + 4));
      // Values are padded to four bytes: 8 stays 8, while 5 takes 8, plus four for the option's
      // own code and length.
      option += 4 + ((bytes.readUInt16LE(option + 2) + 3) & ~3);
    }
  }
  return accepted;
}

test("a start leaves another program's capture to disk alone, and says so", async () => {
  start("tap", "gen");
  await listed(TAP, GENERATOR);
  const id = host.idOf(TAP);
  // A home folder of its own, so the two programs share no files there and the refusal has to come
  // from what they see of the unit.
  const other = startAnother(join(folder, "other user"));
  await soon(() => other.idOf(TAP));
  const begin = (program: typeof host, pattern: string) =>
    program.cap(id, "start", { directory: folder, pattern });
  expect(await begin(host, "first.pcapng")).toEqual({ ok: true });
  expect(await begin(other, "second.pcapng")).toEqual({
    error: "this Kelvane is capturing to disk",
  });
  // The refused start must have done no harm: the first capture still stops properly, and then the
  // unit is free for the other.
  expect(await host.cap(id, "stop")).toBe(true);
  expect(await begin(other, "second.pcapng")).toEqual({ ok: true });
});

test("a start beside a mirror gets its frames, and fails for its own reasons alone", async () => {
  start("tap", "gen");
  await listed(TAP, GENERATOR);
  const id = host.idOf(TAP);
  // The tool is started from this process and takes over its environment, so it works with the
  // same home as the host.
  vi.stubEnv("HOME", folder);
  const copy = join(folder, "mirror.pcapng");
  const words = ["mirror", "get", "--file", copy, "--seconds", "60", "-d", TAP];
  const mirror = startTool("kelvane-cmd.cjs", words);
  // By then the unit's ring has filled up with old frames.
  await soon(() => expect(statSync(copy).size).toBeGreaterThan(6_000_000));
  const missing = join(folder, "missing");
  // The error must name the folder and not the mirror, which is no obstacle to a capture.
  expect(await host.cap(id, "start", { directory: missing })).toEqual({
    error: expect.stringContaining("check the folder, permissions"),
  });
  expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
  // Bytes in the file prove that the capture gets frames of its own although the mirror reads the
  // same unit.
  await soon(() => expect(host.lastReading(id)?.capture?.bytesWritten).toBeGreaterThan(50_000));
  expect(host.lastReading(id)?.captureState).toMatchObject({ kind: "disk", mirrored: true });
  mirror.child.kill("SIGINT");
  // Awaited, so that the tool is gone before the test ends and its home is cleared away.
  await mirror.ended;
});

test("a unit's memory capture has one owner among all users, and what a killed one leaves can be stopped", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  const other = startAnother(join(folder, "other user"));
  await soon(() => expect(other.devices).toHaveLength(1));
  expect(await other.cap(id, "memStart")).toBe(true);
  expect(await host.cap(id, "memStart")).toBe(false);
  expect(await host.cap(id, "stopLeftover", false)).toEqual({
    error: "a program is still capturing from this Kelvane: stop it there",
  });
  // A refused stop must not be logged as if it had worked.
  expect(await host.events(id)).not.toContainEqual(
    expect.objectContaining({ message: expect.stringContaining("was stopped") }),
  );
  // A start that cannot succeed leaves the other's frames alone.
  expect(await host.cap(id, "start", { directory: folder })).toHaveProperty("error");
  // The log of the host's calls shows that the failed start neither wrote this register nor set
  // the capture's metadata, either of which would disturb the owner.
  expect(host.output).not.toContain(`fpgaWrite(${id}, ${0x0140}`);
  expect(host.output).not.toContain("captureMetaSet");

  other.process.kill("SIGKILL");
  await other.exited();
  await soon(() =>
    expect(host.lastReading(id)?.captureState).toMatchObject({ kind: "memory", orphan: true }),
  );
  // The log is not emptied, so this gives the sum of successful stops so far and not that of the
  // latest call alone.
  const stops = async () => {
    expect(await host.cap(id, "stopLeftover", false)).toEqual({ ok: true });
    return (await host.events(id)).filter(({ message }) => /was stopped/.test(message)).length;
  };
  // Four refusals in store: the first call uses up three and logs nothing, the second meets the
  // fourth and then succeeds. The third finds nothing to stop, so the sum stays 1.
  simFail("tap", "MemoryCaptureStop", -1, 4);
  expect(await stops()).toBe(0); // refused three times
  expect(await stops()).toBe(1);
  expect(await stops()).toBe(1); // nothing is left
  expect(await host.cap(id, "memStart")).toBe(true);
  expect(await host.cap<Buffer>(id, "memRead")).toBeInstanceOf(Buffer);
  expect(await host.cap(id, "memStop")).toBe(true);

  expect(await host.cap(id, "memStart")).toBe(true);
  await host.quit();
  // A host that quits ends its own memory capture, so nothing is left behind as an orphan.
  expect(JSON.parse(simGet("tap", "state")).capture).toMatchObject({ kind: 0 });
});

test("a host that ends lets all frames through again, for whoever captures then", async () => {
  start("tap", "gen");
  simSet("tap", "traffic.a", "tunnel");
  await listed(TAP, GENERATOR);
  const id = host.idOf(TAP);
  const tunnel = (op: string, ...args: unknown[]) => host.call({ kind: "tun", id, op, args });
  await tunnel("set", 0, { enabled: true, ip: "10.0.0.5", hw: true });
  const cuts = { ports: [{ hw: { cutting: true } }, {}] };
  // The cut has to be active before the capture starts, otherwise there would be nothing to take
  // back at the end.
  await soon(async () => expect(await tunnel("get")).toMatchObject(cuts));
  expect(await host.cap(id, "start", { directory: folder })).toEqual({ ok: true });
  const other = startAnother();
  await soon(() => other.idOf(TAP));
  // Still set while the capture runs and a second program is present, so the zero below is the
  // work of the quit.
  expect(simGet("tap", "reg.0188")).not.toBe("00");
  await host.quit();
  expect(simGet("tap", "reg.0188")).toBe("00");
});

test("a host that ends leaves the cut of a unit that it terminates no tunnel on", async () => {
  start("tap");
  await listed(TAP);
  // Set in the simulator and not by the host, which has no tunnel here. A register that the host
  // does not use must keep its value when it quits.
  simSet("tap", "reg.0188", "01");
  await host.quit();
  expect(simGet("tap", "reg.0188")).toBe("01");
});
