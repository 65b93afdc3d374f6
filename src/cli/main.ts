/** The process of the tool: what surrounds a run. */

import { setImmediate } from "node:timers/promises";
import { messageOf } from "../core/shared/failure.ts";
import { end, ending, exit, interrupt } from "./ending.ts";
import { toolArguments, UNDER_MANAGER } from "./manager.ts";
import { flushed, harmless } from "./output.ts";
import { main } from "./run.ts";

process.on("SIGINT", interrupt);
for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => end("interrupted"));
if (UNDER_MANAGER) process.on("disconnect", () => end("interrupted"));
process.stdout.on("error", () => end("unread"));
// A message that cannot be written changes nothing about the run.
process.stderr.on("error", () => {});

// The device layer logs its calls that change a unit; standard output carries the answer alone.
console.log = (...line: unknown[]) => {
  if (process.env.KELVANE_CMD_TRACE) console.error(...line);
};

main(toolArguments()).catch(codeOf).then(leave);

async function leave(code: number): Promise<void> {
  const unwritten = await flushed(process.stdout);
  // A reader that closes the pipe early (`| head`) has seen enough.
  const isLost = unwritten !== null && unwritten.code !== "EPIPE";
  if (isLost) console.error(`the answer cannot be written: ${unwritten.message}`);
  await flushed(process.stderr);
  // Lets in what came while the library held the thread: behind a worker's answer, the first turn is
  // still the one that brought it.
  await setImmediate();
  await setImmediate();
  // Whoever feeds the input may keep it open, so the process does not end by itself.
  exit(isLost ? 1 : code);
}

/** The exit code of a run that did not come to its end, after saying why. */
function codeOf(failure: unknown): number {
  const cutShort = failure instanceof Error && failure.name === "AbortError";
  if (cutShort && ending.reason === "unread") return 0;
  console.error(cutShort ? ending.reason : harmless(messageOf(failure)));
  return 1;
}
