/** Both ports send for minutes or hours at a rate that the capture path sustains. */

import { setTimeout as sleep } from "node:timers/promises";
import { ENDLESS } from "../../core/shared/generatorframe.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import { answered, counted, readCounters, settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import { loadFrames, startSending } from "./generator.ts";
import { reportRails, type Supply } from "./rails.ts";
import { bothLocked, errorsSince, readPcs } from "./receivers.ts";
import { atSpeed } from "./speed.ts";
import { ARMED_MS, arm, drain, NO_LOOPBACK, readStream, whileCapturing } from "./stream.ts";
import type { TestRun } from "./testrun.ts";
import { mb, num } from "./text.ts";

export const DEFAULT_MINUTES = 10;
const MAX_MINUTES = 720;
const MINUTE_MS = 60_000;
/** About 250 Mb/s of both ports together. */
const DIVISOR = 40;

/**
 * Takes its verdict from two independent tallies: the counters the unit keeps at its ports, read
 * before and after, and the packets that reach the capture stream in between. Neither could show a
 * lost frame alone.
 */
export async function tEndurance(test: SelfTest, r: TestRun): Promise<void> {
  if (!test.loopback) return r.skip(NO_LOOPBACK);
  if (!(await atSpeed(test, r, test.topSpeed))) return;
  // Zero counts as not given and becomes 10 minutes; other values are held within 1 to 720, so 0.5
  // runs for 1 minute and 1000 for 720.
  const wanted = test.options.longRunMinutes || DEFAULT_MINUTES;
  const minutes = Math.min(Math.max(wanted, 1), MAX_MINUTES);
  const loaded = loadFrames(test, r, { setId: "standard", alternate: true, divisor: DIVISOR });
  // The refusal is already recorded as a failed check by then.
  if (!loaded) return;

  const before = answered(readCounters(test));
  // May be null without ending the test: only the PCS comparison at the end is then left out.
  const pcsBefore = readPcs(test);
  // The ports' frames come back in no order that could be compared.
  const check = new PcapngCheck([], { bare: true, tag: loaded.tag });
  const { elapsed, supplies, unlocked } = await sendFor(test, r, check, minutes);
  // A count read too early would still lack the last frames received, and so hide a loss.
  const after = answered(await settledCounters(test));
  const pcsAfter = readPcs(test);

  const { packets, bytes, errors, problems, tsBackwards } = check.result();
  const ran = (elapsed / MINUTE_MS).toFixed(1);
  r.note(wording("ran for"), `${ran} minutes`);
  r.note(wording("captured"), `${mb(bytes)} MB, ${num(packets)} packets`);
  // Bits per microsecond are Mb/s: 18.75 GB in 600,000 ms make 250.
  r.note(wording("rate"), `${((bytes * 8) / (elapsed * 1000)).toFixed(0)} Mb/s`);
  if (supplies.length > 0) {
    r.note(wording("hottest"), `${Math.max(...supplies.map(({ tempC }) => tempC)).toFixed(1)} C`);
  }
  // Reading can end before its time. Of 10 minutes, more than 540,000 ms must have passed.
  const ranOn = packets > 0 && elapsed > 0.9 * minutes * MINUTE_MS;
  r.check(wording("the capture ran the whole time"), ranOn, `${ran} of ${minutes} minutes`);
  r.check(wording("every block stayed well formed"), errors === 0, problems.slice(0, 3).join("; "));
  r.check(
    wording("timestamps never went backwards"),
    tsBackwards === 0,
    `${tsBackwards} out of order`,
  );
  // A run of one minute gets about three looks, at 15, 30 and 45 s, too few for this.
  if (supplies.length >= MIN_SUPPLIES) reportRails(r, supplies, "over the run: ");

  const { a, b, dropped } = counted(before, after);
  const crc = a.crcErrors + b.crcErrors;
  const received = a.valid + b.valid;
  // 1,000 frames received and 998 captured make 2 lost. The hardware drop counter is only noted
  // and decides nothing.
  const lost = Math.max(0, received - packets);
  r.note(wording("frames received"), `${num(a.valid)} on port A, ${num(b.valid)} on port B`);
  r.check(wording("both ports carried traffic the whole time"), a.valid > 0 && b.valid > 0);
  r.check(wording("no CRC errors over the whole run"), crc === 0, crc);
  r.note(wording("hardware drop counter"), num(dropped));
  r.note(wording("captured against received"), `${num(packets)} of ${num(received)}`);
  r.check(
    wording("the capture lost nothing over the whole run"),
    lost === 0,
    `${num(lost)} frames reached a port but never reached the capture`,
  );
  r.check(wording("the receivers never lost lock"), unlocked === 0, `${unlocked} samples unlocked`);
  const total = `${mb(bytes)} MB over ${(elapsed / MINUTE_MS).toFixed(0)} min`;
  r.headline(`${total}, ${lost > 0 ? `${num(lost)} lost` : "nothing lost"}, ${crc} CRC errors`);
  // The headline is set before this, so a run without PCS readings still has one.
  if (!pcsBefore || !pcsAfter) return;
  const [errorsA, errorsB] = errorsSince(pcsBefore, pcsAfter);
  const counts = `A ${errorsA}, B ${errorsB}`;
  r.note(wording("PCS errors over the run"), counts);
  r.check(wording("no PCS errors accumulated"), errorsA + errorsB === 0, counts);
}

