/** Every command in a process of its own, on units of its own. */

import { execFileSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { simSet, simUnplug, useScenario } from "../sim/control.ts";
import { bitstream, softwareImage } from "../sim/images.ts";
import { HELP } from "../src/cli/help.ts";
import { until } from "./program/manager.ts";
import { type Ran, sim, start, tool } from "./program/tool.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-tool-"));
const file = (name: string) => join(folder, name);
const HERON_PLUS = 12;

beforeAll(() => {
  useScenario({});
  writeFileSync(file("new.hw"), bitstream(495, false, [HERON_PLUS]));
  writeFileSync(file("new.sw"), softwareImage("0.2.5.18"));
  writeFileSync(file("a0.bin"), Buffer.alloc(256, 1));
});
afterAll(() => rmSync(folder, { recursive: true }));

/** A unit by its place in the fleet, with what is done to the fleet before. */
type Unit = number | readonly [place: number, program: typeof sim, line: string];

const [HERON, GENERATOR, WREN, LINNET] = [0, 1, 3, 4];
const OLD_DRIVER: Unit = [HERON, sim, "set tap driver=1.4.0.0"];

/** Each command with a unit that can do it and, where there is one, a unit that cannot. */
const COMMANDS: readonly (readonly [line: string, can: Unit, cannot?: Unit])[] = [
  ["list", HERON],
  ["version", HERON],
  ["info", WREN],
  ["capabilities show", LINNET],
  ["capabilities legend", HERON],
  ["features show", WREN],
  ["features save", HERON],
  ["features set --inline=on --antennadelay 5 --save", HERON, WREN],
  ["saved show", HERON, [HERON, sim, "set tap fw=0.2.5.4"]],
  ["portstatus", HERON],
  ["statistics", WREN],
  ["timing", HERON, WREN],
  ["timing save", HERON, WREN],
  ["timing config --tssource gps --ppscomp 2.5", HERON, WREN],
  ["typefilter show", HERON],
  ["typefilter set 0xfffffffffffffff7", LINNET],
  ["typefilter save", WREN],
  ["filter record show", HERON],
  ["filter record set 00:11:22:33:44:55 --enable off", WREN],
  ["rawframe on", HERON],
  ["mode set --mode capture", HERON, WREN],
  ["speedmode set --port B 1g", HERON, WREN],
  [
    `update --hw ${file("new.hw")} --restart`,
    [HERON, sim, "set * speed=20"],
    [WREN, sim, "set * speed=20"],
  ],
  ["recovery status", HERON],
  [`recovery boot ${file("new.sw")}`, [HERON, sim, "use loader"], HERON],
  ["typerecord set 0x120c --yes", HERON],
  ["sfpeeprom read --page 1 --offset 96 --length 10", HERON, WREN],
  ["sfpeeprom write --offset 20 --hex 41", HERON, WREN],
  ["sfpeeprom probe", HERON, [HERON, sim, "set tap module.a=none"]],
  ["sfpeeprom password --hex 00001011", HERON, WREN],
  ["sfpeeprom fixchecksums", HERON, WREN],
  [`sfpeeprom fixchecksums --file ${file("a0.bin")}`, HERON],
  ["microburst status --clear", HERON, WREN],
  ["microburst enable", HERON, GENERATOR],
  ["microburst disable -p b", HERON, WREN],
  ["microburst summary", HERON, WREN],
  ["microburst sources --interval 1", [HERON, tool, "microburst enable"], WREN],
  ["microburst events --last 3", HERON, WREN],
  ["mirror start", HERON, OLD_DRIVER],
  [`mirror get --file ${file("o.pcapng")} --seconds 1`, LINNET, [HERON, sim, "set tap orphan=1"]],
  ["metadata set --comment bench", HERON, OLD_DRIVER],
  ["tunnel show", HERON, WREN],
  ["tunnel endpoint --port A 10.0.0.5/24 --vlan 7", HERON, WREN],
  ["tunnel cut --offset 50 --rules 12=08,13=00", HERON, WREN],
  ["diag reg read 0x0120", HERON, WREN],
  ["diag reg write 0x0120 00 --yes", HERON, WREN],
  ["diag tunnel read f55afa --length 6", HERON],
  ["diag gtdrp --port B 0x1ff", HERON, WREN],
  ["diag rgmii show", LINNET, HERON],
  ["diag rgmii set --port both --flags 1 --yes", LINNET, HERON],
  ["diag boardsetup 0x1 0x1 --yes", WREN],
  ["diag flash erase --hw --yes", [HERON, sim, "set * speed=20"]],
  ["diag portmap", HERON],
  ["diag eyescan start --fine", HERON, WREN],
  ["diag eyescan abort", HERON, WREN],
  [`diag streamblocks --file ${file("blocks")} --seconds 1`, HERON, WREN],
  ["restart", HERON],
  ["wireshark status", HERON],
  ["capturestate", HERON, OLD_DRIVER],
  ["speed", WREN, HERON],
  ["capture", HERON],
  ["phy", WREN, HERON],
  ["sfp", HERON, WREN],
  ["power", HERON, WREN],
  ["cablediag", LINNET, HERON],
];

/** What this build answers with one line. */
const LATER = ["pktgen status", "selftest", "tunnel serve --a 10.0.0.5/24"];

interface Run {
  line: string;
  can: boolean;
  json: boolean;
  ran: Ran;
}

