/** Reads what a unit captures while a test sends. */

import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import type { PcapngCheck } from "../pcapngcheck.ts";
import { GONE, type SelfTest } from "./engine.ts";
import type { TestRun } from "./testrun.ts";

/** Why a test of traffic did not run. */
export const NO_LOOPBACK = wording("no loopback between the ports");
/** Why frames are missing that the unit had handed over. */
export const HOST_LATE = wording("this computer did not keep up");

/** Whatever becomes of a round, the unit neither sends nor captures after it. */
export async function whileCapturing<Answer>(
  test: SelfTest,
  round: () => Promise<Answer>,
): Promise<Answer> {
  try {
    return await round();
  } finally {
    device.pktgenStop(test.dev, 0);
    await test.capOp.memStop();
  }
}

/** A capture just armed needs so long before the first frame. */
export const ARMED_MS = 150;

/** A stream that is not armed here may be another program's, whose frames are not ours to take. */
export async function arm(
  test: SelfTest,
  r: TestRun,
  name: string = wording("the capture arms"),
): Promise<void> {
  const isArmed = await test.capOp.memStart();
  const why = test.entry.memRefused ?? wording("the unit's memory capture does not start");
  if (!r.checkOr(name, isArmed, why)) throw new Error(why);
}

const EMPTY_WAIT_MS = 20;
/** So often others get their turn while data flows: the sample pass, and whoever wants to stop. */
const TURN_EVERY_MS = 500;

/**
 * Hands over the stream as long as wanted, which is asked before each read with the number of empty
 * reads in a row. While data flows the next read follows at once, else frames are lost.
 */
export async function readStream(
  test: SelfTest,
  take: (chunk: Buffer) => void,
  goesOn: (quietReads: number) => boolean,
): Promise<void> {
  let quietReads = 0;
  let turnAt = performance.now();
  while (goesOn(quietReads)) {
    test.checkCancelled();
    const chunk = test.capOp.memRead();
    if (chunk?.length) {
      quietReads = 0;
      take(chunk);
      if (performance.now() - turnAt < TURN_EVERY_MS) continue;
      await nextTurn();
    } else {
      quietReads++;
      await sleep(EMPTY_WAIT_MS);
    }
    turnAt = performance.now();
  }
}

export interface Drained {
  /** When the first data came, in ms from the start of the reading; null when none came. */
  readonly firstAt: number | null;
  /** When the last data came, on the clock of `performance`: the silence after it is no traffic. */
  readonly lastAt: number;
  /** The frames sent when the generator stopped moving; null when it finished. */
  readonly stalledAt: number | null;
}

const STALLED_MS = 8000;
/** The round's own frames are over by then. On a live link the others never are. */
const OVER_MS = 1500;

interface Draining {
  readonly maxMs?: number;
  /** So many empty reads in a row end it once the generator has. */
  readonly quietReads?: number;
  /** The generator is asked at every so many of them: that takes time on the capture's bus. */
  readonly askEvery?: number;
}

/** Reads until the generator has finished and nothing more of its frames comes. */
export async function drain(
  test: SelfTest,
  check: PcapngCheck,
  { maxMs = 90_000, quietReads = 15, askEvery = 3 }: Draining = {},
): Promise<Drained> {
  const start = performance.now();
  let firstAt: number | null = null;
  let lastAt = start;
  let stalledAt: number | null = null;
  let isSending = true;
  let sent = 0;
  let movedAt = start;
  let own = 0;
  let ownAt = start;

  const askGenerator = () => {
    const status = device.pktgenStatus(test.dev, 0);
    if (!status) {
      if (test.isGone) throw new Error(GONE);
      return;
    }
    isSending = status.running;
    if (status.sent !== sent) {
      sent = status.sent;
      movedAt = performance.now();
    } else if (isSending && performance.now() - movedAt > STALLED_MS) {
      stalledAt = sent;
    }
  };
  await readStream(
    test,
    (chunk) => {
      lastAt = performance.now();
      firstAt ??= Math.round(lastAt - start);
      check.push(chunk);
    },
    (quiet) => {
      const now = performance.now();
      if (now - start > maxMs) return false;
      if (check.packets > own) {
        own = check.packets;
        ownAt = now;
      }
      const isOver = now - ownAt > OVER_MS;
      if (isSending && (isOver || (quiet > 0 && quiet % askEvery === 0))) askGenerator();
      return stalledAt === null && (isSending || (!isOver && quiet < quietReads));
    },
  );
  return { firstAt, lastAt, stalledAt };
}
