import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { simFail, simGet, simPlug, simSet, simUnplug, useScenario } from "../../../sim/control.ts";
import { sentFrames } from "../../../sim/framefiles.ts";
import { until } from "../../../test/until.ts";
import { answer, lines, run, TAP } from "../testing.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-pktgen-"));
// There all programs tell each other of their loads: those of other test files are of other units.
vi.stubEnv("TMPDIR", folder);
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => useScenario({}));

let files = 0;
/** The path of a new file with that content. */
function file(content: unknown): string {
  const path = join(folder, `${++files}.json`);
  writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
  return path;
}

/** The default fleet's unit with the generator. */
const GEN = "Kelvane Heron+ 00:00:5e:00:53:20";

/** UDP over IPv4, so many bytes long. */
function udp(length: number): string {
  const frame = Buffer.alloc(length, 0x55);
  frame.write(`${"0a".repeat(12)}080045000000000000004011`, "hex");
  return frame.toString("hex");
}

const PAIR = file([{ hex: udp(64) }, { hex: `${udp(64).slice(0, -2)} 66`, port: "b" }]);
const CONFIG = file({
  format: "kelvane-pktgen10g",
  gap: 7,
  count: 9,
  frames: [
    { data: udp(100), srcMode: "increment", dstMode: 7, timestampNs: 0 },
    { data: udp(14), gap: 20, gapMax: 40, badFcs: true, port: "B" },
  ],
});

test("frames leave by their ports as the list has them", async () => {
  expect(await run(`pktgen load --file ${PAIR} -d 1`)).toEqual({
    code: 0,
    output: `${GEN}: 2 frames loaded\n`,
  });
  const { code, output } = await run("pktgen send --frames 60 --salvos 4 --rate 40 -d 1");
  expect({ code, output }).toEqual({
    code: 0,
    output: expect.stringMatching(/: 4 salvos of 60 in 0\.\d s, 60 sent\n$/),
  });
  for (const [port, last] of [0x55, 0x66].entries()) {
    const sent = sentFrames("gen", port);
    expect(sent.length).toBe(120);
    expect(new Set(sent.map(({ bytes }) => bytes.at(-1)))).toEqual(new Set([last]));
  }
});

/** A list as the Manager's page saves it: with rows that stay behind, and gaps from start to start. */
const saved = (manager: object) =>
  file({
    format: "kelvane-pktgen10g",
    gap: 2000,
    manager: {
      route: 4,
      disabled: [1],
      sfd: [0, 2],
      pps: "off",
      shaping: { mode: "off" },
      ...manager,
    },
    frames: [
      { data: udp(64), gap: 1000 },
      { data: "zz", badFcs: true },
      { data: "0b".repeat(64), port: "B", srcMode: "increment" },
    ],
  });

test("a list saved from the page goes out as the page sends it", async () => {
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  const send = async (options: string) => {
    useScenario({});
    expect(await run(`pktgen load ${options} -d 1`)).toMatchObject({ code: 0 });
    expect(await run("pktgen send --frames 3 -d 1")).toMatchObject({ code: 0 });
    return [0, 1].map((port) => sentFrames("gen", port).map(({ at }) => Number(at)));
  };
  // from the first frame of each port: 1000 words of 6.4 ns behind the first row, 2000 behind the second
  expect(await send(`--config ${saved({})}`)).toEqual([[0, 19_200], [0]]);
  expect(await send(`--file ${saved({ route: 2 })}`)).toEqual([[], [0, 6400, 19_200]]);
  expect(await send(`--config ${saved({ route: 2 })} --port A`)).toEqual([[0, 6400, 19_200], []]);
  expect(complaints).not.toHaveBeenCalled();

  await send(`--config ${saved({ sfd: [0], pps: "gps", shaping: { mode: "flat" } })}`);
  const leftOut = /traffic shaping .*, the start on the PPS .*, the list's own gap .*--gap 2000/;
  expect(complaints).toHaveBeenCalledWith(expect.stringMatching(leftOut));
  await expect(run(`pktgen load --config ${saved({ disabled: [0, 1, 2] })}`)).rejects.toThrow(
    /no frame is ticked/,
  );
});

test("a port that is given goes for every frame, and a script's last line always ends them", async () => {
  await run(`pktgen load --file ${PAIR} --port B -d 1`);
  await run("pktgen send --frames 4 -d 1");
  expect([0, 1].map((port) => sentFrames("gen", port).length)).toEqual([0, 4]);
  await run(`pktgen load --config ${CONFIG} --port B -d 1`);
  expect((await run(`pktgen start --config ${CONFIG} --port B --count 0 -d 1`)).code).toBe(0);
  expect((await run("pktgen stop --port B --rate 5 -d 1")).code).toBe(0);
  expect(await answer("pktgen status --port B -d 1")).toMatchObject({ running: false });
});

