/** Generated-traffic rounds: every frame sent has to cross the cable, be counted and be captured. */

import { setTimeout as sleep } from "node:timers/promises";
import type { PortIndex } from "../../core/shared/ports.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import { counted, droppedByDriver, readCounters, settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import { loadFrames, startSending } from "./generator.ts";
import { leftForOthers, missCable } from "./links.ts";
import { atSpeed, type Speed } from "./speed.ts";
import {
  ARMED_MS,
  arm,
  type Drained,
  drain,
  HOST_LATE,
  NO_LOOPBACK,
  readStream,
  whileCapturing,
} from "./stream.ts";
import type { TestRun } from "./testrun.ts";
import { num } from "./text.ts";
import { reportCapture, reportCounters } from "./trafficreport.ts";

/**
 * What one round sends and how. The fields that may be left out get their defaults where tTraffic
 * takes the round apart.
 */
interface Round {
  readonly speed: Speed;
  readonly outPort?: PortIndex;
  readonly setId?: string;
  /** At most so many frames: only whole cycles of the set are sent. */
  readonly count?: number;
  /** The capture is armed while the frames already flow. */
  readonly armLate?: boolean;
}

/**
 * Loads a frame set, reads the counters, sends while capturing, reads the counters again and hands
 * both views to the reports. The order matters: the counters and the driver's drops are
 * differences, so their first reading has to come before the first frame. A round armed late
 * cannot know which frames it should have seen, so it is judged by whether the stream starts.
 */
export async function tTraffic(
  test: SelfTest,
  r: TestRun,
  { speed, outPort = 0, setId = "standard", count = 20_000, armLate = false }: Round,
): Promise<void> {
  if (!test.loopback) return r.skip(NO_LOOPBACK);
  if (!(await atSpeed(test, r, speed))) return;
  const loaded = loadFrames(test, r, { setId, outPort });
  if (!loaded) return;

  const { templates, tag } = loaded;
  // A count of 20,000 with 3 templates gives 6,666 cycles and 19,998 frames. A count smaller than
  // the set still sends one whole cycle.
  const cycles = Math.max(1, Math.floor(count / templates.length));
  const total = cycles * templates.length;
  // The templates come without their frame check sequence, which adds 4 bytes on the wire: 60
  // becomes 64.
  const lengths = templates.map(({ length }) => length + 4).join("/");
  r.note(
    wording("frame set"),
    `${setId} - ${templates.length} frames of ${lengths} bytes on the wire`,
  );

  const before = readCounters(test);
  const lateBefore = droppedByDriver(test);
  // Armed among flowing frames, the capture begins anywhere in the cycle.
  const check = new PcapngCheck(armLate ? [] : templates, { bare: true, tag });
  const sent = await sendAndCapture(test, r, check, { total, armLate });
  const after = await settledCounters(test);
  // Only what was dropped during this round, since the counter may already stand above zero.
  const late = droppedByDriver(test) - lateBefore;

  const { firstAt, lastAt, stalledAt, status } = sent;
  const found = check.result();
  const { packets } = found;
  r.note(
    wording("frames requested"),
    `${num(total)} - ${num(cycles)} whole cycles of ${templates.length} frames, so the cycle check has something to say`,
  );
  r.note(wording("frames sent"), status ? num(status.sent) : "?");
  // Frames that leave port 0 arrive at port b, and the other way round. If either reading of the
  // counters failed, this is null and not a number.
  const arrived = before && after && counted(before, after)[outPort === 0 ? "b" : "a"].valid;
  const first = { sent: total, arrived, captured: packets, foreign: found.foreign };
  // Decided before the checks on delivery, because the return leaves them all out. The generator
  // must have reported the full total, so one that stopped early is still reported as a fault of
  // its own.
  if (leftForOthers(test, first) && status?.sent === total) return missCable(test, r, outPort);
  if (stalledAt !== null) {
    r.check(
      wording("the generator kept going"),
      false,
      `it stopped after ${num(stalledAt)} frames and never finished - this link cannot carry frames of this size`,
    );
  }
  r.check(
    wording("the generator sent every frame asked for"),
    status?.sent === total,
    status ? `${status.sent} of ${total}` : wording("the generator did not report"),
  );
  reportCapture(test, r, found, {
    outPort,
    expect: armLate ? null : total,
    firstAt,
    late,
    elapsed: lastAt - sent.readingAt,
  });
  // Bytes and odd sizes are known for one cycle and multiplied, which is exact only because whole
  // cycles are sent.
  reportCounters(r, before, after, {
    outPort,
    count: total,
    bytes: cycles * templates.reduce((sum, { length }) => sum + length, 0),
    undersize: cycles * loaded.undersize,
    oversize: cycles * loaded.oversize,
    // The unit hands over the last frames late. Their stamps are true.
    elapsed: packets === total ? found.tsSpanNs / 1e6 : lastAt - sent.sendingAt,
    exact: !armLate,
  });

  if (armLate) {
    // Drops by the driver excuse the round only while every check has passed. A fault found before
    // stays a failure, even if the computer was late as well.
    if (late > 0 && !r.failed) return r.skip(HOST_LATE);
    r.headline(
      firstAt === null
        ? "no data came after arming"
        : `${num(packets)} packets captured, first data after ${firstAt} ms`,
    );
    r.checkOr(
      wording("the stream started"),
      firstAt !== null,
      wording("nothing came back at all - the ring is wedged, not just slow"),
    );
    r.note(
      wording("silence after arming"),
      firstAt === null ? wording("never started") : `${firstAt} ms`,
    );
  } else {
    // With 19,999 of 20,000 captured the headline ends in "1 lost".
    const lost = packets === total ? "none lost" : `${num(total - packets)} lost`;
    r.headline(`${num(packets)}/${num(total)} valid packets, ${lost}`);
  }
}

