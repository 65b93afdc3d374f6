import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { simSet, useScenario } from "../../../sim/control.ts";
import { bitstream, softwareImage } from "../../../sim/images.ts";
import { privateFolder } from "../../core/basics/tempfiles.ts";
import { unitLock } from "../../core/basics/unitlock.ts";
import { messageOf } from "../../core/shared/failure.ts";
import * as capture from "../../main/capture.ts";
import * as fwseal from "../../main/fwseal.ts";
import { answer, lines, run, TAP } from "../testing.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-writes-"));
const file = (name: string) => join(folder, name);
const image = bitstream(495, false, [12]);

beforeAll(() => {
  // The other tests open their images in the folder that all share.
  process.env.TMPDIR = folder;
  process.env.KELVANE_FIRMWARE_KEY = file("firmware.key");
  fwseal.ensureKey();
  writeFileSync(file("image.bit.KVF"), fwseal.seal(image));
  writeFileSync(file("boot.img.kvf"), fwseal.seal(softwareImage("0.2.5.18")));
  writeFileSync(file("cut.bit.kvf"), fwseal.seal(image).subarray(0, 900));
});
beforeEach(() => {
  useScenario({});
  simSet("*", "speed", 50);
});
afterAll(() => rmSync(folder, { recursive: true }));

const openImages = () => {
  const images = join(privateFolder(), "kelvane-fw");
  return existsSync(images) ? readdirSync(images) : [];
};

test("a sealed image is written open, and no open copy stays", async () => {
  const { code, output } = await run(`update --hw ${file("image.bit.KVF")} -d 0`);
  expect({ code, last: output.split("\n").at(-2) }).toEqual({
    code: 0,
    last: "HW firmware updated. Restart the device to run it: 'reset', or unplug and replug it.",
  });
  const flash = join(process.env.KELVANE_SIM_DIR ?? "", "tap.hw");
  expect(readFileSync(flash).equals(image)).toBe(true);
  await expect(run(`update --hw ${file("cut.bit.kvf")} -d 0`)).rejects.toThrow(
    `${file("cut.bit.kvf")}: not a firmware image this Manager can open`,
  );
  useScenario("loader");
  expect(await answer(`recovery boot ${file("boot.img.kvf")}`)).toEqual({ booted: true });
  expect(openImages()).toEqual([]);
});

test("an update that fails says why", async () => {
  writeFileSync(file("plain.bit"), image);
  const why = "the firmware file is not valid (or not for this device model)";
  expect(await answer(`update --hw ${file("plain.bit")} -d 3`)).toMatchObject({
    ok: false,
    error: `the firmware update failed: ${why}`,
  });
  await expect(run("update --sw a.img --hw b.img")).rejects.toThrow(/^give one of --firmware/);
  await expect(run("update --sw")).rejects.toThrow(/^give one of --firmware/);
  await expect(run("update --sw none.img -d 99")).rejects.toThrow("cannot open none.img");
});

test("a unit that another program tests is not changed", async () => {
  const tested = unitLock("selftest");
  tested.take("00:00:5e:00:53:10");
  writeFileSync(file("plain.bit"), image);
  for (const line of [`update --hw ${file("plain.bit")}`, "diag flash erase --hw --yes"]) {
    await expect(run(`${line} -d 0`)).rejects.toThrow("a self test is already running");
  }
  for (const line of ["features set --slicing=64", "restart", "pktgen start"]) {
    const told = await run(`${line} -d 0`).then(({ output }) => output, messageOf);
    expect(told).toContain("a self test is already running");
  }
  expect((await run("features show -d 0")).output).toMatch(/slicing : Disabled/);
  expect(capture.dpiSet(0, Uint8Array.of(1), 1, true)).toBe(false);
  tested.release("00:00:5e:00:53:10");
});

