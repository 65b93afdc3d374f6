/*
 * Feeds made-up readings to the capture strip, second by second, and compares the runs that
 * captureRuns then answers. A run is written as its start, its end and a state, where 1 is a
 * stretch without loss and 2 one in which frames were lost. The clock is faked and the list of
 * capture files is a stub, so each test decides what lies on disk. Tests with files must let the
 * pending promises settle before they look, or the listing has not arrived yet.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { CaptureState, Reading } from "../../core/shared/reading.ts";
import type { CaptureFile } from "../../core/shared/wireshark.ts";
import { captureRuns, feedCaptureStrip, placeOfSpan } from "./capturestrip.ts";
import { rememberCapture } from "./diskcapture/place.ts";

const MAC = "02:00:00:00:00:01";
const START = 1_800_000_000;

let unit = 0;
let files: CaptureFile[] | null = null;

beforeEach(() => {
  unit++; // the record lives as long as the window: each test has a unit of its own
  files = null;
  // Reads `files` at the time of the call, so a test can change the folder's content between two
  // listings.
  vi.stubGlobal("kelvane", { wiresharkCaptureFiles: async () => files });
  vi.useFakeTimers({ now: START * 1000 });
});

/**
 * The second goes into the reading only; the faked clock stands still unless a test moves it on.
 */
const feed = (second: number, more: Partial<Reading>) =>
  feedCaptureStrip({ id: unit, at: (START + second) * 1000, ...more } as Reading, MAC);

/**
 * Slot 15 counts the lost frames as a running total, so a loss shows only as a rise between two
 * readings.
 */
const own = (drops = 0): Partial<Reading> => ({
  capture: { running: true } as Reading["capture"],
  counters: Array.from({ length: 16 }, (_, slot) => (slot === 15 ? drops : 0)),
});

const idle = { capture: { running: false } as Reading["capture"] };

const foreign = (more: Partial<CaptureState>): Partial<Reading> => ({
  capture: null,
  captureState: { kind: "memory", statsValid: true, dropped: [0, 0], ...more } as never,
});

/** As seconds since the start, with the state. */
const drawn = (port = 2) =>
  captureRuns(unit, port).map(({ from, to, s }) => [from - START, to - START, s]);

it("records each unbroken capture as one run, cut where frames were lost", () => {
  // The total goes from 0 to 7 at second 300 and stays there, so just one second is marked. Each
  // run begins a second before its first reading.
  for (let second = 0; second < 600; second++) feed(second, own(second < 300 ? 0 : 7));
  expect(drawn()).toEqual([
    [-1, 299, 1],
    [299, 300, 2],
    [300, 599, 1],
  ]);
  feed(599.5, {}); // a heartbeat says nothing
  feed(605, own(7)); // readings were missing: that stretch is not known
  feed(606, idle);
  feed(607, foreign({ dropped: [900, null] })); // another program's own count begins
  feed(608, foreign({ dropped: [901, null] }));
  feed(609, foreign({ dropped: [990, null], statsValid: false }));
  expect(drawn().slice(3)).toEqual([
    [604, 605, 1],
    [606, 607, 1],
    [607, 608, 2],
    [608, 609, 1],
  ]);
});

it("leaves no gaps where a unit among many is read every few seconds", () => {
  // The first step of four seconds still breaks the run. After it steps of four and five seconds
  // hold together, while the 43 seconds from 17 to 60 do not.
  for (const second of [0, 4, 8, 13, 17, 60, 64]) feed(second, own());
  expect(drawn()).toEqual([
    [-1, 0, 1],
    [3, 17, 1],
    [59, 64, 1],
  ]);
});

it("takes what the unit refuses to tell for neither an end nor a loss, and tells of a later one", () => {
  const untold = { capture: null, counters: null };
  // The total is 300 at first, which is no loss. Only the 301 at the end is one, compared with the
  // last total that was told.
  for (const [second, told] of [own(300), untold, own(300), untold, own(301)].entries()) {
    feed(second, told);
  }
  expect(drawn()).toEqual([
    [-1, 3, 1],
    [3, 4, 2],
  ]);
});

it("records a capture that no reading saw running, and where it lost frames", () => {
  // The only trace of such a capture is its reported end, as the readings themselves say that
  // nothing is running.
  const passed = { captureEnds: [{ failure: null }] };
  for (const second of [0, 1, 2]) feed(second, { ...own(5), ...idle });
  feed(3, { ...own(5), ...idle, ...passed });
  feed(4, { ...own(5), ...idle });
  feed(5, { ...own(6), ...idle, ...passed });
  feed(6, { ...own(6), ...idle, ...passed });
  expect(drawn()).toEqual([
    [2, 3, 1],
    [4, 5, 2],
    [5, 6, 1],
  ]);
});

