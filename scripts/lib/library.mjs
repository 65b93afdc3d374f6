import { spawnSync } from "node:child_process";
import { existsSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ensureSystem, newest, ROOT, run } from "./prepare.mjs";

const SOURCE = join(ROOT, "sim");
const CHECKED = join(SOURCE, "build/.checked");

const SIMULATED = join(
  SOURCE,
  "build",
  {
    win32: "KelvaneAPI.dll",
    darwin: "libKelvaneAPI.dylib",
  }[process.platform] ?? "libKelvaneAPI.so",
);

/** The build finds out by itself what changed, but it is a process more on the way to the window. */
export function buildSimulatedUnits() {
  const begun = new Date();
  if (existsSync(CHECKED) && newest(SOURCE) < statSync(CHECKED).mtimeMs) return;
  ensureSystem("compiler");
  run(process.execPath, [join(SOURCE, "build.mjs")], { stdio: ["ignore", 2, 2] });
  writeFileSync(CHECKED, "");
  // What changed meanwhile is newer.
  utimesSync(CHECKED, begun, begun);
}

/**
 * Gives this process, and those it starts, the simulated units, unless the maker's library is
 * installed or named; answers whether it did. Another process finds out, since one that has opened
 * the library once keeps an event channel to the units.
 */
export function provideUnits() {
  const question = `const c = await import(${JSON.stringify(join(ROOT, "dist/capture.mjs"))});
    process.exit(c.available() ? 0 : 3);`;
  const asked = spawnSync(process.execPath, ["--input-type=module", "-e", question], {
    stdio: "ignore",
  });
  if (asked.status === 0) return false;
  useSimulatedUnits();
  return true;
}

export function useSimulatedUnits() {
  buildSimulatedUnits();
  process.env.KELVANE_API_LIBRARY = SIMULATED;
}
