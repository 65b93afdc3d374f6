/** Every command once, and the tool as the process that scripts start. */

import { type ChildProcess, execFile } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { simFail, simSet, useScenario } from "../sim/control.ts";
import { bitstream, softwareImage } from "../sim/images.ts";
import { HELP } from "../src/cli/help.ts";
import { run } from "../src/cli/testing.ts";
import { sim, start, tool } from "./program/tool.ts";
import { until } from "./until.ts";

/**
 * Shared by all tests here. The input files are written once before the first test, while the
 * paths in the command table are already formed when the module loads. The whole folder, with the
 * fleets inside it, goes at the end.
 */
const folder = mkdtempSync(join(tmpdir(), "kelvane-tool-"));
const file = (name: string) => join(folder, name);
/** The folder of a fleet that nothing else touches. */
const freshUnits = () => mkdtempSync(file("units-"));
const HERON_PLUS = 12;
/** The exit code of a process that died by a signal, which ends the script around it as well. */
const INTERRUPTED = null;

beforeAll(() => {
  writeFileSync(file("new.hw"), bitstream(495, false, [HERON_PLUS]));
  writeFileSync(file("new.sw"), softwareImage("0.2.5.18"));
  writeFileSync(file("a0.bin"), Buffer.alloc(256, 1));
  writeFileSync(file("frames"), JSON.stringify([{ hex: "55".repeat(64) }]));
});
afterAll(() => rmSync(folder, { recursive: true }));

/** A unit by its place in the fleet, with what is done to the fleet before. */
type Unit = number | readonly [place: number, before: () => unknown];

/**
 * Places in the simulated fleet as -d takes them. Place 2 has no name here, and the self test
 * further down uses it by number.
 */
const [HERON, GENERATOR, WREN, LINNET] = [0, 1, 3, 4];
/**
 * Serves as the unit that cannot: the same model as HERON, with its driver version changed just
 * before the command runs.
 */
const OLD_DRIVER: Unit = [HERON, () => simSet("tap", "driver", "1.4.0.0")];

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
  ["saved show", HERON, [HERON, () => simSet("tap", "fw", "0.2.5.4")]],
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
  [`update --hw ${file("new.hw")}`, HERON, WREN],
  [`update --sw ${file("new.sw")} --restart`, HERON],
  ["recovery status", HERON],
  [`recovery boot ${file("new.sw")}`, [HERON, () => useScenario("loader")], HERON],
  ["typerecord set 0x120c --yes", HERON],
  ["sfpeeprom read --page 1 --offset 96 --length 10", HERON, WREN],
  ["sfpeeprom write --offset 20 --hex 41", HERON, WREN],
  ["sfpeeprom probe", HERON, [HERON, () => simSet("tap", "module.a", "none")]],
  ["sfpeeprom password --hex 00001011", HERON, WREN],
  ["sfpeeprom fixchecksums", HERON, WREN],
  [`sfpeeprom fixchecksums --file ${file("a0.bin")}`, HERON],
  ["microburst status --clear", HERON, WREN],
  ["microburst enable", HERON, GENERATOR],
  ["microburst disable -p b", HERON, WREN],
  ["microburst summary", HERON, WREN],
  ["microburst sources --interval 1", [HERON, () => run("microburst enable")], WREN],
  ["microburst events --last 3", HERON, WREN],
  ["mirror start", HERON, OLD_DRIVER],
  [
    `mirror get --file ${file("o.pcapng")} --seconds 1`,
    LINNET,
    [HERON, () => simFail("tap", "MirrorStart", -1, -1)],
  ],
  ["metadata set --comment bench", HERON, OLD_DRIVER],
  ["tunnel show", HERON, WREN],
  ["tunnel endpoint --port A 10.0.0.5/24 --vlan 7", HERON, WREN],
  ["tunnel cut --offset 50 --rules 12=08,13=00", HERON, WREN],
  ["tunnel serve --a 10.0.0.5/24 --seconds 1", HERON, WREN],
  ["diag reg read 0x0120", HERON, WREN],
  ["diag reg write 0x0120 00 --yes", HERON, WREN],
  ["diag tunnel read f55afa --length 6", HERON],
  ["diag gtdrp --port B 0x1ff", HERON, WREN],
  ["diag rgmii show", LINNET, HERON],
  ["diag rgmii set --port both --flags 1 --yes", LINNET, HERON],
  ["diag boardsetup 0x1 0x1 --yes", WREN],
  ["diag flash erase --hw --yes", HERON],
  ["diag portmap", HERON],
  ["diag eyescan start --fine", HERON, WREN],
  ["diag eyescan abort", HERON, WREN],
  [`diag streamblocks --file ${file("blocks")} --seconds 1`, HERON, WREN],
  ["selftest --only identity", HERON],
  ["pktgen status", GENERATOR],
  ["pktgen pps", GENERATOR, WREN],
  ["pktgen10g route perframe", GENERATOR, WREN],
  ["pktgen profile", GENERATOR, WREN],
  [`pktgen load --file ${file("frames")}`, GENERATOR, HERON],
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

