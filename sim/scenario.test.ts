/*
 * Checks that scenarios, given by name or as an object, bring the fleet into the described state,
 * and that the command line does the same by words. A scenario is applied and the units are then
 * read through the capture binding and the control functions. Commands run inside this process,
 * with their output caught, so their effect on the fleet can be read directly afterwards.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, describe, expect, test, vi } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { runCommand } from "./commands.ts";
import { simGet } from "./library.ts";
import { useScenario } from "./scenario.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  await until(() => capture.deviceIds().length === 5);
});

/**
 * Cuts the five characters of ".json" from each file name.
 */
const names = readdirSync(join(import.meta.dirname, "scenarios")).map((name) => name.slice(0, -5));

test.each([...names, "build-460"])("the scenario %s applies", (name) => {
  useScenario(name);
});

test("a scenario counts from the moment the units are found", () => {
  useScenario({
    all: { speed: 2 },
    units: { tap: { fpga: 480, "reg.0120": "20" } },
    add: { tap2: "tap" },
    unplug: ["cu"],
    fail: [{ unit: "spe", call: "GetDeviceFamily", code: -1, times: -1 }],
  });
  // Five units, plus the added tap2 and minus the unplugged cu, make five again. There is no wait
  // here: the state has to be in place when useScenario returns.
  expect(capture.deviceIds()).toHaveLength(5);
  expect(capture.versions(handleOf("tap"))?.fpga).toBe(480);
  expect(capture.fpgaRead(handleOf("tap"), 0x0120, 1)?.[0]).toBe(0x20);
  expect(capture.deviceType(handleOf("tap2"))).toBe(12);
  expect(capture.familyOf(handleOf("spe"))).toBeNull();
  expect(simGet("cu", "presence")).toBe("unplugged");
  // An empty scenario starts from the default fleet, so neither tap2 nor the speed of 2 is left
  // over.
  useScenario({});
  expect(simGet("*", "units")).toBe("tap gen loop cu spe");
  expect(simGet("*", "speed")).toBe("1");
});

test("later steps follow", async () => {
  useScenario({ steps: [{ after: 0.05, units: { tap: { fpga: 470 } }, unplug: ["cu"] }] });
  expect(capture.versions(handleOf("tap"))?.fpga).toBe(496);
  // Both changes belong to one step, so once cu is gone the new version of tap is expected as
  // well.
  await until(() => simGet("cu", "presence") === "unplugged");
  expect(capture.versions(handleOf("tap"))?.fpga).toBe(470);
});

describe("the command line", () => {
  const run = async (...words: string[]) => {
    const out = vi.spyOn(process.stdout, "write").mockReturnValue(true);
    const errors = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    try {
      const code = await runCommand(words);
      return { code, out: out.mock.calls.join(""), errors: errors.mock.calls.join("") };
    } finally {
      // Restored even if the command throws; otherwise the test runner's own output would be
      // swallowed from then on.
      out.mockRestore();
      errors.mockRestore();
    }
  };

  test("sets and tells", async () => {
    expect((await run("reset")).code).toBe(0);
    // Several pairs may follow one unit. The later lines read what was set here, so the order of
    // the steps counts.
    expect((await run("set", "tap", "fpga=480", "usb=2")).code).toBe(0);
    expect((await run("get", "tap", "fpga")).out).toBe("480\n");
    expect((await run("fail", "tap", "GetDeviceFamily", "-4", "2")).code).toBe(0);
    expect(capture.familyOf(handleOf("tap"))).toBeNull();
    expect(JSON.parse((await run("get", "tap")).out)).toMatchObject({
      name: "tap",
      versions: { hwFirmware: { v: 480 } },
      live: { SlicingLength: 128 },
    });
    expect((await run("list")).out).toContain("00:00:5e:00:53:10  linked");
  });

  // The file holds "unit" where a scenario knows "units", so it parses as JSON but is refused for
  // its content.
  const broken = join(process.env.KELVANE_SIM_DIR ?? "", "broken.json");
  test.each([
    [["use", "nowhere"], /no scenario "nowhere"/],
    [["use", broken], /unknown word "unit"/],
    [["set", "tap", "fpga"], /is not key=value/],
    [["fail", "tap", "GetVersions", "soon"], /must be a number/],
    [["dance"], /unknown command "dance"/],
    // Told by the library, on the error stream of the process.
    [["set", "tap", "colour=red"], /^$/],
    [["set", "tap", "usb=9"], /^$/],
    [["get", "nobody", "fpga"], /^$/],
  ])("refuses %s", async (words, reason) => {
    writeFileSync(broken, '{ "unit": {} }');
    const { code, errors } = await run(...words);
    expect(code).toBe(1);
    // The library writes to the error stream itself and not through process.stderr.write, so for
    // its refusals the caught text is empty and the exit code alone tells of them.
    expect(errors).toMatch(reason);
  });
});
