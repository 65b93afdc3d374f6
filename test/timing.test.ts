/** A unit's clock in the whole program: what is set of it outlives the unit's restart. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simGet, simPlug, simReset } from "../sim/control.ts";
import type { Bridge } from "../src/core/shared/bridge.ts";
import { fileDialog } from "./program/filedialog.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

/**
 * Only a type for the compiler: the callback that uses it runs in the page, where the bridge is a
 * global.
 */
declare const kelvane: Bridge;

/**
 * With `:enabled` in the selector, waiting for it also waits until the field can be used, and
 * waiting for it to be hidden ends when the field is disabled or gone.
 */
const COMPENSATION = "input[aria-label='PPS compensation']:enabled";
let manager: Manager;

beforeAll(async () => {
  simReset();
  simPlug("tap");
  manager = await startManager({ args: ["--page=Dashboard"] });
});
// The manager is undefined if the start itself failed, and that error should be the one reported.
afterAll(() => manager?.stop());

it("a report tells of the clock though nobody has opened the page", async () => {
  const { page, documents } = manager;
  await page.waitForSelector(".rail-item .dot.busy:not([hidden])");
  await (await page.$("button::-p-text(Report)"))?.click();
  // Two buttons of the menu match; the second is the one that takes in every page.
  const [, everyPage] = await page.$$(".reports-menu button::-p-text(HTML)");
  await everyPage?.click();
  const dialog = await fileDialog(page);
  await dialog.name("clock.html");
  await dialog.confirm();
  await page.waitForSelector("button::-p-text(Saved)");
  // Each tag becomes a space, so a label and its value from neighbouring cells stay apart and
  // `\s+` can bridge them.
  const report = readFileSync(join(documents, "clock.html"), "utf8").replace(/<[^>]*>/g, " ");
  expect(report).toMatch(/GPS fix\s+3D/);
  // The total is the sum of the used ones per system: 7 + 4 + 3 = 14.
  expect(report).toMatch(/Satellites used\s+14 \(GPS 7\/10, GLONASS 4\/7, Galileo 3\/6\)/);
});

it("a cable's length becomes the delay that the unit keeps over a restart", async () => {
  const { page } = manager;
  const delay = () => page.$eval(COMPENSATION, (field) => (field as HTMLInputElement).value);
  const open = async () => {
    await goTo(page, "Timing");
    await page.waitForSelector(COMPENSATION);
  };
  await open();
  // Three clicks select the whole content, so that typing replaces it; the newline then presses
  // Enter.
  await page.click(COMPENSATION, { count: 3 });
  await page.type(COMPENSATION, "12 m\n");
  expect(await delay()).toBe("60.54");
  await (await page.waitForSelector("button.dirty::-p-text(Save to device)"))?.click();
  // The unit keeps 260 for the 60.54 that the field shows. Restarting before this value is stored
  // would test nothing but the timing of the save.
  await until(() => simGet("tap", "saved.PPSCompensation") === "260");
  await page.evaluate(() => kelvane.restartDevice(0));
  // Without waiting for the field to go, the steps below could read the old value from the page as
  // it was before the restart.
  await page.waitForSelector(COMPENSATION, { hidden: true });
  await open();
  await until(async () => (await delay()) === "60.54");
});
