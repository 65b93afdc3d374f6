/*
 * Feeds small captures made by `pcapngWrite` to `PcapngCheck` and compares the whole verdict:
 * framing, order of frames, checksums, round tags and times. Most go through `checked`, which cuts
 * a stream into chunks and returns the result; streams are bare, without the file's opening
 * blocks, unless a case says otherwise. Damage is done by overwriting single words or bytes at
 * known offsets.
 */
import { expect, it } from "vitest";
import { roundTag } from "./frames.ts";
import { type CheckOptions, PcapngCheck } from "./pcapngcheck.ts";
import { crc32, pcapngWrite } from "./pktgen.ts";

const NOW = 1_798_606_800_123_456_789n;
/**
 * Fills each frame with its own length as the byte value, so frames of different length differ in
 * content too.
 */
const frame = (length: number) => Buffer.alloc(length, length);
const [A, B, C] = [frame(60), frame(64), frame(100)];

function withFcs(data: Buffer, flip = 0): Buffer {
  const fcs = Buffer.alloc(4);
  // `flip` spoils the checksum: 1 inverts its lowest bit. XOR yields a signed number, which
  // `writeUInt32LE` would refuse when negative, hence the shift.
  fcs.writeUInt32LE((crc32(data) ^ flip) >>> 0);
  return Buffer.concat([data, fcs]);
}

/** A capture file, each packet a microsecond after the one before or at a time of its own. */
const file = (frames: readonly Buffer[], times: readonly number[] = []) =>
  pcapngWrite(frames.map((data, i) => ({ data, tsNs: NOW + BigInt(times[i] ?? i * 1000) })));

/**
 * A capture of no packets consists of just the blocks that open a file.
 */
const FILE_HEAD = file([]).length;

/** What a unit's memory capture hands over of it. */
const bare = (...made: Parameters<typeof file>) => file(...made).subarray(FILE_HEAD);

interface Feeding extends CheckOptions {
  frames?: readonly Buffer[];
  /** The length of each chunk. */
  step?: number;
}

function checked(stream: Buffer, { frames = [], step = stream.length, ...options }: Feeding = {}) {
  const check = new PcapngCheck(frames, { bare: true, ...options });
  for (let at = 0; at < stream.length; at += step) check.push(stream.subarray(at, at + step));
  return check.result();
}

it("reads the same wherever the stream is cut", () => {
  const stream = bare([A, B, C, A, B, C].map((data) => withFcs(data)));
  const frames = [A, B, C];
  const whole = checked(stream, { frames });
  expect(whole).toMatchObject({ blocks: 6, packets: 6, matched: 6, errors: 0, trailing: 0 });
  // A step of 1 cuts between all bytes, so every field of a block arrives split at some point.
  for (const step of [1, 7, 11, 12, 13, 100, 131]) {
    expect(checked(stream, { frames, step })).toEqual(whole);
  }
  // The last block holds C and its checksum, 104 bytes, within 32 of framing. Five bytes short of
  // 136, it is left over as 131 and not counted as a packet.
  expect(checked(stream.subarray(0, -5))).toMatchObject({ packets: 5, trailing: 131 });
});

/** The stream with one of its words changed. */
function changed(stream: Buffer, at: number, value: number): Buffer {
  // The table's cases share `two` and `whole`, so the change goes into a copy.
  const copy = Buffer.from(stream);
  copy.writeUInt32LE(value, at);
  return copy;
}

const two = bare([A, A]);
/**
 * A block of 60 bytes takes 92 with its framing, so the second starts at byte 92.
 */
const SECOND = two.length / 2;
const whole = file([A]);

// In a packet block the length stands at offset 4, the captured length at 20, the original at 24,
// and the length again in the last word. Problems count blocks from 0 but packets from 1: the
// second block is "block 1" and carries "packet 2". With a step of 95, the first chunk ends three
// bytes into the damaged block, so its header arrives in two parts.
it.each<[problem: string, stream: Buffer, feeding?: Feeding]>([
  ["block framing lost at byte 92 (type 0x6, length 30)", changed(two, SECOND + 4, 30)],
  ["block framing lost at byte 92 (type 0x6, length 8)", changed(two, SECOND + 4, 8), { step: 95 }],
  ["block framing lost at byte 92 (type 0x6, length 1048580)", changed(two, SECOND + 4, 1048580)],
  ["block 1: trailing length 96 != 92", changed(two, two.length - 4, 96)],
  ["packet 1: capture length 60 > original 59", changed(two, 24, 59)],
  ["packet 1: sliced (60 of 64) - nothing asked for slicing", changed(two, 24, 64)],
  ["packet 2: capture length 0 does not fit its block", changed(two, SECOND + 20, 0)],
  ["simple packet block in a device capture", changed(two, 0, 3)],
  ["interface description before any section header", whole.subarray(28), { bare: false }],
  ["section header byte-order magic is not 0x1a2b3c4d", changed(whole, 8, 7), { bare: false }],
  ["packet on interface 0, which was never described", bare([A]), { bare: false }],
])("finds: %s", (problem, stream, feeding) => {
  expect(checked(stream, feeding)).toMatchObject({ errors: 1, problems: [problem], trailing: 0 });
});

