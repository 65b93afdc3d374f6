/*
 * Drives captures to memory against a unit that is a plain object: the driver calls are replaced,
 * and each one that changes something is written down in `unit.said`, so that tests can compare
 * the exact order of flushes, starts and stops. The capture lock is real and lies in a temporary
 * home folder. Another program is a real process that holds this lock until it is killed, which
 * lets the tests tell whose capture runs and who has to give way.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { until } from "../../test/until.ts";
import { last } from "../main/capture/functions.ts";
import * as capture from "../main/capture.ts";
import * as lock from "./capturelock.ts";
import * as memcapture from "./memcapture.ts";
import { RESULT } from "./shared/results.ts";

/**
 * A unit that answers under one handle, writes down what it is told and when, and hands over the
 * blocks that wait in it. `captureState` is what the driver says of any program's capture.
 */
const unit = vi.hoisted(() => ({
  handle: 0 as number | null,
  running: false,
  waiting: [] as Buffer[],
  kind: undefined as string | undefined,
  said: [] as string[],
  ring: 0x91,
  /** Told what is about to be done. */
  before: (_what: string) => {},
}));

// The hook runs before the poke is written down, so a test can let another program in at just that
// moment.
vi.mock("../main/device/index.ts", () => ({
  fpgaPeek: () => [unit.ring],
  fpgaPoke(_device: unknown, address: number, [value = 0]: number[]) {
    unit.before("flush");
    unit.said.push(`poke ${address.toString(16)} ${value.toString(16)}`);
    return true;
  },
}));

// A handle other than the unit's is refused by each of the three memory calls, which is how a
// stale handle shows.
vi.mock("../main/capture.ts", () => ({
  handleForMac: vi.fn(async () => unit.handle),
  // Null stands for a driver that cannot tell what is running.
  captureState: () => (unit.kind ? { kind: unit.kind } : null),
  ddStatus: () => ({ running: false }),
  // A start fails while anything runs, whoever began it, and leaves that running.
  memStart(handle: number) {
    unit.before("start");
    const armed = handle === unit.handle && !unit.running;
    unit.said.push(`start ${handle} ${armed}`);
    unit.running ||= armed;
    return armed;
  },
  // Only the right handle ends the capture. It ends anybody's, so a stop sent at the wrong time
  // shows in `running`.
  memStop(handle: number) {
    unit.before("stop");
    unit.said.push(`stop ${handle}`);
    unit.running &&= handle !== unit.handle;
    return handle === unit.handle;
  },
  // An empty buffer means that nothing waits; null means that the read was refused.
  memGet: (handle: number) =>
    handle === unit.handle ? (unit.waiting.shift() ?? Buffer.alloc(0)) : null,
}));

/** A frame as the stream carries it. */
const FRAME = Buffer.from(
  `060000006000000002000000 76e2fa1800 00b493 40000000 40000000
  ffffffffffff00005e00531088b54b564d4b000000070000000000000000
  0000000000000000000000000000000000000000000000000000000000004ed9492e 60000000`.replace(/\s/g, ""),
  "hex",
);

const MAC = "02:4b:56:00:0a:02";
/**
 * The ring register holds 0x91: a flush sets two more bits, clears them one after the other and
 * ends at the value it found.
 */
const FLUSH = ["poke 140 97", "poke 140 95", "poke 140 91"];
const home = process.env.HOME;
let folder = "";

// The lock files go by HOME, so each test gets an empty folder and meets no lock of a program that
// really runs.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kelvane-mem-"));
  process.env.HOME = folder;
  Object.assign(unit, { handle: 0, running: false, waiting: [], kind: undefined, said: [] });
});

afterEach(() => {
  lock.release(MAC);
  process.env.HOME = home;
  rmSync(folder, { recursive: true });
});

/**
 * Without a handle the unit has yet to be looked for. Each call makes a new entry, but all share
 * one MAC and therefore one lock.
 */
const entry = (handle?: number) =>
  ({ device: {}, info: { mac: MAC }, ddHandle: handle }) as memcapture.CaptureUnit;

