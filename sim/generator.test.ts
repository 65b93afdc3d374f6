/*
 * Drives the packet generator of one simulated unit and checks it from two sides: what the engine
 * says it sent, and what the other unit counted or the wire recorded. A test usually loads a table
 * of frames, perhaps sets a profile, starts a run and then waits or polls the status. Before each
 * test the engine is stopped and its route, profile and function bit are set to known values.
 * Other settings, such as the bitstream version, the stall and the PPS mode, last beyond a test,
 * so the tests that change them set them back.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, beforeEach, describe, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { sentFrames } from "./framefiles.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  // The capturing unit's own traffic is switched off before it is plugged in, so that its counters
  // grow by the generator's frames alone.
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "none");
  simPlug();
  await until(() => capture.deviceIds().length === 5);
  await until(
    () => capture.linkStatus(handleOf("tap"))?.sfp?.every((port) => port.linkUp) ?? false,
  );
});

const row = (length: number, more: Partial<capture.GeneratorDescriptor> = {}) => ({
  data: Buffer.alloc(length, 0xaa),
  ...more,
});

/**
 * The profile that the others are spread from; a test names only the fields it changes.
 */
const OFF = {
  mode: 0,
  stepEighths: 8,
  jitterWords: 0,
  minWords: 0,
  maxWords: 0,
  rateDomain: 0,
  frameBytes: 0,
  oscillate: 0,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 1,
  jitterRunHi: 1,
};

let gen: number;
beforeEach(() => {
  gen = handleOf("gen");
  capture.pktgenStop(gen);
  capture.pktgenRoute(gen, 1);
  capture.pktgenProfileSet(gen, OFF);
  // Without this function bit a started engine sends nothing, as a test below shows.
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0x04));
});

/** The far ports' valid frames, invalid frames and bytes, each port's own. */
function arrived(): number[] {
  const state = capture.statistics(handleOf("tap"));
  return (state?.counters ?? []).slice(2, 15);
}

describe("the table", () => {
  test.each([
    ["no bytes", row(0)],
    ["too long", row(16384)],
    ["an odd offset", row(60, { srcMode: 1, srcOffset: 27 })],
    ["a field past the end", row(60, { dportMode: 1, dportOffset: 60 })],
  ])("refuses a row with %s", (_, frame) => {
    // The field at 60 begins just behind the last byte of its row, which is byte 59.
    expect(capture.pktgenLoad(gen, [frame], true)).toBe(false);
  });

  test("holds 255 rows and 16 KiB", () => {
    const rows = (count: number, length: number) =>
      Array.from({ length: count }, () => row(length));
    // 255 rows of 60 bytes take 15300 bytes and 256 take 15360. Both are below 16384, so it is the
    // number of rows that refuses the second table.
    expect(capture.pktgenLoad(gen, rows(255, 60), true)).toBe(true);
    expect(capture.pktgenLoad(gen, rows(256, 60), true)).toBe(false);
    // Two rows of 8192 fill the 16384 bytes exactly; two of 8193 need 16386 and are refused.
    expect(capture.pktgenLoad(gen, rows(2, 8192), true)).toBe(true);
    expect(capture.pktgenLoad(gen, rows(2, 8193), true)).toBe(false);
  });
});

test("an exact number of frames leaves, and the far port counts them", async () => {
  // The counters run on from test to test, so only their growth tells anything.
  const before = arrived();
  // The rows leave in turn, so 3000 frames are 1000 rounds: 2000 valid frames and 1000 with a bad
  // FCS.
  capture.pktgenLoad(gen, [row(60), row(1514), row(100, { badFcs: true })], true);
  expect(capture.pktgenStart(gen, 1, 3000)).toBe(true);
  await until(() => capture.pktgenStatus(gen)?.running === false);
  expect(capture.pktgenStatus(gen)).toEqual({ running: false, sent: 3000 });
  // The counters are renewed once a second; a shorter wait could read them before the last frames
  // are in.
  await sleep(1200);
  const grown = arrived().map((count, i) => count - (before[i] ?? 0));
  // The byte counters grow as well, so the two numbers only have to be among those that changed.
  expect(grown.filter((count) => count !== 0)).toEqual(expect.arrayContaining([2000, 1000]));
});

