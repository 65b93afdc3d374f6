/*
 * Feeds hand-built blocks to a fresh StreamLink and checks the figures, counters and kept bytes
 * that come out. Blocks go in either bare, as one run, or wrapped by section() as pieces of a
 * stream that the reader must join first. Damaged input is made by writing over single bytes or
 * words of the shared fixtures, so the offsets in the tests depend on the exact layout in
 * testing.ts. Expected values are mostly given per pipe, the first pipe in front.
 */
import { expect, test } from "vitest";
import { StreamLink } from "./reader.ts";
import { BURST, PEAKS_AND_SENDERS, STATISTICS, SUMMARY, section, words } from "./testing.ts";

const DETECTOR = 1;
const EYE = 2;
/**
 * section() shifts its flags left by eight, so 2 arrives as the reader's 0x0200.
 */
const LOST = 2;
const BEGINS_A_BLOCK = 1;
/**
 * Multiplied because a shift works on 32 bits only. The low word ends in 18 zero bits, so the sum
 * is exact although it lies far above 2 ** 53.
 */
const AT = 0x18fae276 * 2 ** 32 + 0x93b40000;

/**
 * Each argument is a feed of its own; blocks that should share one run must be concatenated first.
 */
function fed(...runs: Uint8Array[]): StreamLink {
  const reader = new StreamLink();
  for (const run of runs) reader.feed(run);
  return reader;
}

function faults(reader: StreamLink): [number, number] {
  const [one, two] = reader.ports;
  return [one.bad, two.bad];
}

test("a second of a unit's blocks reads as the unit meant it", () => {
  const reader = fed(Buffer.concat([STATISTICS, SUMMARY, PEAKS_AND_SENDERS, BURST]));
  const [one, two] = reader.link().ports;
  expect(two.stats).toEqual({
    ts: AT,
    iface: 2,
    ifrecv: 1001,
    ifdrop: 2,
    valid: 1000,
    invalid: 1,
    bytes: 625_000_000,
    under: 3,
    over: 4,
    ringDrop: 5,
    filtered: 6,
    mbBlocks: 7,
    mbDropped: 0,
  });
  // The wire bytes are half of the 1,250,000,000 that 10 Gb/s carries in a second, hence a load of
  // 50.
  expect(two.summary).toEqual({
    ts: AT,
    sequence: 7,
    bursts: 3,
    saturatedClocks: 15_625_000,
    bytes: 1_000_000,
    packets: 1000,
    peakBytes: 65536,
    longestClocks: 32768,
    wireBytes: 625_000_000,
    durationHistogram: [1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0],
    windowPeakBytes: [8192, 65536, 524288],
    ifgMinBytes: 11,
    ifgMaxBytes: 65535,
    ifgUnderStandard: 2,
    ifgGaps: 5,
    saturatedPercent: 10,
    linkLoadPercent: 50,
  });
  expect(two.peaks?.tierPeakBytes).toEqual([1, 2, 3, 4]);
  expect(two.sources).toEqual({
    ts: AT,
    sequence: 7,
    unattributed: 0,
    live: 1,
    entries: [
      {
        mac: "02:00:00:00:00:aa",
        ip: "10.0.0.5",
        multi: false,
        packets: 0,
        bursts: 3,
        saturated: { sum: 15_625_000, min: 1000, max: 10_000_000 },
        bytes: 1_000_000,
        bytesMin: 1000,
        bytesMax: 500_000,
        clocks: 20_000,
        maxLoadBytes: 64_000,
        maxLoadClocks: 8000,
      },
    ],
  });
  expect(one.burst).toEqual({
    ts: AT,
    sequence: 258,
    missed: 3,
    sourceCount: 9,
    link1g: true,
    startClocks: 2 ** 40 + 5,
    durationClocks: 2048,
    bytes: 16384,
    packets: 20,
    peakBytes: 4096,
    saturatedClocks: 1500,
    sources: [
      { mac: "02:00:00:00:00:bb", ip: "192.168.1.7", bytes: 9000, packets: 12 },
      { mac: "02:00:00:00:00:cc", ip: "2001:db8:0:0:0:0:0:1", bytes: 7384, packets: 8 },
    ],
  });
  expect(two.blocks).toEqual({ stats: 1, seconds: 1, bursts: 0, bad: 0 });
  expect(faults(reader)).toEqual([0, 0]);
});

test("two statistics blocks give the exact load between them", () => {
  const later = Buffer.from(STATISTICS);
  // Half a second in nanoseconds. The low word stays below 2 ** 32 (2,978,047,232), so the high
  // word needs no carry.
  later.writeUInt32LE(0x93b40000 + 500_000_000, 16);
  later.writeUInt32LE(1000 + 400_000, 56);
  later.writeUInt32LE(625_000_000 + 304_500_000, 64);
  // The load also counts 20 bytes around each frame: 609,000,000 + 800,000 * 20 = 625,000,000
  // bytes a second, half of 10 Gb/s.
  expect(fed(STATISTICS, later).link().ports[1].rate).toEqual({
    seconds: 0.5,
    bytesPerSec: 609_000_000,
    framesPerSec: 800_000,
    loadPercent: 50,
  });
});

