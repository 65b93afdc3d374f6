/** The engine, driven through a bridge that answers as a unit does. */

import { beforeEach, expect, it, vi } from "vitest";
import type { Bridge, BridgeMethod } from "../../../../core/shared/bridge.ts";
import type { PageContext } from "../../types.ts";
import { pacedFrames } from "./gaps.ts";
import { CAPTURE_DELTAS, NO_SHAPING, type PacketGenState, type Shaping } from "./records.ts";
import { createEngine } from "./run.ts";
import { createState } from "./state.ts";
import { row } from "./testing.ts";

const unit = { mac: null, fpga: 490, opts: 0x48 };
const context = { deviceId: () => 7, device: () => unit } as unknown as PageContext;

let calls: string[];
let answers: Partial<Record<BridgeMethod, unknown>>;
const shape = vi.fn(async (): Promise<string | null> => null);

function open() {
  const state = createState(context);
  return { state, engine: createEngine({ context, state }, shape) };
}

beforeEach(() => {
  calls = [];
  answers = {
    featuresGet: { InlineMode: 0, Loopback: 0 },
    pktgenLoad: true,
    pktgenRoute: true,
    pktgenStart: true,
    pktgenStop: true,
    pktgenPpsSet: true,
  };
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("document", { addEventListener() {}, removeEventListener() {} });
  const call =
    (name: BridgeMethod) =>
    async (...args: unknown[]) => {
      const told = name === "pktgenLoad" ? [(args[2] as unknown[]).length, args[3]] : args.slice(1);
      calls.push([name, ...told].join(" "));
      const answer = answers[name] ?? null;
      return typeof answer === "function" ? answer() : answer;
    };
  const bridge = new Proxy({} as Bridge, { get: (_, name) => call(name as BridgeMethod) });
  vi.stubGlobal("kelvane", bridge);
});

it("a start gives the unit the list, the way out and the gap, in this order", async () => {
  const { state, engine } = open();
  state.change({ frames: [row(60), row(60, { enabled: false })], route: 4, gap: 9, count: 6 });
  expect([await engine.start(), state.now.running]).toEqual([null, true]);
  const start = ["pktgenLoad 1 false", "pktgenRoute 4", "pktgenPps", "featuresGet"];
  expect(calls).toEqual(["featuresGet", ...start, "pktgenStart 0 9 6"]);
  expect(shape).toHaveBeenCalledOnce();
  await engine.stop();
  expect(state.now.running).toBe(false);
  state.change({ route: 2 });
  await engine.start();
  state.change({ route: 1 });
  await engine.stop();
  expect(calls.filter((call) => /St(art|op)/.test(call)).slice(2)).toEqual([
    "pktgenStart 1 9 6",
    "pktgenStop 1",
  ]);
});

it.each([
  ["featuresGet", { InlineMode: 1 }, /^The generator only runs in SPAN mode/],
  ["pktgenLoad", false, "The device rejected the frames"],
  ["pktgenLoad", null, /^The device stopped answering/],
  ["pktgenRoute", null, "The device refused to start the generator."],
  ["pktgenStart", null, "The device refused to start the generator."],
] as const)("%s answers %o: the start ends there and says why", async (name, answer, why) => {
  const { state, engine } = open();
  state.change({ frames: [row(60)] });
  answers[name] = answer;
  expect(await engine.start()).toMatch(why);
  expect(calls.findLast((call) => call !== "pktgenStatus 0")).toContain(name);
  expect(state.now).toMatchObject({ running: false, pushing: false });
  expect(state.now.message).toMatch(why);
});

it.each([
  [{ InlineMode: 1 }, /^The generator only runs in SPAN mode/],
  [null, "The device did not answer."],
])("a start during which the unit's mode becomes %o sends nothing", async (features, why) => {
  const { state, engine } = open();
  answers.pktgenPps = { enabled: false, leadNs: 0, aligned: false, taken: 0, missed: 0 };
  answers.syncGet = { supported: true, mode: "auto" };
  answers.syncSet = () => {
    answers.featuresGet = features;
    return { supported: true, mode: "gps" };
  };
  state.change({ frames: [row(60)], pps: "gps" });
  expect(await engine.start()).toMatch(why);
  expect(calls.slice(-2)).toEqual(["syncSet gps", "featuresGet"]);
  expect(state.now.running).toBe(false);
});

it("starts nothing at another rate than the one shown", async () => {
  const { state, engine } = open();
  state.change({ frames: [row(60)] });
  shape.mockResolvedValueOnce("this device cannot walk a profile in load");
  expect(await engine.start()).toBe("this device cannot walk a profile in load");
  expect([calls.at(-1), state.now.running]).toEqual(["pktgenLoad 1 false", false]);
});

