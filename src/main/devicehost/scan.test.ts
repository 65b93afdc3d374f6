/*
 * Runs the real scan against a simulated bus and checks the unit lists that it publishes. The
 * tests set fields of one shared object, which the mocked library and device functions read when
 * they are called, so a change takes effect with the next scan. The clock is faked, and a
 * simulated time-out moves it forward itself, so grace periods of minutes pass at once. The map of
 * units is emptied before each test, but variables inside the scan module live on from one test to
 * the next.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DeviceList } from "../../core/shared/devices.ts";
import { RESULT } from "../../core/shared/results.ts";
import { noted } from "../capture/functions.ts";
import { unanswered } from "../capture/refusals.ts";
import { type UnitEntry, units } from "./entry.ts";
import { post } from "./host.ts";
import { expectRestart, scan } from "./scan.ts";

/**
 * Hoisted because the mock factories below are moved above the imports and close over this object.
 */
const bus = vi.hoisted(() => ({
  ids: [] as number[],
  /** The units that a scan looked at. */
  asked: [] as number[],
  usable: true,
  opts: 0x40,
  fpga: 480,
  batch: 0,
  writer: null as "here" | "elsewhere" | null,
  refuses: [] as number[],
  /** Those that run into a time-out when asked for their family. */
  hang: [] as number[],
  hangMs: 0,
  /** Until when unit 1 runs into a time-out at every question. */
  hangsUntil: 0,
}));

// With the faked clock at 0, this start makes the host 1500 ms old: `SILENT_START_MS` is just
// over, and a first scan may publish. The further `RETICENT_MS` for strangers still applies.
vi.mock("./host.ts", () => ({ HOST_START: -1500, post: vi.fn() }));
vi.mock("./heal.ts", () => ({ heal: vi.fn() }));
vi.mock("../features.ts", () => ({ quiet: vi.fn() }));
vi.mock("../capture.ts", () => ({
  deviceIds: () => bus.ids,
  apiVersion: () => "2.6.14.0",
  optionLegend: () => null,
  recoveryPresent: () => false,
  isSimulated: () => false,
  loadFailure: () => "no such file",
  flashWriter: (id: number) => (id === 0 ? bus.writer : null),
  forgetUnit: () => {},
  canBeMet(id: number) {
    const hangs = id === 1 && performance.now() < bus.hangsUntil;
    if (hangs) vi.advanceTimersByTime(bus.hangMs);
    return !hangs;
  },
  checkingEachCall: <Answer>(_: () => void, work: () => Answer) => work(),
}));
vi.mock("../device/index.ts", () => ({
  Manager: class {
    available = () => bus.usable;
    find = (id: number) => {
      bus.asked.push(id);
      if (bus.hang.includes(id)) {
        vi.advanceTimersByTime(bus.hangMs);
        noted(RESULT.FAILED, bus.hangMs);
        return null;
      }
      noted(0);
      // `meet` compares this count before and after its questions. A rise marks the unit as
      // reticent although it is returned here.
      if (bus.opts === 0) unanswered.count++;
      return { id, family: 5, opts: bus.opts, info: { tenG: true }, generator: {} };
    };
  },
  REG: { FEATURES: 0x0120 },
  versions: ({ id }: { id: number }) => {
    if (bus.refuses.includes(id)) unanswered.count++;
    return { driver: "1.13.3.0", firmware: "0.2.5.17", fpga: bus.fpga };
  },
  forgetTable: () => {},
  renewDetectorRates: () => {},
  pktgenStatus: () => null,
  // Raising `batch` changes the MAC behind every id, as if other units had been plugged in under
  // the same ids.
  mac({ id }: { id: number }) {
    return `00:00:00:00:0${bus.batch}:0${id}`;
  },
  usbMode: () => 3,
  fpgaPeek: (_: unknown, address: number) => [address === 0x0005 ? 1 : 0],
}));

const messages = () => vi.mocked(post).mock.calls.map(([message]) => message);

/** The ids in the list that a scan with these units on the bus publishes. */
function scanWith(...ids: number[]): number[] {
  bus.ids = ids;
  scan();
  // A scan that publishes nothing leaves the earlier message in place, so the older list is
  // returned, or an empty one if there was none. Tests of silence therefore look at `post` itself.
  const [message] = vi.mocked(post).mock.lastCall ?? [];
  return message?.kind === "devices" ? message.payload.devices.map(({ id }) => id) : [];
}