it("begins anew with the chunk behind lost framing, and keeps the first findings", () => {
  const lost = changed(bare([A]), 4, 30);
  const check = new PcapngCheck([], { bare: true });
  // 21 losses are one more than the list of problems holds: all are counted, but the last is not
  // described.
  for (let i = 0; i < 21; i++) check.push(lost);
  check.push(bare([A]));
  const { packets, errors, problems } = check.result();
  expect([packets, errors, problems.length]).toEqual([1, 21, 20]);
  // The twentieth loss lies at 19 × 92 = byte 1748, so positions keep counting through chunks that
  // were given up. The closing space stops a longer number from matching.
  expect(problems[19]).toContain(`at byte ${19 * lost.length} `);
});

it("tells a lost frame from an altered one by what comes next", () => {
  const found = (...sent: Buffer[]) => checked(bare(sent), { frames: [A, B, C] });
  // After the second A, C arrives where B was due. C matches a later template, so one frame is
  // reported lost and the order goes on from C.
  expect(found(A, B, C, A, C, A)).toMatchObject({
    matched: 5,
    mismatched: 1,
    problems: ["packet 5: 1 frame(s) missing before it (expected template 1, got 2)"],
  });
  // B and C come before the first A and count as leading. The altered B, one byte zeroed, matches
  // nothing, yet still takes its place in the order, so the C behind it matches.
  expect(found(B, C, A, frame(64).fill(0, 10, 11), C)).toMatchObject({
    leading: 2,
    matched: 2,
    mismatched: 1,
    problems: ["packet 4: content does not match any template (64 bytes, expected 64)"],
  });
});

it("checks the checksum that a unit leaves on its frames", () => {
  const found = (...sent: Buffer[]) => checked(bare(sent), { frames: [A, B] });
  // The second checksum is wrong but the frame's content is right: it still matches, and shows in
  // `fcsBad` and not in `errors`.
  expect(found(withFcs(A), withFcs(B, 1), withFcs(A))).toMatchObject({
    fcsKept: true,
    matched: 3,
    fcsBad: 1,
    errors: 0,
  });
  expect(found(A, B)).toMatchObject({ fcsKept: false, matched: 2, fcsBad: 0 });
  // A lone leading frame leaves it undecided whether checksums are kept, hence null and not false.
  expect(found(B)).toMatchObject({ fcsKept: null, leading: 1 });
});

it("sets aside what an earlier round left", () => {
  const sent = [6, 7, 7].map((round) => Buffer.concat([roundTag(round), A]));
  expect(checked(bare(sent), { tag: roundTag(7) })).toMatchObject({
    blocks: 3,
    packets: 2,
    foreign: 1,
    foreignBytes: 65,
  });
});

const MS = 1e6;

it("judges the times from the second packet on", () => {
  // The first block can carry the head of a capture that ended minutes ago.
  const times = Array.from({ length: 40 }, (_, i) => (i === 0 ? -266e9 : i * 1000));
  // The first gap, from -266 s to 1000 ns, is reported by itself. The span runs from the second
  // packet at 1000 ns to the last at 39,000.
  const steady = {
    openingGapNs: 266e9 + 1000,
    medianGapNs: 1000,
    tsSpanNs: 38_000,
    gapsSampled: 2,
  };
  // Shifts every packet from index `late` on by `by` nanoseconds, which alters a single gap; 40
  // shifts none.
  const found = (late: number, by: number) =>
    checked(
      bare(
        times.map(() => A),
        times.map((at, i) => (i < late ? at : at + by)),
      ),
    );
  expect(found(40, 0)).toMatchObject({ ...steady, maxGapNs: 1000, tsBackwards: 0, tsOutliers: 0 });
  // Index 20 is the 21st packet, and the gap is named after the packet that ends it.
  expect(found(20, 2 * MS)).toMatchObject({
    worstGapAt: 21,
    maxGapNs: 2 * MS + 1000,
    tsOutliers: 1,
  });
  expect(found(20, -5000)).toMatchObject({ tsBackwards: 1, tsOutliers: 0 });
  // Idle by nature: 4 ms are no outlier among gaps of 5 us.
  const slow = times.map((_, i) => i * 5000 + (i > 20 ? 4 * MS : 0));
  // The jump is some 800 times the usual gap here, where the 2 ms above were 2000 times theirs.
  expect(
    checked(
      bare(
        times.map(() => A),
        slow,
      ),
    ).tsOutliers,
  ).toBe(0);
});

it("reads the times of a file as its interfaces say", () => {
  const stream = file([A, A], [0, 999]);
  // Finds the interface's time resolution option, code 9 with a length of 1, and points at its
  // value: 9 stands for units of 10^-9 seconds.
  const resolution = stream.indexOf(Buffer.of(9, 0, 1, 0, 9)) + 4;
  expect(checked(stream, { bare: false }).openingGapNs).toBe(999);
  // The stored times stay 999 units apart, but a unit is now a microsecond. This changes `stream`
  // itself, so the reading in nanoseconds has to come first.
  stream[resolution] = 6;
  expect(checked(stream, { bare: false }).openingGapNs).toBe(999_000);
});
