/*
 * Runs the built dist/sim.mjs with the caller's arguments, in the folder npm was called from.
 */
import { join } from "node:path";
import { ensureBundle } from "./lib/bundle.mjs";
import { useSimulatedUnits } from "./lib/library.mjs";
import { ensureModules, ROOT, run } from "./lib/prepare.mjs";

ensureModules();
await ensureBundle();
// Sets KELVANE_API_LIBRARY here, which the child process inherits.
useSimulatedUnits();
run(process.execPath, [join(ROOT, "dist/sim.mjs"), ...process.argv.slice(2)], {
  cwd: process.env.INIT_CWD ?? process.cwd(),
});
