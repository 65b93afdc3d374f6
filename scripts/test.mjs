/*
 * Checks the whole project in one go: it prepares modules, bundle and tools, type-checks, lints,
 * looks for faults in the texts, builds the simulated units and runs the tests. The steps run in
 * order at the top level, and each relies on what the earlier ones prepared.
 */
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { browserNeeds, requireBrowser } from "./lib/browser.mjs";
import { bundle } from "./lib/bundle.mjs";
import { buildSimulatedUnits } from "./lib/library.mjs";
import { ensureModules, fail, ROOT, run } from "./lib/prepare.mjs";
import { ensureSystem } from "./lib/system.mjs";

const tool = (name) => join(ROOT, "node_modules/.bin", name);
/** Each program is compiled with what it has. */
const PROJECTS = ["tsconfig.window.json", "tsconfig.host.json", "tsconfig.pagetests.json"];
const report = join(ROOT, "dist/test-report.json");

ensureModules();
await bundle();
ensureSystem("compiler", "tshark", "pdf", "chineseFont", ...(await browserNeeds()));
await requireBrowser();
for (const project of PROJECTS) run(tool("tsc"), ["-p", project]);
run(tool("biome"), ["check", "--error-on-warnings"]);
// only now: it stands on the packages that are just made sure of
const { textFaults } = await import("./lib/texts.mjs");
const faults = textFaults();
if (faults.length > 0) fail(faults.join("\n"));
buildSimulatedUnits();

// Without this, an earlier run's counts would be printed if vitest ended before writing its own.
rmSync(report, { force: true });
const wanted = process.argv.slice(2);
const done = spawnSync(
  tool("vitest"),
  ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${report}`, ...wanted],
  { cwd: ROOT, stdio: "inherit" },
);
const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(
  readFileSync(report, "utf8"),
);
console.log(`${numPassedTests} passed, ${numFailedTests} failed, ${numPendingTests} skipped`);
// The status is null when a signal ended vitest, and that counts as a failure.
process.exit(done.status ?? 1);
