import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { simFail, useScenario } from "../../../sim/control.ts";
import { captureToDisk } from "../../../sim/diskcapture.ts";
import { until } from "../../../test/until.ts";
import * as capturelock from "../../core/capturelock.ts";
import { isCaptured } from "../../core/memcapture.ts";
import { answer, lines, run, TAP } from "../testing.ts";

beforeEach(() => useScenario({}));

test.each([
  ["features set --inline=off --slicing 0", "inline=off, slicing=0"],
  ["features set --save", "nothing changed (saved)"],
  ["features set --loopback --antennadelay 12 --save", "loopback=on, antennadelay=12 (saved)"],
  [
    "timing config --tssource GPS --ppsoutput off",
    "tssource=GPS, ppsoutput=off (timing save keeps it)",
  ],
  ["timing config --ppscomp 2", "ppscomp=-2.10 (timing save keeps it)"],
  ["timing config --ppscomp -1000", "ppscomp=-1000.01 (timing save keeps it)"],
  ["timing config --ppscomp 0", "ppscomp=0.00 (timing save keeps it)"],
])("%s says %s", async (line, text) => {
  expect(await run(line)).toEqual({ code: 0, output: `${TAP}: ${text}\n` });
});

test.each([
  ["features set --inline --slicing 70000", "slicing takes a length of 0 to 65535"],
  ["features set --inline --antennadelay x", "antennadelay takes a delay of 0 to 65535 ns"],
  ["features set --inline --loopback=maybe", 'expected on or off, got "maybe"'],
  ["features set --inline of", 'what is "of"?'],
  ["features set", "nothing to set"],
  ["features set --slicing 64 --ppsoutput on", "Refused: features set takes no --ppsoutput"],
  ["timing config --ppsoutput off --antennadelay 30", /^Refused: .* no --antennadelay/],
  ["tunnel serve --a 10.0.0.5/24 --vlan 5", "Refused: tunnel serve takes no --vlan"],
  ["timing config --ppsoutput on --portBts late", "--portBts takes capture, ingress or egress"],
  [
    "timing config --ppsoutput on --ppscomp 1000.2",
    "Invalid PPS compensation: this device takes 0 to -1000.0 ns, in steps of 0.2328 ns",
  ],
  ["typefilter set 0x1ffffffffffffffff", /^give the mask/],
  ["typefilter set -1", /^give the mask/],
  [`filter record set ${"00".repeat(65)}`, /^give the record in hex/],
  ["mode set Generator", /^give the mode/],
])("%s changes nothing", async (line, message) => {
  const before = await answer("saved");
  await expect(run(line)).rejects.toThrow(message);
  expect(await answer("saved")).toEqual(before);
});

test("a coarse unit takes one step of 64 ns, a unit without the board none", async () => {
  useScenario("copper-gps");
  expect((await run("timing config --ppscomp 95 -d 3")).output).toContain(": ppscomp=-64.00 ");
  const range = "0 to -64.0 ns, in steps of 64.0000 ns";
  await expect(run("timing config --ppscomp 96 -d 3")).rejects.toThrow(range);
  expect((await run("timing config -d 4")).output).toMatch(/: this device has no timing board\n$/);
});

test("what a refused write was followed by is left undone", async () => {
  simFail("tap", "SetDeviceFeatures", -1, -1);
  expect(await run("features set --inline --antennadelay 9 --save")).toEqual({
    code: 1,
    output: `${TAP}: Failed: the device refused the write\n`,
  });
  expect(await answer("features")).toMatchObject({ antennaDelay: 0 });
});

test("what a capture's file says of its frames stays so until that has ended", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvane-settings-"));
  const settings = { seconds: 1, size: 0, files: 1, ring: false, raw: false, microburst: false };
  const mac = TAP.split(" ").at(-1) ?? "";
  const captures = [
    async () => capturelock.take(mac), // into memory, as every program does
    () => captureToDisk(mac, folder, settings),
  ];
  for (const begin of captures) {
    const ended = begin();
    const refused = { code: 1, output: expect.stringContaining(`${TAP}: Failed: a capture is`) };
    await until(() => isCaptured(mac, 0));
    expect(await run("rawframe on")).toEqual(refused);
    expect(await run("features set --keepcrc32 off --inline")).toEqual(refused);
    const harmless = ["rawframe off", "features set --keepcrc32 --keepcrcerrors"];
    for (const line of harmless) expect(await run(line)).toMatchObject({ code: 0 });
    await ended;
    capturelock.release(mac);
  }
  expect(await answer("rawframe on")).toMatchObject({ rawFrame: true });
  rmSync(folder, { recursive: true });
});

test("the saved configuration marks what runs otherwise", async () => {
  await run("typefilter set 0xfffffffffffffff7");
  await run("filter record set 00:11:22:33:44:55");
  const saved = await lines("saved show");
  expect(saved.slice(-5)).toEqual([
    "Packet type filter : 0xffffffffffffffff [now differs]",
    "\tnow 0xfffffffffffffff7",
    "Packet filter : Disabled [now differs]",
    `\trecord ${"0".repeat(128)}`,
    `DPI filter : Disabled, data ${"0".repeat(32)}, mask 0x00000000`,
  ]);

  await run("features set --inline on");
  for (const question of ["GetDeviceFeatures", "GetSavedPacketsTypeFilterMask"]) {
    simFail("tap", question, -1);
    const all = await lines("saved");
    expect(all).toContain("\tInline mode : Disabled [now Enabled]");
    expect(all.slice(-5)).toEqual(saved.slice(-5));
  }
});

test("filters read back what the unit took", async () => {
  expect(await answer("typefilter set 0xfffffffffffffff7")).toMatchObject({
    mask: "0xfffffffffffffff7",
    blocked: ["arp"],
    saved: "0xffffffffffffffff",
  });
  expect(await answer("filter record set 00:11:22:33:44:55 --enable off")).toMatchObject({
    enabled: false,
    record: "001122334455".padEnd(128, "0"),
  });
});

test("each cage has a rate, which it keeps when the ports are joined", async () => {
  expect(await lines("speedmode set --port B 1g")).toEqual([
    "Speed mode set to 1 Gb/s on port B",
    "Port A: 10 Gb/s",
    "Port B: 1 Gb/s",
  ]);
  await run("features set --inline on");
  expect(await lines("speedmode")).toEqual(["Port A: 10 Gb/s", "Port B: 1 Gb/s"]);
  expect((await lines("speedmode set 10"))[0]).toBe("Speed mode set to 10 Gb/s on both ports");
});

test("a copper unit goes inline, too, though it has no such generator to stop", async () => {
  expect(await run("features set --inline -d 3")).toMatchObject({ code: 0 });
});

test("features a unit has no choice in are marked", async () => {
  expect(await lines("features -d 4")).toContain("\tLoopback : Disabled (forced)");
});