/** Runs a command on a fleet that nothing else touches. */
async function onFreshUnits(line: string, unit: Unit): Promise<Ran> {
  const units = mkdtempSync(join(folder, "units-"));
  const [place, program, before] = typeof unit === "number" ? [unit, null, ""] : unit;
  if (program) expect(await program(before, units)).toMatchObject({ code: 0 });
  const ran = await tool(`${line} -d ${place}`, units);
  rmSync(units, { recursive: true });
  return ran;
}

async function runAll(): Promise<Run[]> {
  const wanted = COMMANDS.flatMap(([line, can, cannot]) =>
    [false, true].flatMap((json) => [
      { line, can: true, json, unit: can },
      ...(cannot === undefined ? [] : [{ line, can: false, json, unit: cannot }]),
    ]),
  );
  const done: Run[] = [];
  const worker = async () => {
    for (let next = wanted.pop(); next; next = wanted.pop()) {
      const { unit, ...run } = next;
      const ran = await onFreshUnits(run.json ? `${run.line} --json` : run.line, unit);
      done.push({ ...run, ran });
    }
  };
  await Promise.all(Array.from({ length: 2 * availableParallelism() }, worker));
  return done;
}

const CANNOT = /this (device|platform) has no |: Failed: |: no module$|^No Kelvane in/m;

function isRight({ can, json, ran: { code, output, errors } }: Run): boolean {
  const answered = json ? JSON.parse(output) !== null : can || CANNOT.test(output);
  return answered && output !== "" && code === (can ? 0 : 1) && errors === "";
}

test("every command answers as text and as JSON, on units with and without the feature", async () => {
  const told = [...HELP.matchAll(/^ {2}([a-z]+)/gm)].map(([, word]) => word);
  const tried = [...COMMANDS.map(([line]) => line), ...LATER].map((line) => line.split(" ")[0]);
  expect(tried).toEqual(expect.arrayContaining(told));

  expect((await runAll()).filter((run) => !isRight(run))).toEqual([]);
  for (const line of LATER) {
    expect(await tool(`${line} --json`)).toMatchObject({
      code: 1,
      output: "",
      errors: expect.stringMatching(/^[a-z ]+: not in this build yet\n$/),
    });
  }
}, 180_000);

test("the usage text is the answer, and an unknown word an error", async () => {
  expect(await tool("help")).toEqual({ code: 0, output: HELP, errors: "" });
  const errors = `unknown command "bogus"\n\n${HELP}`;
  expect(await tool("bogus")).toEqual({ code: 1, output: "", errors });
  expect(await tool("version -d 7")).toMatchObject({ errors: 'no Kelvane matches "7"\n' });
});

test("one process reads what another has set", async () => {
  await tool("features set --inline on --slicing 128");
  const differing = async () => (await tool("saved show")).output.match(/^\t.*\[now .*$/gm);
  expect(await differing()).toEqual([
    "\tInline mode : Disabled [now Enabled]",
    "\tPacket slicing : Disabled 128 bytes [now differs]",
  ]);
  await tool("features save");
  expect(await differing()).toBeNull();
});

test("an update goes through to its end though nobody reads on", async () => {
  simSet("*", "speed", 5);
  const args = ["update", "--hw", file("new.hw")];
  const { code } = await start("kelvane-cmd.mjs", args, undefined, "\n").ended;
  expect(code).toBe(0);
  const flash = join(process.env.KELVANE_SIM_DIR ?? "", "tap.hw");
  expect(readFileSync(flash).equals(readFileSync(file("new.hw")))).toBe(true);

  copyFileSync(file("new.hw"), file("none.hw"));
  const cut = await start(
    "kelvane-cmd.mjs",
    ["update", "--hw", file("none.hw"), "-d", "3"],
    undefined,
    "\n",
  ).ended;
  expect(cut.code, "the wrong model's image").toBe(1);
});

/** The frames that a reader finds; it throws when the reader has a complaint. */
const framesIn = (path: string) =>
  execFileSync("tshark", ["-r", path, "-T", "fields", "-e", "frame.number"], { encoding: "utf8" })
    .trim()
    .split("\n").length;

test.each([
  ["runs to its end", 0, () => {}],
  ["is interrupted", 0, (child: { kill(signal: "SIGINT"): void }) => child.kill("SIGINT")],
  ["loses its unit", 1, () => simUnplug("tap")],
])("a mirror that %s leaves a whole file and runs no more", async (_, code, end) => {
  const path = file(`mirror-${code}.pcapng`);
  const seconds = end.length === 0 && code === 0 ? "1" : "30";
  rmSync(path, { force: true });
  const { child, ended } = start("kelvane-cmd.mjs", [
    ...["mirror", "get", "--file", path, "--seconds", seconds, "--json"],
  ]);
  await until(() => existsSync(path) && readFileSync(path).length > 50_000);
  end(child);
  const ran = await ended;
  expect(ran.code).toBe(code);
  expect(ran.errors).toMatch(code ? /^the stream ended early, after [\d.]+ s\n$/ : /^$/);
  expect(JSON.parse(ran.output).bytes).toBe(readFileSync(path).length);
  expect(framesIn(path)).toBeGreaterThan(50);
  expect((await tool("mirror stop -d 00:00:5e:00:53:10")).code).toBe(1);
});

test("the application's executable relays the tool", async () => {
  const relayed = (...args: string[]) => start("main.mjs", ["--kelvane-cmd", ...args]).ended;
  expect(await relayed("list")).toEqual(await tool("list"));
  expect(await relayed("version", "-d", "7")).toEqual(await tool("version -d 7"));
});
