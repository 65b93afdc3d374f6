/** The window in another language, put on while a unit is at work. */

import { afterAll, beforeAll, expect, it } from "vitest";
import { simPlug, simReset, simSet } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

let manager: Manager;

beforeAll(async () => {
  simReset();
  // with traffic, the capture would soon fill its one file and end by itself
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "none");
  simPlug("tap");
  manager = await startManager({ args: ["--page=Capture"] });
  await manager.page.waitForSelector(".capture-page");
});
afterAll(() => manager?.stop());

const text = (selector: string) => manager.page.$eval(selector, (found) => found.textContent);

/** What stands on the frame around the page: the unit, the page in the rail, the button. */
const frame = () => Promise.all([".tab.active", ".rail-item.active", ".capture-button"].map(text));

it("changes in place, under a running capture", async () => {
  const { page } = manager;
  await page.click(".capture-button");
  await until(async () => (await text(".capture-button")) === "Stop Capture");
  const [unit] = await frame();
  await page.evaluate("globalThis.marker = 'still here'");
  await page.select(".rail-foot select", "de");
  expect(await frame()).toEqual([unit, "Aufzeichnung", "Aufzeichnung stoppen"]);
  expect(await page.evaluate("[marker, document.documentElement.lang]")).toEqual([
    "still here",
    "de",
  ]);

  await page.waitForSelector('.capture-button[aria-disabled="false"]'); // a reading shows the start
  await page.click(".capture-button");
  await until(async () => (await text(".capture-button")) === "Aufzeichnung starten");
  const events = (await page.evaluate("kelvane.logAll(0)")) as { message: string }[];
  expect(events.filter(({ message }) => message === "Capture started")).toHaveLength(1);
});

it("is there from the first frame of a window that opens anew", async () => {
  const { page } = manager;
  // every text that the window shows on its way, however briefly
  await page.evaluateOnNewDocument(`
    globalThis.shown = new Set();
    const look = () => {
      for (const tab of document.querySelectorAll(".tabs > .tab")) shown.add(tab.textContent);
    };
    new MutationObserver(look).observe(document, { childList: true, subtree: true, characterData: true });
  `);
  await page.reload();
  await page.waitForSelector(".tab.unit");
  expect(await page.evaluate("[...shown]")).toEqual(["Start", "Stapelsteuerung"]);
  const paints = "performance.getEntriesByType('paint').map(({ startTime }) => startTime)";
  const [first, withContent] = (await page.evaluate(paints)) as number[];
  expect(first, "no empty window before it").toBe(withContent);
});
