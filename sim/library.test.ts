/** What the library exports, and how it behaves as a neighbour of other processes. */

import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, describe, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simFail, simGet, simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf } from "./testing.ts";

const library = process.env.KELVANE_API_LIBRARY ?? "";
/**
 * Joining with ".." drops the file name and leaves the folder of the library, below which the
 * variants "old" and "broken" are looked up.
 */
const build = join(library, "..");

beforeAll(async () => {
  simReset();
  // A reset leaves the whole fleet unplugged, so the plugging has to follow it. The tests below
  // share this one fleet and therefore put back what they change.
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

/** A process that calls the library by itself, without our binding. */
const program = (body: string) => [
  "--input-type=module",
  "-e",
  `import koffi from "koffi";
   const library = koffi.load(${JSON.stringify(library)});
   const call = (name, ...types) => library.func(name, "int", types);
   const reset = call("KelvaneSimReset", "str");
   const plug = call("KelvaneSimPlug", "str");
   const set = call("KelvaneSimSet", "str", "str", "str");
   ${body}`,
];

test.skipIf(process.platform !== "linux").each([
  ["", 133],
  ["old", 103],
  ["broken", 132],
])("the library %s exports %i functions of the interface and nothing else", (folder, count) => {
  const file = join(build, folder, "libKelvaneAPI.so");
  // Each line of nm ends with the symbol's name, so the last word is kept and the address and type
  // before it are dropped.
  const names = execFileSync("nm", ["-D", "--defined-only", file], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map((line) => line.split(" ").at(-1) ?? "");
  expect(names.filter((name) => /^KelvaneA(PI|pi)/.test(name))).toHaveLength(count);
  // The control functions beginning with KelvaneSim are allowed here but are not part of the count
  // above. A helper exported by accident under another name would show up in this list.
  expect(names.filter((name) => !/^Kelvane(API|Api|Sim)/.test(name))).toEqual([]);
});

describe("the fleet belongs to all processes", () => {
  test("what one sets, the others read", () => {
    execFileSync(process.execPath, program('set("tap", "fpga", "480");'));
    expect(capture.versions(handleOf("tap"))?.fpga).toBe(480);
    // Back to the start value, since the later tests use the same unit.
    simSet("tap", "fpga", 496);
  });

  test("a process that is killed while it changes units stops nobody", async () => {
    const told = "a process died while it changed a unit";
    let complaint = "";
    // Whether the kill lands in the middle of a change is a matter of chance, so it is tried up to
    // 100 times and ends at the first complaint.
    for (let i = 0; i < 100 && !complaint.includes(told); i++) {
      const victim = spawn(process.execPath, program('for (;;) { reset("tap"); console.log(); }'), {
        stdio: ["ignore", "pipe", "ignore"],
      });
      // The first output comes after a finished reset, so by then the victim has loaded the
      // library and is inside its loop. Killing it earlier could hit the start of the process
      // instead.
      await once(victim.stdout, "data");
      victim.kill("SIGKILL");
      await once(victim, "exit");
      // The exit status is the answer of the set call, so 0 means that it succeeded. If the dead
      // process still held up the others, the timeout would end this one and its status would be
      // null.
      const next = spawnSync(process.execPath, program('process.exit(set("tap", "usb", "2"));'), {
        encoding: "utf8",
        timeout: 10_000,
      });
      expect(next.status).toBe(0);
      complaint = next.stderr;
    }
    expect(complaint).toContain(told);
    // The mode was set by the last of the other processes, so the fleet is still usable and shared
    // after the kill.
    expect(capture.extraInfo(handleOf("tap"))).toEqual({ usbMode: 2 });
  });

  test("handles begin at 0 again only when nobody else has the fleet open", () => {
    const first = 'reset("*"); plug("*");';
    execFileSync(process.execPath, program(first));
    // This process still has the fleet open, so the handles go on counting although another
    // process has reset and plugged everything.
    expect(Number(simGet("tap", "handle"))).toBeGreaterThan(0);
    // A folder of its own gives the child a fleet that no other process has open.
    const env = { ...process.env, KELVANE_SIM_DIR: join(process.env.KELVANE_SIM_DIR ?? "", "own") };
    const ask = `${first} const out = Buffer.alloc(9);
      call("KelvaneSimGet", "str", "str", "void*", "int")("tap", "handle", out, 9);
      console.log(out.toString("utf8", 0, out.indexOf(0)));`;
    // The child resets and plugs twice, because the second script begins with the first one again.
    // The answer is still 0, so the count starts over and does not run on from the first round.
    const answer = execFileSync(process.execPath, program(first + ask), { env, encoding: "utf8" });
    expect(answer).toBe("0\n");
  });
});

describe("the device list", () => {
  test("units come and go; a list may count more than it holds", async () => {
    const all = capture.deviceIds();
    expect(all).toHaveLength(5);
    simUnplug("cu");
    expect(capture.deviceIds()).toHaveLength(4);
    simPlug("cu");
    // Plugged last, it is listed last.
    expect(capture.deviceIds().at(-1)).toBe(handleOf("cu"));
    simSet("*", "list.extra", 3);
    // The count is raised by 3, yet five handles come out: the surplus must not reach the caller
    // as units.
    expect(capture.deviceIds()).toHaveLength(5);
    simSet("*", "list.extra", 0);
    simUnplug();
    expect(capture.deviceIds()).toEqual([]);
    simPlug();
    expect(simGet("*", "leaks")).toBe("0");
  });

  test("a restarted unit leaves the list and returns as it is told", async () => {
    // Orders how the unit comes back, restarts it and waits until its old handle has left the
    // list. That old handle is returned, so the caller can show that it no longer answers.
    const restart = async (how: string | number) => {
      simSet("gen", "restart", how);
      const before = handleOf("gen");
      expect(capture.restartDevice(before)).toBe(true);
      await until(() => !capture.deviceIds().includes(before));
      return before;
    };
    const back = (mac: string) => capture.handleForMacSync(mac);
    const mac = simGet("gen", "mac");

    const first = await restart(500);
    expect(capture.versions(first)).toBeNull();
    await until(() => back(mac) !== null);
    // The returned unit counts as newly plugged and moves to the end of the list.
    expect(capture.deviceIds().at(-1)).toBe(handleOf("gen"));

    await restart("loader");
    expect(capture.recoveryPresent()).toBe(false);
    await until(() => capture.recoveryPresent() === true);
    // In the loader the unit is present for recovery, but cannot be found by its MAC address.
    expect(back(mac)).toBeNull();
    // The reset restores the start values; unplugging and plugging then bring the unit back out of
    // the loader for the tests that follow.
    simReset("gen");
    simUnplug("gen");
    simPlug("gen");
    expect(capture.recoveryPresent()).toBe(false);
    expect(back(mac)).not.toBeNull();
  });
});

test("calls can be slowed down and written to a file", () => {
  const file = join(process.env.KELVANE_SIM_DIR ?? "", "trace");
  const tap = handleOf("tap");
  simSet("*", "latency", 20);
  simSet("*", "trace", file);
  const start = performance.now();
  capture.fpgaRead(tap, 0x0002, 2);
  // One millisecond below the ordered 20 leaves room for the rounding of timers.
  expect(performance.now() - start).toBeGreaterThan(19);
  simSet("*", "trace", "");
  simSet("*", "latency", 0);
  // The first word is cut off and the rest compared as a whole. A second traced call would add
  // words, so this also shows that just one call was written.
  const line = readFileSync(file, "utf8").trim().split(" ").slice(1);
  expect(line).toEqual([String(process.pid), "tap", "FpgaRead", "020002000000", "0"]);
});

describe("ordered failures", () => {
  test("one after the other, then the normal answer", () => {
    const tap = handleOf("tap");
    simFail("tap", "GetDeviceFamily", 1);
    simFail("tap", "GetDeviceFamily", -4, 2);
    // The two orders queue up: the first call waits 1 ms and answers normally, the second and
    // third fail with -4, and the fourth finds no order left.
    const answers = [1, 2, 3, 4].map(() => capture.familyOf(tap));
    expect(answers).toEqual([0x15, null, null, 0x15]);
    simFail("tap", "GetDeviceFamily", -1, -1);
    expect([capture.familyOf(tap), capture.familyOf(tap)]).toEqual([null, null]);
    simFail("tap", "GetDeviceFamily", 0, 0);
    expect(capture.familyOf(tap)).toBe(0x15);
  });

  test("a positive code delays one unit and holds up no other", async () => {
    // The slow call is made by another process, since it would block this one and nothing could be
    // measured meanwhile.
    simFail("tap", "GetDeviceFamily", 1500);
    const slow = spawn(
      process.execPath,
      program(
        `call("KelvaneAPIGetDeviceFamily", "size_t", "void*")(${handleOf("tap")}, Buffer.alloc(1));`,
      ),
    );
    // Listening starts before the polling, so an exit in the meantime is not missed.
    const exit = once(slow, "exit");
    while (simGet("tap", "calls.GetDeviceFamily") === "0") await sleep(5);
    const start = performance.now();
    capture.familyOf(handleOf("cu"));
    // Had the call on the other unit waited for the slow one, it could have taken close to 1500
    // ms.
    expect(performance.now() - start).toBeLessThan(1000);
    await exit;
  });
});
