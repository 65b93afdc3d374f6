import { spawn } from "node:child_process";
import { join } from "node:path";
import { ensureBundle } from "./lib/bundle.mjs";
import { provideUnits } from "./lib/library.mjs";
import { ensureModules, ROOT } from "./lib/prepare.mjs";

ensureModules();
await ensureBundle();
provideUnits();
const tool = spawn(
  process.execPath,
  [join(ROOT, "dist/kelvane-cmd.mjs"), ...process.argv.slice(2)],
  {
    cwd: process.env.INIT_CWD ?? process.cwd(),
    stdio: "inherit",
  },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
tool.on("exit", (code) => process.exit(code ?? 1));
