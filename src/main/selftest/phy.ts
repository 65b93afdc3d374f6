/** Rounds for units that have no frame generator, but copper PHYs that can send by themselves. */

import { setTimeout as sleep } from "node:timers/promises";
import { hasHandle } from "../../core/memcapture.ts";
import { PACKET_HEAD } from "../../core/shared/pcapng.ts";
import { BOTH, type PortIndex } from "../../core/shared/ports.ts";
import { wording } from "../../core/shared/wording.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import type { SelfTest } from "./engine.ts";
import { missCable } from "./links.ts";
import {
  arrivedSince,
  countedSince,
  type PhyCounts,
  phyCounts,
  quietWire,
  stopOthers,
  whileSending,
} from "./phygenerator.ts";
import { atSpeed, type Speed } from "./speed.ts";
import { NO_LOOPBACK, readStream } from "./stream.ts";
import type { TestRun } from "./testrun.ts";
import { num } from "./text.ts";

const SMALL = 64;
const SMALL_MS = 5000;

/** Both ports send to each other, and nothing may be corrupted or dropped. */
export async function tPhyTraffic(test: SelfTest, r: TestRun, speed: Speed): Promise<void> {
  const handle = await prepared(test, r, speed);
  if (handle === null) return;
  const unit = { handle, mac: test.entry.info.mac };
  // Read before the generators start, so the error and drop counts include the start. The rate is
  // taken from the later reading, when both already send, and the start does not lower it.
  const before = phyCounts(handle);
  if (!before) return r.skip(wording("the device did not answer for its statistics"));
  const sent = await whileSending(r, unit, SMALL, async () => {
    const from = { at: performance.now(), counts: phyCounts(handle) };
    await sleep(SMALL_MS);
    // Before the stop, which cuts a frame short: the far port counts that one as damaged.
    return { from, to: { at: performance.now(), counts: phyCounts(handle) } };
  });
  if (!sent) return;
  const { from, to } = sent;
  const [first, last] = [from.counts, to.counts];
  if (!first || !last) return r.skip(wording("the device stopped answering"));

  const seconds = (to.at - from.at) / 1000;
  const { lineMbps } = speed;
  // An upper bound, as the gaps between frames are not counted. At 1000 Mb/s for 5 s it is 5e9 /
  // 512 = 9765625 frames, and a port with about 976563 or more counts as filled.
  const mostFrames = (lineMbps * 1e6 * seconds) / (SMALL * 8);
  const isFilled = (port: PortIndex) => arrivedSince(first, last, port) >= mostFrames / 10;
  // One filled port is enough. Once set, the flag outlasts the round, so a later round in which
  // little arrives is reported as faults of the ports and not as a missing cable.
  if (BOTH.some(isFilled)) test.crossed = true;
  if (!test.crossed) return missCable(test, r, 0);

  for (const port of BOTH) {
    const bytes = countedSince(first, last, port, "bytes");
    reportPort(r, port, before, last, (bytes * 8) / seconds / 1e6);
  }
  r.headline(r.failed ? `errors at ${lineMbps} Mb/s` : `both directions clean at ${lineMbps} Mb/s`);
}

/**
 * The counts run from before the generators started, while the rate was measured by the caller
 * over the shorter window in which both were sending.
 */
function reportPort(
  r: TestRun,
  port: PortIndex,
  before: PhyCounts,
  after: PhyCounts,
  mbps: number,
): void {
  const name = port === 0 ? "port A" : "port B";
  const got = countedSince(before, after, port, "totalValid");
  const crc = countedSince(before, after, port, "crcError");
  const dropped = countedSince(before, after, port, "hardwareDropped");
  r.note(name, `${num(got)} frames in, ${mbps.toFixed(0)} Mb/s`);
  r.checkOr(`${name} receives`, got > 0, wording("nothing arrived"));
  r.check(`${name} has no CRC error`, crc === 0, `${crc} bad frames`);
  const lost = `${num(dropped)} frames dropped by the capture path`;
  r.check(`${name} drops nothing`, dropped === 0, lost);
}

const JUMBO = 10_000;
const ARMS = 3;
const ARM_MS = 2000;
const BETWEEN_MS = 300;

