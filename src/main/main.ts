/** The Manager's first process; under another name, the command-line tool's way in on macOS. */

import { toolArguments } from "./app/args.ts";

const tool = toolArguments(process.argv);
if (tool) {
  const { relay } = await import("./cmdhost.ts");
  relay(tool);
} else {
  const { fail, start } = await import("./app/start.ts");
  await start().catch(fail);
}
