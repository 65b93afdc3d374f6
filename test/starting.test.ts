/** What `npm start` finds out before the Manager itself runs, in a project folder of the test's own. */

import { spawnSync } from "node:child_process";
import { chmodSync, cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { appRoot } from "../src/core/basics/approot.ts";

/**
 * Made as the module loads, because the paths below and the hooks both build on it.
 */
const folder = mkdtempSync(join(tmpdir(), "kelvane-start-"));
/** Such a path is no address as it stands. */
const project = join(folder, "rack #1 100%");
/**
 * Windows has no getuid, so the optional call gives undefined there and this is false.
 */
const IS_ROOT = process.getuid?.() === 0;
const NOBODY = 65534;

// The scripts run from a copy, so their relative imports and whatever they write beside themselves
// stay inside the project folder.
beforeAll(() => {
  cpSync(join(appRoot(), "scripts"), join(project, "scripts"), { recursive: true });
  for (const made of ["dist", "sim/build"]) {
    mkdirSync(join(project, made), { recursive: true });
  }
  writeFileSync(join(project, "sim/build/.checked"), "");
  // mkdtemp makes a folder that only its owner may enter; the last test may run its script as
  // another user, who has to get through.
  chmodSync(folder, 0o755);
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Runs the code as one of the project's scripts, and reads what it says. */
function say(code: string, env: NodeJS.ProcessEnv = {}, uid?: number): unknown {
  const script = join(project, "scripts/said.mjs");
  // The code has to declare `said`. JSON turns an undefined inside an array into null, so
  // expectations can't tell the two apart.
  writeFileSync(script, `${code}\nconsole.log(JSON.stringify(said));`);
  // not every user may enter the folder that the tests run in
  const options = { encoding: "utf8", uid, cwd: folder, env: { ...process.env, ...env } } as const;
  // The arguments go to Node as a list without a shell, so the space and the # in the path need no
  // quoting.
  const { stdout, stderr } = spawnSync(process.execPath, [script], options);
  // A script that throws before its last line prints nothing to stdout; its error text is returned
  // instead and shows up in the failed expectation.
  return stdout ? JSON.parse(stdout) : stderr;
}

it("simulates units only where no device library is named and none is found", () => {
  const provided = (failure: string, named = "") => {
    writeFileSync(
      join(project, "dist/capture.mjs"),
      `export const available = () => ${failure === ""}; export const loadFailure = () => "${failure}";`,
    );
    return say(
      `import { provideUnits } from "./lib/library.mjs";
      const said = [provideUnits(), process.env.KELVANE_API_LIBRARY];`,
      { KELVANE_API_LIBRARY: named },
    );
  };
  expect(provided("not found at /usr/lib")).toEqual([true, expect.stringContaining(project)]);
  expect(provided("not found at /usr/lib", "/opt/api.so")).toEqual([false, "/opt/api.so"]);
  // A library that was found but would not load is no reason to simulate: the answer is false and
  // the variable stays empty.
  expect(provided("/usr/lib/api.so: of another machine")).toEqual([false, ""]);
  expect(provided("")).toEqual([false, ""]);
});

it("takes no other process for the Manager that runs from the folder", () => {
  const said = say(`
    import { readFileSync, writeFileSync } from "node:fs";
    import { becomeInstance, runningInstance } from "./lib/instance.mjs";
    becomeInstance();
    const said = [runningInstance()?.pid === process.pid];
    const file = new URL("../dist/.instance", import.meta.url);
    const instance = JSON.parse(readFileSync(file, "utf8"));
    writeFileSync(file, JSON.stringify({ ...instance, begun: "long ago" }));
    said.push(runningInstance());`);
  // The file still holds the pid of the running process and only `begun` differs, so a matching
  // pid alone isn't enough.
  expect(said).toEqual([true, null]);
});

it.runIf(process.platform !== "win32")("works in a copy where it cannot write", () => {
  const home = join(folder, "home");
  mkdirSync(home);
  // The mode given to mkdir is cut by the umask, while chmod sets it whole; the other user must be
  // able to write here.
  chmodSync(home, 0o777);
  // Only the project folder itself becomes read-only. Its scripts folder keeps its own mode, so
  // `say` can still write the script there. Root would ignore the mode, hence the other uid below.
  chmodSync(project, 0o555);
  const root = say(
    `import { needFolder, ROOT } from "./lib/prepare.mjs";
    needFolder();
    const said = ROOT;`,
    { HOME: home },
    IS_ROOT ? NOBODY : undefined,
  );
  // Put back before the expectation, so that even a failed test leaves a folder that afterAll can
  // empty.
  chmodSync(project, 0o755);
  expect(root).toBe(join(home, ".cache/kelvane-manager/"));
});
