/**
 * Sweeps the receivers' eyes for whoever scans. One run of it serves both ports in turn, and gives the
 * unit back when nobody scans any more, whatever went wrong.
 */

import { messageOf } from "../../../../core/shared/failure.ts";
import { pause } from "../../pause.ts";
import { bandBits } from "./amounts.ts";
import { arm, holdEqualisers } from "./arming.ts";
import { pointOf } from "./ladder.ts";
import type { Eye, EyeFrame } from "./records.ts";
import { completeScan, INCOMPLETE, isRefused, progress, stopScan, takeSweep } from "./session.ts";
import { FPGA, fpgaOf, mustWait, type Scan, type Scope, type ScopePort } from "./state.ts";
import { createStream, type EyeStream, NO_EYE, type Restore } from "./stream.ts";
import { answers, isGrid, likelySeconds, longestSeconds, SHAPES, type Sweep } from "./sweeps.ts";
import { eyeLog } from "./trace.ts";
import { createUnitCalls, regardless, UNANSWERED, type UnitCalls } from "./unitcalls.ts";

const POLL_MS = 60;
/** The shape of the last sweep, which later ones would inherit. */
const SHAPE = 0x0141;
const MAX_REBUILDS = 3;
const MARGIN_S = 8;

/**
 * Nothing came at all. The first sweep after an FPGA load can do that, whatever was prepared, while
 * the same one goes through once all is prepared anew.
 */
class Silence extends Error {
  constructor(readonly scan: Scan) {
    super("the eye stream stayed silent");
  }
}

/** Serves every scan there is, also one that begins while the last one's unit is given back. */
export async function startPump(scope: Scope): Promise<void> {
  if (scope.pumping) return;
  scope.pumping = true;
  while (scope.ports.some(({ scan }) => scan)) {
    const asking = scope.ports.map(({ scan }) => scan);
    try {
      await serveAll(scope);
    } catch (failure) {
      if (failure instanceof Silence) {
        failure.scan.rebuilds++;
        continue;
      }
      console.warn("[link scope]", failure);
      for (const port of scope.ports) {
        // a click that came while the unit was given back gets its own try
        if (!port.scan || !asking.includes(port.scan)) continue;
        stopScan(scope, port, { text: "scan failed: {e}", values: { e: messageOf(failure) } });
      }
    }
  }
  scope.pumping = false;
}

/** A window that died in a scan left the unit as that had it, for good. */
export async function healUnit(scope: Scope): Promise<void> {
  if (scope.pumping) return;
  scope.pumping = true;
  await regardless(createUnitCalls(scope.id).heal());
  scope.pumping = false;
  // for a click that came meanwhile; without a sequencer the host sweeps
  if (fpgaOf(scope) >= FPGA.SEQUENCER) await startPump(scope);
}

interface Pump {
  readonly scope: Scope;
  readonly calls: UnitCalls;
  readonly stream: EyeStream;
  readonly armed: Set<ScopePort>;
}

async function serveAll(scope: Scope): Promise<void> {
  const calls = createUnitCalls(scope.id);
  const restores: Restore[] = [];
  try {
    const stream = createStream(scope, calls, restores, traceFrame);
    await stream.open();
    restores.push(await holdEqualisers(scope, calls));
    if (fpgaOf(scope) >= FPGA.LINES) restores.push(() => calls.write(SHAPE, 0, "line clear"));
    const pump = { scope, calls, stream, armed: new Set<ScopePort>() };
    while (scope.ports.some(({ scan }) => scan)) {
      for (const port of scope.ports) await serve(pump, port);
    }
  } finally {
    for (const restore of restores.reverse()) await regardless(restore());
  }
}

const traceFrame = ({ pts: _, ...frame }: EyeFrame, card: number) =>
  eyeLog("frame", { ...frame, card });

/** One sweep for the port, if it is its turn. */
async function serve(pump: Pump, port: ScopePort): Promise<void> {
  const { scope, stream, armed } = pump;
  const { scan } = port;
  if (!scan || mustWait(scope, port)) return;
  if (isRefused(scope, port)) return;
  if (!armed.has(port)) {
    if (!(await arm(scope, port, pump.calls))) return;
    await stream.realign();
    armed.add(port);
  }
  if (port.scan !== scan) return;
  if (!scan.begun) {
    scan.begun = true;
    scan.at = performance.now();
  }
  const look = scan.looks[scan.landed - 1];
  const eye = await sweepOnce(pump, port, scan, look ?? firstSweep(scope, port, scan));
  if (!eye) return;
  // looks at two speeds have no jitter in common
  if (look && look.oneGig !== !!eye.oneGig) stopScan(scope, port, { text: INCOMPLETE });
  else follow(scope, port, scan, eye);
}

