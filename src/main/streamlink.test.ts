/*
 * Feeds prepared stream blocks to streamPoll and linkReading and checks the readings that come
 * out. The capture library and the device layer are mocked, and one shared object plays the unit
 * with its function mask and its two detectors. What is remembered between passes hangs on the
 * unit's entry: a test that reuses an entry looks at what carries over, and a new entry starts
 * afresh. Time is faked, so waits of half a minute are exact to the millisecond. Everything shared
 * is reset before each test.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PerPort } from "../core/shared/ports.ts";
import type { Reading } from "../core/shared/reading.ts";
import { RESULT } from "../core/shared/results.ts";
import { noted } from "./capture/functions.ts";
import * as capture from "./capture.ts";
import type { UnitEntry } from "./devicehost/entry.ts";
import { BURST, PEAKS_AND_SENDERS, SUMMARY, section } from "./streamlink/testing.ts";
import { eyeRead, linkReading, streamDrain, streamPoll } from "./streamlink.ts";

/** The library's side: the bytes each drain answers, and the unit's function mask. */
const unit = vi.hoisted(() => ({
  mask: 0x02,
  gone: false,
  detectors: [true, true],
  /** How often it was asked whether a detector is on. */
  asked: 0,
}));

// Vitest moves both mocks above the imports, so the state they use has to come from vi.hoisted to
// exist by then.
vi.mock("./capture.ts", () => ({ streamBlocks: vi.fn(), microburstGetRate: vi.fn(() => null) }));
vi.mock("./device/index.ts", async () => {
  // The real withLoad is kept, so the tests cover how it treats the detectors around a write of
  // the mask, not a copy of it.
  const { withLoad } =
    await vi.importActual<typeof import("./device/detector.ts")>("./device/detector.ts");
  return {
    withLoad,
    /** A unit turns both detectors on whenever its mask is written. */
    featureMask(_device: unknown, raise: number) {
      // Bits are only added. Switching both detectors on is the side effect that the code under
      // test has to undo for a port that was off.
      unit.mask |= raise;
      unit.detectors = [true, true];
      return true;
    },
    microburst(_device: unknown, port: number) {
      // Counted so that tests can tell a state learned from the stream from one that was asked
      // for.
      unit.asked++;
      return { enabled: unit.detectors[port] };
    },
    microburstEnable(_device: unknown, port: number, on: boolean) {
      unit.detectors[port] = on;
      return true;
    },
    // Answers with the mask whichever register is asked for. Null stands for a unit that no longer
    // answers.
    fpgaPeek: () => (unit.gone ? null : [unit.mask]),
    REG: {},
  };
});

/**
 * An answered drain without data. It differs from null, which stands for a refused one.
 */
const NOTHING = Buffer.alloc(0);
const streamBlocks = vi.mocked(capture.streamBlocks);
const log = vi.spyOn(console, "log").mockImplementation(() => {});

// mockReset also throws away answers that were queued and never taken, which would otherwise turn
// up in the next test. The last result that was noted is cleared for the same reason.
beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  Object.assign(unit, { mask: 0x02, gone: false, detectors: [true, true], asked: 0 });
  noted(0);
  streamBlocks.mockReset().mockReturnValue(NOTHING);
  log.mockClear();
});
afterEach(() => vi.useRealTimers());

/**
 * Only the fields that these tests need, hence the cast. The argument replaces single fields of
 * info, such as the driver version.
 */
function unitEntry(info = {}): UnitEntry {
  return {
    device: {},
    info: { id: 3, fpga: 482, driver: "9.0.0.0", mac: null, ...info },
  } as UnitEntry;
}

/** One pass over the unit, which finds these blocks waiting. */
function pass(
  entry: UnitEntry,
  blocks: Buffer | null = NOTHING,
  chosen: PerPort<boolean> = [true, true],
): Reading {
  // The answer is queued for one drain only. If the poll does not read at all, it stays queued for
  // the next pass.
  streamBlocks.mockReturnValueOnce(blocks);
  const reading: Reading = { id: 3, at: Date.now() };
  streamPoll(entry, reading);
  linkReading(entry, reading, chosen);
  return reading;
}

/** A second of a detector with another number, time and byte count. */
function second(sequence: number, afterNs: number, wireBytes = 1000): Buffer {
  // A copy, because SUMMARY is shared by all tests. The time is the field at byte 16, the sequence
  // number is at 40 and the byte count at 64. The time has to stay within 32 bits after the
  // addition, or the write throws.
  const block = Buffer.from(SUMMARY);
  block.writeUInt32LE(block.readUInt32LE(16) + afterNs, 16);
  block.writeUInt16LE(sequence, 40);
  block.writeUInt32LE(wireBytes, 64);
  return block;
}

