/** Units that come and go under the running Manager, as its user sees it. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simFail, simGet, simPlug, simReset, simSet, simUnplug } from "../sim/control.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

const TAP = "00:00:5e:00:53:10";

let manager: Manager;

beforeAll(async () => {
  simReset();
  manager = await startManager();
});
afterAll(() => manager?.stop());

const shown = (selector: string) =>
  manager.page.$eval(selector, (found) => found.textContent).catch(() => null);

// The three seconds hold for a machine that has time: a busy one gets another try.
const tries = { retry: 2 };

it(
  "has a tab within three seconds, and the page that was left when the unit is back",
  tries,
  async () => {
    const { page } = manager;
    simUnplug("*");
    await until(async () => (await shown(".home-hint")) === "Connect a Kelvane to begin.");
    await sleep(2000); // the quick scans of the start are over
    const plugged = Date.now();
    simPlug("tap");
    await until(() => page.$(".tab.unit"));
    expect(Date.now() - plugged).toBeLessThan(3000);
    await goTo(page, TAP);
    expect(await shown(".device-name")).toBe(TAP);
    await until(async () => (await shown(".link-chip"))?.startsWith("Port A"));

    await goTo(page, "Device");
    simPlug("cu"); // beside another unit, one that is gone is missed at once
    await until(async () => (await page.$$(".tab.unit")).length === 2);
    simUnplug("tap");
    await until(async () => (await shown(".tab.active")) === "Home");
    simPlug("tap"); // and gets an id it never had
    await until(async () => (await shown(".tab.active"))?.includes(TAP));
    expect(await shown(".rail-item.active")).toBe("Device");
  },
);

it("runs a capture that is started as soon as it is back, until one click ends it", async () => {
  const { page } = manager;
  const runs = () => JSON.parse(simGet("tap", "state")).diskDump.CaptureIsRunning;
  const click = async (button: string) => {
    const found = await page.waitForSelector(`.capture-button${button}[aria-disabled=false]`);
    await found?.click();
  };
  simPlug("tap");
  await goTo(page, TAP);
  await page.waitForSelector(".capture-button[aria-disabled=false]");
  simUnplug("tap");
  simPlug("tap");
  await click(":not(.running)");
  await until(runs);
  await sleep(2500); // the next scan has seen the unit
  await click(".running");
  await until(() => !runs());
  await until(async () => (await shown(".capture-button")) === "Start Capture");
});

it("has a tab within twelve seconds though it hangs for the first five", tries, async () => {
  const hang = (latency: number, times: number) => {
    simSet("loop", "latency", latency);
    for (const question of ["FirmwareUpdateGetProgress", "GetDeviceMAC", "GetDeviceFamily"]) {
      simFail("loop", question, -1, times);
    }
  };
  simUnplug("loop");
  hang(1500, -1);
  simPlug("loop");
  const plugged = Date.now();
  await sleep(5000);
  hang(0, 0);
  const tabs = () => manager.page.$$eval(".tab.unit", (all) => all.map((tab) => tab.textContent));
  await until(async () => (await tabs()).some((text) => text?.includes("00:00:5e:00:53:ff")));
  expect(Date.now() - plugged).toBeLessThan(12_000);
});
