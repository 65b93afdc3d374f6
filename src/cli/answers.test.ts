/*
 * Checks what the commands say and which exit code they give when calls to the device fail.
 * `simFail` makes a named call of a unit fail with a code, a given number of times, and `run` then
 * executes a command line against the simulated fleet. A single refusal may be passed over,
 * whereas one that stands has to be reported and must not lead to a changed setting. Each test
 * begins with a fresh default fleet, so failures ordered by one do not reach the next.
 */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { simFail, simSet, simUnplug, useScenario } from "../../sim/control.ts";
import * as capturelock from "../core/capturelock.ts";
import { messageOf } from "../core/shared/failure.ts";
import { failed, refuse } from "./answers.ts";
import { lines, run, TAP } from "./testing.ts";
import { pick } from "./units.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-answers-"));
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => useScenario({}));
const MAC = TAP.split(" ").at(-1) ?? "";

test.each([
  ["speedmode set 1g", "Set10GSpeedMode", -5, "this device has no speed mode (10G family only)"],
  ["speedmode set 1g", "Set10GSpeedMode", -1, "Failed: the device refused it (code -1)"],
  ["microburst status", "MicroburstGetStatus", -4, "Failed: the device went away"],
  ["capturestate", "GetCaptureState", -1, "Failed: the device refused it (code -1)"],
  ["diag flash erase --hw --yes -d 0", "FlashErase", -1, "Failed: the device refused it (code -1)"],
])("%s, answered by %s with %i", async (line, call, code, text) => {
  simFail("tap", call, code);
  // The text depends on the call as well as on the code: -5 from the speed mode call names the
  // missing feature, while -1 gives the same general refusal for several calls.
  expect(await run(line)).toEqual({ code: 1, output: `${TAP}: ${text}\n` });
});

test.each([
  ["statistics", "GetStatistics"],
  ["portstatus", "GetLinkStatus"],
  ["sfp", "GetLinkStatus"],
  ["sfp", "GetDeviceCapabilitiesEx"],
  ["timing", "GetTimingStatus"],
  ["capture", "DiskDumpGetStatus"],
  ["power", "PowerMonitorGet"],
  ["tunnel endpoint 10.0.0.5", "SetTunnelEndpoint"],
  ["tunnel endpoint 10.0.0.5", "GetTunnelEndpoint"],
  ["rawframe on", "SetRawFrame"],
])("%s bears one refusal of %s, and tells of one that stands", async (line, call) => {
  simFail("tap", call, -1);
  expect(await run(line)).toMatchObject({ code: 0 });
  // A count of -1 lets the refusal stand, so trying again does not help the command.
  simFail("tap", call, -1, -1);
  // Some commands print the refusal and others throw it, so both outcomes are turned into text
  // before the check.
  const told = await run(line).then(({ output }) => output, messageOf);
  expect(told).toMatch(/the device (did not answer|refused)/);
});

test.each([
  ["tunnel endpoint 10.0.0.5", "GetDeviceFeatures", "tunnel termination needs SPAN mode"],
  ["rawframe on", "GetRawFrame", "a capture is running"],
  ["rawframe on", "GetCaptureState", "a capture is running"],
  ["rawframe on", "GetDeviceMAC", "a capture is running"],
])("%s switches nothing by a guess when %s is refused", async (line, call, why) => {
  // Inline mode and the lock below give the commands a real reason to say no. After one refused
  // call they must still find that reason and name it.
  await run("features set --inline");
  const settings = async () => [await lines("tunnel show"), await lines("rawframe")];
  const before = await settings();
  capturelock.take(MAC);
  simFail("tap", call, -1);
  expect(await run(line)).toEqual({ code: 1, output: expect.stringContaining(why) });
  capturelock.release(MAC);

  simFail("tap", call, -1, -1);
  // With the lock released and the call refused for good, the state cannot be known, and the
  // command has to throw instead of going on.
  await expect(run(line)).rejects.toThrow(/^the device did not answer for its /);
  // A count of 0 ends the standing failure, without which the settings could not be read back and
  // compared.
  simFail("tap", call, 0, 0);
  expect(await settings()).toEqual(before);
});

test("of a unit that was pulled nothing else is said", async () => {
  // Picked while the unit is still on the bus; the answers are then formed for a unit that has
  // gone. Both must drop their own reason in favour of that one.
  const unit = await pick(new Map());
  simUnplug("tap");
  for (const answer of [refuse(unit, "copper PHY"), failed(unit, "cannot read it")]) {
    expect(answer).toMatchObject({ failed: true, record: { error: "the device went away" } });
  }
});

test("an endpoint that reads back as off was refused", async () => {
  // The library accepts this address but leaves the endpoint off, so the command has to read the
  // setting back to notice.
  expect(await run("tunnel endpoint 0.0.0.0")).toEqual({
    code: 1,
    output: `${TAP}: Failed: the device refused the tunnel endpoint\n`,
  });
});

test("a mirror says what became of it, and touches no file for nothing", async () => {
  expect(await run("mirror stop")).toEqual({ code: 0, output: `${TAP}: no mirror was running\n` });
  const path = join(folder, "out.pcapng");
  simFail("tap", "MirrorStart", -1, -1);
  expect((await run(`mirror get --file ${path}`)).code).toBe(1);
  // A mirror that could not start must not leave an empty file behind, nor overwrite one that was
  // there.
  expect(existsSync(path)).toBe(false);

  useScenario({});
  // A dead program's capture is in nobody's way.
  simSet("tap", "orphan", 1);
  expect((await run(`mirror get --file ${path} --seconds 1`)).code).toBe(0);
  await expect(run("mirror get --file -")).rejects.toThrow('--file takes a file here, not "-"');
  const nowhere = join(folder, "nowhere/out.pcapng");
  const why = `cannot write ${nowhere}: ENOENT: no such file or directory`;
  await expect(run(`mirror get --file ${nowhere}`)).rejects.toThrow(why);
  // The path that could not be written must not leave a mirror running on the unit.
  expect((await run("mirror stop")).output).toContain("no mirror was running");
});