test("a second of the stream becomes the port's detector records", () => {
  const reading = pass(unitEntry(), Buffer.concat([SUMMARY, PEAKS_AND_SENDERS, BURST]));
  expect(reading.summary?.[0]).toMatchObject({
    sequence: 7,
    saturatedPercent: 10,
    linkLoadPercent: 50,
    hist: [1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0],
    deepestBacklog: 65536,
    ifgMin: 12,
    ifgMax: 65535,
    ifgShort: 2,
    ifgGaps: 5,
  });
  expect(reading.summary?.[1]).toBe(null);
  expect(reading.microburst?.[0]).toMatchObject({
    enabled: true,
    link1g: false,
    wireBytes: 625_000_000,
    saturatedClocks: 15_625_000,
    windowPct: [50, 50, 50],
    peakPct: 50,
  });
  expect(reading.microburst?.[1]).toMatchObject({ link1g: true, sequence: 258, windowScale: 8 });
  expect(reading.senders).toMatchObject([
    {
      port: 0,
      at: reading.at,
      sequence: 7,
      entries: [
        { ip: "10.0.0.5", hasIp: true, isIpv4: true, satMax: 10_000_000, clocksSum: 20_000 },
      ],
    },
  ]);
  expect(reading.events).toMatchObject([
    {
      number: 1,
      port: 1,
      truncated: true,
      count: 9,
      total: 9,
      clocks: 2048,
      senders: [
        { ip: "192.168.1.7", hasIp: true },
        { ip: "2001:db8:0:0:0:0:0:1", hasIp: true },
      ],
    },
  ]);
  expect(reading.stream).toEqual({ bytes: 444, sections: 0, resyncs: 0 });
});

test("every second is taken once, and the clock moves with the byte counter", () => {
  const entry = unitEntry();
  const start = Date.now();
  // The sequence number wraps after 0xffff, and 0 has to be taken as the next second and not as an
  // old one.
  const three = Buffer.concat([
    second(0xfffe, 0, 4_294_967_000),
    second(0xffff, 0, 0),
    second(0, 0, 1000),
  ]);
  const first = pass(entry, three);
  expect(first.summaries?.[0].map((each) => each.sequence)).toEqual([0xfffe, 0xffff, 0]);
  // The bytes add up to 4,294,968,000, which is 704 past the 32-bit limit of 4,294,967,296.
  expect(first.microburst?.[0]?.wireBytes).toBe(704);
  // Three seconds of data move the counter's time by 3000 ms, although the host's clock has not
  // moved at all.
  expect(first.microburstAt).toBe(start + 3000);

  vi.advanceTimersByTime(2500);
  const quiet = pass(entry);
  // A pass without data tells no second and leaves the time where it was, so a rate worked out
  // from bytes and time stays right.
  expect([quiet.summary, quiet.microburstAt]).toEqual([undefined, start + 3000]);

  // A capture start makes the unit count its seconds from 1 again; its time runs on.
  expect(pass(entry, second(1, 1000)).summary?.[0]?.sequence).toBe(1);
  // Number 9 is stamped 500 ns before the second taken last, so it is passed over.
  expect(pass(entry, second(9, 500)).summary).toBe(undefined);
});

test("a unit whose clock is set back goes on telling its seconds, each once", () => {
  const entry = unitEntry();
  pass(entry, Buffer.concat([second(1, 0), second(2, 1000)]));
  // The numbers run on while the field at byte 12 goes down by 1000. Here the earlier time must
  // not make the second count as old.
  const earlier = (sequence: number) => {
    const block = second(sequence, 0);
    block.writeUInt32LE(block.readUInt32LE(12) - 1000, 12);
    return block;
  };
  const sequences = (reading: Reading) => reading.summaries?.[0].map((each) => each.sequence);
  expect(sequences(pass(entry, earlier(3)))).toEqual([3]);
  // Nothing new came, so the second before is not told again.
  expect(sequences(pass(entry))).toBe(undefined);
  expect(sequences(pass(entry, earlier(4)))).toEqual([4]);
});