it("shows an overload to the end of a capture, and no other loss longer than it was", () => {
  const end = (drops: number) => ({ ...own(drops), ...idle, captureEnds: [{ failure: null }] });
  const capture = (...counts: number[]) => {
    unit++;
    for (const [second, count] of counts.entries()) feed(second, own(count));
    feed(counts.length, end(counts.at(-1) ?? 0));
    return drawn();
  };
  // A single rise marks its own second. Two in a row also mark the last stretch, although the
  // total no longer rises there.
  expect(capture(0, 0, 100)).toEqual([
    [-1, 1, 1],
    [1, 2, 2],
    [2, 3, 1],
  ]);
  expect(capture(0, 100, 200), "stopped right behind a reading").toEqual([
    [-1, 0, 1],
    [0, 3, 2],
  ]);
  // The total has risen by 10 since the capture before, yet this one is expected without a loss.
  feed(4, end(210));
  expect(drawn().at(-1), "a short one after it").toEqual([3, 4, 1]);
});

it("turns the last second of a capture yellow when the unit tells of its loss only behind the end", () => {
  const ends = { ...idle, captureEnds: [{ failure: null }] };
  feed(1, { counters: own().counters }); // the window's first reading
  for (let second = 2; second < 12; second++) feed(second, { ...own(), ...idle });
  for (const second of [12, 13, 14]) feed(second, own());
  feed(15, { ...own(), ...ends });
  // Nothing runs any more when the total rises to 5, so the loss goes to the second from 14 to 15,
  // which was already drawn. In the same way the rise to 9 at second 18 belongs to the capture
  // that ended at 17, not to the one then running.
  feed(16, { ...own(5), ...idle });
  feed(17, { ...own(5), ...ends }); // one that no reading saw running
  feed(18, own(9)); // and one right behind it
  feed(19, own(9));
  expect(drawn()).toEqual([
    [11, 14, 1],
    [14, 15, 2],
    [16, 17, 2],
    [17, 19, 1],
  ]);
});

it("takes nothing that a capture lost for a loss of another program's, right behind it", () => {
  for (const second of [0, 1, 2]) feed(second, { ...own(), ...idle });
  feed(3, own());
  feed(4, { ...own(100), ...idle, captureEnds: [{ failure: null }] });
  // The total rises by another 20 while the other program's capture is already there, and its run
  // must stay without a loss.
  feed(5, { ...foreign({}), ...own(120), ...idle });
  expect(drawn()).toEqual([
    [2, 3, 1],
    [3, 4, 2],
    [4, 5, 1],
  ]);
});

it("tells no loss of what was lost long before, or while nobody captured", () => {
  const told = (statsValid: boolean, lost = 0) => ({
    captureState: { kind: "disk", statsValid, dropped: [lost, 0] } as never,
  });
  // The first reading brings totals of 100 and 7 with it. There is nothing to compare them with,
  // so they mark no loss.
  feed(0, { ...own(100), ...told(true, 7) }); // a window that was made anew
  feed(1, { ...own(100), ...told(true, 7) });
  expect(drawn()).toEqual([[-1, 1, 1]]);

  unit++;
  feed(0, { ...own(100), ...idle });
  // The total rises from 100 to 250 here, but as long as the statistics are not valid this counts
  // for nothing.
  feed(1, { ...own(200), ...told(false) });
  feed(2, { ...own(250), ...told(false) });
  feed(3, { ...own(250), ...told(true) });
  feed(4, { ...own(250), ...told(true) });
  expect(drawn()).toEqual([[0, 4, 1]]);
});

it("tells the ports apart and forgets what no chart reaches", () => {
  feed(0, own());
  // Port 0 ends here, while port 1 goes on in a new run.
  feed(1, { ...own(), portsOff: [true, false] });
  feed(2, own()); // no word about the ports: still off
  feed(3, { ...own(), portsOff: [true, true] });
  expect(drawn(0)).toEqual([[-1, 0, 1]]);
  expect(drawn(1)).toEqual([
    [-1, 0, 1],
    [0, 2, 1],
  ]);
  // More than 22 hours later the earlier runs are gone.
  feed(80_600, { ...own(), portsOff: [false, false] });
  expect(drawn()).toEqual([[80_599, 80_600, 1]]);
});

it("shows no unit what was captured from the one that had its id before", () => {
  feed(0, own());
  expect(drawn()).toHaveLength(1);
  const at = (START + 60) * 1000;
  // The same id with another MAC address is another unit, so the record begins empty.
  feedCaptureStrip({ id: unit, at, capture: null }, "02:00:00:00:00:02");
  expect(drawn()).toEqual([]);
});

it("starts anew when the clock is set back in the middle of a capture", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  files = [{ file: "a", from: START, to: START + 10 }];
  // The readings jump back by an hour. What was drawn before is gone, and the new run is not cut,
  // though the listed file begins only at second 0.
  for (const second of [0, 1, 2, -3600, -3599, -3598]) feed(second, own());
  await vi.advanceTimersByTimeAsync(0);
  expect(drawn()).toEqual([[-3601, -3598, 1]]);
});