/** Fewer say nothing of how steady a supply is. */
const MIN_SUPPLIES = 4;
/** Each look takes time on the bus that the capture needs. */
const LOOK_EVERY_MS = 15_000;

/** Sends and reads for so many minutes, with a look at the unit's health now and then. */
async function sendFor(test: SelfTest, r: TestRun, check: PcapngCheck, minutes: number) {
  const supplies: Supply[] = [];
  let unlocked = 0;
  // A reading that fails is left out and counts neither for nor against the unit. The minutes left
  // are rounded up: 61,000 ms show as 2.
  const look = (leftMs: number) => {
    const supply = device.xadc(test.dev);
    if (supply) supplies.push(supply);
    const receivers = readPcs(test);
    if (receivers && !bothLocked(receivers)) unlocked++;
    const read = `${mb(check.bytes)} MB, ${num(check.packets)} packets`;
    const text = `${read}, ${Math.ceil(leftMs / MINUTE_MS)} min left`;
    test.emit({ phase: "progress", id: "endurance", text });
  };

  const elapsed = await whileCapturing(test, async () => {
    // Capture has to run before the first frame leaves, or frames counted at the ports would be
    // missing from the stream and pass for lost.
    await arm(test, r);
    await sleep(ARMED_MS);
    const start = performance.now();
    const end = start + minutes * MINUTE_MS;
    let lookAt = start + LOOK_EVERY_MS;
    // The count never runs out, so the clock below ends the sending. The pace comes from the gaps
    // loaded with the frames. If reading throws, the restore step registered at loading stops the
    // generator.
    startSending(test, ENDLESS, DIVISOR);
    await readStream(
      test,
      (chunk) => check.push(chunk),
      () => {
        const now = performance.now();
        if (now > lookAt) {
          // Counted from now, not from the missed moment: after a stall until 40 s the next look
          // is due at 55 s, with no burst to catch up.
          lookAt = now + LOOK_EVERY_MS;
          look(Math.max(0, end - now));
        }
        return now < end;
      },
    );
    // The time is taken once sending has stopped and before the rest is drained, so the wait for
    // the last frames does not stretch it. Without the drain, those still under way would count as
    // lost.
    device.pktgenStop(test.dev, 0);
    const elapsed = performance.now() - start;
    await drain(test, check);
    return elapsed;
  });
  return { elapsed, supplies, unlocked };
}