const unit = (id: number) => units.get(id) as UnitEntry;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 11, 30) });
  units.clear();
  // `batch`, `hangMs` and `asked` are not reset, so a test that depends on them has to set them or
  // be the first to change them.
  Object.assign(bus, { usable: true, opts: 0x40, fpga: 480, writer: null, refuses: [], hang: [] });
  bus.hangsUntil = 0;
  vi.mocked(post).mockClear();
});

test("an empty list takes three scans to count, one that names others counts at once", () => {
  expect(scanWith(0, 1)).toEqual([0, 1]);
  expect(scanWith(1)).toEqual([1]);
  expect(scanWith()).toEqual([1]);
  expect(scanWith()).toEqual([1]);
  // Being listed once sets the count of misses back to 0, so the two empty lists before it no
  // longer matter and three more are needed.
  expect(scanWith(1)).toEqual([1]);
  expect(scanWith()).toEqual([1]);
  expect(scanWith()).toEqual([1]);
  expect(scanWith()).toEqual([]);
});

test("a unit plugged in under the id of the last one is another unit", () => {
  scanWith(0);
  const first = unit(0);
  scanWith();
  expect(scanWith(0)).toEqual([0]);
  expect(unit(0)).toBe(first);

  scanWith();
  bus.batch++;
  expect(scanWith(0)).toEqual([0]);
  expect(unit(0).info.mac).toBe("00:00:00:00:01:00");

  // Within one scan it was never seen missing.
  bus.batch++;
  // With no miss counted, `takeBack` is not reached; `tellsOther` notices the new MAC, and the
  // same scan drops the old entry and adds the new one.
  expect(scanWith(0)).toEqual([0]);
  expect(unit(0).info.mac).toBe("00:00:00:00:02:00");
});

test("a unit whose firmware is written may be missing for five minutes, and is never asked", () => {
  scanWith(0);
  bus.asked = [];
  scanWith(0, 1);
  expect(bus.asked).toEqual([1]);
  bus.writer = "here";
  scanWith(0, 1);
  vi.advanceTimersByTime(299_000);
  // The grace runs from the scan that first saw the writer. At 299,000 ms unit 0 is kept although
  // the list names another; at 300,000 ms the limit is no longer undercut and it goes.
  expect(scanWith(1)).toEqual([0, 1]);
  vi.advanceTimersByTime(1000);
  expect(scanWith(1)).toEqual([1]);
});

test("a unit that was told to restart goes at once and is described anew", () => {
  scanWith(0);
  expectRestart(unit(0));
  expect(scanWith()).toEqual([]);
  bus.fpga = 481;
  expect(scanWith(0)).toEqual([0]);
  expect(unit(0).info.fpga).toBe(481);
});

test("a unit beside one that restarts outlives the quick scans that find nothing", () => {
  scanWith(0, 1);
  expectRestart(unit(0));
  // The scans fall at 0, 250 and so on to 3750 ms, but only those at 0 and 2000 count as misses of
  // unit 1. The one after the loop, at 4000 ms, is the third.
  for (let quick = 0; quick < 16; quick++) {
    expect(scanWith()).toEqual([1]);
    vi.advanceTimersByTime(250);
  }
  expect(scanWith()).toEqual([]);
});

test("a unit that refuses to say what it is comes into the list once it answers, or after four seconds", () => {
  bus.refuses = [1, 2];
  expect(scanWith(0, 1, 2)).toEqual([0]);
  vi.advanceTimersByTime(2000);
  bus.refuses = [2];
  expect(scanWith(0, 1, 2)).toEqual([0, 1]);
  // The deadline was set by the first refusal and is not moved by later ones: at 4000 ms unit 2 is
  // listed though it still refuses.
  vi.advanceTimersByTime(2000);
  expect(scanWith(0, 1, 2)).toEqual([0, 1, 2]);
});

test("a window that opens on such a unit alone is told of none before it is listed", () => {
  bus.refuses = [0];
  scanWith(0);
  // The host is 4500 ms old now, still less than the 1500 + 4000 ms of silence granted while a
  // stranger is there.
  vi.advanceTimersByTime(3000);
  scanWith(0);
  expect(post).not.toHaveBeenCalled();
  bus.refuses = [];
  expect(scanWith(0)).toEqual([0]);
});

