import { join } from "node:path";
import { bundle, isStale } from "./lib/bundle.mjs";
import { runningInstance } from "./lib/instance.mjs";
import { useSimulatedUnits } from "./lib/library.mjs";
import { ensureModules, ROOT, run } from "./lib/prepare.mjs";

ensureModules();
if (isStale() && !runningInstance()) await bundle();
useSimulatedUnits();
run(process.execPath, [join(ROOT, "dist/sim.mjs"), ...process.argv.slice(2)], {
  cwd: process.env.INIT_CWD ?? process.cwd(),
});