test("the detector's stream is joined whatever its pieces are", () => {
  const stream = Buffer.concat([SUMMARY, PEAKS_AND_SENDERS, BURST]);
  const whole = fed(stream).link();
  for (let first = 4; first < stream.length; first += 4) {
    // Starting at `first` makes the middle piece empty once per round, which must change nothing.
    for (let second = first; second < stream.length; second += 4) {
      const reader = fed(
        section(DETECTOR, stream.subarray(0, first)),
        section(DETECTOR, stream.subarray(first, second)),
        section(DETECTOR, stream.subarray(second)),
      );
      expect(reader.link()).toEqual(whole);
      expect(reader.mbAcc.length).toBe(0);
    }
  }
});

test.each([
  ["wrong", words(0xdeadbeef)],
  ["missing", words()],
])("a word that is %s costs its own block and no other", (_what, word) => {
  const blocks = Buffer.concat([SUMMARY, PEAKS_AND_SENDERS, SUMMARY]);
  for (let at = 0; at < SUMMARY.length + PEAKS_AND_SENDERS.length; at += 4) {
    // The original word is always left out, so an empty `word` shortens the block by four bytes. A
    // summary that lacks a payload word still claims 136 bytes; its last word is then read from
    // the next block's type, 6, and does not match.
    const damaged = Buffer.concat([blocks.subarray(0, at), word, blocks.subarray(at + 4)]);
    // The search starts over with the next piece.
    const [one, two] = fed(section(DETECTOR, damaged), section(DETECTOR, BURST)).ports;
    expect(one.nBursts, `at ${at}`).toBe(1);
    // Damage to the first summary must spare the sender table behind it; damage to the table's
    // block must spare both summaries.
    if (at < SUMMARY.length) expect(two.sources, `at ${at}`).not.toBe(null);
    else expect(two.nSeconds, `at ${at}`).toBe(2);
  }
});

test("only a block's shape brings the stream back", () => {
  const front = SUMMARY.subarray(0, 40);
  const middle = SUMMARY.subarray(40, 80);
  const back = SUMMARY.subarray(80);

  // The mark on the middle piece throws away the kept front, so the first summary can't be
  // completed and only the whole one behind it counts.
  const lost = fed(
    section(DETECTOR, front),
    section(DETECTOR, middle, LOST),
    section(DETECTOR, Buffer.concat([back, SUMMARY])),
  );
  expect(lost.ports[1].nSeconds).toBe(1);
  // Bytes skipped while the reader is still searching are no fault; only losing a place it already
  // had is one.
  expect([lost.mbResyncs, ...faults(lost)]).toEqual([0, 0, 0]);

  const marked = fed(
    section(DETECTOR, middle, LOST | BEGINS_A_BLOCK),
    section(DETECTOR, back, BEGINS_A_BLOCK),
  );
  expect(marked.mbSync).toBe(false);

  // Type, length and interface fit, but the last word is 77 and not 36, so the search has to go on
  // to the summary.
  const lookalike = words(6, 36, 6, 0, 0, 0, 0, 0, 77);
  expect(fed(section(DETECTOR, Buffer.concat([lookalike, SUMMARY]))).ports[1].nSeconds).toBe(1);

  const broken = fed(section(DETECTOR, SUMMARY), section(DETECTOR, words(9, 9, 9)));
  expect([broken.mbSync, broken.mbResyncs, ...faults(broken)]).toEqual([false, 1, 1, 0]);
});

test("a malformed run keeps the blocks in front of the fault", () => {
  const bad = Buffer.from(STATISTICS);
  // 102 is not a multiple of four. The run ends there, and the good statistics block behind it is
  // not read.
  bad.writeUInt32LE(102, 4);
  const reader = fed(Buffer.concat([STATISTICS, SUMMARY, bad, STATISTICS]));
  expect([reader.ports[1].nStats, reader.ports[1].nSeconds, ...faults(reader)]).toEqual([
    1, 1, 1, 0,
  ]);
  // The last block claims 104 bytes and 90 are left. A run is not continued by the next feed, so
  // this is a fault at once.
  const cut = fed(Buffer.concat([words(0x0a0d0d0a, 12, 12), STATISTICS.subarray(0, 90)]));
  expect([cut.ports[1].nStats, ...faults(cut)]).toEqual([0, 1, 0]);
});

/** The block with some of its bytes written over. */
function altered(block: Buffer, at: number, ...bytes: number[]): Buffer {
  // Copied first, since the fixtures are shared by all tests.
  const copy = Buffer.from(block);
  copy.set(bytes, at);
  return copy;
}

