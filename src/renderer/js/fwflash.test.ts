import { beforeEach, expect, it, vi } from "vitest";
import { type FlashOptions, flashFirmware } from "./fwflash.ts";

const WRITING = -13;

let calls: unknown[][];
let said: string[];
let answers: Record<string, (...args: unknown[]) => unknown>;

beforeEach(() => {
  vi.useFakeTimers();
  calls = [];
  said = [];
  answers = {
    deviceIdentity: () => ({ ident: 5, record: 5 }),
    fwStart: () => true,
    fwProgress: () => ({ ret: 0, progress: 100 }),
    restartDevice: () => null,
    deviceTypeRecordSet: () => true,
  };
  const answer =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      return answers[name]?.(...args);
    };
  vi.stubGlobal("kelvane", new Proxy({}, { get: (_, name: string) => answer(name) }));
});

/** Runs an update to its end. */
async function flash(more: Partial<FlashOptions> = {}) {
  const done = flashFirmware({
    deviceId: 3,
    path: "/image",
    onStatus: (text, cls) => said.push(`${text}|${cls ?? ""}`),
    onProgress: (percent) => said.push(`${percent} %`),
    ...more,
  });
  await vi.runAllTimersAsync();
  return done;
}

/** Whether the unit is listed: gone from the first look on, and back after a while. */
function awayFor(ms: number): () => boolean {
  let gone: number | null = null;
  return () => {
    gone ??= Date.now();
    return Date.now() - gone >= ms;
  };
}

it("writes, restarts and sees the unit back, and tells it its type again", async () => {
  const progress = [0, 0, 40, 140].map((percent) => ({ ret: WRITING, progress: percent }));
  answers.fwProgress = () => progress.shift() ?? { ret: 0, progress: 100 };
  answers.deviceIdentity = () => ({ ident: 9, record: null });
  const result = await flash({ kind: "fpga", present: awayFor(3000), idNow: () => 0 });
  expect(result).toEqual({ ok: true, ret: 0, rebooted: true });
  expect(said).toEqual([
    "0 %",
    "erasing the flash…|subtitle",
    "0 %",
    "0 %",
    "writing…|subtitle",
    "40 %",
    "100 %",
    "100 %",
    "written — restarting…|",
    "done — restarted on the new firmware|ok",
  ]);
  expect(calls.filter(([name]) => name !== "fwProgress")).toEqual([
    ["deviceIdentity", 3],
    ["fwStart", 3, "/image", 2],
    ["restartDevice", 3],
    ["deviceTypeRecordSet", 0, 9],
  ]);
});

it.each<[string, () => void, Partial<FlashOptions>, string, object]>([
  [
    "a start that is refused",
    () => {
      answers.fwStart = () => null;
    },
    {},
    "refused|bad",
    { ok: false, ret: -1 },
  ],
  [
    "a unit that falls silent",
    () => {
      answers.fwProgress = () => null;
    },
    {},
    "the device went away|bad",
    { ok: false, ret: -4 },
  ],
  [
    "a code nobody knows",
    () => {
      answers.fwProgress = () => ({ ret: -99, progress: 0 });
    },
    {},
    "code -99|bad",
    { ok: false, ret: -99 },
  ],
  [
    "a restart that never happened",
    () => {},
    { present: () => true },
    "written, but it did not come back - power-cycle the unit|bad",
    { ok: true, rebooted: false },
  ],
  [
    "a unit back in its boot loader",
    () => {},
    { present: () => false, inLoader: () => true },
    "written, but it came back in its boot loader - use Recover firmware above|bad",
    { ok: true, rebooted: false },
  ],
  ["no restart asked", () => {}, { restart: false }, "written|ok", { ok: true, rebooted: false }],
])("ends well or tells why: %s", async (_case, arrange, options, last, result) => {
  arrange();
  expect(await flash(options)).toMatchObject(result);
  expect(said.at(-1)).toBe(last);
});

it("tells its type to no other unit that has taken its old id", async () => {
  answers.deviceIdentity = () => ({ ident: 9, record: null });
  await flash({ present: awayFor(3000), idNow: () => null });
  expect(said.at(-1)).toMatch(/^restarted, but its model type could not be stored/);
  expect(calls.map(([name]) => name)).not.toContain("deviceTypeRecordSet");
});

it("forgives a silence that ends in time", async () => {
  const silentUntil = Date.now() + 59_000;
  answers.fwProgress = () => {
    if (Date.now() < silentUntil) return null;
    return { ret: Date.now() < silentUntil + 30_000 ? WRITING : 0, progress: 0 };
  };
  expect(await flash({ restart: false })).toMatchObject({ ok: true });
});
