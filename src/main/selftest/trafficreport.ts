/** What came back of a generated-traffic round, as checks and notes. */

import type { PortIndex } from "../../core/shared/ports.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import type { CheckResult } from "../pcapngcheck.ts";
import { type Bank, counted } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import type { TestRun } from "./testrun.ts";
import { mb, num } from "./text.ts";

/**
 * Nanoseconds in a millisecond. The gaps and spans of the check result are in nanoseconds.
 */
const MS = 1e6;
/**
 * Nanoseconds in a microsecond.
 */
const US = 1000;

interface CaptureRound {
  readonly outPort: PortIndex;
  /** The frames sent, and every one has to be there; null when the capture began among them. */
  readonly expect: number | null;
  /** From the start of the capture to the first data; null when none came. */
  readonly firstAt: number | null;
  /** The frames that the driver had to drop, because nobody came for them in time. */
  readonly late: number;
  /**
   * Milliseconds by the host's clock, shown next to the span of the device's stamps.
   */
  readonly elapsed: number;
}

/**
 * Notes the amounts first and then judges, from the form of the blocks to their content,
 * interfaces and stamps. No check ends the report, so one broken capture can fail several of them.
 * The groups that need a known number of frames or at least two stamps are left out when there is
 * none.
 */
export function reportCapture(
  test: SelfTest,
  r: TestRun,
  found: CheckResult,
  { outPort, expect, firstAt, late, elapsed }: CaptureRound,
): void {
  const { packets, blocks, foreign, leading } = found;
  r.note(wording("captured"), `${mb(found.bytes)} MB in ${num(blocks)} blocks`);
  r.note(wording("packets captured"), num(packets));
  if (foreign > 0) r.note(wording("frames left over from the previous capture"), num(foreign));
  // A first gap up to and including 1 ms is ordinary and gives null. Above that, the text is used
  // twice: in the note and in the detail of the check on a clean start.
  const early = found.openingGapNs > MS ? (found.openingGapNs / MS).toFixed(0) : null;
  if (early) {
    const told = `the first block is stamped ${early} ms before the second`;
    r.note(wording("stale opening block"), told);
  }
  r.note(wording("time to first data"), firstAt === null ? wording("never") : `${firstAt} ms`);
  if (late > 0) r.note(wording("frames dropped by the driver"), num(late));
  // The registers are read only when frames are short, to show where the reader and the rings
  // stood.
  if (expect !== null && packets < expect) noteReader(test, r);

  // A broken stream can name very many problems; three are enough for the detail, while the check
  // itself goes by the full count of errors.
  const firstProblems = found.problems.slice(0, 3).join("; ");
  r.check(wording("every block is well formed"), found.errors === 0, firstProblems);
  r.check(
    wording("no partial block at the end"),
    found.trailing === 0,
    `${found.trailing} bytes left over`,
  );
  // Leftover frames are packet blocks too, but are counted apart from packets, so they have to be
  // added before comparing.
  r.check(
    wording("every block is a packet block"),
    blocks === packets + foreign,
    `${blocks} blocks for ${packets} packets and ${foreign} left over`,
  );
  r.checkOr(
    wording("the capture delivered data"),
    packets > 0,
    wording("the stream stayed silent for the whole run"),
  );

  // Two kinds of leftovers: foreign frames, which packets does not include, and leading ones,
  // which it does. Either kind means that the capture did not start clean.
  const stale = foreign + leading;
  if (stale > 0) r.note(wording("blocks before the run started"), num(stale));
  r.check(
    wording("the capture starts clean"),
    stale === 0,
    `${stale} block(s) left over from the capture before it${early ? `, the first stamped ${early} ms early` : ""}`,
  );
  if (expect !== null) reportCycle(r, found, expect, stale);
  reportInterfaces(test, r, found, outPort);
  r.note(
    wording("frame lengths"),
    found.lengths.map((at) => `${at.length}x${num(at.packets)}`).join(" "),
  );
  // A single packet has no gap to a neighbour and no span.
  if (packets > 1) reportStamps(r, found, elapsed, late > 0);
}