/**
 * The ways in which a refusal may be worded. With the m flag the last one may begin any line of
 * the output, while the others match anywhere in it.
 */
const CANNOT =
  /this (device|platform) has no |: Failed: |generator is off|: no module$|^No Kelvane in/m;

/** These take a second, or leave no unit that could do it again. */
const ONCE = /--seconds|--restart|recovery boot/;

test("every command of the usage text is tried", () => {
  // Commands stand in the usage text behind exactly two spaces; deeper indented lines do not
  // match. Only the first word is compared, so a new subcommand of a known command does not fail
  // here and has to be added to the table by hand.
  const told = [...HELP.matchAll(/^ {2}([a-z]+)/gm)].map(([, word]) => word);
  const tried = new Set(COMMANDS.map(([line]) => line.split(" ")[0]));
  expect(told.filter((word) => !tried.has(word))).toEqual([]);
});

test("commands answer as text and as JSON, on units with and without the feature", async () => {
  // The spy lets the writing through and only counts it. Refusals have to arrive in the returned
  // output, so one stray line on stderr from any command fails the test.
  const complaints = vi.spyOn(process.stderr, "write");
  for (const [line, can, cannot] of COMMANDS) {
    // Each line gets a new fleet, so that no command depends on what the one before it changed.
    // Within a line the fleet stays: the refusing unit comes after the able one, and the JSON run
    // after the text run.
    useScenario({ all: { speed: 500 } });
    for (const unit of cannot === undefined ? [can] : [can, cannot]) {
      // A plain number has nothing to do beforehand, so before stays undefined and the call is
      // skipped.
      const [place, before] = typeof unit === "number" ? [unit] : unit;
      await before?.();
      const text = await run(`${line} -d ${place}`);
      // Whether success is expected hangs on unit === can, which compares a pair by reference. In
      // the recovery boot line both entries mean place 0, yet they differ, because one is a pair
      // and the other a number.
      expect(text, line).toEqual({
        code: unit === can ? 0 : 1,
        output: unit === can ? expect.stringMatching(/./) : expect.stringMatching(CANNOT),
      });
      // Only the able unit skips its JSON run. A refusal costs no time and changes nothing, so it
      // is tried in both forms even for these commands.
      if (unit === can && ONCE.test(line)) continue;
      const { code, output } = await run(`${line} -d ${place} --json`);
      expect(code, line).toBe(text.code);
      // A refusal must be an object as well, with the same exit code as in text, since scripts
      // parse the output in either case.
      expect(JSON.parse(output), line).toBeTypeOf("object");
    }
  }
  expect(complaints).not.toHaveBeenCalled();
});

