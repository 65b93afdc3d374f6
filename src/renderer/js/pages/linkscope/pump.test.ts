/** Scans on a unit that answers as the real one does, against a clock that nobody waits for. */

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { Bridge } from "../../../../core/shared/bridge.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import type { EyeScanSettings } from "../../../../core/shared/unitrecords.ts";
import type { DeviceRecord } from "../../types.ts";
import { deepPlan } from "./ladder.ts";
import { healUnit, startPump } from "./pump.ts";
import { beginScan, stopScan } from "./session.ts";
import {
  mustWait,
  type ScanKind,
  type Scope,
  type ScopePort,
  scopeOf,
  takeReading,
} from "./state.ts";
import { SHAPES } from "./sweeps.ts";

/** What the unit holds, and how it fails. */
let registers: Map<number, number>;
/**
 * Words by port and hexadecimal address, as in "0:82". The address is in lower case and without
 * 0x, or a lookup misses.
 */
let transceiver: Map<string, number>;
/**
 * Only calls that WATCHED matches, in order, each as its name and its arguments without the device
 * id.
 */
let calls: string[];
/**
 * What a test puts here replaces the unit's own answer under that name. A function is called with
 * the arguments, anything else is the answer itself, null included.
 */
let answers: Partial<Record<keyof Bridge, unknown>>;
/**
 * Frames on their way. Each arrives once the fake clock reaches its time in milliseconds.
 */
let frames: { at: number; bytes: Uint8Array }[];
let sequence: number;

/** Clean in the middle half of its columns and rows. */
function eyeFrame({ port = 0, prescale = 0, ...request }: EyeScanSettings): Uint8Array {
  // A request names no shape, so it is found by its line and column flags and its vertical step.
  // What matches none gets the coarse grid.
  const { cols, rows } =
    Object.values(SHAPES).find(
      (shape) =>
        !!shape.request.line === !!request.line &&
        !!shape.request.column === !!request.column &&
        shape.request.verticalStep === request.verticalStep,
    ) ?? SHAPES["33"];
  const bytes = new Uint8Array(20 + 4 * cols * rows);
  const data = new DataView(bytes.buffer);
  // The port stands at byte 9, the columns at 10, the rows at 11 and the prescale at 12. Some
  // tests overwrite single bytes of this header, so its places must stay.
  bytes.set([0x88, 0xb5, 0x4b, 0x56, 0x4b, 0x56, 0x45, 0x59, 2, port, cols, rows, prescale]);
  data.setUint16(13, sequence++, true);
  data.setUint8(17, rows);
  // Each prescale step narrows the opening: of 33 columns, 8 to 24 are clean at prescale 0, but
  // only 11 to 21 at 10. A single row or column counts as clean, since 0 / 0 would be NaN and fail
  // the comparison.
  const isClean = (place: number, count: number) =>
    count === 1 || Math.abs(place / (count - 1) - 0.5) <= 0.27 - prescale / 100;
  for (let at = 0; at < cols * rows; at++) {
    const clean = isClean(at % cols, cols) && isClean(Math.floor(at / cols), rows);
    // Errors come first, then samples, both little-endian. A clean point has no error in a full
    // sample count, any other has a full error count after 40 samples.
    data.setUint16(20 + 4 * at, clean ? 0 : 65535, true);
    data.setUint16(22 + 4 * at, clean ? 65535 : 40, true);
  }
  return bytes;
}

/**
 * Takes what is due out of the queue, so no frame is read twice. With nothing due it gives an
 * empty array, which means silence; null would mean that the unit is gone.
 */
function arrived(): Uint8Array {
  const now = Date.now();
  const due = frames.filter(({ at }) => at <= now);
  frames = frames.filter(({ at }) => at > now);
  return Uint8Array.from(due.flatMap(({ bytes }) => [...bytes]));
}