function firstSweep(scope: Scope, port: ScopePort, { kind }: Scan): Sweep {
  const fpga = fpgaOf(scope);
  const oneGig = port.oneGig ?? false;
  if (kind === "continuous" || fpga < FPGA.FINE_GRID) return { shape: "33", ps: 0, oneGig };
  const tall = fpga >= FPGA.TALL_GRID && !oneGig;
  return { shape: tall ? "65x241" : "65x49", ps: 0, oneGig };
}

/** What a landed sweep means for its scan. */
function follow(scope: Scope, port: ScopePort, scan: Scan, eye: Eye): void {
  if (scan.kind === "continuous") {
    scan.rebuilds = 0;
    return;
  }
  takeSweep(port, scan, bandBits(eye));
  if (scan.landed > 1) scan.points.push(pointOf(eye));
  if (scan.landed <= scan.looks.length) return;
  completeScan(scope, port, scan);
}

/** Null when the scan was stopped. */
async function sweepOnce(
  pump: Pump,
  port: ScopePort,
  scan: Scan,
  sweep: Sweep,
): Promise<Eye | null> {
  const { scope, calls, stream } = pump;
  const { volumes, index } = port;
  const request = { ...SHAPES[sweep.shape].request, port: index, prescale: sweep.ps };
  eyeLog("kick", { ...request, sweep: scan.landed + 1 });
  const leftover = stream.reader.begun(index); // of a sweep that was stopped
  if ((await calls.startSweep(request)) === false) throw new Error("the device refused the sweep");

  const since = performance.now();
  const patience = longestSeconds(sweep) + MARGIN_S;
  const quiet = Math.max(6, likelySeconds(sweep, volumes, port.lastEye) + 3);
  const mayStaySilent = !isGrid(sweep) || scan.rebuilds >= MAX_REBUILDS;
  const expected = volumes.expected(sweep);
  let deadline = patience;
  let heard = false;

  for (;;) {
    // what a receiver counts without a link is no eye, though the link be back by the sweep's end
    const stopped = port.scan !== scan || isRefused(scope, port);
    if (stopped && fpgaOf(scope) >= FPGA.ABORT) {
      await regardless(calls.abortSweep());
      return null;
    }
    const waited = (performance.now() - since) / 1000;
    if (!stopped && !heard && !mayStaySilent && waited > quiet) throw new Silence(scan);

    await pause(POLL_MS);
    const bytes = await stream.read();
    // the device host was lost: the next one answers soon, but knows of no sweep
    if (bytes === null) throw new Error(UNANSWERED);
    heard ||= !!bytes;
    for (let found = stream.reader.next(); found; found = stream.reader.next()) {
      const { eye } = found;
      land(scope, scope.ports[found.port], eye);
      if (found.port === index && answers(eye, sweep)) return stopped ? null : eye;
    }
    if (!stopped) {
      const begun = stream.reader.begun(index);
      const delivered = begun && begun !== leftover ? bandBits(begun) : 0;
      progress(scope, port, scan, { sweep, since, expected, delivered });
    }

    if (waited <= deadline) continue;
    if (stopped) return null; // older builds owe their frame, and wedge when they can't send it
    if (deadline > patience) {
      eyeLog("timeout", { port: index, bytes: stream.reader.waiting, waited: Math.round(waited) });
      throw new Error(NO_EYE);
    }
    // a request that comes while the unit's USB controller settles can get lost
    deadline += patience;
    await regardless(calls.startSweep(request));
  }
}

function land({ view, equalisersHeld: held }: Scope, port: ScopePort, eye: Eye): void {
  const oneGig = eye.oneGig ?? false;
  for (const shape of Object.keys(SHAPES) as Sweep["shape"][]) {
    const sweep = { shape, ps: eye.ps, oneGig };
    if (answers(eye, sweep)) port.volumes.learn(sweep, bandBits(eye));
  }
  if (eye.rows > 1 && eye.cols > 1) view.showEye(port, { ...eye, held });
}
