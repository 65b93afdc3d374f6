/**
 * The window's zoom. The debugging protocol cannot zoom a page, but an extension can: a small one of
 * ours is put into the browser the first time a zoom key is pressed.
 */

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser, WebWorker } from "puppeteer-core";

export type ZoomKey = "in" | "out" | "reset";

const STEP = 0.5;
const LARGEST = 5;
const SMALLEST = -3;
/** How much larger a page is one level up. */
const FACTOR = 1.2;

const MANIFEST = {
  manifest_version: 3,
  name: "Window zoom",
  version: "1.0",
  background: { service_worker: "zoom.js" },
};

/** Runs in the extension, where the browser offers its tabs. */
declare const chrome: {
  tabs: {
    query(which: { windowType?: string }): Promise<{ id: number }[]>;
    getZoom(tab: number): Promise<number>;
    setZoom(tab: number, factor: number): Promise<void>;
  };
};

function nextLevel(level: number, key: ZoomKey): number {
  if (key === "reset") return 0;
  return key === "in" ? Math.min(level + STEP, LARGEST) : Math.max(level - STEP, SMALLEST);
}

/** The page's zoom keys, one after the other. The folder takes the extension's files. */
export function createZoom(browser: Browser, folder: string): (key: ZoomKey) => Promise<void> {
  let extension: Promise<WebWorker> | undefined;
  let last: Promise<unknown> = Promise.resolve();

  async function change(key: ZoomKey): Promise<void> {
    extension ??= install(browser, folder);
    const worker = await extension.catch((error) => {
      extension = undefined; // the next key tries again
      throw error;
    });
    const factor = await worker.evaluate(async () => {
      const [tab] = await chrome.tabs.query({});
      return tab ? chrome.tabs.getZoom(tab.id) : 1;
    });
    const level = Math.round(Math.log(factor) / Math.log(FACTOR) / STEP) * STEP;
    await worker.evaluate(async (wanted) => {
      const [tab] = await chrome.tabs.query({});
      if (tab) await chrome.tabs.setZoom(tab.id, wanted);
    }, FACTOR ** nextLevel(level, key));
  }

  return (key) => {
    const done = last.then(() => change(key));
    last = done.catch(() => {});
    return done;
  };
}

async function install(browser: Browser, folder: string): Promise<WebWorker> {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "manifest.json"), JSON.stringify(MANIFEST));
  writeFileSync(join(folder, "zoom.js"), "");
  const id = await browser.installExtension(folder);
  const target = await browser.waitForTarget(
    (candidate) => candidate.type() === "service_worker" && candidate.url().includes(id),
  );
  const worker = await target.worker();
  if (!worker) throw new Error("the browser did not start the zoom extension");
  // It answers already before its script begins, but has no tabs until then.
  while (!(await worker.evaluate(() => "chrome" in globalThis))) await sleep(10);
  return worker;
}
