/** Cable tests of the copper and of the single-pair ports. */

import { RESULT } from "../../core/shared/results.ts";
import type { CableDiag } from "../../core/shared/unitrecords.ts";
import { api, onWorker } from "./library.ts";
import { blank } from "./records.ts";

/** One entry per pair, A to D. */
export interface CableTest {
  /** 0 good, 1 open, 2 short, 4 abnormal termination, 8 to 15 short or coupled with a pair. */
  status: number[];
  /** The cable's length, or the distance to the fault. */
  lengthMeters: number[];
}

/** Tests the four pairs of a copper port, which takes up to half a minute. */
export async function cableTest1G(id: number, port: number): Promise<CableTest | null> {
  const result = blank<"KelvaneApiCableTest1GResult">();
  const code = await onWorker(api()?.cableTest1G, id, port, result);
  if (code !== 0 || result.valid === 0) {
    return null;
  }
  return { status: result.status, lengthMeters: result.lengthMeters };
}

/** The running report of the single-pair PHYs. */
export function cableDiag(id: number): CableDiag | null {
  const report = blank<"KelvaneApiCableDiag">();
  if (api()?.cableDiag(id, report) !== 0 || !report.valid) {
    return null;
  }
  return { version: report.version, ports: report.ports };
}

/**
 * Fires a pulse into the cable of port 0 or 1, or of both for any other number. The link drops
 * for a moment; the result shows in `cableDiag`.
 */
export function startCableTest(id: number, port: number): boolean {
  return api()?.startCableTest(id, port >>> 0) === 0;
}

/**
 * Puts a single-pair port into a transmitter test mode, 1 to 3, or back to normal with 0: the
 * library holds the unit's PHY handling until then. Answers the library's code.
 */
export function t1lTestMode(id: number, port: number, mode: number): number {
  return api()?.t1lTestMode(id, port >>> 0, mode >>> 0) ?? RESULT.FAILED;
}
