import { mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { forgetTable } from "./loadedtable.ts";
import {
  type GeneratorDescriptor,
  pktgenLoad,
  pktgenLoadLocal,
  pktgenStart,
  pktgenStatus,
  pktgenStop,
} from "./pktgen.ts";
import { restart } from "./registers.ts";
import { FakeUnit } from "./testing.ts";

let unit: FakeUnit;
beforeEach(() => {
  unit = new FakeUnit();
  forgetTable(unit.device);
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

test("a table that another program loaded since is replaced, its frames and all", () => {
  const faster = [{ ...frames[0], data: new Uint8Array(60), gapWords: 1 }];
  const other = new FakeUnit().device;
  const load = (table: GeneratorDescriptor[], withFrames?: boolean) => {
    unit.taken();
    expect(pktgenLoad(unit.device, 0, table, withFrames)).toBe(true);
    return unit.taken();
  };
  expect(load(frames)).toEqual(["load 1 with frames"]);
  expect(pktgenLoad(other, 0, [{ data: new Uint8Array(60).fill(1) }])).toBe(true);
  expect(load(frames)).toEqual(["load 1 with frames"]);
  expect(load(faster, false)).toEqual(["load 1"]);

  pktgenLoad(other, 0, [{ data: new Uint8Array(60).fill(1) }]);
  expect(load(faster, false)).toEqual(["load 1 with frames"]);
  restart(other);
  expect(load(faster, false)).toEqual(["load 1 with frames"]);
});

test.runIf(process.platform === "linux")("a load from another home folder is seen", () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvane-loads-"));
  vi.stubEnv("TMPDIR", folder);
  expect([pushes(), pushes()]).toEqual([true, false]);
  const [own = ""] = readdirSync(folder);
  const others = join(folder, own.replace(/-\d+-/, "-4711-"));
  for (const load of ["first", "second"]) {
    writeFileSync(`${others}.new`, load);
    renameSync(`${others}.new`, others);
    expect([pushes(), pushes()]).toEqual([true, false]);
  }
  const home = process.env.HOME;
  vi.stubEnv("HOME", folder); // a job of the same user
  pktgenLoad(new FakeUnit().device, 0, [{ data: new Uint8Array(64) }]);
  vi.stubEnv("HOME", home);
  expect([pushes(), pushes()]).toEqual([true, false]);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("after two loads at the same time nobody takes the table for their own", () => {
  const other = new FakeUnit();
  let meanwhile = () => {};
  const slow = new FakeUnit({
    pktgenLoadApi: () => {
      meanwhile();
      return true;
    },
  });
  meanwhile = () => pktgenLoad(other.device, 0, [{ data: new Uint8Array(64) }]);
  pktgenLoad(slow.device, 0, frames);
  other.taken();
  pktgenLoad(other.device, 0, [{ data: new Uint8Array(64) }]);
  expect(other.taken()).toEqual(["load 1 with frames"]);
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
  expect(pktgenStop(unit.device, 0)).toBe(true);
  expect(unit.taken()).toEqual(["stop", "read 120", "write 120 00"]);

  unit.refused = ["read 120"];
  expect(pktgenStart(unit.device, 0, 0, 0)).toBe(false);
  expect(unit.taken()).toEqual(["read 120", "read 120", "start", "stop"]);
  unit.generator = { running: true, sent: 0 };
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

test("a run's frames are counted on where the unit's 32 bits end", () => {
  const seen = (...counts: number[]) =>
    counts.map((sent) => {
      unit.generator = { running: true, sent };
      return pktgenStatus(unit.device, 0)?.sent;
    });
  pktgenStart(unit.device, 0, 0, 0);
  const nearEnd = 2 ** 32 - 1000;
  expect(seen(3e9, nearEnd, 500)).toEqual([3e9, nearEnd, 2 ** 32 + 500]);
  expect(seen(3e9, nearEnd, 500)).toEqual([2 ** 32 + 3e9, 2 ** 32 + nearEnd, 2 ** 33 + 500]);
  expect(seen(100), "another program's run").toEqual([100]);
  expect(seen(nearEnd)).toEqual([nearEnd]);
  pktgenStart(unit.device, 0, 0, 0);
  expect(seen(100), "a run of its own").toEqual([100]);
});
