/**
 * Ends a run early. Ctrl-C, `kill`, a closed terminal, a reader that closed the output and, on
 * macOS, the end of the application that started the tool all abort one signal. The waits below
 * listen to it. The command's `finally` blocks then give the unit its settings back.
 */

import { setTimeout } from "node:timers/promises";

export type EndReason = "interrupted" | "unread";

const told = new AbortController();

/** Aborted, with an `EndReason`, when the run is to end. */
export const ending: AbortSignal = told.signal;

/**
 * A single Ctrl-C can arrive several times, from the terminal and through npm. One that comes this
 * long after the first is a second press, and the process then exits at once.
 */
const PATIENCE_MS = 1000;
let toldAt = 0;

/** Whether Ctrl-C came to a command that does not serve: the script around the tool then ends, too. */
let isBrokenOff = false;
/** Whether the command works until it is told to end. Ctrl-C is its normal end, and the script goes on. */
let isServing = false;

export function interrupt(): void {
  isBrokenOff ||= !isServing;
  end("interrupted");
}

/** A command such as `serve` calls this when it is ready to work until it is told to end. */
export function serving(): void {
  isServing = true;
}

/**
 * Ends the process. A shell ends its script only when the command was killed by the interrupt, so a
 * command that was broken off sends itself another one, which nothing handles any more.
 */
export function exit(code: number): never {
  // Node needs some milliseconds to exit. Without the handler, a Ctrl-C that arrives meanwhile kills
  // the process, and with it the script. A serving command keeps the handler, since its script goes on.
  if (isBrokenOff || !isServing) process.removeAllListeners("SIGINT");
  if (isBrokenOff) process.kill(process.pid, "SIGINT");
  return process.exit(code);
}

interface FlashWrite {
  /** The run was told to end during the write, for this reason: it does so after the write. */
  endsBehind?: EndReason;
}
let flash: FlashWrite | undefined;

export function end(why: EndReason): void {
  if (flash) {
    // An interrupted run ends as interrupted, even if its output is closed as well. A further Ctrl-C
    // does not repeat the message.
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
 * Runs the writing of a flash to its end, since a unit with half a firmware does not start. A run
 * that is told to end meanwhile does so after the write.
 */
export async function writeFlash<Result>(write: () => Promise<Result>): Promise<Result> {
  // This lets in an interrupt that arrived while a library call blocked the thread. It throws then, and
  // the write does not begin.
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

/** Waits. It throws when the run is told to end, so that the command goes no further. */
export async function sleep(ms: number): Promise<void> {
  await setTimeout(ms, undefined, { signal: ending });
}

/**
 * Waits, and answers whether the command is to go on. Unlike `sleep` it does not throw, so that a command
 * that is told to end can still give its answer.
 */
export async function pause(ms: number): Promise<boolean> {
  await sleep(ms).catch(() => {});
  return !ending.aborted;
}
