/** The process of the tool: what surrounds a run. */

import { messageOf } from "../core/shared/failure.ts";
import { main } from "./frame.ts";
import { flushed, guardOutput } from "./output.ts";
import { toolArguments, UNDER_MANAGER } from "./stdin.ts";

guardOutput();

// The device layer logs every call that changes a unit; standard output carries the answer alone.
console.log = (...line: unknown[]) => {
  if (process.env.KELVANE_CMD_TRACE) console.error(...line);
};

try {
  // A command can have recorded a failure of its own already.
  process.exitCode = (await main(toolArguments())) || process.exitCode;
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
  await end();
}
// A child of the application does not end by itself.
if (UNDER_MANAGER) await end();

async function end(): Promise<never> {
  await flushed();
  process.exit();
}
