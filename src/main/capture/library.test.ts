/*
 * Runs the binding against real library files: one complete, one without the optional functions,
 * one without a required one. Each test gets an empty temporary folder as application root and a
 * fresh import of the capture module, then places a library there or names one through the
 * environment. The search must pass over bad files, explain a failure and recover from it.
 */
import { copyFileSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

const GOOD = process.env.KELVANE_API_LIBRARY ?? "";
const NAME = basename(GOOD);
/** Without the optional functions. */
const OLD = join(dirname(GOOD), "old", NAME);
/** Without a required one. */
const BROKEN = join(dirname(GOOD), "broken", NAME);
/** The first simulated unit's. */
const MAC = "00:00:5e:00:53:10";

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "kelvane-root-"));
  // `library.ts` keeps the bound functions in module variables and fixes its search places on
  // import, so the reset and the mocked root must precede each import.
  vi.resetModules();
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.doMock("../../core/basics/approot.ts", () => ({ appRoot: () => root }));
});

afterEach(() => {
  rmSync(root, { recursive: true });
  process.env.KELVANE_API_LIBRARY = GOOD;
});

/** The binding as a new process has it. */
async function binding(named: string) {
  process.env.KELVANE_API_LIBRARY = named;
  return import("../capture.ts");
}

test("passes over a file that is no library", async () => {
  const text = join(root, "notes.txt");
  writeFileSync(text, "no library\n");
  copyFileSync(GOOD, join(root, NAME));
  const capture = await binding(text);
  expect(capture.available()).toBe(true);
  expect(capture.loadFailure()).toBeUndefined();
  expect(await capture.handleForMac(MAC)).toBe(0);
});

test("passes over a library that lacks a required function", async () => {
  copyFileSync(GOOD, join(root, NAME));
  const capture = await binding(BROKEN);
  expect(capture.available()).toBe(true);
  expect(capture.setMarker(99, 1)).toBe(false);
});

test("takes an old library, whose missing functions answer as for a unit that cannot", async () => {
  const capture = await binding(OLD);
  expect(capture.available()).toBe(true);
  // Handle 0 is a valid unit, so only null may fall back to -1.
  const unit = (await capture.handleForMac(MAC)) ?? -1;
  expect(capture.versions(unit)).not.toBeNull();
  expect(capture.modelOf(12)).toBeNull();
  expect(capture.optionLegend()).toBeNull();
  expect(capture.trafficMode(unit)).toBeNull();
  expect(capture.mirrorStart(unit)).toBe("unsupported");
  expect(capture.captureMicroburstSet(unit, true)).toBeNull();
  capture.captureMetadataSet(unit, { comment: "bench" });
  // `captureMetaSet` is required and `captureMetaSetAuto` optional, so an old library can be
  // reached only through the former.
  expect(console.log).toHaveBeenLastCalledWith(expect.stringContaining(" captureMetaSet("));
});

/**
 * An installed library would be found after the temporary root, and binding would then succeed.
 */
const installed = ["/usr/lib", "/usr/local/lib"].some((folder) => existsSync(join(folder, NAME)));

describe.skipIf(installed)("without a library on the machine", () => {
  test("says where it looked, the named place first", async () => {
    const missing = join(root, "none", NAME);
    const capture = await binding(missing);
    expect(capture.available()).toBe(false);
    const places = [missing, join(root, NAME), "/usr/lib/", "/usr/local/lib/"];
    expect(capture.loadFailure()).toMatch(/^not found at /);
    const found = places.map((place) => capture.loadFailure()?.indexOf(place) ?? -1);
    // A place missing from the message gives -1 and is filtered out, so the arrays differ: [13,
    // -1, 60] against [13, 60].
    expect(found).toEqual(found.filter((at) => at > 0).sort((a, b) => a - b));
  });

  test("says why a library was not taken, and binds one that comes later", async () => {
    const capture = await binding(BROKEN);
    expect(capture.available()).toBe(false);
    expect(capture.loadFailure()).toMatch(`${BROKEN}: `);
    // Binding looks up each required symbol at once, though it declares functions lazily, so the
    // failure names the missing one.
    expect(capture.loadFailure()).toMatch("KelvaneAPISetMarker");
    expect(capture.deviceIds()).toEqual([]);
    expect(capture.recoveryBoot("image")).toBe(-11);
    expect(capture.portMap(0)).toEqual([0, 1]);
    // A failed bind leaves `fn` unset, so the next call searches again, without a new import.
    copyFileSync(GOOD, join(root, NAME));
    expect(await capture.handleForMac(MAC)).toBe(0);
    expect(capture.loadFailure()).toBeUndefined();
  });
});
