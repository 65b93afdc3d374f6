/*
 * Feeds sequences of made-up readings to a fresh progress object and checks what it attributes to
 * the current or last capture. Each reading carries a running total of dropped frames, so the
 * expected losses are differences from some baseline, and most cases are about which reading
 * supplies it. Order matters: idle readings build up trust in the unit, and starts and ends move
 * the baseline. The clock value matters only to the write speed, so many cases pass zero
 * throughout.
 */
import { expect, it } from "vitest";
import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";
import { CaptureProgress } from "./progress.ts";

/**
 * The flag and the bytes written are what tell captures apart: a total below the previous one
 * means another capture, even if no idle reading came between.
 */
const status = (running: boolean, bytesWritten = 0): CaptureStatus => ({
  running,
  highCache: false,
  usedCache: 0,
  bytesWritten,
  bytesDropped: 0,
  error: 0,
  maxCache: 0,
  filesWritten: 1,
});

const RUNS = { capture: status(true) };
const IDLE = { capture: status(false) };
/**
 * Tells an end even where the status beside it says running, which then means that another capture
 * has begun.
 */
const ENDED = { captureEnds: [{ failure: null }] };

/** What the capture itself has counted as lost. */
const own = (...dropped: [number | null, number | null]) =>
  ({ captureState: { kind: "disk", statsValid: true, dropped } }) as Partial<Reading>;
/**
 * Once any capture state has been seen, a new capture without valid counts has its losses held
 * back for its first three readings.
 */
const UNTOLD = { captureState: { kind: "disk", statsValid: false } } as Partial<Reading>;

/**
 * The hardware total goes into the last of sixteen counters. Later fields win, so a case can
 * replace the counters with null for a refused answer.
 */
const reading = (hardware: number, more: Partial<Reading>): Reading => ({
  id: 0,
  at: 0,
  counters: [...Array(15).fill(0), hardware],
  ...more,
});

it("counts the losses of each capture from its own start, and tells of each growth once", () => {
  const progress = new CaptureProgress();
  const lost = () => progress.lost && [progress.lost.hardware, progress.lost.software];
  progress.take(reading(70, { dropped: 5, capture: status(false) }), 0);
  expect(lost()).toBeNull();
  // The start at 80 sets the baseline, not the idle 70. Clearing to 2 lowers the baseline as well,
  // and the jump to 90 comes with the capture already stopped, so it is not counted.
  const told = [
    reading(80, { dropped: 5, capture: status(true) }),
    reading(83, { dropped: 5, capture: status(true) }),
    reading(83, { capture: status(true) }), // no news of the driver's count
    reading(83, { dropped: 7, capture: status(true) }),
    reading(2, { dropped: 7, capture: status(true) }), // cleared on the unit
    reading(6, { dropped: 7, capture: status(true) }),
    reading(90, { dropped: 7, capture: status(false) }),
  ].map((each, second) => progress.take(each, second * 1000));
  expect(told).toEqual([false, true, false, true, false, true, false]);
  // Hardware is 6 less the 2 left after clearing; software is 7 less 5.
  expect(lost()).toEqual([4, 2]);
  progress.take(reading(95, { dropped: 9, capture: status(true) }), 9000);
  expect(lost()).toEqual([0, 0]);
});

it("goes on counting after a status that could not be read", () => {
  const progress = new CaptureProgress();
  const lostAfter = (hardware: number, capture: CaptureStatus | null) => {
    progress.take(reading(hardware, { capture }), 0);
    return progress.lost?.hardware;
  };
  expect(lostAfter(10, status(true, 1000))).toBe(0);
  expect(lostAfter(15, status(true, 2000))).toBe(5);
  // A reading without a status leaves the baseline at 10, so the next one gives 17 - 10 = 7 and
  // covers both.
  lostAfter(16, null);
  expect(lostAfter(17, status(true, 3000))).toBe(7);
  lostAfter(18, null);
  expect(lostAfter(20, status(true, 500))).toBe(0); // another capture
});

it("counts the losses of a capture that no reading saw running", () => {
  const progress = new CaptureProgress();
  for (let idle = 0; idle < 3; idle++) progress.take(reading(70, IDLE), 0);
  // Without the end event this would look like one more idle reading. With it, the baseline is the
  // reading before: 73 - 70 = 3.
  const passed = { capture: status(false, 5000), ...ENDED };
  expect(progress.take(reading(73, passed), 1000)).toBe(true);
  expect(progress.lost?.hardware).toBe(3);
});