/** Another program holds the unit until it is killed. */
function otherProgram() {
  const locks = join(folder, ".local/share/kelvane");
  mkdirSync(locks, { recursive: true });
  const file = join(locks, "capture-024b56000a02.lock");
  // Without a fork, flock becomes the sleeping process itself, so killing the child ends the one
  // process that holds the lock.
  const child = spawn("flock", ["--exclusive", "--no-fork", file, "sleep", "60"]);
  // Succeeds for as long as the lock is still free. The wait blocks on purpose: on return the
  // other program surely holds the lock, and no code of this process has run meanwhile.
  while (spawnSync("flock", ["--nonblock", file, "true"]).status === 0);
  return async () => {
    child.kill("SIGKILL");
    await once(child, "exit");
  };
}

test("a capture begins with an empty stream and ends with the last frame read", async () => {
  const one = entry();
  // The empty block in the middle must not pass for the end of what was left over.
  unit.waiting = [Buffer.from("old"), Buffer.alloc(0), Buffer.from("older")];
  expect(await memcapture.memStart(one)).toBe(true);
  expect(unit.said).toEqual([...FLUSH, "start 0 true"]);
  expect([one.ddHandle, one.ringFlushes, one.memRefused]).toEqual([0, 1, null]);
  expect(unit.waiting).toEqual([]);
  expect([lock.ours(MAC), memcapture.ownsCapture(MAC, one)]).toEqual([true, true]);

  expect(memcapture.memRead(one)).toEqual(Buffer.alloc(0));
  unit.waiting = [FRAME, Buffer.from("whatever follows")];
  expect(memcapture.memRead(one)).toEqual(FRAME);
  expect(memcapture.memRead(one)?.toString()).toBe("whatever follows");

  const asked = performance.now();
  expect(await memcapture.memStop(one)).toBe(true);
  // Longer than the 100 ms after which the unit hands over a partly filled buffer.
  expect(performance.now() - asked).toBeGreaterThan(150);
  expect([unit.running, lock.ours(MAC)]).toEqual([false, false]);

  // A capture to disk that begins meanwhile may look for the unit anew.
  await memcapture.memStart(one);
  unit.waiting = [FRAME];
  const stopped = memcapture.memStop(one);
  await vi.waitUntil(() => unit.waiting.length === 0);
  // The stop is still under way here and has to reach the unit although the entry has lost its
  // handle.
  one.ddHandle = null;
  expect([await stopped, unit.running]).toEqual([true, false]);
});

test("over running traffic the first bytes read begin with a whole block", async () => {
  const one = entry();
  await memcapture.memStart(one);
  // The first block lacks its first 8 bytes and is to be dropped. At 96 bytes a frame, whole
  // blocks begin at 88 and 184: the cuts fall inside the torn block, inside the first whole one
  // and exactly between the two whole ones.
  const stream = Buffer.concat([FRAME.subarray(8), FRAME, FRAME]);
  for (const cut of [60, 100, 184]) {
    unit.waiting = [stream.subarray(0, cut), stream.subarray(cut)];
    const read = [memcapture.memRead(one), memcapture.memRead(one)].map((part) => part ?? FRAME);
    expect(Buffer.concat(read), `cut at ${cut}`).toEqual(Buffer.concat([FRAME, FRAME]));
    // The search for a block's beginning belongs to the start of a capture, so each cut needs a
    // new one.
    await memcapture.memStop(one);
    await memcapture.memStart(one);
  }
});

test("a stream is gone once its reads have been refused for a while, or at any other code", async () => {
  const one = entry();
  await memcapture.memStart(one);
  // Only the clock is faked; real timers go on.
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => {
    vi.useRealTimers();
    last.code = 0;
  });
  // Each read comes a second after the last. An undefined length stands for null, a stream that is
  // gone.
  const read = (code: number) => {
    unit.handle = code === 0 ? 0 : null;
    last.code = code;
    vi.advanceTimersByTime(1000);
    return memcapture.memRead(one)?.length;
  };
  const { FAILED, NO_DEVICE } = RESULT;
  // Two refusals are borne and a good read starts the count anew, so the stream is given up at the
  // fourth in a row. NO_DEVICE ends it at once.
  const codes = [FAILED, FAILED, 0, FAILED, FAILED, FAILED, FAILED, 0, FAILED, NO_DEVICE];
  expect(codes.map(read)).toEqual([0, 0, 0, 0, 0, 0, undefined, 0, 0, undefined]);
});