test("frames leave at the pace of the engine and of its profile", async () => {
  // The count is taken at some moment between the two times, and nobody knows which.
  const look = () => {
    const from = performance.now();
    const sent = capture.pktgenStatus(gen)?.sent ?? 0;
    return { from, sent, to: performance.now() };
  };
  /** In frames a second. A busy machine may hold this process up around each look. */
  const expectRate = async (rate: number) => {
    capture.pktgenStart(gen, 1, 0);
    const first = look();
    await sleep(200);
    const last = look();
    const sent = last.sent - first.sent;
    // The upper bound takes the longest time that can lie between the two counts, the lower one
    // the shortest. A delay around a look widens the range and does not fail the test.
    expect(sent).toBeLessThanOrEqual((1.05 * rate * (last.to - first.from)) / 1000);
    expect(sent).toBeGreaterThanOrEqual((0.95 * rate * (last.from - first.to)) / 1000);
  };
  capture.pktgenLoad(gen, [row(60)], true);
  // The link carries 1.25e9 bytes a second, and a frame takes 88 of them: 60, the FCS, 8 of
  // preamble and a gap of 16.
  await expectRate(14_204_545);
  // A quarter of the link, held exactly by swinging between whole words.
  const share = { ...OFF, mode: 4, minWords: 8, maxWords: 8, rateDomain: 1, frameBytes: 72 };
  expect(capture.pktgenProfileSet(gen, { ...share, oscillate: 1 })).toBe(true);
  // With the shortest gap of 12 a frame takes 72 + 12 = 84 bytes. Four times that is 336, or about
  // 3.72 million frames a second.
  await expectRate(1.25e9 / 336);
  // Half of it, with a jitter that would take more from the gaps than they have.
  const half = { ...share, minWords: 4, maxWords: 4, oscillate: 1 };
  expect(capture.pktgenProfileSet(gen, { ...half, jitterWords: 30 })).toBe(true);
  // Half the link would be 1.25e9 / 168, about 7.44 million. Gaps cannot shrink below their
  // minimum while they can still grow, so the jitter makes them longer on average and the rate
  // falls.
  await expectRate(6_390_000);
  // The pause lets nothing out, and came with a late build.
  expect(capture.pktgenProfileSet(gen, { ...share, minWords: 64, maxWords: 64 })).toBe(true);
  // At a rate of 0 both bounds are 0, so not a single frame may leave between the looks.
  await expectRate(0);
  simSet("gen", "fpga", 495);
  expect(capture.pktgenProfileSet(gen, { ...share, minWords: 64, maxWords: 64 })).toBe(false);
  // Later tests need the newer bitstream again.
  simSet("gen", "fpga", 496);
});

test("nothing leaves before the function bit is up, nor when it is down again", async () => {
  capture.pktgenLoad(gen, [row(60)], true);
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0));
  expect(capture.pktgenStart(gen, 1, 0)).toBe(true);
  await sleep(20);
  // A run without the bit counts as running although it sends nothing, so the status alone does
  // not show that frames leave.
  expect(capture.pktgenStatus(gen)).toEqual({ running: true, sent: 0 });
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0x04));
  await sleep(20);
  expect(capture.pktgenStatus(gen)?.sent).toBeGreaterThan(0);
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0));
  // Clearing the bit ends the run, where a run started without it merely waits.
  expect(capture.pktgenStatus(gen)?.running).toBe(false);
});