/** By then the unit has handed over the buffer that the last frames filled in part. */
const TAIL_MS = 1400;
/**
 * Traffic runs this long before the capture is armed, so that arming meets a stream already under
 * way.
 */
const FLOWING_MS = 300;

/**
 * Both times are milliseconds of performance.now, so they can be subtracted from the times that
 * drain gives.
 */
interface Sent extends Drained {
  readonly sendingAt: number;
  readonly readingAt: number;
  readonly status: ReturnType<typeof device.pktgenStatus>;
}

/**
 * Both branches start the same traffic and differ only in whether the capture or the sender comes
 * first. Everything runs inside whileCapturing, and the blocks of the main drain and of the tail
 * go into the same check.
 */
function sendAndCapture(
  test: SelfTest,
  r: TestRun,
  check: PcapngCheck,
  { total, armLate }: { total: number; armLate: boolean },
): Promise<Sent> {
  return whileCapturing(test, async () => {
    let sendingAt = 0;
    // The time is taken just before the start, inside the function, because the two branches send
    // at different moments.
    const send = () => {
      sendingAt = performance.now();
      startSending(test, total);
    };
    if (armLate) {
      send();
      await sleep(FLOWING_MS);
      await arm(test, r, wording("the capture arms while traffic flows"));
    } else {
      // The wait between arming and sending gives the capture time to be ready. Sent at once, the
      // first frames could be gone before it begins, and the round would count them as lost.
      await arm(test, r);
      await sleep(ARMED_MS);
      send();
    }
    const readingAt = performance.now();
    const drained = await drain(test, check);
    const status = device.pktgenStatus(test.dev, 0);
    // The tail is timed from the end of the drain. Its blocks still count as captured, but they do
    // not move the drain's lastAt, which is why a complete capture is timed by its stamps instead.
    const end = performance.now() + TAIL_MS;
    await readStream(
      test,
      (chunk) => check.push(chunk),
      () => performance.now() < end,
    );
    return { ...drained, sendingAt, readingAt, status };
  });
}

/** The capture has to start among frames that already fill the unit's ring. */
export const tArmedLate = (test: SelfTest, r: TestRun): Promise<void> =>
  tTraffic(test, r, { speed: test.topSpeed, count: 400_000, armLate: true });
