/*
 * Presses a zoom key while the mocked extension worker still lacks its chrome object, and checks
 * that the zoom is set once that object appears.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "puppeteer-core";
import { afterEach, expect, test, vi } from "vitest";
import { createZoom } from "./zoom.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-zoom-"));
afterEach(() => {
  vi.unstubAllGlobals();
  rmSync(folder, { recursive: true });
});

test("the first key waits until the extension has begun", async () => {
  const worker = {
    evaluate: async (run: (...given: unknown[]) => unknown, ...given: unknown[]) => run(...given),
  };
  const browser = {
    installExtension: async () => "id",
    waitForTarget: async () => ({ worker: async () => worker }),
  };
  const zoomed = createZoom(browser as unknown as Browser, folder)("in");
  // A key that did not wait would fail here, as change needs chrome.tabs.
  await Promise.race([zoomed, sleep(50)]);
  const setZoom = vi.fn();
  vi.stubGlobal("chrome", { tabs: { query: () => [{ id: 7 }], getZoom: () => 1, setZoom } });
  await zoomed;
  // Factor 1 is level 0, and one step in is level 0.5.
  expect(setZoom).toHaveBeenCalledExactlyOnceWith(7, 1.2 ** 0.5);
});