it("draws a capture whole that waits for its first frame", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  files = [];
  // Moves the clock along with the readings, so that new listings fall due on the way, and lets
  // each answer arrive before the next second.
  const until = async (from: number, to: number) => {
    for (let second = from; second < to; second++) {
      vi.advanceTimersByTime(1000);
      feed(second, own(second < 100 ? 0 : 1));
      await vi.advanceTimersByTimeAsync(0);
    }
  };
  await until(0, 300);
  files = [{ file: "first", from: START + 299, to: START + 300 }]; // its time is the frame's
  await until(300, 310);
  expect(drawn()).toEqual([
    [-1, 99, 1],
    [99, 100, 2],
    [100, 309, 1],
  ]);
  // Now the first file is gone from the list, so the run is cut to where the second one begins, a
  // second earlier as with all runs.
  files = [{ file: "second", from: START + 305, to: START + 310 }];
  await until(310, 320);
  expect(drawn()).toEqual([[304, 319, 1]]);
});

it("finds the files of a capture that began long before the page", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  files = [{ file: "a", from: START - 900, to: START }];
  const captureState = { kind: "disk", startMs: (START - 900) * 1000 } as Reading["captureState"];
  for (const second of [0, 1, 2]) feed(second, { ...own(), captureState });
  await vi.advanceTimersByTimeAsync(0);
  expect(drawn()).toEqual([[-1, 2, 1]]);
});

it("knows where the capture of each second lies", () => {
  const capture = (pattern: string, from: number, to: number) => {
    rememberCapture(MAC, { directory: "/captures", pattern });
    for (let second = from; second < to; second++) feed(second, own());
    feed(to, idle);
  };
  capture("first_%N", 0, 60);
  capture("second_%N", 65, 70);
  // The span from 20 to 68 shares 40 seconds with the first capture and only about four with the
  // second. Between the two captures there is no place to find.
  const found = (lo: number, hi: number) => placeOfSpan(unit, START + lo, START + hi)?.pattern;
  expect(found(20, 24)).toBe("first_%N");
  expect(found(66, 68)).toBe("second_%N");
  expect(found(20, 68), "most of them").toBe("first_%N");
  expect(found(61, 63)).toBeUndefined();
});

it("draws of the Manager's own capture what its files still hold", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  const file = (from: number) => ({ file: `${from}`, from: START + from, to: START + from + 10 });
  const relist = async (listed: CaptureFile[] | null, second: number) => {
    // Enough time has to pass before a reading asks for the list again.
    await vi.advanceTimersByTimeAsync(5000);
    files = listed;
    feed(second, own());
    await vi.advanceTimersByTimeAsync(0);
  };
  feed(0, own());
  rememberCapture(MAC, { directory: "/elsewhere", pattern: "" }); // only for the next capture
  feed(1, own());
  await relist([file(-5000), file(0)], 2);
  expect(drawn()).toEqual([[-1, 2, 1]]);
  for (let second = 3; second < 40; second++) feed(second, own());
  await relist([file(20), file(30)], 40); // the ring let go of the first
  expect(drawn()).toEqual([[19, 40, 1]]);
  // The only file left ended long before the run. The run is hidden, not forgotten: further down
  // it is back once the folder cannot be read.
  await relist([file(-5000)], 41);
  expect(drawn()).toEqual([]);
  feed(41.5, { ...own(), othersCapture: true }); // another program's files lie anywhere
  expect(drawn()).toEqual([[41, 41.5, 1]]);
  await relist(null, 42); // the folder cannot be read: nothing is known to be gone
  expect(drawn()[0]).toEqual([-1, 41, 1]);
});

it("shows what a ring still holds, however late somebody looks, also right behind a capture", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  const file = (from: number, to = from + 3) => ({
    file: `${from}`,
    from: START + from,
    to: START + to,
  });
  const captureState = { kind: "disk", startMs: START * 1000 } as Reading["captureState"];
  for (let second = 0; second < 59; second++) {
    // A ring of two files, three seconds each. At second 58 it holds those from 54 and 57, so the
    // run begins at 53. The file from -20 ended before the capture's start and must not count as
    // part of it.
    const newest = second - (second % 3);
    files = [file(-20, -1), ...(newest > 0 ? [file(newest - 3)] : []), file(newest)];
    feed(second, { ...own(), captureState });
    await vi.advanceTimersByTimeAsync(1000);
  }
  feed(59, { ...idle, captureEnds: [{ failure: null }] });
  await vi.advanceTimersByTimeAsync(0);
  expect(drawn()).toEqual([[53, 59, 1]]);
});

it("lists the files of a large ring less often", async () => {
  rememberCapture(MAC, { directory: "/captures", pattern: "a_%N" });
  let listings = 0;
  const wiresharkCaptureFiles = () => {
    listings++;
    // Each listing takes four seconds to answer. The next one is expected only after 79 seconds,
    // though small rings are listed again after five.
    return new Promise((answer) => setTimeout(answer, 4000, []));
  };
  vi.stubGlobal("kelvane", { wiresharkCaptureFiles });
  const pass = async (from: number, to: number, more = own()) => {
    for (let second = from; second < to; second++) {
      feed(second, more);
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  await pass(0, 79);
  expect(listings).toBe(1);
  await pass(79, 82);
  expect(listings).toBe(2);
  await pass(82, 84, idle);
  // A new capture does not wait for that pause, which makes the third listing.
  await pass(84, 86); // of the next capture nothing is known yet
  expect(listings).toBe(3);
});