test("module checksums are corrected in the module and in a file", async () => {
  expect((await run("sfpeeprom write --offset 20 --hex 41 -d 0")).output).toBe(
    `${TAP}: Port A: 1 byte(s) written to page A0h at offset 20\n`,
  );
  expect((await lines("sfpeeprom fixchecksums")).at(-1)).toBe("Add --write --yes to correct them");
  await expect(run("sfpeeprom fixchecksums --write -d 0")).rejects.toThrow(
    /^Refused: rewriting the/,
  );
  expect(await answer("sfpeeprom fixchecksums --write --yes -d 0")).toMatchObject({
    ccBaseRight: false,
    ccExtRight: true,
    corrected: true,
  });
  expect((await lines("sfpeeprom fixchecksums")).at(-1)).toBe("Both checksums are right");

  const path = file("a0.bin");
  writeFileSync(path, Buffer.alloc(512, 1));
  expect(await answer(`sfpeeprom fixchecksums --file ${path} --write`)).toEqual({
    file: path,
    ...{ ccBase: 63, ccBaseRight: true, ccExt: 31, ccExtRight: true, corrected: true },
  });
  const wanted = Buffer.alloc(512, 1);
  wanted[63] = 63;
  wanted[95] = 31;
  expect(readFileSync(path).equals(wanted)).toBe(true);
});

test("an empty cage takes a password alone", async () => {
  simSet("tap", "module.a", "none");
  const none = { code: 1, output: `${TAP}: Port A: no module\n` };
  expect(await run("sfpeeprom read")).toEqual(none);
  await expect(run("sfpeeprom password --hex 001122")).rejects.toThrow("give --hex <4 bytes>");
});

test.each([
  ["typerecord set 0xab12", "rewriting the device type record"],
  ["diag reg write 0x0120 01", "a raw register write"],
  ["diag gtdrp 0x1ff 0x1234", "a transceiver DRP write"],
  ["diag flash erase --hw", "erasing the HW firmware flash (the board then does nothing until an"],
])("%s asks first", async (line, what) => {
  await expect(run(line)).rejects.toThrow(`Refused: ${what}`);
});

test.each([
  ["diag gtdrp 0x200", "give the 9-bit DRP address"],
  ["diag tunnel read 0102030405060708090a", /^give the command preamble/],
  ["diag tunnel read f5 5a fa", /^what is "5a"/],
  ["diag reg write 0x0120 01 02 --yes", /^what is "02"/],
  ["filter record set 00 11 22", /^what is "11"/],
  ["sfpeeprom write --hex 41 42 -d 0", /^what is "42"/],
  ["diag flash erase --sw --hw --yes", /^give --sw \(the SW firmware flash\)/],
  ["sfpeeprom read --offset 250 --length 7", "offset/length outside the 256-byte page"],
  ["tunnel endpoint 10.0.0.300", "10.0.0.300 is not an IPv4 address"],
  ["tunnel cut --rules 200=08", /^--rules takes offset=hexbyte pairs/],
  [`tunnel cut --rules ${"1=08,".repeat(16)}1=08`, "--rules takes 16 rules at most"],
  ["tunnel cut --header 0011", "--header takes the 14-byte Ethernet header in hex"],
])("%s is refused", async (line, message) => {
  await expect(run(line)).rejects.toThrow(message);
});

test("endpoint and cut of a port are shown as the unit has them", async () => {
  expect((await lines("tunnel endpoint --port B 10.0.0.5/24 --vlan 7")).slice(0, 2)).toEqual([
    "Port B:",
    "\tEndpoint : 10.0.0.5 vlan 7",
  ]);
  expect(await lines("tunnel cut --rules 12=08,13=00,23=11 --offset 50 --keep-arp")).toContain(
    "\tCut : 50 bytes off the front, ARP kept, 3 rule(s)",
  );
  expect(await lines("tunnel cut --off --offset 500")).toContain("\tCut : off");
});

test("what a unit sends beside its frames is let out for its copy, and no detector is turned on", async () => {
  await answer("microburst enable --port A");
  expect(await answer(`diag streamblocks --file ${file("blocks")} --seconds 2`)).toMatchObject({
    bytes: expect.toSatisfy((bytes: number) => bytes > 0),
  });
  expect(await answer("microburst status --port B")).toMatchObject({ enabled: false });
});