test("a list is shown without a unit", async () => {
  useScenario("empty");
  expect((await run(`pktgen show --config ${CONFIG} --port B`)).output).toBe(
    [
      "   #  bytes src       dst       badFCS gap          gap max      port",
      "   1    100 increment random    no     default      -            B",
      "   2     14 none      none      yes    0.128 us     0.256 us     B",
      "2 frame(s), 160 bytes of 16384",
      "",
    ].join("\n"),
  );
  const plain = file({ frames: [{ hex: "00".repeat(60) }, { hex: udp(60), gapWords: 9 }] });
  expect((await run(`pktgen layout --file ${plain}`)).output.split("\n").slice(1)).toEqual([
    "   1     60   (no IP: no address modifiers)",
    "   2     60       26       30       24       40",
    "",
  ]);
});

test.each([
  ["load --file", '[{ "hex": "00" }', /^the frame list is not JSON: /],
  ["load --file", { frames: [] }, "the frame list is empty"],
  ["load --file", [{ hex: "00".repeat(59) }], "frame 0: 59 bytes, under the 60 a frame needs"],
  ["shape --file", [{ hex: `${udp(60)}0g` }], /^frame 0: "hex" must be an even number/],
  ["serve --file", [{ hex: udp(60), gapWords: "x" }], 'frame 0: "gapWords" must be a number'],
  ["update --file", Array(256).fill({ hex: udp(60) }), /^the generator holds 255 frames/],
  ["load --file", Array(2).fill({ hex: udp(8200) }), /^the generator holds 255 frames/],
  ["load --config", { frames: [{ data: "00".repeat(13) }] }, /^frame 1: "data" must be the frame/],
  ["start --config", { frames: "none" }, /is not a generator configuration \(no frames\)$/],
  ["start --config", "no file", /is not a generator configuration: /],
])("pktgen %s refuses a bad list before any unit is asked", async (words, content, message) => {
  useScenario("empty");
  await expect(run(`pktgen ${words} ${file(content)}`)).rejects.toThrow(message);
});

test.each([
  ["send", /^send needs --frames/],
  ["send --frames many", /^--frames takes/],
  ["send --frames 5 --rate fast", /^--rate takes a number/],
  ["start --gap -1", /^--gap takes/],
  [`shape --file ${PAIR} --percent half`, /^--percent takes a number/],
  ["profile set --shape sweep", /^a profile in percent needs --bytes/],
  ["profile --shape wave", /^--shape must be one of off, flat,/],
  ["profile --shape sweep --bytes 64 --swing 40", /^--swing takes "even"/],
  ["pps maybe", "pps takes on or off"],
  ["route C", /^the route is A, B/],
  ["serve", /^serve needs --file/],
  ["fire", /^pktgen: unknown "fire"/],
  ["start --rate 100", "Refused: pktgen start takes no --rate"],
  ["start --port B", "Refused: pktgen start takes no --port"],
  [`load --file ${PAIR} --gap 1000000`, "Refused: pktgen load takes no --gap"],
  [`load --file ${PAIR} --config gen.json`, "Refused: the frames come from --file or --config"],
  ["profile --from 5 --to 50", "Refused: pktgen profile show takes no --from"],
  ["profile set --shape flat --bytes 64 --port B", /^Refused: .* takes no --port/],
])("pktgen %s sends nothing", async (words, message) => {
  await expect(run(`pktgen ${words} -d 1`)).rejects.toThrow(message);
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: false, sent: 0 });
});

test("a unit that does not generate says what to do", async () => {
  const off = `${TAP}: the packet generator is off: the unit`;
  const load = `pktgen load --file ${PAIR}`;
  expect(await run(load)).toEqual({
    code: 1,
    output: `${off} runs the capture firmware - load the generator firmware first (Kelvane Manager, Device page)\n`,
  });
  expect(await run("mode set --mode generator")).toEqual({
    code: 1,
    output: expect.stringContaining(`${TAP}: the traffic mode comes with the firmware`),
  });
  simSet("tap", "fpga", 466);
  const mode = "is in capture mode - switch it first: mode set --mode generator";
  expect(await run(load)).toEqual({ code: 1, output: `${off} ${mode}\n` });
  expect(await answer(load)).toMatchObject({ ok: false });
  expect((await run("pktgen stop")).code).toBe(0);
  await run("features set --loopback on -d 1");
  for (const words of ["start", "send --frames 5", `serve --file ${PAIR}`]) {
    expect((await run(`pktgen ${words} -d 1`)).output).toContain("the unit is not in SPAN mode");
  }
});

