import { beforeEach, expect, test } from "vitest";
import { FakeUnit } from "./fakeunit.ts";
import {
  type GeneratorDescriptor,
  pktgenLoad,
  pktgenLoadLocal,
  pktgenStart,
  pktgenStatus,
  pktgenStop,
} from "./pktgen.ts";
import { restart } from "./registers.ts";

let unit: FakeUnit;
beforeEach(() => {
  unit = new FakeUnit();
});

const frames: GeneratorDescriptor[] = [{ data: new Uint8Array(60), gapWords: 12 }];

/** Whether a load reaches the unit. */
function pushes(table: GeneratorDescriptor[] = frames, withFrames = true): boolean {
  unit.taken();
  pktgenLoad(unit.device, 0, table, withFrames);
  return unit.taken().length > 0;
}

test("the table the unit has is not pushed again", () => {
  expect(pushes()).toBe(true);
  expect(pushes()).toBe(false);
  expect(pushes(frames, false)).toBe(true);
  expect(pushes()).toBe(true);
  expect(pushes([{ ...frames[0], data: new Uint8Array(60), sportMode: 1 }])).toBe(true);
  for (const rawPreamble of [8, 7]) {
    expect(pushes([{ data: new Uint8Array(60), rawPreamble }])).toBe(true);
  }
  restart(unit.device);
  expect(pushes()).toBe(true);
});

test("a table whose load failed is pushed again", () => {
  pushes();
  unit.refused = ["load"];
  expect(pushes([...frames, ...frames])).toBe(true);
  unit.refused = [];
  expect(pushes([...frames, ...frames])).toBe(true);
});

test("a run of another process means another table; our own runs and stops do not", () => {
  unit.generator = { running: false, sent: 500 };
  pushes();
  pktgenStatus(unit.device, 0);
  pktgenStart(unit.device, 0, 0, 0);
  // Runs aligned on the second pause in between.
  for (const [running, sent] of [
    [true, 10],
    [false, 100],
    [true, 110],
  ] as const) {
    unit.generator = { running, sent };
    pktgenStatus(unit.device, 0);
  }
  unit.generator = { running: false, sent: 150 };
  pktgenStop(unit.device, 0);
  unit.generator.sent = 0;
  pktgenStatus(unit.device, 0);
  expect(pushes()).toBe(false);

  unit.generator = { running: true, sent: 3 };
  pktgenStatus(unit.device, 0);
  expect(pushes()).toBe(true);
  unit.generator = { running: false, sent: 900 };
  pktgenStatus(unit.device, 0);
  expect(pushes()).toBe(true);
});

test("a run after a refused start is another process's", () => {
  pushes();
  unit.refused = ["start"];
  expect(pktgenStart(unit.device, 0, 0, 0)).toBe(false);
  unit.refused = [];
  unit.generator = { running: true, sent: 3 };
  pktgenStatus(unit.device, 0);
  expect(pushes()).toBe(true);
});

test("a unit without a handle gets the table through its registers, page by page", () => {
  unit.listed = false;
  const table = [{ data: new Uint8Array(2100).fill(1), gapMaxWords: 9 }];
  expect(pktgenLoad(unit.device, 0, table)).toBe(true);
  const writes = unit.taken().map((line) => line.split(" ").slice(1));
  const pages = writes.filter(([addr]) => addr === "8080").map(([, page]) => page);
  expect(pages).toEqual(["00", "01", "16", "10", "11"]);
  expect(writes[0]).toEqual(["8000", "00"]);
  const lengths = writes.filter(([addr]) => Number(`0x${addr}`) >= 0x8800).map(([, data]) => data);
  expect(lengths.map((data = "") => data.length / 2)).toEqual([
    ...new Array(8).fill(256),
    56,
    4,
    16,
    32,
  ]);
});

test("a list without frames or with too many does not even stop the engine", () => {
  expect(pktgenLoadLocal(unit.device, 0, [])).toBe(false);
  expect(pktgenLoadLocal(unit.device, 0, new Array(256).fill(frames[0]))).toBe(false);
  expect(unit.taken()).toEqual([]);
  expect(pktgenLoadLocal(unit.device, 0, [{ data: new Uint8Array() }])).toBe(false);
  expect(unit.taken()).toEqual(["write 8000 00"]);
});

test("a start counts only when the engine has its enable or is seen to send", () => {
  expect(pktgenStart(unit.device, 0, 0, 100)).toBe(true);
  expect(unit.taken()).toEqual(["read 120", "write 120 04", "start"]);

  unit.refused = ["read 120"];
  expect(pktgenStart(unit.device, 0, 0, 0)).toBe(false);
  expect(unit.taken()).toEqual(["read 120", "read 120", "start"]);
  expect(pktgenStart(unit.device, 0, 0, 100)).toBe(false);
  unit.generator = { running: false, sent: 100 };
  expect(pktgenStart(unit.device, 0, 0, 100)).toBe(true);
  unit.generator = { running: true, sent: 1 };
  expect(pktgenStart(unit.device, 0, 0, 0)).toBe(true);

  // Older bitstreams have no such register, and no need of it.
  unit = new FakeUnit();
  unit.fpga = 379;
  unit.refused = ["read 120"];
  expect(pktgenStart(unit.device, 0, 0, 0)).toBe(true);
});
