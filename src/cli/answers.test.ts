import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { simFail, simSet, simUnplug, useScenario } from "../../sim/control.ts";
import { failed, refuse } from "./answers.ts";
import { run, TAP } from "./testing.ts";
import { pick } from "./units.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-answers-"));
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => useScenario({}));

test.each([
  ["speedmode set 1g", "Set10GSpeedMode", -5, "this device has no speed mode (10G family only)"],
  ["speedmode set 1g", "Set10GSpeedMode", -1, "Failed: the device refused it (code -1)"],
  ["microburst status", "MicroburstGetStatus", -4, "Failed: the device went away"],
  ["capturestate", "GetCaptureState", -1, "Failed: the device refused it (code -1)"],
  ["diag flash erase --hw --yes -d 0", "FlashErase", -1, "Failed: the device refused it (code -1)"],
])("%s, answered by %s with %i", async (line, call, code, text) => {
  simFail("tap", call, code);
  expect(await run(line)).toEqual({ code: 1, output: `${TAP}: ${text}\n` });
});

test("of a unit that was pulled nothing else is said", async () => {
  const unit = await pick(new Map());
  simUnplug("tap");
  for (const answer of [refuse(unit, "copper PHY"), failed(unit, "cannot read it")]) {
    expect(answer).toMatchObject({ failed: true, record: { error: "the device went away" } });
  }
});

test("an endpoint that reads back as off was refused", async () => {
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
  expect(existsSync(path)).toBe(false);

  useScenario({});
  // A dead program's capture is in nobody's way.
  simSet("tap", "orphan", 1);
  expect((await run(`mirror get --file ${path} --seconds 1`)).code).toBe(0);
  await expect(run("mirror get --file -")).rejects.toThrow('--file takes a file here, not "-"');
  const nowhere = join(folder, "nowhere/out.pcapng");
  const why = `cannot write ${nowhere}: ENOENT: no such file or directory`;
  await expect(run(`mirror get --file ${nowhere}`)).rejects.toThrow(why);
  expect((await run("mirror stop")).output).toContain("no mirror was running");
});
