/** How soon the window is there, held against an empty page of the same browser. */

import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, bench, expect } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { endBrowser, launchBrowser } from "../src/shell/browser.ts";
import { spawnManager } from "./program/manager.ts";
import { until } from "./until.ts";
import { closeBrowser, openWindow } from "./window/harness.ts";
import { listing, unit } from "./window/units.ts";

const RUNS = 9;
/**
 * A ratio rather than a time, so that a slow machine slows both sides of it.
 */
const MOST_TIMES_AN_EMPTY_PAGE = 1.6;
const MOST_MS_A_UNIT = 20;
/**
 * Each benchmark repeats and takes medians by itself, so the runner calls it once, without a
 * warm-up.
 */
const ONCE = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };

/**
 * Sorts a copy and takes the middle: index 4 of 9 values, index 6 of 12, which is the upper of the
 * two middle ones. No values give 0.
 */
const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

afterAll(closeBrowser);

/** Milliseconds to an empty page, on a profile that was used before. */
async function emptyPage(profile: string): Promise<number> {
  // The clock starts before the launch and is read before the browser is ended, so starting counts
  // and closing does not.
  const startedAt = performance.now();
  const browser = await launchBrowser(profile, [
    "--app=data:text/html,<title>empty</title>",
    "--ozone-platform=headless",
  ]);
  const target = await browser.waitForTarget((each) => each.type() === "page");
  await (await target.page())?.waitForFunction("document.readyState === 'complete'");
  const took = performance.now() - startedAt;
  await endBrowser(browser);
  return took;
}

/**
 * Milliseconds to the window's first picture, on which its units are, and to all their pages. Whoever
 * attaches to the window to look would slow it, so the program tells by itself.
 */
async function wholeWindow(home: string) {
  const { child, ended, output } = spawnManager(home, [], { env: { KV_TIMING: "1" } });
  // Reads the time the program printed, such as 812 from `[t+ 812 ms]`. The whole output is
  // searched at each try, so neither polling nor the order of these calls changes a result.
  const after = async (milestone: RegExp) => {
    const line = await until(() =>
      output()
        .split("\n")
        .find((each) => milestone.test(each)),
    );
    return Number(/\[t\+ *(\d+) ms\]/.exec(line)?.[1]);
  };
  // The 5 has to equal the number of units plugged in below, or this waits in vain.
  const pages = await after(/window: first devices \(5\)/);
  // The picture counts when the window is ready and the units are drawn, so the later of the two
  // is taken.
  const picture = Math.max(await after(/ready-to-show/), await after(/window: units drawn/));
  child.kill("SIGTERM");
  // The next start uses the same home, so this process has to be gone first.
  await ended;
  return { picture, pages };
}

bench(
  "the window with five units takes little longer than an empty page",
  async () => {
    simReset();
    for (const name of ["tap", "gen", "loop", "cu", "spe"]) simPlug(name);
    // Both on a profile that was used before, as a user's mostly is.
    const home = mkdtempSync(join(tmpdir(), "kelvane-start-"));
    const profile = join(home, "empty");
    for (const folder of ["tmp", "Documents"]) mkdirSync(join(home, folder));
    await wholeWindow(home);
    await emptyPage(profile);
    const runs: { picture: number; pages: number; empty: number }[] = [];
    for (let run = 0; run < RUNS; run++) {
      // The two kinds take turns, so a slow spell of the machine falls on both.
      runs.push({ ...(await wholeWindow(home)), empty: await emptyPage(profile) });
    }
    rmSync(home, { recursive: true, force: true });
    const empty = median(runs.map((run) => run.empty));
    // Divides median by median, not run by run: 480 ms against 320 ms gives 1.5. Just the picture
    // is held to the limit; the pages are printed.
    const times = (part: "picture" | "pages") => median(runs.map((run) => run[part])) / empty;
    console.log(`empty page: ${empty.toFixed()} ms`);
    console.log(`first picture: ${times("picture").toFixed(2)} times that`);
    console.log(`with all pages: ${times("pages").toFixed(2)} times that`);
    expect(times("picture")).toBeLessThan(MOST_TIMES_AN_EMPTY_PAGE);
  },
  ONCE,
);

bench(
  "a unit that is plugged in costs the window little",
  async () => {
    const w = await openWindow({
      code: `
        import { shell } from "./shell/state.ts";
        import { pagesFor } from "./shell/views.ts";
        import "./app.ts";
        Object.assign(globalThis, { shell, pagesFor });`,
    });
    const units = Array.from({ length: 12 }, (_, id) => unit(id));
    await w.push("onDevices", listing(...units));
    // All twelve units' pages have to be built before the measuring starts, or that work would mix
    // with it.
    await w.page.waitForFunction("shell.pageCache.size === 12");
    // Each unit's pages are dropped from the cache first, so that `pagesFor` has to build them
    // again.
    const costs = (await w.page.evaluate(`Array.from({ length: 12 }, (_, id) => {
      shell.pageCache.delete(id);
      const startedAt = performance.now();
      pagesFor(id);
      return performance.now() - startedAt;
    })`)) as number[];
    await w.close();
    console.log(`a unit's pages: ${median(costs).toFixed(1)} ms`);
    expect(median(costs)).toBeLessThan(MOST_MS_A_UNIT);
  },
  ONCE,
);