/** The capture has to start again and again while both ports are full. */
export async function tPhyCapture(test: SelfTest, r: TestRun): Promise<void> {
  const handle = await prepared(test, r, test.topSpeed);
  if (handle === null) return;
  const unit = { handle, mac: test.entry.info.mac };
  const before = phyCounts(handle);
  // The generators run through all the arms, so each capture starts into full traffic. The
  // counters are read inside the round, before whileSending stops the ports and cuts frames short.
  const sent = await whileSending(r, unit, JUMBO, async () => {
    const rates: number[] = [];
    for (let arm = 1; arm <= ARMS; arm++) {
      rates.push(await captureOnce(test, r, arm));
      await sleep(BETWEEN_MS);
    }
    return { worst: Math.min(...rates), after: phyCounts(handle) };
  });
  if (!sent) return;
  const { worst, after } = sent;
  // If either reading is missing, the checks for loss and damage are left out and the captures
  // alone decide.
  if (before && after) {
    const both = (field: "hardwareDropped" | "crcError") =>
      countedSince(before, after, 0, field) + countedSince(before, after, 1, field);
    const dropped = both("hardwareDropped");
    const crc = both("crcError");
    r.note(wording("on the wire meanwhile"), `${num(dropped)} dropped, ${num(crc)} CRC errors`);
    const lost = `${num(dropped)} frames dropped`;
    r.check(wording("nothing is dropped across the arms"), dropped === 0, lost);
    r.check(wording("nothing is corrupted"), crc === 0, `${crc} CRC errors`);
  }
  const clean = `${ARMS} captures, worst ${worst.toFixed(0)} Mb/s`;
  r.headline(r.failed ? "the capture path faltered" : clean);
}

/** Bytes on average; the PHYs send frames of 10000. */
const LEAST_JUMBO = 8000;

/** Answers the Mb/s of capture stream. */
async function captureOnce(test: SelfTest, r: TestRun, arm: number): Promise<number> {
  const check = new PcapngCheck([], { bare: true });
  let seconds: number;
  // The stop stands in a finally so that a failed start or read does not leave the capture running
  // into the next arm. An arm that answers false is recorded as a failed check, and the stream is
  // read nevertheless.
  try {
    r.check(`capture ${arm} of ${ARMS} arms`, await test.capOp.memStart());
    const from = performance.now();
    await readStream(
      test,
      (chunk) => check.push(chunk),
      () => performance.now() < from + ARM_MS,
    );
    // The time that really passed is used, since the last read may end after the 2 s. It is taken
    // before the stop, which would otherwise lower the rate.
    seconds = (performance.now() - from) / 1000;
  } finally {
    await test.capOp.memStop();
  }
  const { packets, bytes } = check;
  const mbps = (bytes * 8) / seconds / 1e6;
  // The byte count includes a head for each packet, which is taken off the average. With no
  // packets the length is 0, which avoids a division by zero.
  const length = packets > 0 ? bytes / packets - PACKET_HEAD : 0;
  const lengthText = length.toFixed(0);
  r.note(
    `capture ${arm}`,
    `${num(packets)} frames, ${mbps.toFixed(0)} Mb/s, ${lengthText}-byte frames`,
  );
  r.checkOr(`capture ${arm} delivers frames`, packets > 0, wording("nothing reached the host"));
  // An empty capture passes here, because the check before has already reported it and one cause
  // should not give two faults.
  r.checkOr(
    `capture ${arm} carries jumbo frames`,
    packets === 0 || length > LEAST_JUMBO,
    `average ${lengthText} bytes, expected about ${JUMBO}`,
  );
  return mbps;
}

/** Brings the unit to where both ports can send; null once it is said why they cannot. */
async function prepared(test: SelfTest, r: TestRun, speed: Speed): Promise<number | null> {
  const handle = test.entry.ddHandle;
  if (!test.loopback) {
    r.skip(NO_LOOPBACK);
  } else if (await atSpeed(test, r, speed)) {
    if (!hasHandle(handle)) {
      r.skip(wording("no handle on this device"));
      return null;
    }
    // Running generators are stopped first, or quietWire would take their frames for circling ones
    // and drop the link, which does not stop a generator.
    await stopOthers(r, handle);
    if (await quietWire(test, r, handle)) return handle;
    // Reached when frames still arrive after the link was dropped. quietWire has recorded the
    // failed check by then, so only the headline is added.
    r.headline("the wire was already busy");
  }
  return null;
}