it("a capture read at one speed of the port keeps its pace at another", async () => {
  const { state, engine } = open();
  const rows = [row(60), row(60, { tsNs: 1000n }), row(60, { gapWords: 154 })];
  state.change({ gapMode: CAPTURE_DELTAS });
  state.change({ frames: pacedFrames(rows, { ...state.now, speedCur: [true, false] }) });
  const sent = async () => {
    await engine.start();
    return state.now.frames.map(({ gapWords }) => gapWords);
  };
  expect(await sent()).toEqual([154, 0, 154]); // no reading has told the speeds yet
  engine.take({ id: 7, at: 0, speedMode: [true, false] });
  expect(engine.isBehind()).toBe(false);
  engine.take({ id: 7, at: 1000, speedMode: [false, false] });
  expect(engine.isBehind()).toBe(true);
  expect(await sent()).toEqual([146, 0, 154]);
  engine.take({ id: 7, at: 2000, speedMode: [true, false] });
  expect(await sent()).toEqual([154, 0, 154]);
});

it("tells what the running engine does not send yet, and nothing once that is taken back", async () => {
  const { state, engine } = open();
  const frames = [row(60), row(64)];
  state.change({ frames });
  const behind = (changes: Partial<PacketGenState>) => {
    state.change(changes);
    return engine.isBehind();
  };
  engine.take({ id: 7, at: 0, speedMode: [false, false] });
  state.change({ running: true });
  engine.follow(); // another program has started it
  expect([behind({}), behind({ gap: 2 }), behind({ gap: 1 })]).toEqual([false, true, false]);
  await engine.start();
  expect([
    behind({ sel: new Set([1]) }),
    behind({ frames: [row(61), row(64)] }),
    behind({ frames: frames.map((each) => ({ ...each })) }),
    behind({ gap: 99 }),
    behind({ running: false }),
  ]).toEqual([false, true, false, true, false]);

  answers.pktgenStatus = { running: false, sent: 9 };
  await engine.sync();
  state.change({ running: true });
  engine.follow();
  expect(engine.isBehind()).toBe(false); // a script's again, beside the page as it is by now
});

it("a new list that stops the engine says so, and none that the unit had already", async () => {
  const { state, engine } = open();
  const messageAfter = async (running: boolean) => {
    answers.pktgenStatus = { running, sent: 5 };
    state.change({ frames: [row(60)], running: true });
    await engine.load();
    return state.now.message;
  };
  expect(await messageAfter(true)).toBe("");
  expect(await messageAfter(false)).toMatch(/^The generator has stopped/);
});

it("starts nothing without a frame to send, nor with more than the unit holds", async () => {
  const { state, engine } = open();
  expect(await engine.start()).toBe("Load frames from a capture file first.");
  state.change({ frames: [row(60, { enabled: false })] });
  expect(await engine.start()).toBe("No frame is ticked to be sent.");
  state.change({ frames: [row(9000), row(9000)] });
  expect(await engine.start()).toMatch(/^The table would take 18000 bytes of the 16384/);
  expect(new Set(calls)).toEqual(new Set(["featuresGet"]));
});

it("a start waits for the load that is under way, and then gives the list as it stands", async () => {
  const { state, engine } = open();
  let answer = (_: boolean) => {};
  answers.pktgenLoad = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  state.change({ frames: [row(60)] });
  const load = engine.load();
  await vi.waitFor(() => expect(calls).toEqual(["pktgenLoad 1 false"]));
  const starts = [engine.start(), engine.start()];
  state.change({ frames: [row(60), row(61)] });
  answers.pktgenLoad = true;
  answer(true);
  await load;
  expect(await Promise.all(starts)).toEqual([null, null]);
  expect(calls.filter((call) => /Load|Start/.test(call))).toEqual([
    "pktgenLoad 1 false",
    "pktgenLoad 2 false",
    "pktgenStart 0 1 0",
  ]);
});

it("a stop that the unit refuses leaves the engine running", async () => {
  const { state, engine } = open();
  state.change({ running: true });
  answers.pktgenStop = false;
  answers.pktgenStatus = { running: true, sent: 5 };
  expect(await engine.stop()).toBe("The device refused the change.");
  expect(state.now).toMatchObject({ running: true, sent: 5 });
});

