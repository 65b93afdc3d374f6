/** Control of the simulated units: functions for tests, and a command line when started itself. */

import { realpathSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { runCommand } from "./commands.ts";

export * from "./library.ts";
export { readScenario, useScenario } from "./scenario.ts";

const started = process.argv[1];
if (started && realpathSync(started) === fileURLToPath(import.meta.url)) {
  process.stdout.on("error", (failure: NodeJS.ErrnoException) => {
    // A reader that closes the pipe early (`| head`) has seen enough; the capture goes on.
    if (failure.code !== "EPIPE") throw failure;
  });
  process.exitCode = await runCommand(process.argv.slice(2));
}
