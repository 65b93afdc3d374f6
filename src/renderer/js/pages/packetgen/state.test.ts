/** The list as it is changed, kept for the next start, undone and redone. */

import { beforeEach, expect, it, vi } from "vitest";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { CAPTURE_DELTAS, type GeneratorRow, NO_SHAPING } from "./records.ts";
import { createState } from "./state.ts";
import { row } from "./testing.ts";

const KEY = "pg10:02:00:00:00:00:01:0";
const stored = new Map<string, string>();
let room = Number.POSITIVE_INFINITY;
let frames: (() => void)[] = [];
const closing = new Set<() => void>();

/** What the window does once before it is painted. */
function paint(): void {
  const due = frames;
  frames = [];
  for (const draw of due) draw();
}

/** Closes the window, and opens it again. */
function reopen() {
  for (const close of closing) close();
  return open();
}

beforeEach(() => {
  stored.clear();
  room = Number.POSITIVE_INFINITY;
  frames = [];
  units.length = 0;
  closing.clear();
  vi.useFakeTimers();
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => frames.push(draw));
  vi.stubGlobal("document", {
    addEventListener: (_: "visibilitychange", hide: () => void) => closing.add(hide),
    removeEventListener: (_: "visibilitychange", hide: () => void) => closing.delete(hide),
  });
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
    setItem(key: string, text: string) {
      if (text.length > room) throw new Error("full");
      stored.set(key, text);
    },
  });
});

const units: DeviceRecord[] = [];

/** The page of a unit, by its id and address. */
function make(id = 0, mac = KEY.slice(5, -2)) {
  units[id] ??= { mac } as DeviceRecord;
  const context = { deviceId: () => id, device: () => units[id] ?? null, devices: () => units };
  return createState(context as Partial<PageContext> as PageContext);
}
const open = () => {
  const state = make();
  state.restore();
  return state;
};

const sizes = (state: { now: { frames: readonly GeneratorRow[] } }) =>
  state.now.frames.map(({ data }) => data.length);

it("brings the list back as it was, to the nanosecond", () => {
  const state = open();
  const list = [
    row(60, { tsNs: 1_798_606_800_123_456_789n, gapWords: 2 ** 36 - 1, enabled: false }),
    row(72, { preamble: 8, port: 1, sfd: true }),
    row(64, { badFcs: true, srcMode: 3, dportMode: 1, gapMaxWords: 9 }),
  ];
  const settings = { gapMode: CAPTURE_DELTAS, gap: 7, speed: 2.5, count: 9, route: 4 } as const;
  state.change({ frames: list, ...settings, pps: "gps", ppsLead: -3, columns: ["n", "f:/ip/ttl"] });
  expect(reopen().now).toMatchObject({
    frames: list,
    ...settings,
    ...{ pps: "gps", ppsLead: -3, columns: ["n", "f:/ip/ttl"] },
    fileLabel: "3 frame(s) restored",
  });
  state.change({ frames: [] });
  vi.runAllTimers();
  expect(stored.has(KEY)).toBe(false);
});

it("takes no more of a damaged list than what can be a frame", () => {
  const good = { data: btoa("x".repeat(60)), port: 7, srcMode: 5, gapWords: -1 };
  const bad = [{ ...good, data: "?" }, { ...good, tsNs: "soon" }, { ...good, preamble: 60 }, null];
  stored.set(KEY, JSON.stringify({ route: 3, count: 1e10, gap: 0, frames: [...bad, good] }));
  const { now } = open();
  expect(now.frames).toEqual([row(60, { srcMode: 1 })]);
  expect(now).toMatchObject({ route: 1, count: 4294967294, gap: 1 });
  stored.set(KEY, "{");
  expect(open().now.frames).toEqual([]);
});