test("those who ask for a new unit's handle at once share one look at the units", async () => {
  const one = entry();
  // Earlier tests have called it too, and the count below is of this test alone.
  vi.mocked(capture.handleForMac).mockClear();
  const answers = Array.from({ length: 5 }, () => memcapture.ddHandleOf(one));
  expect(await Promise.all(answers)).toEqual([0, 0, 0, 0, 0]);
  expect(capture.handleForMac).toHaveBeenCalledOnce();
});

test("a stale handle is replaced once, and each start has an empty ring", async () => {
  unit.handle = 4;
  const one = entry(9);
  expect(await memcapture.memStart(one)).toBe(true);
  // The refused start may be due to a capture left running, so both the old and the new handle are
  // stopped before the second try, which flushes the ring again.
  const again = ["stop 9", "stop 4", ...FLUSH, "start 4 true"];
  expect(unit.said).toEqual([...FLUSH, "start 9 false", ...again]);
  expect([one.ddHandle, one.ringFlushes]).toEqual([4, 2]);

  // With no unit to be found the start fails without a reason to show, and it gives the lock back.
  unit.handle = null;
  const gone = entry(9);
  expect(await memcapture.memStart(gone)).toBe(false);
  expect([gone.ddHandle, gone.memRefused, lock.ours(MAC)]).toEqual([null, null, false]);
  expect(await memcapture.memStop(gone)).toBe(false);
});

test("another program's capture is left alone until that program dies", async () => {
  const kill = otherProgram();
  const one = entry(0);
  expect(await memcapture.memStart(one)).toBe(false);
  expect(one.memRefused).toBe(
    "another program is capturing from this Kelvane (Wireshark, or a second Manager)",
  );
  expect(await memcapture.memStart(one, { preemptible: true })).toBe(false);
  expect(one.memRefused).toBe("another program is capturing from this Kelvane");
  expect(await memcapture.memStop(one)).toBe(false);
  expect(memcapture.stopLeftover(one)).toEqual({
    error: "a program is still capturing from this Kelvane: stop it there",
  });
  // None of the refused calls above has reached the unit. Only the forced stop does, although the
  // other program still holds the lock.
  expect(unit.said).toEqual([]);
  expect(memcapture.stopLeftover(one, true)).toEqual({ ok: true });
  expect(unit.said).toEqual(["stop 0"]);

  // A killed program leaves its capture running in the unit. With the lock free again, it can be
  // stopped without force.
  unit.running = true;
  await kill();
  expect(memcapture.stopLeftover(one)).toEqual({ ok: true });
  expect([unit.running, lock.ours(MAC)]).toEqual([false, false]);
  expect(await memcapture.memStart(one)).toBe(true);
  expect(memcapture.stopLeftover(one)).toEqual({ error: "this capture is the Manager's own" });
});

test("a background capture gives way to another program", async () => {
  const one = entry();
  expect(await memcapture.memStart(one, { preemptible: true })).toBe(true);
  // A background capture does not hold the lock, which is what lets another program begin at any
  // time.
  expect([lock.ours(MAC), memcapture.ownsCapture(MAC, one)]).toEqual([false, true]);

  const kill = otherProgram();
  unit.said = [];
  expect(memcapture.ownsCapture(MAC, one)).toBe(false);
  expect(memcapture.memRead(one)).toBe(null);
  // The stop counts as done, but nothing is sent: it would end the other program's capture.
  expect(await memcapture.memStop(one)).toBe(true);
  expect([unit.said, one.memPreemptible]).toEqual([[], false]);
  await kill();

  // Also to one that begins while the background capture ends.
  await memcapture.memStart(one, { preemptible: true });
  unit.said = [];
  const stopped = memcapture.memStop(one);
  // The stop has begun and is waiting when the lock is taken. From then on the waiting frame
  // belongs to the other program and must not be read away.
  const killLate = otherProgram();
  unit.waiting = [FRAME];
  expect(await stopped).toBe(true);
  expect([unit.said, unit.waiting]).toEqual([[], [FRAME]]);
  await killLate();
});