const unitAnswers = {
  featuresGet: () => ({ InlineMode: 0 }),
  fpgaPeek: (_: number, address: number) => [registers.get(address) ?? 0],
  fpgaPoke(_: number, address: number, [byte = 0]: number[]) {
    registers.set(address, byte);
    return true;
  },
  // A read leaves the word as it is, and a write answers with the word just written. Unknown
  // addresses read 0.
  drpAccess(_: number, port: number, address: number, write: boolean, word: number) {
    const key = `${port}:${address.toString(16)}`;
    if (write) transceiver.set(key, word);
    return { data: transceiver.get(key) ?? 0, timeout: false };
  },
  // The word is set at once but the answer takes 2.5 s, so a test can stop a scan or change the
  // reading while the drop is still awaited.
  eyeScanPower(_: number, port: number) {
    transceiver.set(`${port}:82`, 0x20);
    return new Promise((resolve) => setTimeout(resolve, 2500, { ok: true }));
  },
  eyeScanAlign: () => ({ ok: true, emptied: true }),
  eyeScanHold(_: number, on: boolean) {
    registers.set(0x0139, on ? 0x54 : 0x40);
    return true;
  },
  memCapStart() {
    registers.set(0x0120, (registers.get(0x0120) ?? 0) & ~0x08); // as the firmware does
    return true;
  },
  memCapStop: () => true,
  memCapRead: arrived,
  eyeStreamRead: () => ({ data: arrived(), gap: false }),
  // The frame is built on request and is due after one second plus one for each prescale step: a
  // look at prescale 10 takes 11 s.
  eyeScanStart(_: number, request: EyeScanSettings) {
    const seconds = 1 + (request.prescale ?? 0);
    frames.push({ at: Date.now() + 1000 * seconds, bytes: eyeFrame(request) });
    return true;
  },
  // Drops the frames of both ports, so an aborted sweep can't land later.
  eyeScanAbort() {
    frames = [];
    return true;
  },
} satisfies Partial<Record<keyof Bridge, unknown>>;

/**
 * Reads are left out: the pump polls every 60 ms, and they would drown the calls that change
 * something.
 */
const WATCHED = /^(memCap(Start|Stop)|eyeScan(Start|Abort|Power|Align)|fpgaPoke)$/;

let scopes: Scope[];

/**
 * The scope joins the list that the interval in beforeEach feeds with readings. One made in
 * another way would get none.
 */
function open(fpga: number): Scope {
  const unit = { id: 7, mac: "02:00", fpga, portMap: [0, 1] } as unknown as DeviceRecord;
  const scope = scopeOf({ deviceId: () => 7, device: () => unit });
  scopes.push(scope);
  return scope;
}

const up = (rest: Partial<Reading> = {}) =>
  ({ at: Date.now(), links: { a: true, b: true }, speedMode: [false, false], ...rest }) as Reading;

/**
 * The pump is not awaited, since it runs until no port scans any more. If one runs already,
 * startPump returns at once and that run serves the new scan too.
 */
function scan(scope: Scope, port: ScopePort, kind: ScanKind): void {
  beginScan(scope, port, kind, kind === "deep" ? deepPlan(scope, port) : []);
  void startPump(scope);
}

/**
 * The async form also lets promises settle between timers, without which the pump would hang at
 * its first await.
 */
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const sweeps = () => calls.filter((call) => call.startsWith("eyeScanStart"));

