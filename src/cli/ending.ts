/**
 * How a run ends before its time. An interrupt, a hang-up, a reader that closed the output and the
 * end of the application above the tool all abort one signal. Whatever a command waits for takes
 * that signal, so the command ends as it would by itself, and its `finally` puts back what it must.
 */

import { setTimeout } from "node:timers/promises";

export type EndReason = "interrupted" | "unread";

const told = new AbortController();

/** Aborted, with an `EndReason`, when the run is to end. */
export const ending: AbortSignal = told.signal;

/**
 * One interrupt can arrive several times, from the terminal and through npm. One that comes later
 * than this is the user's next, who gives up on an ending that hangs.
 */
const PATIENCE_MS = 1000;
let toldAt = 0;

/** What Ctrl-C does to a script around the tool: one broken off ends with its command. */
let isBrokenOff = false;
let isServing = false;

export function interrupt(): void {
  isBrokenOff ||= !isServing;
  end("interrupted");
}

/** From here on the command runs until it is told to end: then its work is done. */
export function serving(): void {
  isServing = true;
}

/** A shell ends its script only when the command died of the signal. */
export function exit(code: number): never {
  // Node takes a while to go: an interrupt that comes meanwhile ends it as it would any program.
  if (isBrokenOff || !isServing) process.removeAllListeners("SIGINT");
  if (isBrokenOff) process.kill(process.pid, "SIGINT");
  return process.exit(code);
}

interface FlashWrite {
  /** Why the run is to end behind it. */
  endsBehind?: EndReason;
}
let flash: FlashWrite | undefined;

export function end(why: EndReason): void {
  if (flash) {
    // What came behind an interrupt, such as the closed terminal, is part of it.
    if (flash.endsBehind === "interrupted") return;
    flash.endsBehind = why;
    if (why === "interrupted") {
      process.stderr.write("the flash is being written: this ends by itself, do not unplug\n");
    }
  } else if (!ending.aborted) {
    toldAt = performance.now();
    told.abort(why);
  } else if (why === "interrupted" && performance.now() - toldAt > PATIENCE_MS) {
    exit(1);
  }
}

/**
 * Runs the writing of a flash, which must not stop half way: the run can be told to end before it
 * and behind it.
 */
export async function writeFlash<Result>(write: () => Promise<Result>): Promise<Result> {
  // Lets in what came while the library held the thread.
  await sleep(0);
  const written: FlashWrite = {};
  flash = written;
  try {
    return await write();
  } finally {
    flash = undefined;
    if (written.endsBehind) end(written.endsBehind);
  }
}

/** Waits; told to end, the command goes no further. */
export async function sleep(ms: number): Promise<void> {
  await setTimeout(ms, undefined, { signal: ending });
}

/** Waits, for a command that ends well when it is told to; answers whether it is to go on. */
export async function pause(ms: number): Promise<boolean> {
  await sleep(ms).catch(() => {});
  return !ending.aborted;
}