const framed = (frame: object) => file({ format: "kelvane-pktgen10g", frames: [frame] });

test.each([
  [
    `shape --file ${PAIR} --percent 50 --jitter 20`,
    "50% of the link, jitter 20% - gap 9 to 13 words",
  ],
  [`shape --file ${PAIR} --percent 50`, "50% of the link - gap 11 words"],
  [`shape --file ${PAIR}`, "10% of the link - gap 99 words"],
  [`shape --file ${PAIR} --percent 150`, "150% of the link - gap 0 words"],
  // as long on the wire as any shortest frame, whether the unit pads it or it brings its own preamble
  [`shape --config ${framed({ data: udp(42) })}`, "10% of the link - gap 95 words"],
  [`shape --config ${framed({ data: udp(72), preamble: 8 })}`, "10% of the link - gap 95 words"],
  ["profile --shape sweep --bytes 64", "sweep, 100.0% to 5.3% of the link every 1 s"],
  ["profile set --shape flat --from 3 --bytes 64", "flat, 3.1% to 3.1% of the link every 1 s"],
  ["profile set --shape flat --words --from 9 --to 9", "flat, gap 9 to 9 words every 1 s"],
  ["profile set --shape flat --words", "off (the gaps of the frame list)"],
  ["profile set --shape triangle --words --every 0.5", "triangle, gap 2 to 200 words every 0.5 s"],
  [
    "profile set --gap --to 9 --every 0.1 --swing even",
    "random, gap 2 to 9 words every 0.125 s, gap alternating either side of the mean",
  ],
  ["profile set --shape off", "off"],
  ["start --gap --frames 10", "generating"],
  ["stop", "stopped"],
])("pktgen %s says %s", async (words, text) => {
  expect(await run(`pktgen load --file ${PAIR} -d 1`)).toMatchObject({ code: 0 });
  expect(await run(`pktgen ${words} -d 1`)).toEqual({ code: 0, output: `${GEN}: ${text}\n` });
});

test("a share of the link is one of the link as it runs", async () => {
  useScenario("one-gig");
  const { output } = await run(`pktgen shape --file ${PAIR} --percent 10 -d 1`);
  expect(output).toContain("10% of the link - gap 1098 words");
  await run("pktgen send --frames 4 -d 1");
  // a frame with what is around it takes 704 ns, and every other one leaves by this port
  const stamps = sentFrames("gen", 0).map(({ at }) => Number(at));
  expect(stamps).toEqual([0, 14_080]);
});

test("what holds for every run is read back", async () => {
  expect(await lines("pktgen route perframe -d 1")).toEqual([
    "Generator route : each frame's own port (4)",
  ]);
  expect(await lines("pktgen route 3 -d 1")).toEqual(["Generator route : ? (3)"]);
  await run("pktgen pps on -d 1");
  expect((await lines("pktgen pps --lead 500 -d 1"))[0]).toMatch(
    /^PPS-aligned runs : on, lead 500/,
  );
  await run(
    `pktgen profile --shape random --config ${CONFIG} --swing 40-10 --run 8 --jitter 4 -d 1`,
  );
  expect(await lines("pktgen profile -d 1")).toEqual([
    "Traffic profile : random, 100.0% to 5.3% of the link (frames of 92 bytes on the wire) every 1.000 s, jitter +/-4 words over runs of 8-8 frames, gap swinging 10-40 words",
  ]);
  await run("pktgen profile --shape flat --words -d 1");
  expect(await lines("pktgen profile show -d 1")).toEqual([
    "Traffic profile : off (the gaps of the frame list)",
  ]);
});

test("shaping leaves the engine as it was, running or idle", async () => {
  await run(`pktgen load --file ${PAIR} -d 1`);
  const shape = `pktgen shape --file ${PAIR} --percent 1 -d 1`;
  expect(await answer(shape)).toMatchObject({ shaped: true, running: false });
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: false });
  await run("pktgen start -d 1");
  expect(await answer(shape)).toMatchObject({ shaped: true, running: true });
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: true });
});

