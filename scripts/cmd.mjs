import { ensureBundle } from "./lib/bundle.mjs";
import { provideUnits } from "./lib/library.mjs";
import { ensureModules } from "./lib/prepare.mjs";

ensureModules();
await ensureBundle();
provideUnits();
process.chdir(process.env.INIT_CWD ?? ".");

if (process.env.npm_lifecycle_event) {
  // A signal that reaches npm alone ends there, and with it the shell that npm put between.
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    process.kill(process.pid, "SIGTERM");
  }, 200).unref();
}

// In this very process, which then has the caller's input, output and signals.
await import("../dist/kelvane-cmd.cjs");
