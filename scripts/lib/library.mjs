import { spawnSync } from "node:child_process";
import { existsSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { needFolder, newest, ROOT, run } from "./prepare.mjs";
import { ensureSystem } from "./system.mjs";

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

/** What else the caller needs of the system is asked for with what the build needs. */
export function buildSimulatedUnits(...besides) {
  const begun = new Date();
  // The build finds out by itself what changed, but it is a process more on the way to the window.
  const isBuilt = existsSync(CHECKED) && newest(SOURCE) < statSync(CHECKED).mtimeMs;
  if (!isBuilt) needFolder();
  ensureSystem(...besides, ...(isBuilt ? [] : ["compiler"]));
  if (isBuilt) return;
  process.stderr.write("Building the simulated units…\n");
  run(process.execPath, [join(SOURCE, "build.mjs")], { stdio: ["ignore", 2, 2] });
  writeFileSync(CHECKED, "");
  // What changed meanwhile is newer.
  utimesSync(CHECKED, begun, begun);
}

const NOT_FOUND = 3;

/**
 * Gives this process, and those it starts, the simulated units, unless a device library is named or
 * installed; answers whether it did. What else the caller needs of the system is there then, too.
 */
export function provideUnits(...besides) {
  const simulates = !hasLibrary();
  if (simulates) useSimulatedUnits(...besides);
  else ensureSystem(...besides);
  return simulates;
}

/**
 * One that does not load is the Manager's to tell of. Another process finds out, since one that has
 * opened the library once keeps an event channel to the units.
 */
function hasLibrary() {
  if (process.env.KELVANE_API_LIBRARY) return true;
  const question = `const library = await import("${pathToFileURL(join(ROOT, "dist/capture.mjs"))}");
    const isFound = library.available() || !library.loadFailure().startsWith("not found");
    process.exit(isFound ? 0 : ${NOT_FOUND});`;
  const asked = spawnSync(process.execPath, ["--input-type=module", "-e", question], {
    stdio: "ignore",
  });
  return asked.status !== NOT_FOUND;
}

export function useSimulatedUnits(...besides) {
  buildSimulatedUnits(...besides);
  process.env.KELVANE_API_LIBRARY = SIMULATED;
}
