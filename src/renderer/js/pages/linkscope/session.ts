/** A scan from its click to its last sweep: one at a time on a port, with one bar for all of it. */

import {
  FPGA,
  fpgaOf,
  linkLost,
  type Said,
  type Scan,
  type ScanKind,
  type Scope,
  type ScopePort,
} from "./state.ts";
import { comparedRate, SWEEP_OVERHEAD, type Sweep } from "./sweeps.ts";

export const NO_LINK = "no link on this port - the eye needs an incoming signal";
export const INCOMPLETE = "deep scan incomplete";
const TEN_GIG_ONLY = "the eye scan runs at 10G only - this port is linked at 1 Gb/s";

/** Ends the port's scan, if there is one, when its eye cannot be seen just now. */
export function isRefused(scope: Scope, port: ScopePort): boolean {
  if (linkLost(port)) {
    // its card says why for as long as it is so, but who comes later looks for the scan
    const cut = port.scan && { text: "scan failed: {e}", values: { e: "Link down" } };
    stopScan(scope, port, cut);
  } else if (port.oneGig && fpgaOf(scope) < FPGA.ONE_GIG) {
    stopScan(scope, port, { text: TEN_GIG_ONLY });
  } else {
    return false;
  }
  return true;
}

/** Less than this apart, a new estimate of the time left is an old one. */
const ESTIMATE_MS = 200;

export function beginScan(
  { view }: Scope,
  port: ScopePort,
  kind: ScanKind,
  looks: readonly Sweep[] = [],
): Scan {
  const oneGig = port.oneGig ?? false;
  const first: Sweep = { shape: oneGig ? "65x49" : "65x241", ps: 0, oneGig };
  const scan: Scan = {
    kind,
    looks,
    points: [],
    landed: 0,
    rebuilds: 0,
    at: performance.now(),
    begun: false,
    total: port.volumes.expected(first) + priceOf(port, looks),
    done: 0,
    rate: null,
    shown: 0,
    left: null,
    leftAt: 0,
  };
  port.scan = scan;
  port.finished = null;
  port.said = null;
  view.clear(port);
  view.refresh(port);
  return scan;
}

const priceOf = ({ volumes }: ScopePort, looks: readonly Sweep[]): number =>
  looks.reduce((sum, look) => sum + volumes.price(look), 0);

/** The port is free again, whatever still works on its scan. */
export function stopScan({ view }: Scope, port: ScopePort, said: Said | null = null): void {
  port.scan = null;
  port.said = said;
  port.partial = null;
  view.refresh(port);
}

/** All of its sweeps are in. */
export function completeScan(scope: Scope, port: ScopePort, { kind, at, points }: Scan): void {
  const wrong = kind === "deep" ? scope.view.fit(port, points) : null;
  if (wrong !== null) {
    stopScan(scope, port, { text: wrong });
    return;
  }
  port.finished = { kind, at: Date.now(), seconds: (performance.now() - at) / 1000 };
  scope.doneUnseen ||= !scope.view.isShown();
  stopScan(scope, port);
}

/** How many sweeps a scan has, its first eye and its further looks. */
const sweepsOf = ({ looks }: Scan) => 1 + looks.length;

export function takeSweep(port: ScopePort, scan: Scan, bits: number): void {
  scan.landed++;
  scan.done += bits;
  const rest = priceOf(port, scan.looks.slice(scan.landed - 1));
  scan.total = scan.done + rest;
  const comparing = (performance.now() - scan.at) / 1000 - scan.landed * SWEEP_OVERHEAD;
  if (comparing > 2 && scan.done > 0.3 * scan.total) scan.rate = scan.done / comparing;
}

/** A sweep that is out: since when, what it should compare, and what it has delivered. */
export interface Underway {
  readonly sweep: Sweep;
  readonly since: number;
  readonly expected: number;
  readonly delivered: number;
}

/** Moves the bar and the time left on. Points full of errors end early: bits tell, not rows. */
export function progress({ view }: Scope, port: ScopePort, scan: Scan, underway: Underway): void {
  const now = performance.now();
  if (now - scan.leftAt < ESTIMATE_MS) return;
  const { sweep, since, expected, delivered } = underway;
  const seconds = (now - since) / 1000;
  const rate = scan.rate ?? comparedRate(sweep.oneGig);
  const inSweep = delivered || Math.min(expected, seconds * rate);
  if (scan.total > 0) {
    scan.shown = Math.max(scan.shown, Math.min(0.99, (scan.done + inSweep) / scan.total));
  }

  const toCome = (scan.total - scan.done - delivered) / rate;
  const between = (sweepsOf(scan) - scan.landed - 1) * SWEEP_OVERHEAD;
  const left = Math.max(0, toCome + between - (delivered ? 0 : seconds));
  scan.left = glide(scan, left, now);
  scan.leftAt = now;
  view.refresh(port);
}

/** The time left runs down with the clock, and jumps up only for a much longer one. */
function glide({ left, leftAt }: Scan, wanted: number, now: number): number {
  if (left === null) return wanted;
  const slide = Math.max(0, left - (now - leftAt) / 1000);
  return wanted > 1.3 * slide ? wanted : Math.min(slide, slide + 0.2 * (wanted - slide));
}