test("one process reads what another has set", async () => {
  useScenario({});
  // The setting is made by a process of its own and read in the test's process, so it has to pass
  // through the state of the fleet and not through memory.
  await tool("features set --inline on --slicing 128");
  // Picks the indented lines that show a saved value beside another current one. Without such a
  // line match gives null, which is what is expected once the settings are saved.
  const differing = async () => (await run("saved show")).output.match(/^\t.*\[now .*$/gm);
  expect(await differing()).toEqual([
    "\tInline mode : Disabled [now Enabled]",
    "\tPacket slicing : Disabled 128 bytes [now differs]",
  ]);
  await tool("features save");
  expect(await differing()).toBeNull();
});

// What follows runs side by side: it looks at processes, and changes no unit of the others.

test.concurrent("the usage text is the answer, and an unknown word an error", async () => {
  const answers = await Promise.all(["help", "bogus", "version -d 7"].map((line) => tool(line)));
  expect(answers).toEqual([
    { code: 0, output: HELP, errors: "" },
    { code: 1, output: "", errors: `unknown command "bogus"\n\n${HELP}` },
    { code: 1, output: "", errors: 'no Kelvane matches "7"\n' },
  ]);
});

test.concurrent("a call that is refused after a second is made again", async () => {
  const units = freshUnits();
  // The undisturbed answer, taken before the fleet is made slow and failing. The disturbed run
  // must give the very same text.
  const told = await tool("diag portmap", units);
  const calls = join(units, "calls");
  // Each call now takes 1100 ms, which puts the refusal past the second in the test's name. The
  // trace file serves as a sign that the child has reached the library.
  await sim(`set * latency=1100 trace=${calls}`, units);
  await sim("fail tap GetPortMap -1", units);
  const { child, ended } = start("kelvane-cmd.cjs", ["diag", "portmap"], units);
  // The library holds the thread, so the interrupt is seen only behind the whole answer.
  await until(() => existsSync(calls));
  child.kill("SIGINT");
  // The full answer comes although the interrupt was sent during the call. Only the exit code
  // differs: the process still dies by the signal and does not report success.
  expect(await ended).toEqual({ ...told, code: INTERRUPTED });
  expect(told.output).toContain("port A is the device's port 1");
});

test.concurrent("no unit is written to by chance", async () => {
  const units = freshUnits();
  const write = "typerecord set 0x120c --yes";
  // They come into the list one by one, the last after more than a second.
  await sim("set * list.step=300", units);
  // All three start while the list is still filling. With five units 300 ms apart the last is at
  // least 1200 ms behind the first, so a tool that took the first unit it saw would write to the
  // wrong one, and one that gave up early would miss the named address.
  const [chance, last, list] = await Promise.all([
    tool(write, units),
    tool(`${write} -d 00:00:5e:00:53:50`, units),
    tool("list", units),
  ]);
  expect(chance).toEqual({
    code: 1,
    output: "",
    errors: "several Kelvanes are attached: name one with -d <MAC>\n",
  });
  expect(last).toMatchObject({ code: 0, output: expect.stringContaining("Kelvane Linnet") });
  expect(list.output).toMatch(/^Found 5 kelvanes\n/);

  // With a single unit left there is nothing to confuse, and the same command goes through without
  // -d.
  for (const name of ["tap", "gen", "loop", "cu"]) await sim(`unplug ${name}`, units);
  expect(await tool(write, units)).toMatchObject({ code: 0, errors: "" });
});

test.concurrent("an update goes through to its end though its terminal is closed", async () => {
  const units = freshUnits();
  // The command table runs at a speed of 500. At 2 the writing lasts long enough for the signals
  // to fall into it.
  await sim("set * speed=2", units);
  const update = (unit: number, signals: readonly NodeJS.Signals[]) => {
    const args = ["update", "--hw", file("new.hw"), "-d", String(unit)];
    // The last argument closes the reading end after the first line of output, as a terminal does
    // when it goes away. Later output of the tool then has no reader.
    const { child, ended } = start("kelvane-cmd.cjs", args, units, "\n");
    // The first output shows that the tool is at work. A signal sent right after the start could
    // end it before it has set up its handling.
    child.stdout.once("data", () => {
      for (const signal of signals) child.kill(signal);
    });
    return ended;
  };
  // A refused image may end the tool before a signal arrives: that one would only find it gone.
  const [done, wrongModel] = await Promise.all([
    update(HERON, ["SIGINT", "SIGHUP"]),
    update(WREN, []),
  ]);
  // The interrupted update first finishes and then dies by the signal, hence null. The wrong
  // model's refusal is an ordinary 1.
  expect([done.code, wrongModel.code]).toEqual([INTERRUPTED, 1]);
  // Two signals arrive, but the sentence comes once.
  expect(done.errors).toBe("the flash is being written: this ends by itself, do not unplug\n");
  // Compares the unit's flash with the image byte by byte; an exit code alone would not show a
  // half-written one.
  expect(readFileSync(join(units, "tap.hw")).equals(readFileSync(file("new.hw")))).toBe(true);
});

test.concurrent("a mirror leaves a whole file and runs no more, however it ends", async () => {
  // Runs one mirror on a fleet of its own, lets end disturb it, and checks the file in the same
  // way for each ending. Without end the mirror stops by itself after its seconds.
  const record = async (
    seconds: number,
    end: (child: ChildProcess, units: string) => unknown = () => {},
  ) => {
    const units = freshUnits();
    const path = join(units, "mirror.pcapng");
    const line = `mirror get --file ${path} --seconds ${seconds} --json`;
    const { child, ended } = start("kelvane-cmd.cjs", line.split(" "), units);
    // Waits for more than 50,000 bytes, so that the disturbance meets a running stream and the
    // file has packets to count.
    await until(() => existsSync(path) && statSync(path).size > 50_000);
    await end(child, units);
    const { code, output, errors } = await ended;
    // The tool's own account must agree with the disk, which fails if something is still unwritten
    // when it reports.
    expect(JSON.parse(output).bytes).toBe(statSync(path).size);
    // It reads all packets, and fails on half a one.
    const reader = await promisify(execFile)("capinfos", ["-Mcr", "-T", path]);
    // The table output has no header line and is split by tabs: column 0 is the file's name,
    // column 1 the number of packets.
    expect(Number(reader.stdout.split("\t")[1])).toBeGreaterThan(50);
    // After an unplugging there is no unit left to ask. In the other cases a stop has to find
    // nothing to stop, which proves that the tool ended the mirror itself.
    if (!errors.startsWith("the stream")) {
      expect((await tool("mirror stop", units)).output).toContain("no mirror was running");
    }
    return { code, errors };
  };
  // Both ways to begin a mirror must be refused while the first one runs, and its file must still
  // pass the checks in record afterwards. Only then is the first interrupted.
  const second = async (first: ChildProcess, units: string) => {
    // Begun anew, the mirror would cut a frame in the first one's file.
    const lines = [`mirror get --file ${join(units, "second.pcapng")}`, "mirror start"];
    for (const refused of await Promise.all(lines.map((line) => tool(line, units)))) {
      expect(refused.output).toContain("Failed: another program is capturing from this Kelvane");
    }
    const running = (await tool("capturestate", units)).output;
    expect(running).toMatch(/: another program is capturing from this Kelvane\n$/);
    first.kill("SIGINT");
  };
  const ends = await Promise.all([
    record(1),
    record(30, second),
    record(30, (child) => child.kill("SIGTERM")),
    record(30, (_, units) => sim("unplug tap", units)),
  ]);
  const early = expect.stringMatching(/^the stream ended early, after [\d.]+ s\n$/);
  const brokenOff = expect.stringMatching(/^interrupted after [\d.]+ s\n$/);
  // Ctrl+C ends as a death by signal, so that a script around the tool stops too. SIGTERM gives
  // the same sentence but code 1, and a unit that went away has a sentence of its own.
  expect(ends).toEqual([
    { code: 0, errors: "" },
    { code: INTERRUPTED, errors: brokenOff },
    { code: 1, errors: brokenOff },
    { code: 1, errors: early },
  ]);
});

test.concurrent("a unit has its settings back when its self test is broken off", async () => {
  const breakOff = async (end: "SIGINT" | "SIGHUP" | "closed pipe") => {
    const units = freshUnits();
    // Settings that differ from a new unit's, so that a mere reset to defaults would not pass for
    // giving them back.
    await tool("features set --inline on --slicing 100 -d 2", units);
    const before = await tool("features show -d 2", units);
    const args = ["selftest", "-d", "2"];
    const begun = "Identity and firmware";
    // For the closed pipe no signal is sent: the reader goes away once the first heading has been
    // printed. The signals wait for the same heading, so all three endings meet the test after it
    // has begun.
    const closeAfter = end === "closed pipe" ? begun : undefined;
    const { child, ended } = start("kelvane-cmd.cjs", args, units, closeAfter);
    if (end !== "closed pipe") {
      child.stdout.on("data", (text: string) => text.includes(begun) && child.kill(end));
    }
    const { code, output, errors } = await ended;
    expect(await tool("features show -d 2", units)).toEqual(before);
    // A further self test must be able to run, so the broken-off one may leave nothing behind that
    // blocks the unit.
    const again = await tool("selftest -d 2 --only identity", units);
    expect(again).toMatchObject({ code: 0, output: expect.stringContaining("PASSED - 1 passed") });
    // Neither word may appear in a run that was broken off, or a script could take it for a
    // finished test.
    return { code, errors, verdict: /PASSED|FAILED/.test(output) };
  };
  const errors = "stopping: the unit gets its settings back\nthe self test was interrupted\n";
  const ends = await Promise.all((["SIGINT", "SIGHUP", "closed pipe"] as const).map(breakOff));
  expect(ends).toEqual([INTERRUPTED, 1, 1].map((code) => ({ code, errors, verdict: false })));
});

test.concurrent("a generator takes orders, and is idle when its caller is gone", async () => {
  // Sends the orders to a generator in a new fleet, ends the tool in the given way and checks from
  // another process that the generator stands still. By default the end is a closed stdin.
  const serve = async (
    orders: string,
    { ceiling = "", closeAfter }: { ceiling?: string; closeAfter?: string } = {},
    end: (child: ChildProcess) => unknown = ({ stdin }) => stdin?.end(),
  ) => {
    const units = freshUnits();
    const line = `pktgen serve --file ${file("frames")}${ceiling} -d 1`;
    const { child, ended } = start("kelvane-cmd.cjs", line.split(" "), units, closeAfter);
    child.stdin.write(orders);
    const running = () => tool("pktgen status -d 1 --json", units).then(({ output }) => output);
    // With a reader that goes away the tool may already be on its way out, so a running generator
    // cannot be counted on there.
    if (!closeAfter) await until(async () => (await running()).includes('"running": true'));
    await end(child);
    const { code, output, errors } = await ended;
    expect(JSON.parse(await running())).toMatchObject({ running: false });
    // The first line of output comes before any order is answered and is dropped.
    return { code, errors, answers: output.trimEnd().split("\n").slice(1) };
  };
  const quiet = { code: 0, errors: "" };
  const [orders, ceiling, interrupted, unread] = await Promise.all([
    serve("rate abc\njump\n\nshape 50 20\nRATE 30\nstart 0.5\nrate 50\n"),
    serve("rate 50\nrate 90\n", { ceiling: " --ceiling 80" }),
    serve("start\n", {}, (child) => child.kill("SIGINT")),
    serve("rate\n", { closeAfter: "rate ok" }, async ({ stdin, stdout }) => {
      // The next order may go out only when the reader is surely gone, because its answer is the
      // one that finds the pipe closed.
      await until(() => stdout?.destroyed);
      stdin?.write("rate\n");
    }),
  ]);
  // Seven lines give six answers, since the empty one is passed over in silence. RATE 30 is taken
  // in capitals, while rate abc and start 0.5 are turned down by name and the orders behind them
  // still work.
  expect(orders).toEqual({
    ...quiet,
    answers: [
      ...["what? rate", "what? jump", "shape ok 50 20 gap 9-13", "rate ok 30 gap 26"],
      ...["what? start", "rate ok 50 gap 11"],
    ],
  });
  expect(ceiling).toEqual({ ...quiet, answers: ["rate ok 50 gap 16-6", "rate ok 90 gap 0-6"] });
  // Unlike a mirror, this tool ends with code 0 on an interrupt: being stopped is its normal end.
  expect(interrupted).toEqual({ ...quiet, answers: ["start ok"] });
  expect(unread).toMatchObject(quiet);
});

/** The tool that takes orders for the generator. */
function serving(units: string) {
  const line = `pktgen serve --file ${file("frames")} -d 1`;
  const run = start("kelvane-cmd.cjs", line.split(" "), units);
  // Output arrives in pieces that may split an answer, so it is gathered and searched as a whole.
  // Text that came earlier still counts, so a caller has to wait for words not seen before, such
  // as "shape ok 2" and not "shape ok".
  let answers = "";
  run.child.stdout.on("data", (text: string) => {
    answers += text;
  });
  return { ...run, said: (text: string) => until(() => answers.includes(text)) };
}

test.concurrent("a counted run that gets another rate sends what is left of its count", async () => {
  const units = freshUnits();
  const { child, ended, said } = serving(units);
  // The second shape arrives while the 20000 frames are going out. Starting the count anew would
  // send more than 20000 in the end, and dropping the rest would send fewer.
  child.stdin.write("shape 1\nstart 20000\nshape 2\n");
  await said("shape ok 2");
  const status = () => tool("pktgen status -d 1", units).then(({ output }) => output);
  // Stdin stays open until the generator is idle, because closing it ends the run early.
  await until(async () => (await status()).includes("idle"));
  child.stdin.end();
  expect(await ended).toMatchObject({ code: 0, errors: "" });
  const sent = await sim(`sent gen a ${join(units, "sent.pcapng")}`, units);
  expect(sent.output).toBe("20000 frames\n");
});

test.concurrent("orders hold although another program has used the generator meanwhile", async () => {
  const units = freshUnits();
  const { child, ended, said } = serving(units);
  // The other program may interfere only after the tool has set up the generator; otherwise there
  // would be nothing of the tool's to overwrite.
  await said("ready");
  const other = join(units, "other.json");
  writeFileSync(other, JSON.stringify([{ hex: "66".repeat(60) }]));
  await tool(`pktgen load --file ${other} -d 1`, units);
  await tool("pktgen route b -d 1", units);
  await tool("pktgen profile set --shape flat --from 100 --bytes 60 -d 1", units);
  // One more order, and then the end of input. With it the tool has to put its own set-up in place
  // again, so the profile set just before reads as off afterwards.
  child.stdin.end("rate 5\n");
  expect(await ended).toMatchObject({ code: 0 });
  expect((await tool("pktgen route -d 1", units)).output).toContain("(4)");
  expect((await tool("pktgen profile -d 1", units)).output).toContain(": off");
});

test.concurrent("who gives orders is told that the unit went away", async () => {
  const units = freshUnits();
  const { child, ended, said } = serving(units);
  child.stdin.write("rate\n");
  await said("rate ok");
  await sim("unplug gen", units);
  child.stdin.end("status\n");
  const gone = "the device went away\n";
  // The sentence is expected exactly twice, and the code is 1 although stdin was closed in the
  // ordinary way.
  expect(await ended).toMatchObject({ code: 1, errors: `${gone}${gone}` });
});

test.concurrent("a unit's endpoint ends with the tool that serves it", async () => {
  const serve = async (end?: "SIGINT" | "SIGHUP") => {
    const units = freshUnits();
    const args = ["tunnel", "--a", "10.0.0.5/24"];
    // Without a signal the end is a reader that goes away once "announced" has been printed.
    const { child, ended } = start("kelvane-cmd.cjs", args, units, end ? undefined : "announced");
    const shown = () => tool("tunnel show --port A", units).then(({ output }) => output);
    // Asked from another process, so the endpoint is known to be on the unit before the tool is
    // ended. Otherwise "off" afterwards would prove nothing.
    await until(async () => (await shown()).includes("Endpoint : 10.0.0.5"));
    if (end) child.kill(end);
    const { code, output, errors } = await ended;
    expect(await shown()).toContain("Endpoint : off");
    expect(output).toContain("announced");
    return { code, errors };
  };
  for (const ended of await Promise.all([serve("SIGINT"), serve("SIGHUP"), serve()])) {
    // All three endings count as ordinary ones, the interrupt included, because serving has no end
    // of its own here.
    expect(ended).toEqual({ code: 0, errors: "" });
  }
});

test.concurrent("the application's executable relays the tool", async () => {
  const relayed = (...args: string[]) => start("main.mjs", ["--kelvane-cmd", ...args]).ended;
  const [list, direct, failed] = await Promise.all([
    relayed("list"),
    tool("list"),
    relayed("version", "-d", "7"),
  ]);
  // Compares code, output and errors together, so the relay may neither add a line nor lose the
  // exit code.
  expect(list).toEqual(direct);
  expect(failed).toEqual({ code: 1, output: "", errors: 'no Kelvane matches "7"\n' });
});
