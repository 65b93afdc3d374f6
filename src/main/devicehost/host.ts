/** What the host process has one of: its channel, its clock, and the guard its timers run in. */

import { messageOf } from "../../core/shared/failure.ts";
import type { HostMessage } from "./messages.ts";

/** ms since the process began: the computer's clock may be set meanwhile. */
export const HOST_START = performance.now();

const TIMING = Boolean(process.env.KV_TIMING);

/** The application's time origin, so that the milestones of all processes read on one clock. */
const T0 = Number(process.env.KV_T0) || Date.now();

/** A message to an application that has gone is dropped. */
export function post(message: HostMessage): void {
  process.send?.(message, undefined, undefined, () => {});
}

const SILENT_MS = 2000;
/** Since when the thread has been kept, or has last shown that it lives. */
let keptSince: number | null = null;

/**
 * For each call to a unit. Where each runs into its time-out, even a few in a row keep the thread for
 * long, and the application ends a host that it hears no reading from.
 */
export function showLife(): void {
  const now = performance.now();
  if (keptSince === null) {
    keptSince = now;
    setImmediate(() => {
      keptSince = null;
    });
  } else if (now - keptSince >= SILENT_MS) {
    keptSince = now;
    post({ kind: "alive" });
  }
}

/** Writes a start-up milestone, when they are asked for. */
export function mark(milestone: string): void {
  if (TIMING) {
    console.log(`[t+${String(Date.now() - T0).padStart(5)} ms] host: ${milestone}`);
  }
}

/** Work that may fail: the failure is written down and the next time it runs as usual. */
export function safe(work: () => void | Promise<void>, name: string): () => Promise<void> {
  return async () => {
    try {
      await work();
    } catch (failure) {
      console.error(`[${name} failed] ${messageOf(failure)}`);
    }
  };
}