test("a background capture is this program's own while it starts and while it ends", async () => {
  const one = entry();
  const started = memcapture.memStart(one, { preemptible: true });
  // The unit runs already while the start has not yet returned.
  await until(() => unit.running);
  expect(memcapture.ownsCapture(MAC, one)).toBe(true);
  await started;
  const stopped = memcapture.memStop(one);
  // Well within the time that a stop waits for the last frames, which the first test puts above
  // 150 ms.
  await sleep(30);
  expect([unit.running, memcapture.ownsCapture(MAC, one)]).toEqual([true, true]);
  await stopped;
  expect([unit.running, memcapture.ownsCapture(MAC, one)]).toEqual([false, false]);
});

test.each([
  ["flush", 0, FLUSH],
  ["start", 0, [...FLUSH, "start 0 false"]],
  // The handle is stale: what runs under the new one is the other program's.
  ["stop", 9, [...FLUSH, "start 9 false", "stop 9"]],
])("what another program begins before the %s is left alone", async (moment, handle, said) => {
  const one = entry(handle);
  const kills: (() => Promise<void>)[] = [];
  // Runs inside the replaced call, before it takes effect. The second condition lets in one
  // program only, at the first such call.
  unit.before = (what) => {
    if (what !== moment || kills.length > 0) return;
    kills.push(otherProgram());
    unit.running = true;
  };
  expect(await memcapture.memStart(one, { preemptible: true })).toBe(false);
  // In the first row the flush is finished but no start follows. In the last, only the stale
  // handle 9 is stopped, and no stop goes to handle 0, under which the other capture runs.
  expect([unit.said, unit.running]).toEqual([said, true]);
  expect(one.memRefused).toBe("another program is capturing from this Kelvane");
  // The setup before each test does not reset this hook.
  unit.before = () => {};
  await kills[0]?.();
});

test("a capture to disk keeps its ring", async () => {
  // The driver's word is enough here: nobody holds the lock, yet the ring is not flushed and the
  // lock is not kept.
  unit.kind = "disk";
  const one = entry(0);
  expect(await memcapture.memStart(one)).toBe(false);
  expect([unit.said, lock.ours(MAC)]).toEqual([[], false]);
});

test("a capture to disk begins over an empty ring, also beside another program's mirror", async () => {
  const kill = otherProgram();
  const pokes = async (kind?: string) => {
    Object.assign(unit, { kind, said: [] });
    // The callback notes when the disk capture starts and answers true, since push returns the new
    // length.
    await memcapture.startAlone(entry(0), 0, async () => unit.said.push("disk") > 0);
    return unit.said;
  };
  // The lock is taken in these three cases. When the driver reports no capture the ring is flushed
  // first; with a mirror running it is left alone; when the driver cannot tell, the flush waits
  // until the disk capture has started.
  expect(await pokes("none")).toEqual([...FLUSH, "disk"]);
  expect(await pokes("memory")).toEqual(["disk"]);
  expect(await pokes()).toEqual(["disk", ...FLUSH]); // an older driver
  await kill();
  // Nobody holds the lock now, so the mirror is a leftover and is stopped before the flush.
  expect(await pokes("memory")).toEqual(["stop 0", ...FLUSH, "disk"]);
  expect(lock.ours(MAC)).toBe(false);
});

test("a stop asked for during a start comes after it", async () => {
  const one = entry();
  // None of the three waits for the one before. Out of turn, the stop would find nothing to end,
  // or the second start would be refused by the running unit.
  const answers = await Promise.all([
    memcapture.memStart(one),
    memcapture.memStop(one),
    memcapture.memStart(one),
  ]);
  expect(answers).toEqual([true, true, true]);
  expect(unit.said).toEqual([...FLUSH, "start 0 true", "stop 0", ...FLUSH, "start 0 true"]);
});