it("undoes all that happened between two pictures at once, with the selection", () => {
  const state = open();
  state.change({ frames: [row(60), row(61)], fileLabel: "2" });
  paint();
  state.change({ sel: new Set([1]) });
  state.change({ frames: [row(70)], sel: new Set(), fileLabel: "1" });
  state.change({ gap: 5 });
  expect([state.canUndo(), state.undo()]).toEqual([true, true]);
  expect(sizes(state)).toEqual([60, 61]);
  expect(state.now).toMatchObject({ gap: 1, sel: new Set([1]), cursor: 1, fileLabel: "2" });
  state.redo();
  expect([sizes(state), state.now.gap, state.now.fileLabel]).toEqual([[70], 5, "1"]);
  state.undo();
  state.undo();
  expect([sizes(state), state.undo()]).toEqual([[], false]);

  state.change({ route: 2, frames: [row(60)] });
  paint();
  state.change({ route: 1 });
  state.change({ route: 2 });
  paint(); // flipped there and back
  for (const size of [61, 62, 63]) {
    state.change({ frames: [row(size)] }, "typing");
    paint();
  }
  state.undo();
  expect([sizes(state), state.canRedo()]).toEqual([[60], true]);
  expect(reopen().canUndo()).toBe(false);
});

it("gives back the very rows, with the rest of a cycle that no storage keeps", () => {
  const state = open();
  const list = [row(60, { loopNs: 5_000_000n })];
  state.change({ frames: list });
  paint();
  state.change({ frames: [] });
  state.undo();
  expect(state.now.frames).toBe(list);
});

const shaping = { ...NO_SHAPING, mode: "sweep", max: "7" } as const;

it("what is undone in the rows alone leaves the traffic's shape the same record", () => {
  const state = open();
  state.change({ frames: [row(60)], expert: true, shaping });
  paint();
  state.change({ frames: [row(61)] });
  state.undo();
  expect([sizes(state), state.now.shaping === shaping]).toEqual([[60], true]);
});

it("no traffic shape is there without its card: it stays off at a start, and else brings it", () => {
  const state = open();
  state.change({ expert: true, shaping });
  vi.runAllTimers();
  expect(open().now.shaping).toEqual(shaping);
  const off = { expert: false, shaping: { ...shaping, mode: "off" } } as const;
  state.change(off);
  vi.runAllTimers();
  stored.set(KEY, JSON.stringify({ shaping, frames: [] }));
  expect(open().now).toMatchObject(off);
  state.undo();
  expect(state.now).toMatchObject({ expert: true, shaping });
});

it("the switch for experts is one for all units, but takes no other one's shape away", () => {
  const [one, plain, shaped] = [make(1), make(2), make(3, "3")];
  const switches = () => [one, plain, shaped].map(({ now }) => now.expert);
  one.change({ expert: true });
  expect(switches()).toEqual([true, true, true]);
  stored.set("pg10:3:0", JSON.stringify({ shaping, frames: [] })); // not shown yet
  one.change({ expert: false });
  expect([switches(), shaped.now.shaping]).toEqual([[false, false, true], shaping]);
  expect(make(4).now.expert).toBe(true);
  shaped.change({ expert: false, shaping: NO_SHAPING });
  expect(make(4).now.expert).toBe(false);
});

it("a list that the storage has no room for leaves no older one behind, and is told once", () => {
  const state = open();
  state.change({ frames: [row(60)] });
  room = 1000;
  state.change({ frames: [row(9000)] });
  vi.runAllTimers();
  expect([stored.size, state.now.message]).toEqual([
    0,
    "This list cannot be kept for the next start.",
  ]);
  state.change({ frames: [row(9001)] });
  vi.runAllTimers();
  expect([state.now.message, state.undo(), sizes(state)]).toEqual(["", true, [9000]]);
});

it("keeps a list for the unit that it was made on, though another has its place by then", () => {
  const state = make();
  state.change({ frames: [row(60)] });
  units[0] = { mac: "02:00:00:00:00:00:02" } as DeviceRecord;
  vi.runAllTimers();
  expect([...stored.keys()]).toEqual([KEY]);
});

it("draws once for all changes, and tells what was drawn before", () => {
  const state = open();
  const draw = vi.fn();
  state.onChange(draw);
  const first = state.now;
  state.change({ gap: 2 });
  state.change({ gap: 3 });
  paint();
  paint();
  expect(draw.mock.calls).toEqual([
    [first, null],
    [state.now, first],
  ]);
});