/** A round that began before its first frame knows what has to be there. */
function reportCycle(r: TestRun, found: CheckResult, expect: number, stale: number): void {
  // Blocks left over from before take up places of the new capture, so they count towards the
  // total: 19,990 packets and 10 stale ones satisfy 20,000. That they were there at all is
  // reported by the check on a clean start.
  const { packets, leading, matched, mismatched, fcsKept, fcsBad } = found;
  r.check(
    wording("every frame arrived"),
    packets + stale >= expect,
    `${packets} captured, ${stale} displaced by stale blocks, of ${expect}`,
  );
  r.check(
    wording("no frame was lost inside the cycle"),
    mismatched === 0,
    `${mismatched} frames missing or altered`,
  );
  // Leading packets belong to an earlier run and cannot match, so they are taken off first. With 5
  // leading among 20,000 packets, 19,995 have to match.
  r.check(
    wording("every packet matches the frame that was sent"),
    matched === packets - leading,
    `${matched} of ${packets - leading} matched byte for byte`,
  );
  const kept = wording(fcsKept ? "kept on the frame" : "stripped by the device");
  // Null means that no packet came to tell by. It has to be asked first, because kept would then
  // read as stripped.
  r.note("FCS", fcsKept === null ? wording("no packets") : kept);
  if (fcsKept) r.check(wording("every kept FCS is correct"), fcsBad === 0, `${fcsBad} bad`);
}

/** Which numbers a unit gives its interfaces is its own affair, if each direction has one. */
function reportInterfaces(
  { ifaceSeen }: SelfTest,
  r: TestRun,
  { perInterface }: CheckResult,
  outPort: PortIndex,
): void {
  // The direction tested first finds no number for the other port and only leaves its own. The
  // second one compares. The numbers live in the SelfTest's ifaceSeen, so they outlast the single
  // round.
  const found = perInterface.map(({ iface, packets }) => ({ iface, packets: num(packets) }));
  r.note(wording("capture interface"), found.map((at) => `${at.iface}: ${at.packets}`).join(", "));
  const [only] = perInterface;
  // Without packets there is no interface to judge; that nothing came is already told by another
  // check.
  if (!only) return;
  const isOne = r.check(
    wording("every packet arrived on one interface"),
    perInterface.length === 1,
    perInterface.map((at) => `interface ${at.iface}: ${at.packets}`).join(", "),
  );
  // A direction spread over several interfaces is not recorded, since no single number would stand
  // for it in the comparison.
  if (!isOne) return;
  ifaceSeen[outPort] = only.iface;
  const other = ifaceSeen[outPort === 0 ? 1 : 0];
  if (other === undefined) return;
  r.checkOr(
    wording("the two directions arrive on different interfaces"),
    other !== only.iface,
    `both directions reported interface ${other}`,
  );
}

/**
 * The order of the stamps is judged in every case, the distance between them only when the driver
 * dropped nothing.
 */
function reportStamps(r: TestRun, found: CheckResult, elapsed: number, hasHoles: boolean): void {
  // A median gap of 16,800 ns is shown as 16.8 us.
  const median = (found.medianGapNs / US).toFixed(1);
  const span = `${(found.tsSpanNs / MS).toFixed(1)} ms by the device clock`;
  r.note(wording("capture span"), `${span}, ${Math.round(elapsed)} ms by the host`);
  r.note(
    wording("gap between packets"),
    `${median} us median, ${(found.maxGapNs / MS).toFixed(3)} ms worst`,
  );
  r.check(
    wording("timestamps never go backwards"),
    found.tsBackwards === 0,
    `${found.tsBackwards} out of order`,
  );
  // Dropped frames leave real gaps between the stamps, which would otherwise be taken for bad
  // stamps.
  if (hasHoles) return;
  const worst = `the worst is packet ${found.worstGapAt}, ${(found.maxGapNs / MS).toFixed(1)} ms after the one before it`;
  r.check(
    wording("no packet is stamped far from its neighbours"),
    found.tsOutliers === 0,
    `${found.tsOutliers} outliers; ${worst}, against a ${median} us median`,
  );
}

const READER_STATE = 0x0167;
/**
 * Two bytes after the reader state. Both rings lie here one after the other, so one read fetches
 * them together.
 */