it("tells what the driver dropped during a short capture, and not what it dropped for a mirror", () => {
  const progress = new CaptureProgress();
  const take = (more: Partial<Reading>) => progress.take(reading(0, { ...IDLE, ...more }), 0);
  const idle = (more: Partial<Reading>) => {
    // Twelve readings are more than the ten that full trust takes, so a zero below is not for lack
    // of idle time.
    for (let count = 0; count < 12; count++) take(more);
  };
  idle({ dropped: 0 });
  take({ ...ENDED, dropped: 4 });
  expect(progress.lost).toEqual({ hardware: 0, software: 4 });
  const mirror = { captureState: { kind: "none", mirrored: true } } as Partial<Reading>;
  idle({ ...mirror, dropped: 4 });
  take({ ...mirror, ...ENDED, dropped: 4 });
  // The 86 frames come one reading behind the end, where a trusted unit's loss would normally be
  // added to the capture. Beside a mirror they must not be.
  take({ ...mirror, dropped: 90 });
  expect(progress.lost).toEqual({ hardware: 0, software: 0 });
  idle({ ...mirror, dropped: 90 });
  take({ ...mirror, ...RUNS, dropped: 120 });
  take({ ...mirror, ...ENDED, dropped: 120 });
  expect(progress.lost, "dropped right before").toEqual({ hardware: 0, software: 0 });
});

it("tells no less than the capture itself has counted, and nothing of what was lost before it", () => {
  const progress = new CaptureProgress();
  const lostAfter = (hardware: number, more: Partial<Reading>, bytes = 1000) => {
    progress.take(reading(hardware, { capture: status(true, bytes), ...more }), bytes);
    return progress.lost && progress.lost.hardware + progress.lost.software;
  };
  // The first reading has no earlier total to compare with, so 1000 becomes the baseline and the
  // capture's own 700 stands.
  expect(lostAfter(1000, own(600, 100)), "before any reading").toBe(700);
  expect(lostAfter(1500, {}), "a refused answer").toBe(700);
  // The unit gives 1900 - 1000 = 900, more than 700, and the greater count holds.
  expect(lostAfter(1900, own(600, 100)), "the unit's count is ahead").toBe(900);
  // The own count of 1300 includes the driver's 200, leaving 1100 for hardware. Adding 200 on top
  // would count them twice.
  expect(lostAfter(1900, { ...own(1200, 100), dropped: 200 }), "the driver's among them").toBe(
    1300,
  );

  expect(lostAfter(2300, ENDED, 5000), "another capture").toBe(0);
  expect(lostAfter(2300, UNTOLD, 6000), "dropped before it, told late").toBe(0);
  // Still among the first three readings and the own count is zero, so the baseline moves up from
  // 2300 to 2350.
  expect(lostAfter(2350, own(0, 0), 6500), "the same, with readings close together").toBe(0);
  expect(lostAfter(2354, own(0, 0), 7000), "by the unit's count alone").toBe(4);
  expect(lostAfter(2354, own(50, 0), 7200), "the capture's own is ahead").toBe(50);
  expect(lostAfter(2354, own(50, 0), 7400), "and still is").toBe(50);
  // The unit's count catches up: 2404 - 2350 = 54 overtakes 50. The two are compared, not added.
  expect(lostAfter(2404, own(50, 0), 7600)).toBe(54);

  expect(lostAfter(2400, { ...ENDED, ...own(null, null) }, 8000), "no count of its own").toBe(0);
  // One reading behind an end, growth belongs to the capture before, so the baseline moves to 2403
  // and the next reading gives 3.
  expect(lostAfter(2403, own(null, null), 9000), "the last one's, told late").toBe(0);
  expect(lostAfter(2406, own(null, null), 10_000)).toBe(3);
});

// Idle readings leave the unit at 10. In the first row 350 - 10 = 340 frames are lost, though the
// capture's own count lags behind. In the fourth, the own count of 70 exceeds the unit's 50 - 10
// and is kept after the end.
it.each([
  { since: "the start", unit: [110, 210, 310, 350], counts: [null, 180, 280], lost: 340 },
  { since: "the second reading", unit: [10, 60, 110, 130], counts: [null, 0, 90], lost: 120 },
  { since: "the third reading", unit: [10, 10, 60, 110, 130], counts: [0, 0, 0, 90], lost: 120 },
  { since: "the start, told late", unit: [10, 10, 50], counts: [null, 70], lost: 70 },
  {
    since: "the start, just before a full second",
    unit: [90, 190, 230],
    counts: [0, 90],
    lost: 220,
  },
])("tells all that an overloaded capture lost from $since to its end", ({ unit, counts, lost }) => {
  const progress = new CaptureProgress();
  const take = (hardware: number, more: object) => progress.take(reading(hardware, more), 0);
  for (let second = 0; second < 3; second++) take(10, IDLE);
  for (const [at, count] of counts.entries()) {
    take(unit[at] ?? 0, { ...RUNS, ...(count === null ? UNTOLD : own(count, 0)) });
  }
  // The unit's list is one longer than the counts: its last total arrives with the end, when no
  // own count is told any more.
  take(unit.at(-1) ?? 0, { ...IDLE, ...ENDED });
  expect(progress.lost?.hardware).toBe(lost);
});

