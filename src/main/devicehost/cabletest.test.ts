/*
 * Checks when a port's cable test starts by itself, when it is held back or repeated, and how it
 * gives way to one made by hand. The capture library is mocked and the clock is faked: each check
 * hands over one reading and moves time on by a second, so a number of checks is also a number of
 * seconds. A started test stays pending until the test case ends it with a result, which lets
 * other checks happen while it runs.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { Reading } from "../../core/shared/reading.ts";
import { RESULT } from "../../core/shared/results.ts";
import { noted } from "../capture/functions.ts";
import * as capture from "../capture.ts";
import { cableTestRuns, manualCableTest, maybeCableTest } from "./cabletest.ts";
import type { UnitEntry } from "./entry.ts";

vi.mock("../capture.ts", () => ({
  handleForMac: vi.fn(async () => 0),
  featuresGet: vi.fn(),
  pktGenStats: vi.fn(),
  eeeStatus: vi.fn(),
  cableTest1G: vi.fn(),
}));

const GOOD = { status: [0, 0, 0, 0], lengthMeters: [3, 3, 3, 3] };
const idle = [{ running: false }, { running: false }];

/** An answer of the library, or none and its code for that. */
const telling =
  (answer: unknown, code = 0) =>
  () => {
    // The code is noted beside the answer, because a null answer alone does not tell a failed
    // question from an unsupported one.
    noted(code);
    return answer as never;
  };

let entry: UnitEntry;
/**
 * Settles the latest pending cable test; it is set only once the mocked call has been made, so a
 * test must have started before `end`.
 */
let finish: (result: typeof GOOD | null) => void;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 11, 30) });
  vi.clearAllMocks();
  // A handle is already there, so no lookup delays the tests; the last case sets it to null to get
  // one.
  entry = { info: { opts: 0x20000, mac: "02:00:00:00:00:01" }, ddHandle: 0 } as UnitEntry;
  vi.mocked(capture.featuresGet).mockReturnValue({ InlineMode: 0 } as never);
  vi.mocked(capture.pktGenStats).mockImplementation(telling(idle));
  const eee = { Local100BASETX: 0, Local1000BASET: 0 };
  vi.mocked(capture.eeeStatus).mockImplementation(telling(eee));
  vi.mocked(capture.cableTest1G).mockImplementation(
    () =>
      new Promise((resolve) => {
        finish = resolve;
      }),
  );
});

/** One check with both ports at the given speeds; a test that it starts goes on. */
async function check(a: number, b: number): Promise<void> {
  const rj45 = [a, b].map((speed) => ({ speed, duplex: 0 }));
  maybeCableTest(entry, { rj45 } as Reading);
  await vi.advanceTimersByTimeAsync(1000);
}

async function checks(times: number, a: number, b: number): Promise<void> {
  for (let n = 0; n < times; n++) await check(a, b);
}

async function end(result: typeof GOOD | null): Promise<void> {
  finish(result);
  // Advancing by nothing lets the code that awaited the result run on without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
}

const tested = () => vi.mocked(capture.cableTest1G).mock.calls.map(([, port]) => port);

test("a stable gigabit port is tested once per link-up, one port at a time", async () => {
  // Two checks at the speed are not enough; the third starts the test.
  await checks(2, 2, 2);
  expect(tested()).toEqual([]);
  await check(2, 2);
  expect(tested()).toEqual([0]);
  expect(cableTestRuns(entry)).toBe(true);
  // Port 1 has been stable long enough too, but waits while the test of port 0 is pending.
  await checks(5, 2, 2);
  expect(tested()).toEqual([0]);

  await end(GOOD);
  await check(2, 2);
  expect(entry.cableTests?.automatic?.result[0]).toMatchObject({ ...GOOD, auto: true });
  expect(tested()).toEqual([0, 1]);

  // A test that ran for a while and then gave nothing counts as done: even 400 seconds at the same
  // speed bring no second one.
  await end(null);
  await checks(400, 2, 2);
  expect(entry.cableTests?.automatic?.result[1]).toBeNull();
  expect(tested()).toEqual([0, 1]);

  // Seen off its speed and back, the port may be tested again.
  await check(5, 2);
  await checks(3, 2, 2);
  expect(tested()).toEqual([0, 1, 0]);
});