it("says who has the generator when neither a list nor a stop gets through", async () => {
  const { state, engine } = open();
  const taken = "the generator is in use by the timestamp stability bench";
  Object.assign(answers, { pktgenLoad: null, pktgenStop: null });
  answers.pktgenStatus = { running: true, sent: 5, taken };
  state.change({ frames: [row(60)] });
  await engine.load();
  expect(state.now.message).toBe(taken);
  state.change({ message: "" });
  expect([await engine.stop(), state.now.message]).toEqual([taken, taken]);
  answers.pktgenStatus = { running: false, sent: 5 };
  await engine.sync();
  await engine.load();
  expect(state.now.message).toMatch(/^The device stopped answering/);
});

it("a running engine follows what is typed in the shaping card, and stops before any other shape", async () => {
  const { state, engine } = open();
  const flat: Shaping = { ...NO_SHAPING, mode: "flat", min: "1" };
  const typed = (shaping: Shaping) => ({ shaping, typedShape: shaping });
  const profile = { mode: 4, rateDomain: 1, oscillate: 1 };
  const settled = async (changes: Partial<PacketGenState>, held: unknown = profile) => {
    state.change({ frames: [row(60)], shaping: flat, fpga: 490, running: false });
    await engine.start();
    answers.pktgenProfileGet = held;
    state.change(changes);
    return [await engine.settle(), state.now.running, state.now.message.slice(0, 25)];
  };
  const goesOn = [true, true, ""];
  const stops = [true, false, "The generator has stopped"];
  const sweep: Shaping = { ...flat, mode: "sweep", max: "5" };
  expect(await settled({ speedCur: [true, true] })).toEqual(goesOn);
  expect(await settled(typed(sweep))).toEqual(goesOn);
  state.change(typed({ ...sweep, min: "2" }));
  expect([await engine.settle(), state.now.running]).toEqual([true, true]);
  expect(await settled({ shaping: { ...flat, min: "100" } })).toEqual(stops); // undone, or a file's
  expect(await settled(typed({ ...sweep, domain: "gap" }))).toEqual(stops);
  expect(await settled({ ...typed(sweep), frames: [row(1500)] })).toEqual(stops);
  const slowB = { speedCur: [false, true] as const, route: 2 as const };
  expect(await settled({ ...typed(sweep), ...slowB })).toEqual(stops);
  state.change({ route: 1, speedCur: [false, false] });
  expect(await settled({ shaping: NO_SHAPING })).toEqual(stops);
  expect(await settled({ shaping: NO_SHAPING }, null)).toEqual(stops);
  expect(
    await settled({ shaping: NO_SHAPING }, { ...profile, mode: 0, rateDomain: 0, oscillate: 0 }),
  ).toEqual(goesOn); // a script's run
  expect(await settled(typed(flat))).toEqual(goesOn);

  answers.pktgenStop = false;
  answers.pktgenStatus = { running: true, sent: 5 };
  expect(await settled({ shaping: NO_SHAPING })).toEqual([
    false,
    true,
    "The device refused the ch",
  ]);
});

it("a full link of the page's own follows a shape of the card, of which none sends more", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const { state, engine } = open();
  const sweep: Shaping = { ...NO_SHAPING, mode: "sweep" };
  const typed = (shaping: Shaping) => ({ shaping, typedShape: shaping });
  /** Whether the engine goes on with the changes ten seconds after its start. */
  const goesOn = async (
    changes: Partial<PacketGenState>,
    { list = [row(60)], gap = 1, sent = 142_045_450 } = {},
  ) => {
    state.change({ frames: list, gap, route: 1, shaping: NO_SHAPING, fpga: 490, running: false });
    await engine.start();
    vi.advanceTimersByTime(10_000);
    answers.pktgenStatus = { running: true, sent };
    state.change(changes);
    await engine.settle();
    return state.now.running;
  };
  expect(await goesOn({ shaping: sweep })).toBe(false); // undone, or a file's
  expect(await goesOn({ ...typed(sweep), frames: [row(60)] })).toBe(false);
  expect(await goesOn({ ...typed(sweep), route: 2 })).toBe(false);
  expect(await goesOn(typed(sweep), { gap: 156_250, sent: 10_000 })).toBe(false);
  expect(await goesOn(typed(sweep), { list: [row(60, { gapMaxWords: 9 })] })).toBe(false);
  expect(await goesOn(typed(sweep), { sent: 10_000 })).toBe(false); // a script's run by now
  expect(await goesOn(typed(sweep), { list: [row(1514)], sent: 10_000_000 })).toBe(false);
  expect(await goesOn(typed(sweep))).toBe(true);

  // bounds in words begin anew at nearly the whole link
  state.change(typed({ ...sweep, domain: "gap", min: "2", max: "200" }));
  await engine.settle();
  expect(state.now.running).toBe(false);
  vi.useRealTimers();
});

