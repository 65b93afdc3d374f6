/*
 * Benchmarks the project with vitest, passing on extra arguments, once packages, bundle, system
 * programs and simulated units are in place.
 */
import { join } from "node:path";
import { browserNeeds, requireBrowser } from "./lib/browser.mjs";
import { bundle } from "./lib/bundle.mjs";
import { buildSimulatedUnits } from "./lib/library.mjs";
import { ensureModules, ROOT, run } from "./lib/prepare.mjs";
import { ensureSystem } from "./lib/system.mjs";

ensureModules();
await bundle();
// browserNeeds imports dist/browser.mjs, so the bundle has to exist by now.
ensureSystem("compiler", "tshark", ...(await browserNeeds()));
await requireBrowser();
buildSimulatedUnits();
run(join(ROOT, "node_modules/.bin/vitest"), [
  "bench",
  "--run",
  "--silent=false",
  ...process.argv.slice(2),
]);