test("nor is it told of none while the only unit hangs", () => {
  Object.assign(bus, { hangMs: 1500, hangsUntil: Infinity });
  scanWith(1);
  scanWith(1);
  expect(post).not.toHaveBeenCalled();
  bus.hangsUntil = 0;
  vi.advanceTimersByTime(2000);
  expect(scanWith(1)).toEqual([1]);
});

test("nor before a unit beside one that hangs was asked", () => {
  // One time-out of 6000 ms outlasts the silent start, so here it is the early return in `look`
  // that holds back the empty list.
  Object.assign(bus, { hangMs: 6000, hangsUntil: Infinity });
  scanWith(1, 2);
  expect(post).not.toHaveBeenCalled();
  expect(scanWith(1, 2)).toEqual([2]);
});

test("units that hang take a fifth of the time together, and are asked at once when plugged in anew", () => {
  const started = performance.now();
  expect(scanWith(0)).toEqual([0]);
  Object.assign(bus, { hang: [1, 2], hangMs: 4500, asked: [] });
  // The next one waits until the others have had their turn.
  scanWith(0, 1, 2, 3);
  expect(bus.asked).toEqual([1]);
  scanWith(0, 1, 2, 3);
  expect(scanWith(0, 1, 2, 3)).toEqual([0, 3]);
  while (performance.now() - started < 600_000) {
    vi.advanceTimersByTime(2000);
    scanWith(0, 1, 2, 3);
  }
  const times = bus.asked.filter((id) => bus.hang.includes(id)).length;
  const asStarting = bus.hang.length; // each is asked once more, soon after the first time
  // At 4500 ms a question, 0.22 of 600 s leaves room for about 29 questions beyond the first two.
  // The lower bound below makes sure that the units are not simply given up.
  const share = ((times - asStarting) * bus.hangMs) / (performance.now() - started);
  expect(share).toBeLessThan(0.22);
  expect(times).toBeGreaterThan(10);

  scanWith(0, 3);
  bus.hang = [];
  // Unit 1 comes last because the list follows the order in which units entered the map.
  expect(scanWith(0, 1, 3)).toEqual([0, 3, 1]);
});

test("a single time-out of a unit that starts does not keep it from the list", () => {
  scanWith(0);
  Object.assign(bus, { hang: [1], hangMs: 3500 });
  expect(scanWith(0, 1)).toEqual([0]);
  bus.hang = [];
  // No time passes after the time-out, so any wait imposed after a single failure would show here.
  expect(scanWith(0, 1)).toEqual([0, 1]);
});

test("a unit that hangs for its first five seconds is listed within twelve", () => {
  for (const hangMs of [1000, 1500, 2400, 3500, 5000]) {
    // This also unplugs unit 1 of the round before, since a list that names others drops a missing
    // unit at once.
    scanWith(0);
    const plugged = performance.now();
    Object.assign(bus, { hangMs, hangsUntil: plugged + 5000 });
    while (!scanWith(0, 1).includes(1)) vi.advanceTimersByTime(2000);
    expect(performance.now() - plugged).toBeLessThan(12_000);
  }
});

test("a library that stays unusable empties the list and gives its reason", () => {
  scanWith(0);
  vi.mocked(post).mockClear();
  bus.usable = false;
  scan();
  scan();
  expect(messages()).toEqual([]);
  // The third unusable scan in a row reaches `GONE_AFTER`; from then on each one publishes the
  // failure again.
  scan();
  scan();
  const payload: DeviceList = { available: false, devices: [], reason: "no such file" };
  expect(messages()).toEqual([
    { kind: "devices", payload },
    { kind: "devices", payload },
  ]);
  expect(units.size).toBe(0);
});

test.each([
  [0, 469, { opts: 5, fpgaKind: "capture", captureMb: null }],
  [0x48, 480, { opts: 0x48, fpgaKind: "generator", captureMb: "driver" }],
])("a unit with mask %i and FPGA %i is described", (opts, fpga, described) => {
  // Mask 0 counts as a refusal, so that unit is listed only by the second scan, when its 4000 ms
  // are up. The other is listed by the first.
  Object.assign(bus, { opts, fpga });
  scanWith(0);
  vi.advanceTimersByTime(4000);
  scanWith(0);
  expect(unit(0).info).toMatchObject(described);
});
