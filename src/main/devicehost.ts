/**
 * The device host: the one process that opens the device library and the units. Every register read
 * blocks, and all of that happens here, so that the application and its window never wait.
 */

import { exitNow } from "../core/basics/exitnow.ts";
import * as memcapture from "../core/memcapture.ts";
import { messageOf } from "../core/shared/failure.ts";
import * as tunnelend from "../core/tunnelend.ts";
import * as capture from "./capture.ts";
import { isLeftAlone } from "./devicehost/backoff.ts";
import { answer } from "./devicehost/calls.ts";
import { endOwnCapture } from "./devicehost/diskcapture.ts";
import { type UnitEntry, units } from "./devicehost/entry.ts";
import { endEyeScan } from "./devicehost/eyescan.ts";
import { clearTunnelCuts } from "./devicehost/heal.ts";
import { mark, post, safe, showLife } from "./devicehost/host.ts";
import { type HostCall, LAST_WRITE_MS } from "./devicehost/messages.ts";
import { sample } from "./devicehost/sample.ts";
import { restartExpected, SCAN_MS, scan } from "./devicehost/scan.ts";
import { endMonitors } from "./devicehost/stabilitybench.ts";
import { callAnswered, endTurns, turn } from "./devicehost/turns.ts";
import { writesEnded } from "./devicehost/update.ts";
import * as selftest from "./selftest.ts";
import { ser } from "./wire.ts";

const FAST_SCAN_MS = 50;
const FAST_SCAN_LIMIT_MS = 1500;
/** The library registers units one after another: their number must hold still for so long. */
const FAST_SCAN_SETTLE_MS = 500;
const SAMPLE_MS = 1000;
const RESTART_SCAN_MS = 250;

mark("devicehost evaluated");

process.on("uncaughtException", (failure) => {
  console.error(`[device host uncaught] ${messageOf(failure)}`);
});
// When to end is the application's to decide, also at a terminal and when the user logs out.
for (const signal of ["SIGINT", "SIGHUP", "SIGTERM"]) process.on(signal, () => {});
// The application that read these lines may have died.
process.stdout.on("error", () => {});
process.stderr.on("error", () => {});

process.on("message", (call: HostCall | null) => {
  if (call?.kind === "quit") quit();
  else if (call) serve(call);
});
process.on("disconnect", quit);

async function serve(call: HostCall): Promise<void> {
  const { seq } = call;
  let result: unknown = null;
  let error: string | null = null;
  try {
    result = ser((await answer(call)) ?? null);
  } catch (failure) {
    error = messageOf(failure);
  }
  if (seq !== undefined) post({ kind: "reply", seq, result, error });
  callAnswered();
}

let quitting = false;

/**
 * Captures, self tests and writes to a unit's flash come to their end, and each unit is left as its
 * user has it. Nothing else keeps them from the next host, which may be there already.
 */
async function quit(): Promise<void> {
  if (quitting) return;
  quitting = true;
  endTurns();
  const tests = Promise.all([endMonitors(), selftest.stopAll()]);
  // All of them first: a unit that answers slowly holds up whatever comes after it.
  const captures = new Map([...units.values()].map((entry) => [entry, endOwnCapture(entry)]));
  await Promise.all([...captures].map(([entry, captured]) => leave(entry, captured, tests)));
  await writesEnded(LAST_WRITE_MS);
  exitNow();
}

async function leave(
  entry: UnitEntry,
  captured: Promise<void>,
  tests: Promise<unknown>,
): Promise<void> {
  if (!isLeftAlone(entry)) endEyeScan(entry);
  await Promise.all([tests, tunnelend.pause(entry, "closing")]);
  memcapture.memAbandon(entry);
  await captured;
  // What a script has cut meanwhile stays cut.
  if (!isLeftAlone(entry)) clearTunnelCuts(entry);
}

type Work = "scan" | "sample";

const due = new Set<Work>();
let isAtWork = false;

/** Scans and rounds come one after another: what falls due meanwhile follows at once. */
async function fallsDue(work: Work): Promise<void> {
  due.add(work);
  if (isAtWork) return;
  isAtWork = true;
  while (due.size > 0) {
    // A scan may take so long that the next one is due after it. The round that waits comes first.
    await turn();
    if (due.delete("sample")) await guardedSample();
    if (due.delete("scan")) {
      await turn();
      await guardedScan();
    }
  }
  isAtWork = false;
}

const guardedSample = safe(sample, "sample");

/** A unit just found gets its first reading at once. */
const guardedScan = safe(() => {
  const before = units.size;
  scan();
  if (units.size === before) return;
  mark(`scan: ${units.size} device(s)`);
  if (units.size > before) fallsDue("sample");
}, "scan");

/** The library fills its list shortly after it is initialised, on a thread of its own. */
function wakeLibrary(): void {
  if (capture.available()) capture.handleForMacSync("00:00:00:00:00:00");
  mark("library bound and initialised");
}

function scanFast(): void {
  const deadline = performance.now() + FAST_SCAN_LIMIT_MS;
  let count = units.size;
  let settledAt = performance.now();
  const timer = setInterval(() => {
    if (performance.now() > deadline) {
      clearInterval(timer);
      return;
    }
    fallsDue("scan");
    if (units.size !== count) {
      count = units.size;
      settledAt = performance.now();
    } else if (count > 0 && performance.now() - settledAt > FAST_SCAN_SETTLE_MS) {
      clearInterval(timer);
    }
  }, FAST_SCAN_MS);
}

function begin(): void {
  capture.lookAtCalls(showLife);
  safe(wakeLibrary, "waking the library")();
  guardedScan();
  mark("first scan done");
  scanFast();
  setInterval(() => fallsDue("scan"), SCAN_MS);
  setInterval(() => fallsDue("sample"), SAMPLE_MS);
  setInterval(() => {
    if (restartExpected()) fallsDue("scan");
  }, RESTART_SCAN_MS);
}

// The application may have ended before anybody here listened.
if (process.connected) begin();
else quit();