beforeEach(() => {
  vi.useFakeTimers({ now: 1e12 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // expectUntouched() compares the values in this order. A Map keeps it when a value is
  // overwritten, while a write to a further address would add a fifth value and fail the test.
  registers = new Map([
    [0x0120, 0x23],
    [0x0139, 0x40],
    [0x0140, 0],
    [0x0141, 0],
  ]);
  // With 0x20 at address 82 a scan goes ahead without dropping the link. Tests that want the drop
  // set it to 0 first.
  transceiver = new Map(
    [0, 1].flatMap((port) => [
      [`${port}:2a`, 0x1234],
      [`${port}:82`, 0x20],
    ]),
  );
  calls = [];
  answers = {};
  frames = [];
  sequence = 1;
  scopes = [];
  const call =
    (name: keyof Bridge) =>
    async (...args: never[]) => {
      if (WATCHED.test(name)) calls.push(`${name} ${JSON.stringify(args.slice(1))}`);
      // Looked up at each call, so a test can change or delete an answer in the middle of a scan.
      // The check is for the key and not the value, or a null would fall back to the unit's own
      // answer.
      const answer = name in answers ? answers[name] : Reflect.get(unitAnswers, name);
      return typeof answer === "function" ? answer(...args) : (answer ?? null);
    };
  // Every name gives a function, so code under test can call any bridge method. Those without an
  // answer give null.
  vi.stubGlobal("kelvane", new Proxy({}, { get: (_, name) => call(name as keyof Bridge) }));
  // Readings go on each second as long as a test runs, with both links up. The function returned
  // below ends them.
  const reading = setInterval(() => {
    for (const scope of scopes) takeReading(scope, up());
  }, 1000);
  return () => clearInterval(reading);
});

afterEach(() => {
  vi.useRealTimers();
});

/** After a scan the unit is as it was before. */
function expectUntouched(): void {
  expect([...registers.values()]).toEqual([0x23, 0x40, 0, 0]);
  expect(transceiver.get("0:2a")).toBe(0x1234);
}

it.each([490, 460, 410])("build %i: an eye, and the unit as it was", async (fpga) => {
  const scope = open(fpga);
  const [a] = scope.ports;
  const showEye = vi.fn();
  scope.view = { ...scope.view, showEye };
  await seconds(2);
  scan(scope, a, "quick");
  await seconds(10);
  expect(showEye).toHaveBeenCalledOnce();
  expect(a).toMatchObject({ scan: null, said: null, finished: { kind: "quick" } });
  expect(sweeps()).toHaveLength(1);
  expect(calls.some((call) => call.startsWith("memCapStart"))).toBe(fpga < 480);
  expect(scope.pumping).toBe(false);
  expectUntouched();
});

const drops = () => calls.filter((call) => call.startsWith("eyeScanPower"));

// The first scan finds the word at 0 and drops the link. The second finds what the first one left
// there, but as a new run of the pump it still empties the ring once.
it("the link is dropped once, and waited for before the ring is emptied", async () => {
  transceiver.set("0:82", 0);
  const scope = open(490);
  await seconds(2);
  for (const dropped of [1, 0]) {
    calls = [];
    scan(scope, scope.ports[0], "quick");
    await seconds(15);
    expect(scope.ports[0].finished).not.toBeNull();
    expect(drops()).toHaveLength(dropped);
    expect(calls.filter((call) => call.startsWith("eyeScanAlign"))).toHaveLength(1);
  }
});

it("an inline unit's link drops only when its user agrees, who is asked until then", async () => {
  transceiver.set("0:82", 0);
  answers.featuresGet = { InlineMode: 1 };
  const scope = open(490);
  const [a] = scope.ports;
  // The mock counts the current call too, so the first question gets a no and the second a yes.
  const mayDropLink = vi.fn(async () => mayDropLink.mock.calls.length > 1);
  scope.view = { ...scope.view, mayDropLink };
  await seconds(2);
  scan(scope, a, "quick");
  await seconds(10);
  expect(a).toMatchObject({ scan: null, said: null, finished: null });
  expect([drops(), sweeps(), scope.pumping]).toEqual([[], [], false]);
  scan(scope, a, "quick");
  await seconds(15);
  expect(a.finished).not.toBeNull();
  expect(drops()).toHaveLength(1);
  scan(scope, a, "quick");
  await seconds(10);
  // Still two: the third scan finds the link dropped already and has nothing to ask.
  expect(mayDropLink).toHaveBeenCalledTimes(2);
  expectUntouched();
});

it.each(["eyeScanPower", "eyeScanAlign"] as const)(
  "a capture that keeps %s from the unit ends the scan, which says so",
  async (name) => {
    transceiver.set("0:82", 0);
    const error = "the first scan since the unit started drops the port's link";
    answers[name] = { error };
    const scope = open(490);
    await seconds(2);
    scan(scope, scope.ports[0], "quick");
    await seconds(10);
    expect(scope.ports[0].said?.values?.e).toBe(error);
    expect(sweeps()).toEqual([]);
    expectUntouched();
  },
);

it("a scan that follows a stopped one is not planned for the speed that drops the link", async () => {
  transceiver.set("0:82", 0);
  const scope = open(490);
  const [a] = scope.ports;
  await seconds(2);
  scan(scope, a, "quick");
  await seconds(1.1);
  // Comes before the 2.5 s of the drop can be over, and shows the port at the lower speed for that
  // time.
  takeReading(scope, up({ speedMode: [true, false] }));
  stopScan(scope, a);
  scan(scope, a, "deep");
  // Eleven lines and five columns. Planned for 1 Gb/s it would be eight and four, so 12.
  expect(a.scan?.looks).toHaveLength(16);
  await seconds(10);
  expect(drops()).toHaveLength(1);
});

// Build 460 reads through memory capture, hence the memCap calls. The promise that never settles
// stands for a read that hangs, which only a time limit can end.
it.each([
  ["eyeScanStart", false, "the device refused the sweep"],
  ["memCapStart", false, "memory capture refused (a disk capture running?)"],
  ["memCapStart", null, /^The device stopped answering/],
  ["fpgaPeek", null, /^The device stopped answering/],
  ["memCapRead", null, /^The device stopped answering/],
  ["memCapRead", () => new Promise(() => {}), "memory-capture read timed out"],
] as const)(
  "%s answers %o: the scan says so and gives the unit back",
  async (name, answer, why) => {
    const scope = open(460);
    answers[name] = answer;
    scan(scope, scope.ports[0], "quick");
    await seconds(30);
    const { said, scan: running } = scope.ports[0];
    expect(running).toBeNull();
    expect(said?.values?.e).toMatch(why);
    // Only ports that were scanning get the message.
    expect(scope.ports[1].said).toBeNull();
    expect(scope.pumping).toBe(false);
    expect(calls.filter((call) => call.startsWith("memCapStop"))).not.toEqual([]);
    // Whoever has the stream then loses no frame to it.
    if (name === "memCapStart") expect(calls.join()).not.toContain("fpgaPoke");
    expectUntouched();
  },
);

it.each([
  [
    "that is tested",
    { error: "a self test is already running on this unit" },
    "a self test is already running on this unit",
  ],
  ["whose driver is too old", null, "Needs a newer Kelvane driver on this computer."],
])("a scan on a unit %s says so, and leaves it alone", async (_, answer, why) => {
  transceiver.set("0:82", 0);
  answers.eyeStreamRead = answer;
  const scope = open(490);
  scan(scope, scope.ports[0], "quick");
  await seconds(1);
  expect(scope.ports[0].said?.values?.e).toBe(why);
  // Although the word at 82 calls for a drop, neither that nor a register write may come before
  // the stream has answered.
  expect(calls).toEqual([]);
});

it("a device host that is back within a second has lost the sweep all the same", async () => {
  const scope = open(490);
  scan(scope, scope.ports[0], "quick");
  await seconds(1.5);
  expect(sweeps()).toHaveLength(1);
  // The new host knows of no sweep, so the frame is lost as well. The null that follows must end
  // the scan, as waiting for the frame would be in vain.
  frames = [];
  answers.eyeStreamRead = null;
  await seconds(0.9);
  delete answers.eyeStreamRead;
  await seconds(40);
  expect(scope.ports[0].said?.values?.e).toMatch(/^The device stopped answering/);
  expectUntouched();
});

it("a stream that stays silent is prepared anew, three times, before the scan gives up", async () => {
  const scope = open(490);
  let silent = 2;
  answers.eyeScanStart = (id: number, request: EyeScanSettings) =>
    silent-- > 0 || unitAnswers.eyeScanStart(id, request);
  scan(scope, scope.ports[0], "quick");
  await seconds(45);
  expect(scope.ports[0]).toMatchObject({ said: null, finished: { kind: "quick" } });
  expect(sweeps()).toHaveLength(3);

  calls = [];
  silent = 99;
  scan(scope, scope.ports[0], "quick");
  await seconds(120);
  expect(scope.ports[0].said?.values?.e).toMatch(/^the device sent no eye/);
  // Three tries end in silence and a rebuild each. The fourth may stay silent, so it waits out its
  // deadline, asks once more and then gives up: 3 + 2 = 5.
  expect(sweeps()).toHaveLength(5); // the last one is asked for twice
  expectUntouched();
});

it("a stopped scan leaves its port free at once, and the next click gets a sweep of its own", async () => {
  const scope = open(490);
  const [a] = scope.ports;
  scan(scope, a, "deep");
  await seconds(5);
  stopScan(scope, a);
  scan(scope, a, "quick");
  await seconds(10);
  expect(a).toMatchObject({ scan: null, finished: { kind: "quick" } });
  expect(calls.filter((call) => call.startsWith("eyeScanAbort"))).toHaveLength(1);
  expect(sweeps().at(-1)).toContain('"verticalStep":1');
  expectUntouched();
});

it("a bar that begins anew does not count what a stopped sweep had delivered", async () => {
  const scope = open(490);
  const [a, b] = scope.ports;
  await seconds(2);
  // Keeps the pump and its stream alive between the two scans of the other port. A new stream
  // would have forgotten the stopped sweep, and the test would prove nothing.
  scan(scope, b, "continuous"); // the stream goes on
  answers.eyeScanStart = (id: number, request: EyeScanSettings) => {
    unitAnswers.eyeScanStart(id, request);
    // Byte 17 keeps the full number of rows, so the frame is only part of an eye and the sweep
    // stays unfinished.
    if (request.port === 0) frames.at(-1)?.bytes.set([200], 11); // the first of its bands
    return true;
  };
  scan(scope, a, "quick");
  await seconds(4);
  expect(a.scan?.shown).toBeGreaterThan(0.5);
  stopScan(scope, a);
  scan(scope, a, "quick");
  while (!a.scan?.shown) await seconds(0.1);
  // With the old band of 200 rows counted in, the new bar would begin above one half.
  expect(a.scan.shown).toBeLessThan(0.3);
  stopScan(scope, a);
  stopScan(scope, b);
  await seconds(5);
});

it("a page that is shown again leaves a sweep by hand alone", async () => {
  const scope = open(394);
  beginScan(scope, scope.ports[0], "quick");
  // Build 394 has no sequencer, so healUnit() must not start the pump although a scan is set.
  await healUnit(scope);
  expect(sweeps()).toEqual([]);
});

it("a deep scan whose port changes its speed gives no figures", async () => {
  const scope = open(490);
  const [a] = scope.ports;
  const fit = vi.fn(() => null);
  scope.view = { ...scope.view, fit };
  await seconds(2);
  scan(scope, a, "deep");
  await seconds(5);
  answers.eyeScanStart = (id: number, request: EyeScanSettings) => {
    unitAnswers.eyeScanStart(id, request);
    // Marks the later eyes as taken at 1 Gb/s, while the looks were planned for the other speed.
    frames.at(-1)?.bytes.set([1], 15);
    return true;
  };
  await seconds(20);
  expect(a).toMatchObject({ scan: null, said: { text: "deep scan incomplete" } });
  expect(fit).not.toHaveBeenCalled();
});

it("a link lost within a sweep ends the scan, and the card tells when it is back", async () => {
  const scope = open(490);
  const [a] = scope.ports;
  await seconds(2);
  scan(scope, a, "quick");
  await seconds(1.1);
  // The link is back before the sweep could end, and its frame still arrives. It must not pass for
  // an eye all the same. The inner name is the link's state and hides the port.
  for (const a of [false, false, true]) {
    await seconds(0.1);
    takeReading(scope, up({ links: { raw: 0, a, b: true } }));
  }
  await seconds(5);
  expect(a).toMatchObject({ scan: null, finished: null, said: { values: { e: "Link down" } } });
  expectUntouched();
});

it("a deep scan keeps its line to the end, and a continuous one lets others through", async () => {
  const scope = open(490);
  const [a, b] = scope.ports;
  const fit = vi.fn(() => null);
  scope.view = { ...scope.view, fit };
  scan(scope, a, "deep");
  await seconds(3);
  scan(scope, b, "quick");
  await seconds(20);
  expect(mustWait(scope, b)).toBe(true);
  const shown: number[] = [];
  // By the unit's timing the whole scan takes some 92 s: one for the first grid, 66 for the lines
  // and 25 for the columns.
  while (a.scan) {
    shown.push(a.scan.shown);
    await seconds(1);
  }
  // Sorting changes nothing, so the bar never went back from one look to the next.
  expect(shown).toEqual([...shown].sort((one, other) => one - other));
  const points = (fit.mock.calls[0] as unknown[])[1] as { ax: string }[];
  // Sixteen points from 17 sweeps, as the first grid gives none.
  expect(points.map(({ ax }) => ax).join("")).toBe("hhhhhhhhhhhvvvvv");
  await seconds(5);
  expect(b.finished).not.toBeNull();

  calls = [];
  scan(scope, a, "continuous");
  scan(scope, b, "continuous");
  await seconds(8);
  const ports = sweeps().map((call) => (call.includes('"port":1') ? "b" : "a"));
  // Strict turns, at least two each. The list may end on either port, depending on where the 8 s
  // cut it.
  expect(ports.join("")).toMatch(/^(ab){2,}a?$/);
  stopScan(scope, a);
  stopScan(scope, b);
  await seconds(5);
  expect(scope.pumping).toBe(false);
  expectUntouched();
});