// In ones' complement 0 and 0xffff are the same sum, so 65536 ports give only 65535 checksums. TCP
// never shows 0xffff, because the sum over these bytes is never zero; UDP sends 0xffff in place of
// 0.
test.each([
  ["TCP", 6, 50, 0xffff],
  ["UDP", 17, 40, 0], // it would say that there is none
])(
  "a %s checksum that follows a port takes every value but one",
  async (_, protocol, at, never) => {
    const data = Buffer.alloc(60);
    data.set([0x08, 0x00, 0x45], 12);
    data[23] = protocol;
    data.writeUInt16BE(0x1234, at);
    capture.pktgenLoad(gen, [{ data, sportMode: 1, sportOffset: 34, ck2Offset: at }], true);
    // Empties the record of sent frames, which would otherwise still hold those of earlier tests.
    sentFrames("gen", 0);
    // One frame for each value of the 16-bit port.
    capture.pktgenStart(gen, 1, 0x10000);
    await until(() => capture.pktgenStatus(gen)?.running === false);
    const seen = new Set(
      sentFrames("gen", 0).map(({ bytes }) => Buffer.from(bytes).readUInt16BE(at)),
    );
    expect([seen.size, seen.has(never)]).toEqual([0xffff, false]);
  },
);

test("a stalled engine hangs on the first long frame", async () => {
  simSet("gen", "gen.stall", 1000);
  capture.pktgenLoad(gen, [row(60), row(60), row(1200)], true);
  capture.pktgenStart(gen, 1, 300);
  await sleep(20);
  // The two short frames got out; the one of 1200 bytes is over the limit of 1000 and holds the
  // engine, which still counts as running.
  expect(capture.pktgenStatus(gen)).toEqual({ running: true, sent: 2 });
  simSet("gen", "gen.stall", 0);
});

test("runs begin with the second of a PPS", async () => {
  expect(capture.pktgenPpsSet(gen, true, 0)).toBe(true);
  expect(capture.pktgenPps(gen)).toMatchObject({ enabled: true, aligned: false });
  capture.pktgenLoad(gen, [row(60), row(60)], true);
  capture.pktgenStart(gen, 1, 0);
  await until(() => (capture.pktgenPps(gen)?.taken ?? 0) === 2, 6000);
  expect(capture.pktgenPps(gen)).toMatchObject({ aligned: true, missed: 0 });
  // Each second taken plays the table once: two runs of two rows make four frames.
  expect(capture.pktgenStatus(gen)?.sent).toBe(4);
  // The setup before each test leaves the PPS mode alone, so it is switched off here.
  capture.pktgenPpsSet(gen, false, 0);
});

test("the capture image has no generator", () => {
  const tap = handleOf("tap");
  expect(capture.pktgenLoad(tap, [row(60)], true)).toBe(false);
  // This image reports a running engine with nothing sent, though none was started, so a refused
  // load is the better sign that there is no generator.
  expect(capture.pktgenStatus(tap)).toEqual({ running: true, sent: 0 });
});

// Source, destination, header checksum and transport checksum, counted from the start of the
// frame. For UDP over IPv4 the last is 14 + 20 + 6 = 40; a VLAN tag moves everything by 4. For
// IPv6 the addresses point at their last four bytes, 14 + 8 + 12 = 34, and 0 stands for the header
// checksum it does not have.
test.each([
  ["IPv4 and UDP", "0800 45 0000300000000040 11", 14, [26, 30, 24, 40]],
  ["IPv4 and TCP under a VLAN tag", "8100000a 0800 45 0000300000000040 06", 18, [30, 34, 28, 54]],
  ["IPv6 and UDP", "86dd 60 0000000010 11", 14, [34, 50, 0, 60]],
  ["ARP", "0806 0001", 14, null],
])("finds the addresses and checksums of %s", (_, header, __, offsets) => {
  const frame = Buffer.alloc(100);
  // The spaces have to go, because decoding hex stops at the first character that is not a digit.
  // The header starts at 12, behind the two MAC addresses.
  Buffer.from(header.replaceAll(" ", ""), "hex").copy(frame, 12);
  const layout = capture.pktgenLayout(frame);
  // The comparison relies on the order of the layout's properties; a null layout passes through as
  // null.
  expect(layout && Object.values(layout)).toEqual(offsets);
});
