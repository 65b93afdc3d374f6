import { join } from "node:path";
import { bundle, instanceRuns, isStale } from "./lib/bundle.mjs";
import { buildSimulatedUnits, SIMULATED } from "./lib/library.mjs";
import { ensureModules, ROOT, run } from "./lib/prepare.mjs";

ensureModules();
if (isStale() && !instanceRuns()) await bundle();
buildSimulatedUnits();
run(process.execPath, [join(ROOT, "dist/sim.mjs"), ...process.argv.slice(2)], {
  cwd: process.env.INIT_CWD ?? process.cwd(),
  env: { ...process.env, KELVANE_API_LIBRARY: SIMULATED },
});
