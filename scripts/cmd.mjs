import { ensureBundle } from "./lib/bundle.mjs";
import { provideUnits } from "./lib/library.mjs";
import { ensureModules } from "./lib/prepare.mjs";

ensureModules();
await ensureBundle();
provideUnits();
process.chdir(process.env.INIT_CWD ?? ".");
// In this very process, which then has the caller's input, output and signals.
await import("../dist/kelvane-cmd.cjs");