test("a call that is refused at once is made again, but not for ever", async () => {
  // Only the first call is refused; the repeat gets the pending promise from the setup, which
  // `end` then settles.
  vi.mocked(capture.cableTest1G).mockResolvedValueOnce(null);
  await checks(3, 2, 5);
  expect(tested()).toEqual([0, 0]);
  await end(GOOD);
  expect(entry.cableTests?.automatic?.result[0]).toMatchObject(GOOD);

  // Clearing the calls makes the count below start at zero. Nobody advances the clock during the
  // await, so the repeats must not wait for a faked timer. After three refusals the answer is
  // null.
  vi.mocked(capture.cableTest1G).mockClear().mockResolvedValue(null);
  expect(await manualCableTest(entry, 0, 1)).toBeNull();
  expect(tested()).toEqual([1, 1, 1]);
});

test("the link may bounce within five minutes without another test", async () => {
  await checks(3, 2, 1);
  await end(GOOD);
  await check(5, 1);
  // These checks reach second 254, still within the 300. The 50 after them reach second 304, and
  // the port is tested again.
  await checks(250, 2, 1);
  expect(tested()).toEqual([0]);
  await checks(50, 2, 1);
  expect(tested()).toEqual([0, 0]);
});

test.each([
  [
    "an inline tap",
    () => vi.mocked(capture.featuresGet).mockReturnValue({ InlineMode: 1 } as never),
  ],
  [
    "a running generator",
    () => vi.mocked(capture.pktGenStats).mockReturnValue([idle[0], { running: true }] as never),
  ],
  [
    "energy-efficient Ethernet",
    () => vi.mocked(capture.eeeStatus).mockReturnValue({ Local1000BASET: 1 } as never),
  ],
])("%s keeps its PHY", async (_, arrange) => {
  arrange();
  // Ten checks are well beyond the three that would otherwise start a test.
  await checks(10, 2, 5);
  expect(tested()).toEqual([]);
});

test("energy-efficient Ethernet on one port leaves the other its test", async () => {
  // The answer depends on the port asked about, so only port 0 is held back.
  vi.mocked(capture.eeeStatus).mockImplementation(
    (_, port) => ({ Local100BASETX: 0, Local1000BASET: port === 0 ? 1 : 0 }) as never,
  );
  await checks(5, 2, 2);
  expect(tested()).toEqual([1]);
});

test.each([
  ["generators", () => vi.mocked(capture.pktGenStats)],
  ["energy-efficient Ethernet", () => vi.mocked(capture.eeeStatus)],
])(
  "no test while the question for %s is refused; a unit that lacks it is tested",
  async (_, ask) => {
    // While the question fails, the generator or the energy saving may be active, so no test may
    // start. An unsupported feature cannot be active and holds nothing back.
    ask().mockImplementation(telling(null, RESULT.FAILED));
    await checks(5, 2, 5);
    expect(tested()).toEqual([]);
    ask().mockImplementation(telling(null, RESULT.UNSUPPORTED));
    // One check is enough here: the port kept its standing as stable while the question was
    // refused.
    await check(2, 5);
    expect(tested()).toEqual([0]);
  },
);

test("a test by hand, also one begun while the handle is looked up, postpones the automatic one", async () => {
  entry.ddHandle = null;
  vi.mocked(capture.handleForMac).mockImplementation(
    () =>
      new Promise((resolve) => {
        setTimeout(() => resolve(0), 2500);
      }),
  );
  await checks(3, 2, 5);
  manualCableTest(entry, 0, 0);
  // The lookup takes 2.5 seconds, so the library has not been asked for a test yet, but the test
  // already counts as running.
  expect(cableTestRuns(entry)).toBe(true);
  await checks(5, 2, 5);
  await end(GOOD);
  // The check that was due gives way to the test by hand, and 108 seconds in there is still one
  // call. The next 200 checks pass the five minutes, and the automatic test follows.
  await checks(100, 2, 5);
  expect(tested()).toEqual([0]);
  await checks(200, 2, 5);
  expect(tested()).toEqual([0, 0]);
});