const RINGS = 0x0169;
const RING_BYTES = 10;

/** Tells a reader that no longer empties a full ring from a ring that nobody wrote. */
function noteReader({ dev }: SelfTest, r: TestRun): void {
  // A read without an answer gives no note; the rings are still tried after it.
  const state = device.fpgaPeek(dev, READER_STATE)?.[0];
  if (state !== undefined) r.note(wording("reader state (0x0167)"), `0x${state.toString(16)}`);
  const rings = device.fpgaPeek(dev, RINGS, 2 * RING_BYTES);
  if (!rings) return;
  const bytes = Buffer.from(rings);
  // Ring 1 begins at byte 0 and ring 2 at byte 10 of the 20 read. Only the first six bytes of each
  // are used.
  for (const [pipe, at] of [
    [1, 0],
    [2, RING_BYTES],
  ] as const) {
    // Three 16-bit numbers, low byte first: the bytes 3 and 1 give 259.
    const [used, write, read] = [0, 2, 4].map((offset) => bytes.readUInt16LE(at + offset));
    r.note(`ring pipe ${pipe}`, `used ${used}, write ${write}, read ${read}`);
  }
}

interface CountedRound {
  readonly outPort: PortIndex;
  readonly count: number;
  /** The bytes of all frames without their checksums. */
  readonly bytes: number;
  /** How many of them are under 64 bytes on the wire, and over 1518. */
  readonly undersize: number;
  readonly oversize: number;
  /**
   * Milliseconds; zero is allowed and gives a rate of 0.
   */
  readonly elapsed: number;
  /** Whether each frame has to be accounted for. */
  readonly exact: boolean;
}

/**
 * Bytes of the frame check sequence, which the templates and the bytes of a round leave out.
 */
const FCS = 4;

/** Nothing is said of counters that could not be read. */
export function reportCounters(
  r: TestRun,
  before: Bank | null,
  after: Bank | null,
  { outPort, count, undersize, oversize, elapsed, exact, ...sent }: CountedRound,
): void {
  if (!before || !after) return;
  // The difference between the two readings, so that earlier traffic does not count. The port
  // looked at is the one opposite the sender.
  const { a, b, dropped } = counted(before, after);
  const { valid, crcErrors, bytes, under64, over1518 } = outPort === 0 ? b : a;
  r.note(
    wording("counters on the receiving port"),
    `${num(valid)} valid, ${crcErrors} CRC errors, ${num(bytes)} bytes`,
  );
  if (exact) {
    r.check(wording("the hardware counted every frame"), valid === count, `${valid} of ${count}`);
  }
  r.check(
    wording("no CRC errors on the wire"),
    crcErrors === 0,
    `${crcErrors} frames with a bad FCS`,
  );
  // Unlike the capture, the port's counters also see what flowed before arming, so the odd sizes
  // are checked in a late round too.
  r.check(
    wording("undersized frames counted as expected"),
    under64 === undersize,
    `${under64}, expected ${undersize}`,
  );
  r.check(
    wording("oversized frames counted as expected"),
    over1518 === oversize,
    `${over1518}, expected ${oversize}`,
  );
  if (exact) {
    r.note(wording("hardware drop counter"), num(dropped));
    // Either way of counting is accepted. For 20,000 frames of 60 bytes that is 1,280,000 bytes
    // with the checksums or 1,200,000 without; anything between the two fails.
    const withFcs = sent.bytes + FCS * count;
    r.check(
      wording("the byte counter matches the frames sent"),
      bytes === withFcs || bytes === sent.bytes,
      `${num(bytes)}, expected ${num(withFcs)} with FCS or ${num(sent.bytes)} without`,
    );
  } else {
    // In a late round frames pass before the capture is armed, so the number is told under another
    // name and not judged.
    r.note(wording("frames dropped by the capture path"), num(dropped));
  }
  // Bits over milliseconds times 1000 is megabits per second: 625,000,000 bytes in 1000 ms make
  // 5000 Mb/s.
  const rate = elapsed > 0 ? (bytes * 8) / (elapsed * 1000) : 0;
  r.note(wording("rate"), `${rate.toFixed(0)} Mb/s`);
}
