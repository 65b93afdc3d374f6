import { spawn } from "node:child_process";
import { join } from "node:path";
import { bundle, instanceRuns, isStale } from "./lib/bundle.mjs";
import { unitEnvironment } from "./lib/library.mjs";
import { ensureModules, ROOT } from "./lib/prepare.mjs";

ensureModules();
if (isStale() && !instanceRuns()) await bundle();
const tool = spawn(
  process.execPath,
  [join(ROOT, "dist/kelvane-cmd.mjs"), ...process.argv.slice(2)],
  {
    cwd: process.env.INIT_CWD ?? process.cwd(),
    stdio: "inherit",
    env: unitEnvironment().env,
  },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
tool.on("exit", (code) => process.exit(code ?? 1));
