/** How soon the window is there, held against an empty page of the same browser. */

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, bench, expect } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { endBrowser, launchBrowser } from "../src/shell/browser.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { closeBrowser, openWindow } from "./window/harness.ts";
import { listing, unit } from "./window/units.ts";

const RUNS = 9;
const MOST_TIMES_AN_EMPTY_PAGE = 1.6;
const MOST_MS_A_UNIT = 20;
const ONCE = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };

const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

afterAll(closeBrowser);

/** Milliseconds to an empty page, on a profile that was used before. */
async function emptyPage(profile: string): Promise<number> {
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

/** Milliseconds until the window has its first units and all their pages. */
async function wholeWindow(home: string | undefined): Promise<{ ms: number; manager: Manager }> {
  const manager = await startManager({ home, env: { KV_TIMING: "1" } });
  const line = await manager.logged(/window: first devices \(5\)/);
  return { ms: Number(/\[t\+ *(\d+) ms\] window/.exec(line)?.[1]), manager };
}

bench(
  "the window with five units takes little longer than an empty page",
  async () => {
    simReset();
    for (const name of ["tap", "gen", "loop", "cu", "spe"]) simPlug(name);
    const profile = mkdtempSync(join(tmpdir(), "kelvane-empty-"));
    const { manager: first } = await wholeWindow(undefined);
    await emptyPage(profile);
    const [windows, pages]: [number[], number[]] = [[], []];
    for (let run = 0; run < RUNS; run++) {
      const { ms, manager } = await wholeWindow(first.home);
      await manager.stop();
      windows.push(ms);
      pages.push(await emptyPage(profile));
    }
    rmSync(profile, { recursive: true, force: true });
    const [ours, empty] = [median(windows), median(pages)];
    console.log(
      `window ${ours} ms, empty page ${Math.round(empty)} ms: ${(ours / empty).toFixed(2)}`,
    );
    expect(ours / empty).toBeLessThan(MOST_TIMES_AN_EMPTY_PAGE);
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
    await w.page.waitForFunction("shell.pageCache.size === 12");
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
