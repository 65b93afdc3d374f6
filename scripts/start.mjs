import { spawn } from "node:child_process";
import { join } from "node:path";
import { bundle, instanceRuns, isStale, rememberInstance } from "./lib/bundle.mjs";
import { unitEnvironment } from "./lib/library.mjs";
import { ensureModules, ensureSystem, ROOT } from "./lib/prepare.mjs";

ensureModules();
ensureSystem("browser");
const running = instanceRuns();
if (!running && isStale()) await bundle();

// A second start only hands its command line over: the running Manager has its units already.
const { env, simulated } = running ? { env: process.env, simulated: false } : unitEnvironment();
if (!running) {
  process.stderr.write(
    simulated ? "Using the simulated units.\n" : "Using the installed device library.\n",
  );
}
const manager = spawn(process.execPath, [join(ROOT, "dist/main.mjs"), ...process.argv.slice(2)], {
  stdio: "inherit",
  env,
});
if (!running && manager.pid) rememberInstance(manager.pid);
// The Manager decides about its own end: the terminal's signal reaches it as well.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
manager.on("exit", (code) => process.exit(code ?? 1));