// The last reading shows an own loss of 5, which could pull the baseline back to before the start.
// Each row has a reason not to: the second stays at 992, since the 12 frames above 980 belong to
// the capture that ended, and gives 1000 - 992 = 8.
it.each([
  {
    older: "nobody could read until now",
    before: [reading(0, { ...RUNS, counters: null })],
    lost: 5,
  },
  {
    older: "the capture right before had lost",
    before: [
      ...Array(3).fill(reading(980, IDLE)),
      reading(980, RUNS),
      reading(992, { ...RUNS, ...ENDED }),
    ],
    lost: 8,
  },
  {
    older: "the unit drops all the time",
    before: [reading(950, IDLE), reading(970, IDLE), reading(992, RUNS)],
    lost: 8,
  },
])("takes no frames for an overloaded capture's that $older", ({ before, lost }) => {
  const progress = new CaptureProgress();
  const last = reading(1000, { ...RUNS, ...own(5, 0) });
  for (const each of [...before, last]) progress.take(each, 0);
  expect(progress.lost?.hardware).toBe(lost);
});

it("counts nothing twice and nothing older while the unit refuses answers", () => {
  const progress = new CaptureProgress();
  const refused = { counters: null };
  // The own count reports 50 while the unit's total stays at 200. When the unit answers again with
  // 250, those are the same 50 frames, not another 50.
  const lost = [
    reading(100, UNTOLD),
    reading(200, {}), // dropped before the capture, told late
    reading(200, own(0, 0)),
    reading(200, own(0, 0)),
    ...Array(4).fill(reading(0, { ...refused, ...own(50, 0) })),
    reading(250, own(50, 0)),
  ].map((each) => {
    progress.take({ ...each, capture: status(true) }, 0);
    return progress.lost?.hardware;
  });
  expect(lost).toEqual([0, 0, 0, 0, 50, 50, 50, 50, 50]);
});

it("tells a loss at the end, unless the unit may drop frames while nobody captures", () => {
  const progress = new CaptureProgress();
  const take = (hardware: number, more: Partial<Reading>) =>
    progress.take(reading(hardware, more), 0);
  const ends = { ...IDLE, ...ENDED };
  for (const hardware of [10, 10, 10]) take(hardware, IDLE);
  take(10, RUNS);
  expect(take(15, ends)).toBe(true);
  // Two quiet idle readings are enough here because the capture had already lost frames.
  expect(take(17, IDLE), "told late").toBe(true);
  expect(progress.lost?.hardware).toBe(7);
  take(17, RUNS);
  take(17, ends);
  // This capture had lost nothing by its end, so late growth would need ten quiet readings, and
  // there are fewer.
  expect(take(19, IDLE), "dropped since").toBe(false);
  take(19, RUNS);
  expect(take(20, ends)).toBe(true);
  // The rise to 30 while idle costs the unit its trust, so the growth at the next end is not
  // counted.
  for (const hardware of [20, 30, 30]) take(hardware, IDLE);
  take(50, RUNS);
  expect(take(60, ends)).toBe(false);
  expect(progress.lost).toEqual({ hardware: 0, software: 0 });
  for (const hardware of [60, 70]) take(hardware, RUNS);
  // Without trust, the end still counts if the reading before it told a new loss: 75 - 60 = 15.
  expect(take(75, ends), "as it did before its end").toBe(true);
  expect(take(80, IDLE), "dropped since").toBe(false);
  expect(progress.lost).toEqual({ hardware: 15, software: 0 });
  // The new capture starts with no loss of its own, so the earlier one's losing streak does not
  // carry over.
  expect(take(90, ends), "a short one after it").toBe(false);
});