// The offsets in the statistics block: 100 is the closing length, 96 the end of the options, 46
// the length of the figures' option, 52 their kind and 53 their port, counted from zero.
test.each([
  ["its last word does not repeat its length", altered(STATISTICS, 100, 0x6c)],
  ["its option list has no end", altered(STATISTICS, 96, 1)],
  ["an option runs past its end", altered(STATISTICS, 46, 0x80)],
  ["its figures are of another kind", altered(STATISTICS, 52, 6)],
  ["it names a third port", altered(STATISTICS, 53, 2)],
])("nothing is kept of a statistics block when %s", (_why, block) => {
  const reader = fed(block);
  expect([reader.ports[0].nStats, reader.ports[1].nStats, ...faults(reader)]).toEqual([0, 0, 1, 0]);
});

test("the longer statistics layout keeps its last two words", () => {
  const longer = Buffer.concat([
    altered(STATISTICS, 4, 0x78).subarray(0, 88),
    words(1, 2, 3, 4, 8, 9, 0, 0x78),
  ]);
  // The option grows from 48 to 64 bytes, which takes in the words up to 8 and 9; the 0 behind
  // them ends the options.
  longer.writeUInt16LE(0x40, 46);
  const { now, bad } = fed(longer).ports[1];
  expect([now?.filtered, now?.mbBlocks, now?.mbDropped, bad]).toEqual([6, 8, 9, 0]);
});

test("detector figures in front of a fault are kept", () => {
  // Offset 152 holds the end of the options, so both figures have been read by the time the fault
  // shows.
  const endless = fed(altered(PEAKS_AND_SENDERS, 152, 1));
  expect(endless.ports[1].sources?.live).toBe(1);
  expect(faults(endless)).toEqual([1, 0]);

  // An unknown kind counts against the pipe that the record names, whereas an unknown pipe, 7
  // below, counts nowhere.
  expect(faults(fed(altered(PEAKS_AND_SENDERS, 36, 9)))).toEqual([0, 1]);
  const short = fed(altered(SUMMARY, 30, 0x5d));
  expect([short.ports[1].nSeconds, ...faults(short)]).toEqual([0, 0, 1]);
  expect(faults(fed(altered(PEAKS_AND_SENDERS, 37, 7)))).toEqual([0, 0]);
  // Byte 88 opens the sender's entry. With 2 in place of 4 the entry is a multi one, and its
  // address reads as blank although the bytes are still there.
  expect(fed(altered(PEAKS_AND_SENDERS, 88, 2)).ports[1].sources?.entries[0]).toMatchObject({
    multi: true,
    ip: "",
  });
});

test("what nobody takes stays bounded", () => {
  const reader = new StreamLink();
  // Zeros never look like a block, so the search keeps them. The 129th piece passes 128 KiB and
  // cuts the rest back to 64 KiB.
  for (let i = 0; i < 140; i++) reader.feed(section(DETECTOR, Buffer.alloc(1024)));
  expect(reader.mbAcc.length).toBeLessThanOrEqual(128 * 1024);
  reader.feed(section(DETECTOR, Buffer.alloc(140 * 1024), LOST));
  expect(reader.mbAcc.length).toBe(64 * 1024);

  for (let i = 0; i < 100; i++) reader.feed(Buffer.concat([SUMMARY, PEAKS_AND_SENDERS, BURST]));
  const [one, two] = reader.ports;
  expect([two.summaries.length, two.tables.length, one.bursts.length]).toEqual([16, 8, 64]);
  // The counters go on past what the lists keep.
  expect([two.nSeconds, one.nBursts]).toEqual([100, 100]);
});

test("the Link Scope's bytes are kept until they are taken", () => {
  const reader = new StreamLink();
  expect(reader.takeEye()).toEqual({ data: Buffer.alloc(0), gap: false });

  reader.feed(section(EYE, words(1)));
  reader.feed(section(EYE, words(2), LOST));
  reader.feed(Buffer.concat([section(EYE, words(3)), section(7, words(4))]));
  // The loss mark dropped the 1. The piece of stream 7 is counted as a section, but its bytes go
  // nowhere.
  expect(reader.takeEye()).toEqual({ data: words(2, 3), gap: true });
  expect(reader.takeEye().gap).toBe(false);
  expect(reader.sections).toBe(4);

  for (let i = 0; i < 20; i++) reader.feed(section(EYE, Buffer.alloc(256 * 1024, i)));
  const { data, gap } = reader.takeEye();
  // 4 MiB holds 16 of the 20 pieces, so those filled with 0 to 3 are gone.
  expect([data.length, data[0], data.at(-1), gap]).toEqual([4 * 1024 * 1024, 4, 19, false]);

  const padded = section(EYE, words(1, 2));
  // The record now names 4 bytes but carries 8, so it is refused whole and `sections` stays at 4 +
  // 20.
  padded.writeUInt32LE(4, 16);
  reader.feed(padded);
  expect([reader.takeEye().data.length, reader.sections, ...faults(reader)]).toEqual([0, 24, 1, 0]);
});
