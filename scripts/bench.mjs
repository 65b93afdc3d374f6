import { join } from "node:path";
import { bundle } from "./lib/bundle.mjs";
import { buildSimulatedUnits } from "./lib/library.mjs";
import { ensureModules, ROOT, run } from "./lib/prepare.mjs";
import { ensureSystem } from "./lib/system.mjs";

ensureSystem("compiler", "tshark");
ensureModules();
await bundle();
buildSimulatedUnits();
run(join(ROOT, "node_modules/.bin/vitest"), [
  "bench",
  "--run",
  "--silent=false",
  ...process.argv.slice(2),
]);