test("a share of the link holds although a traffic profile was left in the unit", async () => {
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  const overruled = expect.stringMatching(/^the unit's traffic profile sets the gaps/);
  const leaveProfile = () => run("pktgen profile --shape flat --from 100 --bytes 64 -d 1");
  await leaveProfile();
  await run(`pktgen load --file ${PAIR} -d 1`);
  await run("pktgen send --frames 2 --gap 500 -d 1");
  expect(complaints.mock.calls).toEqual([[overruled], [overruled]]);

  await run(`pktgen shape --file ${PAIR} --percent 1 -d 1`);
  expect(await lines("pktgen profile -d 1")).toEqual([expect.stringContaining(": off")]);
  await leaveProfile();
  simFail("gen", "PktGenSetProfile", -1, -1);
  expect(await run(`pktgen shape --file ${PAIR} --percent 1 -d 1`)).toMatchObject({ code: 1 });
});

test("a refused question is asked again, and one without an answer stops the command before it acts", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const shape = `pktgen shape --file ${PAIR} --percent 50 -d 1`;
  await run(`pktgen load --file ${PAIR} -d 1`);
  await run("pktgen start --gap 1000 -d 1");
  for (const question of ["Get10GSpeedModePort", "PktGen10GStatus", "PktGenGetProfile"]) {
    simFail("gen", question, -1, -1);
    await expect(run(shape)).rejects.toThrow(/^the device did not answer for/);
    simFail("gen", question, -1, 0);
    simFail("gen", question, -1, 1);
    expect(await answer("pktgen status -d 1")).toMatchObject({ running: true });
    expect(await answer(shape)).toMatchObject({ gapWords: 11, running: true });
  }
});

test("frames for port A do not leave by B because the unit refused a route", async () => {
  const load = `pktgen load --file ${PAIR} --port A -d 1`;
  await run("pktgen route B -d 1");
  simFail("gen", "PktGen10GRoute", -1, -1);
  expect(await run(load)).toEqual({ code: 1, output: expect.stringContaining("the wrong one") });
  simFail("gen", "PktGen10GRoute", -1, 0);
  simFail("gen", "PktGen10GRoute", -1, 1);
  expect(await run(load)).toMatchObject({ code: 0 });
  await run("pktgen send --frames 2 -d 1");
  expect([0, 1].map((port) => sentFrames("gen", port).length)).toEqual([2, 0]);
});

test("an older unit, whose frames all leave by one port, sends them by theirs", async () => {
  for (const step of [simUnplug, () => simSet("loop", "fpga", 400), simPlug]) step("loop");
  const unit = `-d ${simGet("loop", "mac")}`;
  await run(`mode set --mode generator ${unit}`);
  expect(await run(`pktgen load --file ${PAIR} ${unit}`)).toMatchObject({ code: 1 });
  for (const [port, counts] of Object.entries({ B: [0, 2], A: [2, 0] })) {
    expect(await run(`pktgen load --file ${PAIR} --port ${port} ${unit}`)).toMatchObject({
      code: 0,
    });
    await run(`pktgen send --frames 2 ${unit}`);
    expect([0, 1].map((each) => sentFrames("loop", each).length)).toEqual(counts);
  }
});

test("a list that the unit does not hold goes into it whole", async () => {
  await run(`pktgen load --file ${PAIR} -d 1`);
  const update = (list: string) => run(`pktgen update --file ${list} -d 1`);
  expect((await update(PAIR)).output).toMatch(
    /: descriptors of 2 frame\(s\) updated \(frame bytes/,
  );
  await update(file([{ hex: `${udp(80).slice(0, -2)}77` }]));
  await run("pktgen send --frames 2 -d 1");
  expect(sentFrames("gen", 0).map(({ bytes }) => [bytes.length, bytes.at(-1)])).toEqual([
    ...[80, 80].map((length) => [length, 0x77]),
  ]);
});

test("what ends a running generator says so, and nothing is sent into an inline link", async () => {
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  await run(`pktgen load --file ${PAIR} -d 1`);
  await run("pktgen start --gap 1000 -d 1");
  await run(`pktgen update --file ${PAIR} -d 1`);
  expect(complaints).toHaveBeenCalledWith(expect.stringContaining("'pktgen start' goes on"));
  await run("tunnel endpoint 10.0.0.5 -d 1");
  await run("pktgen start --gap 1000 -d 1");
  simFail("gen", "FpgaRead", -1, 3); // which firmware it runs
  await run("features set --inline -d 1");
  expect(complaints).toHaveBeenLastCalledWith("the generator has stopped: the link is live");
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: false });
  expect(await lines("tunnel show --port A -d 1")).toContain("\tEndpoint : off");
});

