/** Finds the largest frame that the link carries, with a few frames of each of several sizes. */

import { setTimeout as sleep } from "node:timers/promises";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { roundTag } from "../frames.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import { answered, counted, readCounters, settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import { loadRows, routeRows, startSending } from "./generator.ts";
import { leftForOthers, missCable } from "./links.ts";
import { atSpeed } from "./speed.ts";
import { ARMED_MS, arm, drain, NO_LOOPBACK, whileCapturing } from "./stream.ts";
import { TestRun } from "./testrun.ts";

const SIZES = [1518, 2048, 3000, 4096, 6000, 9018, 10240];
const ETHERNET_MAXIMUM = 1518;

/**
 * Climbs through the sizes and stops at the first that fails, so the result is the last size that
 * passed. A failure at 4096 leaves 3000: that step counts as failed, yet the closing check on 1518
 * still passes. A failure at the first size leaves 0.
 */
export async function tMaxFrame(test: SelfTest, r: TestRun): Promise<void> {
  if (!test.loopback) return r.skip(NO_LOOPBACK);
  if (!(await atSpeed(test, r, test.topSpeed))) return;
  let largest = 0;
  for (const size of SIZES) {
    const { pass, why, isElsewhere } = await tryFrame(test, size);
    if (isElsewhere) return missCable(test, r, 0);
    if (!r.check(`carries a ${size} byte frame`, pass, why)) break;
    largest = size;
    await test.settle();
  }
  r.note(wording("largest frame carried"), largest ? `${largest} bytes` : "none");
  r.headline(largest ? `${largest} bytes` : "not even 1518 bytes");
  r.check(
    wording("the Ethernet maximum of 1518 bytes is carried"),
    largest >= ETHERNET_MAXIMUM,
    largest ? `${largest} bytes` : wording("not even 1518"),
  );
}

const COUNT = 50;
/** A tenth of the datapath's rate. */
const DIVISOR = 10;

interface Tried {
  readonly pass: boolean;
  readonly why: string;
  /** The ports lead to other devices. */
  readonly isElsewhere?: boolean;
}

async function tryFrame(test: SelfTest, wireLength: number): Promise<Tried> {
  const tag = roundTag(++test.round);
  // Four bytes are left for the frame check sequence that Ethernet adds. Buffer.from keeps the low
  // 8 bits of each value, so byte 9 is 261 - 256 = 5.
  const data = Buffer.from(Array.from({ length: wireLength - 4 }, (_, at) => at * 29));
  data.set([...tag, 0]);
  const rows = [{ data, port: 0 }] as const;
  if (!loadRows(test, rows, DIVISOR)) {
    return { pass: false, why: wording("the generator would not take the frame") };
  }
  routeRows(test, rows);

  const before = answered(readCounters(test));
  const check = new PcapngCheck([], { bare: true, tag });
  const { stalledAt, status } = await whileCapturing(test, async () => {
    // The throwaway TestRun keeps the checks made while arming out of the report, which gets one
    // check per size.
    await arm(test, new TestRun());
    await sleep(ARMED_MS);
    startSending(test, COUNT, DIVISOR);
    const { stalledAt } = await drain(test, check, { maxMs: 12_000, quietReads: 8 });
    return { stalledAt, status: device.pktgenStatus(test.dev, 0) };
  });
  const received = counted(before, answered(await settledCounters(test))).b.valid;

  const { packets, foreign } = check.result();
  const sent = status?.sent ?? 0;
  const first = { sent, arrived: received, captured: packets, foreign };
  // leftForOthers stands first because it also notes in the test that the ports are joined, which
  // must happen even when too few were sent. Its answer counts only if all 50 left, as frames that
  // were never sent cannot have gone elsewhere.
  const isElsewhere = leftForOthers(test, first) && sent === COUNT;
  // The reasons follow the frame's path and the first that applies is told: 50 sent, 50 arrived
  // and 48 captured gives "48 of 50 reached the capture". Surplus frames fail too. A stall at 0
  // still counts, hence the comparison with null.
  const why =
    (stalledAt !== null && `the transmit path stalled after ${stalledAt} of ${COUNT}`) ||
    (sent !== COUNT && `only ${sent} of ${COUNT} were transmitted`) ||
    (received !== COUNT && `${received} of ${COUNT} arrived at the far port`) ||
    (packets !== COUNT && `${packets} of ${COUNT} reached the capture`);
  return {
    pass: !why,
    isElsewhere,
    why: why || `${COUNT} sent, ${received} counted, ${packets} captured`,
  };
}
