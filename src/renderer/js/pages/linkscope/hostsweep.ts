/**
 * Scans on units whose bitstream has no sequencer: the window sets the receiver's second sampler to
 * one point after the other, and has each of them counted.
 */

import { messageOf } from "../../../../core/shared/failure.ts";
import { arm } from "./arming.ts";
import { pointOf } from "./ladder.ts";
import type { Eye, EyePoint } from "./records.ts";
import { completeScan, isRefused, stopScan } from "./session.ts";
import type { Scan, Scope, ScopePort } from "./state.ts";
import { createUnitCalls, type UnitCalls } from "./unitcalls.ts";

const ES = {
  /** What each bit of the window is compared with, and which of them are compared. */
  QUAL_MASK: 0x031,
  DATA_MASK: 0x036,
  VERTICAL: 0x03b,
  PHASE: 0x03c,
  CONTROL: 0x03d,
  ERRORS: 0x14f,
  SAMPLES: 0x150,
  STATUS: 0x151,
};
const EVERY_BIT = 0xffff;
const DATA_MASK = [0x00ff, 0x0000, 0xff00, 0xffff, 0xffff];
const WAIT = 0x0300;
const MEASURE = 0x0301;
const DONE = 0x01;
const STATUS_READS = 50;

const COLUMNS = 33;
const ROWS = 13;
const PRESCALE = 4;
/** Phase codes of half a bit, and voltage codes of half the sampler's range. */
const HMAX = 32;
const VMAX = 120;

async function measure(
  calls: UnitCalls,
  { index }: ScopePort,
  ps: number,
  voltage: number,
  phase: number,
): Promise<EyePoint> {
  const sign = voltage < 0 ? 0x80 : 0;
  await calls.drp(index, ES.VERTICAL, (ps << 11) | sign | Math.abs(voltage));
  await calls.drp(index, ES.PHASE, phase & 0xfff);
  await calls.drp(index, ES.CONTROL, MEASURE);
  for (let reads = 0; reads < STATUS_READS; reads++) {
    if ((await calls.drp(index, ES.STATUS)) & DONE) break;
  }
  const err = await calls.drp(index, ES.ERRORS);
  const smp = await calls.drp(index, ES.SAMPLES);
  await calls.drp(index, ES.CONTROL, WAIT);
  return { err, smp };
}

/** `onPoint` sees the eye grow, and answers whether it is still wanted. */
async function sweep(
  calls: UnitCalls,
  port: ScopePort,
  ps: number,
  rows: readonly number[],
  onPoint: (eye: Eye) => boolean,
): Promise<Eye | null> {
  const pts: EyePoint[] = [];
  const eye = { cols: COLUMNS, rows: rows.length, ps, pts };
  for (const voltage of rows) {
    for (let phase = -HMAX; phase <= HMAX; phase += 2) {
      pts.push(await measure(calls, port, ps, voltage, phase));
      if (!onPoint(eye)) return null;
    }
  }
  return eye;
}

const GRID = Array.from({ length: ROWS }, (_, row) => VMAX - (row * 2 * VMAX) / (ROWS - 1));

async function scanByHand(scope: Scope, port: ScopePort, scan: Scan): Promise<void> {
  const calls = createUnitCalls(scope.id);
  if (!(await arm(scope, port, calls))) return;
  for (const [place, word] of DATA_MASK.entries()) {
    await calls.drp(port.index, ES.QUAL_MASK + place, EVERY_BIT);
    await calls.drp(port.index, ES.DATA_MASK + place, word);
  }
  const total = (ROWS + scan.looks.length) * COLUMNS;
  const since = performance.now();
  let measured = 0;

  function onPoint(partial: Eye): boolean {
    if (port.scan !== scan || isRefused(scope, port)) return false;
    measured++;
    scan.shown = measured / total;
    scan.left = ((performance.now() - since) / 1000 / measured) * (total - measured);
    if (partial.rows > 1) port.partial = partial;
    scope.view.refresh(port);
    return true;
  }

  if (port.scan !== scan) return;
  scan.at = since;
  const eye = await sweep(calls, port, PRESCALE, GRID, onPoint);
  if (!eye) return;
  port.partial = null;
  scope.view.showEye(port, eye);
  for (const { ps } of scan.looks) {
    const line = await sweep(calls, port, ps, [0], onPoint);
    if (!line) return;
    scan.points.push(pointOf(line));
  }
  completeScan(scope, port, scan);
}

/** Serves the port's scan, and the next one if that was stopped: its receiver cannot be armed twice. */
export async function hostScan(scope: Scope, port: ScopePort): Promise<void> {
  if (port.handSwept) return;
  port.handSwept = true;
  for (let { scan } = port; scan; { scan } = port) {
    try {
      await scanByHand(scope, port, scan);
    } catch (failure) {
      if (port.scan !== scan) continue;
      const text = scan.kind === "deep" ? "deep scan failed: {e}" : "scan failed: {e}";
      stopScan(scope, port, { text, values: { e: messageOf(failure) } });
    }
  }
  port.handSwept = false;
}