test("a restarted unit gets its frames again", async () => {
  await run(`pktgen load --file ${PAIR} -d 1`);
  await run("restart -d 1");
  const back = `-d ${GEN.split(" ").at(-1)}`;
  await until(async () => (await run(`version ${back}`).catch(() => null)) !== null);
  await run(`pktgen shape --file ${PAIR} --percent 50 ${back}`);
  await run(`pktgen send --frames 2 ${back}`);
  const last = [0, 1].map((port) => sentFrames("gen", port).map(({ bytes }) => bytes.at(-1)));
  expect(last).toEqual([[0x55], [0x66]]);
});

test("a unit that was without power gets its frames again, and sends them by the ports chosen", async () => {
  const list = file([{ hex: udp(80), port: "b" }]);
  const unit = `-d ${GEN.split(" ").at(-1)}`;
  await run(`pktgen load --file ${list} ${unit}`);
  for (const command of ["update", "shape --percent 50"]) {
    for (const [route, port] of [["perframe", 1] as const, ["a", 0] as const]) {
      await run(`pktgen route ${route} ${unit}`);
      simUnplug("gen");
      simPlug("gen");
      await run(`pktgen ${command} --file ${list} ${unit}`);
      await run(`pktgen send --frames 1 ${unit}`);
      const sent = sentFrames("gen", port).map(({ bytes }) => bytes.toString("hex"));
      expect(sent).toEqual([udp(80)]);
    }
  }
});

test.each([
  ["a leaving unit cuts short", () => simUnplug("gen")],
  ["another program cuts short", () => run("pktgen stop -d 1")],
])("salvos that %s are no success", async (_, cut) => {
  vi.spyOn(console, "error").mockReturnValue();
  await run(`pktgen load --file ${PAIR} -d 1`);
  const sending = run("pktgen send --frames 400000000 -d 1");
  await until(async () => (await run("pktgen status -d 1")).output.includes("running"));
  await cut();
  expect(await sending).toMatchObject({ code: 1 });
});

test("on the second, as many salvos go out as were ordered", async () => {
  await run(`pktgen load --file ${PAIR} -d 1`);
  await run("pktgen pps on -d 1");
  for (const _ of ["first", "again"]) {
    expect(await run("pktgen send --frames 60 --salvos 2 -d 1")).toEqual({
      code: 0,
      output: expect.stringMatching(/: 2 salvos of 60 in [\d.]+ s, 120 sent\n$/),
    });
    expect(await answer("pktgen status -d 1")).toMatchObject({ running: false, sent: 120 });
  }
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  await run("pktgen start --frames 60 -d 1");
  expect(complaints).toHaveBeenCalledWith(expect.stringMatching(/^each second sends/));
  simSet("gen", "gnss", "none");
  expect((await run("pktgen send --frames 60 -d 1")).output).toContain("Failed: no second came");
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: false });
});

test("a salvo is waited for however long its gaps are, and none cuts off the one before", async () => {
  const words = Math.round(2.1e9 / 6.4);
  await run(`pktgen load --file ${file([{ hex: udp(64), gapWords: words }])} -d 1`);
  expect(await run("pktgen send --frames 2 -d 1")).toMatchObject({
    code: 0,
    output: expect.stringContaining(", 2 sent"),
  });
  expect(await run("pktgen send --frames 2 --salvos 4 --rate 8 -d 1")).toMatchObject({
    code: 1,
    output: expect.stringContaining("Failed: a salvo takes longer than --rate leaves it"),
  });
  expect(await answer("pktgen status -d 1")).toMatchObject({ running: false, sent: 1 });
});

test("the first refused start ends the salvos, a refused stop matters while frames go out", async () => {
  await run(`pktgen load --file ${PAIR} -d 1`);
  simFail("gen", "PktGen10GStart", -1, -1);
  expect(await run("pktgen send --frames 5 --salvos 3 -d 1")).toEqual({
    code: 1,
    output: `${GEN}: Failed: the generator would not start - is a frame list loaded?\n`,
  });
  simFail("gen", "PktGen10GStart", -1, 0);
  simFail("gen", "PktGen10GStop", -1, -1);
  expect((await run("pktgen stop -d 1")).code).toBe(0);
  await run("pktgen start -d 1");
  simFail("gen", "FpgaWrite", -1, -1); // else the engine ends with its enable
  expect(await answer("pktgen stop -d 1")).toMatchObject({ ok: false });
});
