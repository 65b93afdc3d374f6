import { expect, test, vi } from "vitest";
import { unknownOptions } from "./args.ts";
import { HELP } from "./help.ts";
import { hold } from "./hold.ts";
import { answer, run, TAP } from "./testing.ts";
import { pick } from "./units.ts";

test("the usage text wins over any command", async () => {
  expect(await run("pktgen start --help")).toEqual({ code: 0, output: HELP });
  expect(await run("help list")).toEqual({ code: 0, output: HELP });
});

test("units are listed and picked by MAC or place", async () => {
  const { output } = await run("list help");
  const [count, ...units] = output.trimEnd().split("\n");
  expect(count).toBe(`Found ${units.length} kelvanes`);
  expect(units[0]).toBe(`0 : 12 ${TAP}`);
  expect(await answer("version -d 00:00:5E:00:53:40")).toMatchObject({ device: "Kelvane Wren v7" });
  expect(await answer("version -d 1")).toMatchObject({ mac: "00:00:5e:00:53:20" });
  await expect(run("version -d 77")).rejects.toThrow('no Kelvane matches "77"');
  await expect(run("version -d --json")).rejects.toThrow('no Kelvane matches "--json"');
});

test.each([
  ["version --device", 'no Kelvane matches ""'],
  ["version -d", 'no Kelvane matches ""'],
  ["version --device=", 'no Kelvane matches ""'],
  ["restart 00:00:5e:00:53:20", "a Kelvane is named with -d"],
  ["restart 2", "A Kelvane is named with -d"],
  ["selftest 2", "A Kelvane is named with -d"],
  ["pktgen start 2", 'what is "2"?'],
  ["pktgen10g load frames.json", 'what is "frames.json"?'],
  ["mode set --mode capture 2", 'what is "2"?'],
  ["features set --inline on --save off", 'what is "off"?'],
  ["features set --inline off -d2", "a blank belongs behind -d"],
  ["speedmode set 1g -p=b", "a blank belongs behind -p"],
  ["speed -p", "--port takes A or B"],
  ["update 2 --hw new.bit", 'what is "2"?'],
  ["mirror 2 --file out.pcapng", 'what is "2"?'],
  ["microburst status 2 --clear", 'what is "2"?'],
  ["restart --devcie=1", "--devcie is no option"],
  ["metadata set --comment -d 2", "--comment took -d for its value: put -d in front of it"],
])("a variable that was not set names nothing: %s", async (line, message) => {
  await expect(run(line)).rejects.toThrow(message);
});

test("without its value an option takes the command word, and that is no success", async () => {
  const complaints = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  expect(await run("-d version")).toEqual({ code: 1, output: "" });
  expect(complaints).toHaveBeenCalledWith(`no command given\n\n${HELP}`);
});

test("an option that no command knows is named, and keeps from what cannot be undone", async () => {
  const complaints = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  expect((await run("version --jsno")).code).toBe(0);
  expect(complaints).toHaveBeenCalledWith("unknown option --jsno\n");
  await expect(run("typerecord set 0x120c --yes -d 0 --pot=B")).rejects.toThrow(
    /^Refused: .*--pot/,
  );
  const told = [...HELP.matchAll(/--([a-z][\w-]*)/g)].map(([, name = ""]) => [name, true] as const);
  expect(unknownOptions({ words: [], opts: new Map(told) })).toEqual([]);
});

test("a unit says what it is", async () => {
  expect(await answer("version")).toMatchObject({
    device: "Kelvane Heron+",
    cli: "1.0",
    swFirmware: "0.2.5.17",
    hwFirmware: "0496",
  });
  expect((await run("info")).output).toBe(
    `${TAP}\nUSB: SuperSpeed (USB 3)\nHW identifier: 0x120c\nFamily: 0x15\n`,
  );
  const caps = (await run("capabilities")).output.split("\n");
  expect(caps[1]).toBe("Device's capabilities: (0x37d8adf)");
  expect(caps).toContain("\tGPS: Yes");
  expect(caps).toContain("\tCable diagnostics: No");
});

test("links and counters read alike on every family", async () => {
  expect(await answer("portstatus")).toMatchObject({
    ports: [{ port: "A", module: true, speed: "10 Gb/s" }, { port: "B" }],
  });
  expect((await run("portstatus -d 3")).output).toMatch(/\tPort A : up, 1 Gb\/s, full duplex\n/);
  for (const unit of [0, 3]) {
    expect(await answer(`statistics -d ${unit}`)).toMatchObject({
      ports: [{ port: "A", frames: expect.any(Number) }, { port: "B" }],
      softwareDropped: 0,
    });
  }
  expect((await run("capturestate")).output).toBe(`${TAP}: no capture\n`);
});

test("a record prints field by field, or the unit has no such thing", async () => {
  const power = (await run("power")).output.split("\n");
  expect(power[1]).toMatch(/^\tTemp C : \d+/);
  expect((await run("speed -d 3 -p b")).output).toMatch(/^.*\nPort B:\n\tAutonegotiation : /);
  const reason = "this device has no copper PHY";
  expect(await run("phy")).toEqual({ code: 1, output: `${TAP}: ${reason}\n` });
  expect(await answer("phy")).toMatchObject({ supported: false, reason });
  await expect(run("cabletest start")).rejects.toThrow(/^cabletest: diag \(/);
});

test("a held unit is the one that was picked", async () => {
  const unit = await pick(new Map([["device", "00:00:5e:00:53:20"]]));
  const { device, info, ddHandle } = await hold(unit);
  expect([device.id, ddHandle]).toEqual([unit.handle, unit.handle]);
  expect(info).toMatchObject({ mac: unit.mac, tenG: true, fpga: 496, fpgaKind: "generator" });
  await expect(hold({ ...unit, handle: 99 })).rejects.toThrow("the device went away");
});