it("trusts a unit that drops nothing while idle: what it tells behind a capture's end is the capture's", () => {
  const progress = new CaptureProgress();
  const take = (hardware: number, more: Partial<Reading>) =>
    progress.take(reading(hardware, { ...IDLE, ...more }), 0);
  const idle = (hardware: number, readings: number, more: Partial<Reading> = {}) => {
    for (let count = 0; count < readings; count++) take(hardware, more);
  };
  /** What a short capture has lost by the reading behind its end. */
  const lost = (before: number, behind: number) => {
    // The own count stays untold, so the result rests on the unit's total alone.
    take(before, { ...RUNS, ...UNTOLD });
    take(before, ENDED);
    take(behind, {});
    return progress.lost?.hardware;
  };
  take(10, { capture: null }); // the window's first one
  idle(10, 10);
  expect(lost(10, 15)).toBe(5);
  // The last idle total was 15, and the two frames told with the start are included once the unit
  // is trusted: 18 - 15 = 3.
  expect(lost(17, 18), "told with its start").toBe(3);

  const memory = { captureState: { kind: "memory" } } as Partial<Reading>;
  take(18, { ...RUNS, ...UNTOLD });
  take(20, ENDED);
  take(90, memory);
  expect(progress.lost?.hardware, "another program's right behind it").toBe(2);
  // Growth around another program's capture is no sign of idle drops, so the unit keeps its trust.
  idle(150, 3, memory);
  idle(150, 1);
  idle(160, 2);
  expect(lost(160, 165), "behind that one").toBe(5);

  for (const hardware of [165, 170, 175]) idle(hardware, 1);
  // One short of the ten quiet readings that a loss told behind the end requires.
  idle(175, 9);
  expect(lost(175, 180), "seen to drop frames just before").toBe(0);
  const mirror = { captureState: { kind: "disk", mirrored: true } } as Partial<Reading>;
  for (const dropped of [7, 8, 9]) idle(180, 1, { ...mirror, dropped });
  expect(lost(180, 185), "ten idle readings ago, and beside a mirror that loses some").toBe(5);
  idle(185, 1);

  // Clearing to 3 resets both bounds of the baseline, so the end at 9 gives 6 and does not fall
  // back to the total before the start.
  for (const hardware of [190, 190, 190, 190, 3, 8]) take(hardware, RUNS);
  take(9, ENDED);
  expect(progress.lost?.hardware, "its counters were cleared").toBe(6);
});

it("leaves a capture's last loss to it, though another one has begun by then", () => {
  const progress = new CaptureProgress();
  const take = (hardware: number, more: Partial<Reading>) => {
    progress.take(reading(hardware, more), 0);
    return [progress.lost?.hardware, progress.lostLate];
  };
  for (let count = 0; count < 11; count++) take(10, IDLE);
  take(10, RUNS);
  expect(take(10, { ...RUNS, ...ENDED, ...UNTOLD }), "in the same reading").toEqual([0, false]);
  // The 490 frames are older than the capture now running: its own loss stays at zero and only the
  // late flag reports them.
  expect(take(500, { ...RUNS, ...UNTOLD })).toEqual([0, true]);
  expect(take(507, { ...RUNS, ...own(7, 0) })).toEqual([7, false]);
  take(507, { ...IDLE, ...ENDED });
  expect(take(900, { ...RUNS, ...UNTOLD }), "in the next one").toEqual([0, true]);
  expect(take(900, { ...IDLE, ...ENDED })).toEqual([0, false]);
  // A refused answer does not use up the one reading in which a late loss is still accepted, so
  // 904 can add its 4 frames.
  expect(take(0, { ...IDLE, counters: null }), "a refused answer").toEqual([0, false]);
  expect(take(904, IDLE)).toEqual([4, true]);
});

it("tells all that an overloaded capture lost right behind another, though readings are far apart", () => {
  const progress = new CaptureProgress();
  for (const hardware of [10, 10, 10]) progress.take(reading(hardware, IDLE), 0);
  progress.take(reading(500, { ...RUNS, ...own(400, 0) }), 0);
  progress.take(reading(1000, { ...IDLE, ...ENDED }), 0);
  // A nonzero own count proves that the new capture is losing frames itself, so the baseline goes
  // back to the total at the previous end: 2500 - 1000 = 1500.
  progress.take(reading(2500, { ...RUNS, ...own(900, 0) }), 0);
  expect(progress.lost?.hardware).toBe(1500);
});

it("measures the write speed between two readings of one capture", () => {
  const progress = new CaptureProgress();
  const speeds = [
    [0, status(true, 1000)],
    [2000, status(true, 251_000)],
    [3000, status(true, 251_000)],
    [4000, status(false, 300_000)],
    [5000, status(true, 400_000)],
  ].map(([at, capture]) => {
    progress.take(reading(0, { capture: capture as CaptureStatus }), at as number);
    return progress.speed;
  });
  // 250,000 bytes in 2000 ms make 1,000,000 bits a second. An unchanged total gives zero, while a
  // stop or a new start gives null, as there is no pair to compare.
  expect(speeds).toEqual([null, 1e6, 0, null, null]);
});
