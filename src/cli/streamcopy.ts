/** A unit's stream written to a file for a while. */

import { open } from "node:fs/promises";
import { fileReason } from "../core/shared/failure.ts";
import { patience, wasRefused } from "../main/capture/refusals.ts";
import { brief } from "./answers.ts";
import { die, type Options, textOf } from "./args.ts";
import type { Answer } from "./command.ts";
import { ending, pause } from "./ending.ts";
import type { UnitDescription } from "./units.ts";

export interface Stream {
  /** The bytes that wait, none for nothing yet; null when there is no stream any more. */
  read(): Buffer | null;
  /** What the file begins with. */
  head?: Buffer | null;
  /** How many of the bytes can be written; the others wait for more, and are dropped at the end. */
  whole?(bytes: Buffer): number;
  /**
   * Told what each read brings that begins when the time is over: how the frames of the file's time
   * stand. Without it they are all there by then.
   */
  rest?(piece: Buffer): Rest;
  /**
   * How many seconds the file covers. That can be more than was asked for, since the last frames may
   * have come later.
   */
  span?(): number;
}

export type Rest = "awaited" | "there" | "missing";

/** The file that `--file` names; "-" is the input of other commands. */
export function outputOf(opts: Options, example: string): string {
  const path = textOf(opts, "file") ?? die(`--file ${example} is required`);
  return path === "-" ? die('--file takes a file here, not "-"') : path;
}

const EMPTY_WAIT_MS = 10;
/** A stream whose reads are refused for so long is none any more. */
const REFUSED_MS = 5000;

/**
 * Copies until the time is over and all of it has come, the run is to end, or the unit has no more to
 * say.
 */
export async function copyStream(
  unit: UnitDescription,
  { path, seconds }: { path: string; seconds: number },
  { read, head, whole = (bytes) => bytes.length, rest = () => "there", span = () => 0 }: Stream,
): Promise<Answer> {
  const file = await open(path, "w").catch((failure) => unwritable(path, failure));
  const start = performance.now();
  let bytes = 0;
  let cut = false;
  let end: Rest = "awaited";
  const isOutage = patience(REFUSED_MS);
  let answered = start;
  const write = async (piece: Buffer) => {
    await file.appendFile(piece);
    bytes += piece.length;
  };
  try {
    if (head) await write(head);
    let begun: Buffer = Buffer.alloc(0);
    while (!cut && end === "awaited" && !ending.aborted) {
      const isOver = performance.now() >= start + seconds * 1000;
      const piece = read();
      if (piece) answered = performance.now();
      const isRefused = piece === null && wasRefused();
      cut = isOutage(isRefused) || (piece === null && !isRefused);
      if (piece?.length) {
        const waiting = begun.length > 0 ? Buffer.concat([begun, piece]) : piece;
        const length = whole(waiting);
        await write(waiting.subarray(0, length));
        begun = waiting.subarray(length);
      }
      if (piece && isOver) end = rest(piece);
      if (!piece?.length && !cut && end === "awaited") await pause(EMPTY_WAIT_MS);
    }
  } catch (failure) {
    // A reader takes the half of a piece for damage.
    await file.truncate(bytes).catch(() => {});
    unwritable(path, failure);
  } finally {
    await file.close();
  }

  const copied = Math.min(seconds, (answered - start) / 1000);
  const took = Number(Math.max(copied, span()).toFixed(3));
  const isBrokenOff = ending.reason === "interrupted";
  if (isBrokenOff) process.stderr.write(`interrupted after ${took} s\n`);
  if (cut) process.stderr.write(`the stream ended early, after ${took} s\n`);
  const isShort = end === "missing";
  if (isShort) process.stderr.write("the end is missing: the stream is too fast to copy\n");
  const what = `${bytes} bytes written to ${path} in ${took} s`;
  const facts = { file: path, bytes, seconds: took };
  return { ...brief(unit, what, facts), failed: cut || isShort || isBrokenOff };
}

function unwritable(path: string, failure: unknown): never {
  return die(`cannot write ${path}: ${fileReason(failure)}`);
}
