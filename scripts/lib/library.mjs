import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { ensureSystem, ROOT, run } from "./prepare.mjs";

const SIMULATED = join(
  ROOT,
  "sim/build",
  {
    win32: "KelvaneAPI.dll",
    darwin: "libKelvaneAPI.dylib",
  }[process.platform] ?? "libKelvaneAPI.so",
);

export function buildSimulatedUnits() {
  ensureSystem("compiler");
  run(process.execPath, [join(ROOT, "sim/build.mjs")], { stdio: ["ignore", 2, 2] });
}

/**
 * The environment in which a program finds units: untouched when the maker's library is installed
 * or named, else with the simulated units. A process of its own asks, since a process that has
 * opened the library once keeps an event channel to the units.
 */
export function unitEnvironment() {
  const question = `const c = await import(${JSON.stringify(join(ROOT, "dist/capture.mjs"))});
    process.exit(c.available() ? 0 : 3);`;
  const asked = spawnSync(process.execPath, ["--input-type=module", "-e", question], {
    stdio: "ignore",
  });
  if (asked.status === 0) return { env: process.env, simulated: false };
  buildSimulatedUnits();
  return { env: { ...process.env, KELVANE_API_LIBRARY: SIMULATED }, simulated: true };
}

export { SIMULATED };