test("sender tables that come together are a second apart", () => {
  // This kind of block has its sequence number at byte 80, not at 40 as in a summary.
  const tables = [7, 8, 9].map((sequence) => {
    const block = Buffer.from(PEAKS_AND_SENDERS);
    block.writeUInt16LE(sequence, 80);
    return block;
  });
  const { senders, at } = pass(unitEntry(), Buffer.concat(tables));
  // The last table gets the time of the reading and each one before it 1000 ms less. All three
  // came in one drain, so the time of arrival could not tell them apart.
  expect(senders?.map((each) => [each.sequence, each.at - at])).toEqual([
    [7, -2000],
    [8, -1000],
    [9, 0],
  ]);
});

test("a port is measured at its own rate once that is known", () => {
  const entry = unitEntry();
  expect(pass(entry).microburst?.[0]).toMatchObject({ bytesPerClock: 8, windowScale: 1 });
  // Only the first port's speed is known. It changes from 8 bytes per clock to 0.8, and the scale
  // of its windows from 1 to 8.
  entry.lastFound = { speed: [true, null], modTick: 0 };
  expect(pass(entry).microburst?.[0]).toMatchObject({ bytesPerClock: 0.8, windowScale: 8 });

  // A rate that was forced outranks the speed found before: the first port is no longer taken for
  // 1G.
  vi.mocked(capture.microburstGetRate).mockReturnValueOnce({ forced: true, is1g: false });
  vi.advanceTimersByTime(3000);
  expect(pass(entry, NOTHING, [true, false]).microburst).toMatchObject([
    { enabled: true, link1g: false },
    { enabled: false, link1g: false },
  ]);
});

test("a second without a gap has no smallest one", () => {
  const block = second(1, 0);
  // The smallest gap is at byte 112. Zero there means that none was seen and becomes null, while
  // the largest gap is left alone.
  block.writeUInt32LE(0, 112);
  expect(pass(unitEntry(), block).summary?.[0]).toMatchObject({ ifgMin: null, ifgMax: 65535 });
});

test("the stream's bit goes up after an answered read and is held there", () => {
  const entry = unitEntry();
  // A refused drain must not touch the mask. After the wait an answered one raises 0x20 next to
  // 0x02, which makes 0x22.
  pass(entry, null);
  expect(unit.mask).toBe(0x02);

  vi.advanceTimersByTime(30_000);
  pass(entry);
  expect(unit.mask).toBe(0x22);
  // As if another program had cleared the bit and switched off the second detector. Raising the
  // bit turns both on in the mock, so a result of true and false shows that the second one was
  // switched off again.
  Object.assign(unit, { mask: 0x02, detectors: [true, false] });
  pass(entry);
  expect([unit.mask, unit.detectors]).toEqual([0x22, [true, false]]);
});

test("a stream that is refused for a moment loses nothing, and one refused for good is none", () => {
  const entry = unitEntry();
  // The failure is noted before the drain answers null. That marks it as a passing one, unlike a
  // null with result 0, which counts as unsupported at once.
  const refused = () => {
    noted(RESULT.FAILED);
    vi.advanceTimersByTime(1000);
    return pass(entry, null).stream;
  };
  expect([refused(), refused()]).toEqual([undefined, undefined]);
  noted(0);
  expect(pass(entry, SUMMARY).stream).toMatchObject({ bytes: SUMMARY.length });
  expect(log.mock.calls.flat().join()).not.toContain("1.4.20");
  // The answered pass in between starts the count again, so it takes a longer run of refusals,
  // four here, until the stream is given up.
  expect([1, 2, 3, 4].map(refused).at(-1)).toEqual({ unsupported: true });
});

test("a watched port says whether its detector is on, though another program switches it", () => {
  const entry = unitEntry();
  let sequence = 0;
  // Number and time grow together, because the increment happens before the second argument is
  // read. Each second is therefore new to the entry and is not passed over.
  const enabled = (tells: boolean) => {
    vi.advanceTimersByTime(1000);
    const { microburst } = pass(entry, tells ? second(++sequence, sequence) : NOTHING, [
      true,
      false,
    ]);
    return microburst?.map((port) => port?.enabled);
  };
  const [on, off] = [
    [true, false],
    [false, false],
  ];
  for (let n = 0; n < 5; n++) expect(enabled(true)).toEqual(on);
  expect(unit.asked).toBe(2); // before the stream's bit went up

  unit.detectors = [false, false];
  // After the detector goes off, the port still reads as on for two passes without data and as off
  // from the third.
  expect([true, false, false, false, true].map(enabled)).toEqual([on, on, on, off, off]);
  unit.detectors = [true, false];
  // Switched on again, it stays off in the reading until a second arrives to prove otherwise.
  expect([false, true].map(enabled)).toEqual([off, on]);
  // Three more questions in seven passes: while seconds arrive, they show that the detector is on
  // and nobody has to ask.
  expect(unit.asked).toBe(5);
});

