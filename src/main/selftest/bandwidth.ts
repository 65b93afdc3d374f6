/** Climbs through rising rates, both ports sending at once, until frames get lost. */

import { setTimeout as sleep } from "node:timers/promises";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import { answered, counted, droppedByDriver, readCounters, settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import { DATAPATH_MBPS, loadFrames, startSending } from "./generator.ts";
import { leftForOthers, missCable } from "./links.ts";
import { atSpeed } from "./speed.ts";
import { ARMED_MS, arm, drain, HOST_LATE, NO_LOOPBACK, whileCapturing } from "./stream.ts";
import { TestRun } from "./testrun.ts";
import { num } from "./text.ts";

/** Mb/s. */
const LADDER = [500, 1000, 1500, 2000, 2200, 2500, 3000];
/** Well below what a healthy unit carries. */
const FLOOR = 1000;

export async function tBandwidth(test: SelfTest, r: TestRun): Promise<void> {
  if (!test.loopback) return r.skip(NO_LOOPBACK);
  if (!(await atSpeed(test, r, test.topSpeed))) return;
  const { lineMbps } = test.topSpeed;
  const floor = Math.min(FLOOR, Math.round(lineMbps / 4));
  watchCore(test, r);
  const rungs: Rung[] = [];
  let clean = 0;
  for (const target of LADDER.filter((rate) => rate < lineMbps)) {
    let rung = await rateStep(test, target);
    if (rung && isHostLate(rung)) {
      r.note(`${target} Mb/s, first try`, rungText(rung));
      rung = await rateStep(test, target);
    }
    if (!rung) {
      r.check(wording("the generator accepts the frame table"), false);
      return;
    }
    if (rung.isElsewhere) return missCable(test, r, 0);
    rungs.push(rung);
    if (rung.sagged !== null) {
      const fell = `VCCINT fell to ${rung.sagged.toFixed(3)} V at ${target} Mb/s`;
      r.check(wording("the rails held up"), false, `${fell} - the climb stopped there`);
    }
    if (rung.sagged !== null || rung.lost > 0) break;
    clean = target;
    await test.settle();
  }

  for (const rung of rungs) r.note(`${rung.target} Mb/s offered`, rungText(rung));
  const highest = `${clean} Mb/s (${(clean / 8).toFixed(0)} MB/s)`;
  r.note(
    wording("highest rate with no frame lost"),
    clean ? highest : wording("none of the steps was clean"),
  );
  const lossy = rungs.find(({ lost }) => lost > 0);
  if (lossy) r.note(wording("first rate that lost frames"), `${lossy.target} Mb/s`);
  if (clean < floor && lossy && isHostLate(lossy) && !r.failed) {
    return r.skip(HOST_LATE);
  }
  const none = wording(lossy ? "every step lost frames" : "no step was clean");
  r.check(
    wording("the unit captures cleanly at the rate this model does"),
    clean >= floor,
    clean ? `${clean} Mb/s, expected at least ${floor}` : none,
  );
  r.headline(clean ? `${highest} with nothing lost` : "no clean rate found");
}

/** What became of one rate. */
interface Rung {
  /** Mb/s offered. */
  readonly target: number;
  readonly requested: number;
  readonly captured: number;
  readonly lost: number;
  /** The frames that the driver had to drop, because nobody came for them in time. */
  readonly late: number;
  /** Mb/s of capture stream. */
  readonly stream: number;
  readonly crc: number;
  /** What the core supply fell to when that was too low; null when it held. */
  readonly sagged: number | null;
  /** The ports lead to other devices. */
  readonly isElsewhere: boolean;
}

/** A loss that says nothing of the unit. */
const isHostLate = ({ lost, late }: Rung): boolean => lost > 0 && late >= lost;

function rungText({ requested, captured, lost, late, stream, crc }: Rung): string {
  const percent = ((lost / requested) * 100).toFixed(2);
  const frames = `${num(captured)} of ${num(requested)} captured, ${num(lost)} lost (${percent} %)`;
  const errors = crc ? `, ${crc} CRC errors` : "";
  const dropped = late ? `, ${num(late)} dropped by the driver` : "";
  return `${frames}, ${stream.toFixed(0)} Mb/s of capture stream${errors}${dropped}`;
}

/** Long enough for a loss to show. */
const RUNG_SECONDS = 3;
const MIN_CYCLES = 200;
/** Volts. */
const MIN_CORE = 0.9;

/** The unit keeps the lowest value itself: when it can be asked, the load has long ended. */
const lowestCore = ({ dev }: SelfTest): number => device.xadc(dev)?.vccintMin ?? MIN_CORE;

/** An earlier fall would pass for one of this climb. The report keeps it. */
function watchCore(test: SelfTest, r: TestRun): void {
  const before = lowestCore(test);
  if (before >= MIN_CORE) return;
  r.note(wording("lowest VCCINT before"), `${before.toFixed(3)} V`);
  if (!device.xadcClear(test.dev)) {
    throw new Error(wording("the supply monitor did not start anew"));
  }
}

async function rateStep(test: SelfTest, target: number): Promise<Rung | null> {
  const unrecorded = new TestRun();
  const divisor = DATAPATH_MBPS / target;
  const load = { setId: "standard", alternate: true, divisor };
  const loaded = loadFrames(test, unrecorded, load);
  if (!loaded) return null;
  const { templates, tag } = loaded;
  const cycleBits = templates.reduce((sum, { length }) => sum + (length + 4) * 8, 0);
  const cycles = Math.max(MIN_CYCLES, Math.round((target * 1e6 * RUNG_SECONDS) / cycleBits));
  const requested = cycles * templates.length;

  const before = answered(readCounters(test));
  const lateBefore = droppedByDriver(test);
  // Which frame is missing does not matter here, and the comparison would take its time.
  const check = new PcapngCheck([], { bare: true, tag });
  const { stalledAt } = await whileCapturing(test, async () => {
    await arm(test, unrecorded);
    await sleep(ARMED_MS);
    startSending(test, requested, divisor);
    return drain(test, check, { maxMs: 40_000, quietReads: 60, askEvery: 20 });
  });
  const core = lowestCore(test);
  const { a, b } = counted(before, answered(await settledCounters(test)));
  const { packets, bytes, tsSpanNs, foreign } = check.result();
  const arrived = a.valid + b.valid;
  const first = { sent: requested, arrived, captured: packets, foreign };
  return {
    target,
    requested,
    captured: packets,
    lost: Math.max(0, requested - packets),
    late: droppedByDriver(test) - lateBefore,
    stream: tsSpanNs > 0 ? (bytes * 8000) / tsSpanNs : 0,
    crc: a.crcErrors + b.crcErrors,
    sagged: core < MIN_CORE ? core : null,
    isElsewhere: leftForOthers(test, first) && stalledAt === null,
  };
}