it("a page that is built anew under a running engine stops it as well before the shape goes", async () => {
  const { state, engine } = open();
  state.change({ frames: [row(60)], shaping: { ...NO_SHAPING, mode: "flat" }, fpga: 490 });
  answers.pktgenStatus = { running: true, sent: 5 };
  const shown = state.now;
  state.change({ shaping: NO_SHAPING });
  expect([await engine.settle(shown), state.now.running]).toEqual([true, false]);
});

it("a shape that is taken off while the engine starts does not let it start without one", async () => {
  const { state, engine } = open();
  const shaping: Shaping = { ...NO_SHAPING, mode: "flat" };
  state.change({ frames: [row(60)], shaping, fpga: 490 });
  answers.pktgenLoad = () => {
    state.change({ shaping: NO_SHAPING });
    return true;
  };
  expect(await engine.start()).toMatch(/^The generator has stopped/);
  expect(calls.at(-1)).toBe("pktgenLoad 1 false");

  answers.pktgenLoad = true;
  state.change({ shaping });
  let settled: Promise<boolean> | null = null;
  answers.pktgenRoute = () => {
    state.change({ shaping: NO_SHAPING });
    settled = engine.settle();
    return true;
  };
  await engine.start();
  expect([await settled, calls.slice(-2), state.now.running]).toEqual([
    true,
    ["pktgenProfileGet", "pktgenStop 0"],
    false,
  ]);
});

it("runs start on the second, which the timestamps follow, and are counted past 256", async () => {
  const { state, engine } = open();
  const pps = { enabled: true, leadNs: 120, aligned: true, taken: 250, missed: 0 };
  answers.pktgenPps = pps;
  answers.syncGet = { supported: true, mode: "auto" };
  answers.syncSet = { error: "no" };
  state.change({ frames: [row(60)], pps: "gps", ppsLead: -40 });
  expect(await engine.start()).toBe("no");
  expect(calls.slice(-3)).toEqual(["pktgenPpsSet true -40", "syncGet", "syncSet gps"]);
  answers.syncSet = { supported: true, mode: "gps" };
  expect(await engine.start()).toBeNull();
  engine.follow();
  await vi.waitFor(() => expect(state.now.ppsNote).toContain("0 seconds sent"));
  answers.pktgenPps = { ...pps, taken: 3, missed: 1 };
  engine.follow();
  await vi.waitFor(() => {
    expect(state.now.ppsNote).toBe("on the second · 9 seconds sent · 1 missed");
  });

  vi.useFakeTimers({ toFake: ["performance"] });
  for (let second = 4; second < 604; second++) {
    vi.advanceTimersByTime(1000);
    answers.pktgenPps = { ...pps, taken: second % 256, missed: 1 };
    engine.take({ id: 7, at: 0 }); // the page is not shown
    await Promise.resolve();
  }
  vi.useRealTimers();
  engine.follow();
  await vi.waitFor(() => expect(state.now.ppsNote).toContain("609 seconds sent"));
  answers.pktgenPps = null; // refused: the unit has them all the same
  expect(await engine.start()).toBeNull();
  expect(calls.findLast((call) => call.startsWith("pktgenPpsSet"))).toBe("pktgenPpsSet true -40");
  answers.pktgenPps = pps;
  unit.opts = 0x40; // the board is gone: nothing to align with
  expect(await engine.start()).toBeNull();
  expect(calls).toContain("pktgenPpsSet false 0");
  unit.opts = 0x48;
});

it("a run's seconds are counted from its own start, whoever starts it", async () => {
  const { state, engine } = open();
  const take = (taken: number, running: boolean) => {
    answers.pktgenPps = { enabled: true, leadNs: 120, aligned: true, taken, missed: 0 };
    engine.take({ id: 7, at: 0, pktgen: { running, sent: 0 } });
    engine.follow();
  };
  answers.syncGet = { supported: true, mode: "gps" };
  answers.syncSet = () => {
    take(9, false); // the page is shown, and this takes seconds
    return { supported: true, mode: "ext" };
  };
  state.change({ frames: [row(60)], pps: "ext" });
  take(9, false);
  expect(await engine.start()).toBeNull();
  expect(calls).toContain("syncSet ext");
  take(0, true);
  take(3, true);
  await vi.waitFor(() => expect(state.now.ppsNote).toContain("· 3 seconds sent"));

  take(4, false); // a script stops it, and starts the next
  await vi.waitFor(() => expect(state.now.ppsNote).toContain("· 4 seconds sent"));
  take(0, true);
  take(1, true);
  await vi.waitFor(() => expect(state.now.ppsNote).toContain("· 1 seconds sent"));
});