test("the reading after the last port was switched off still tells of it, and no later one", () => {
  const entry = unitEntry();
  // The same entry is used throughout, since the one last reading depends on what the pass before
  // had chosen.
  const told = (...chosen: PerPort<boolean>) => pass(entry, NOTHING, chosen).microburst;
  expect(told(false, false)).toBe(undefined);
  expect(told(false, true)).toMatchObject([{ enabled: false }, { enabled: true }]);
  expect(told(false, false)).toMatchObject([{ enabled: false }, { enabled: false }]);
  expect(told(false, false)).toBe(undefined);
});

test("a refused stream is tried again after half a minute and told once", () => {
  const entry = unitEntry();
  expect(pass(entry, null).stream).toEqual({ unsupported: true });
  // One millisecond short of the half minute, the stream is not read: the call count stays at 1.
  vi.advanceTimersByTime(29_999);
  expect(pass(entry).stream).toBe(undefined);
  expect(streamBlocks).toHaveBeenCalledTimes(1);

  vi.advanceTimersByTime(1);
  // The pass before queued an answer that was never taken. Without the reset this pass would get
  // that one and not its null.
  streamBlocks.mockReset();
  expect(pass(entry, null).stream).toEqual({ unsupported: true });
  // Counts the logged lines about the refusal. The second refusal in a row adds none.
  const lines = () => log.mock.calls.filter(([line]) => line.includes("1.4.20")).length;
  expect(lines()).toBe(1);

  vi.advanceTimersByTime(30_000);
  expect(pass(entry).stream).toEqual({ bytes: 0, sections: 0, resyncs: 0 });
  // An answered pass lies between, so this refusal is a new one and is told again.
  pass(entry, null);
  expect(lines()).toBe(2);
});

test("a unit that was unplugged is not taken for one with an old driver", () => {
  // The registers do not answer either, which is how a unit that has gone is told from one that
  // refuses the stream.
  unit.gone = true;
  expect(pass(unitEntry(), null).stream).toBe(undefined);
  expect(log).not.toHaveBeenCalled();
});

test("a unit whose driver would take sections for broken requests is never read", () => {
  const entry = unitEntry({ driver: "1.0.0.0" });
  // Twice, to show that the verdict stays while the log gets its line only once.
  for (let i = 0; i < 2; i++) {
    expect(pass(entry).stream).toEqual({ unsupported: true, driver: true });
  }
  expect(streamBlocks).not.toHaveBeenCalled();
  expect(log.mock.calls).toEqual([
    [
      expect.stringMatching(
        /^\[device 3: FPGA 482 needs driver \S+ for .* \(1\.0\.0\.0 installed\)\]$/,
      ),
    ],
  ]);
});

test("Link Scope bytes wait for their reader up to a bound", () => {
  const entry = unitEntry();
  const folder = mkdtempSync(join(tmpdir(), "kelvane-dump-"));
  const file = join(folder, "stream");
  // The variable names a file that takes a copy of the drained bytes. It has to be set before the
  // first drain for the file's length to match the entry's count.
  vi.stubEnv("KV_STREAMDUMP", file);
  for (let i = 0; i < 5; i++) {
    streamBlocks.mockReturnValueOnce(section(2, Buffer.alloc(1024 * 1024, i)));
    streamDrain(entry);
  }
  vi.unstubAllEnvs();
  expect(readFileSync(file).length).toBe(entry.stream?.bytes);
  rmSync(folder, { recursive: true });
  const kept = eyeRead(entry) as { data: Buffer; gap: boolean };
  // Five sections of 1 MiB went in and 4 MiB are kept. The first byte is 1, so the section filled
  // with 0 was the one let go: the oldest goes first.
  expect([kept.data.length, kept.data[0], kept.gap]).toEqual([4 * 1024 * 1024, 1, false]);

  // Nobody drained before this read, so eyeRead fetches the section itself. Only its 8 bytes come
  // back, because the read before took everything that was waiting.
  streamBlocks.mockReturnValueOnce(section(2, Buffer.alloc(8, 9), 2));
  expect(eyeRead(entry)).toEqual({ data: Buffer.alloc(8, 9), gap: true });
});
