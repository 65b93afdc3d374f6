/** A copper unit's ports and its PHYs' generators, against the simulated wire. */

import { afterAll, beforeAll, expect, it } from "vitest";
import { simFail, simGet, simPlug, simReset, simSet, simUnplug } from "../sim/control.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";

/**
 * Works the pages of a copper unit and compares them with the simulator's state. One Manager
 * serves both tests, and their order matters: the first needs the cable between the ports, which
 * the second takes out.
 */
let manager: Manager;

beforeAll(async () => {
  simReset();
  simPlug("cu"); // a cable leads from its port A to its port B
  manager = await startManager({ args: ["--page=Packet Generator"] });
});
afterAll(() => manager?.stop());

it("every frame of a run is counted on the other port, from the first one on", async () => {
  const { page } = manager;
  await page.waitForSelector(".phygen button");
  // Index 1 is port B, the far end of the cable. Its counter runs on over the runs, hence the
  // subtraction of before.
  const received = (port: number) =>
    JSON.parse(simGet("cu", "state")).statistics.PortsStatistics[port].TotalValid;
  // Drops everything but digits, so 1,234 reads as 1234 and a figure without digits as 0.
  const figures = () =>
    page.$$eval(".phygen .figure", (all) =>
      all.map((figure) => Number(figure.textContent?.replace(/\D/g, ""))),
    );

  let before = 0;
  // Two characters, two runs: the second shows that the figures start anew.
  for (const _ of "12") {
    await page.click(".phygen button");
    await page.waitForSelector(".phygen .chip.ok");
    await page.click(".phygen button");
    await page.waitForFunction("!document.querySelector('.phygen .chip.ok')");
    const count = received(1) - before;
    // the frame that was on its way was cut short
    expect(await figures()).toEqual([0, 0, count, 1]);
    // A change of language must not lose the figures of the finished run.
    for (const language of ["de", "en"]) {
      await page.select(".rail-foot select", language);
      expect(await figures(), language).toEqual([0, 0, count, 1]);
    }
    before += count;
  }
});

it("a port without auto-negotiation links at its one speed, and keeps it when saved", async () => {
  const { page } = manager;
  for (const port of ["a", "b"]) simSet("cu", `wire.${port}`, "out");
  await goTo(page, "Ports");
  simFail("cu", "SetDevicePortsSpeed", -1); // once, as units do
  const negotiation = await page.waitForSelector('[aria-label="Auto-negotiation"]:enabled');
  await negotiation?.evaluate((input) => (input as HTMLInputElement).click());
  await page.waitForSelector("td::-p-text(100 Mb/s FDX)");
  expect(await page.$$eval(".setting input:disabled", (all) => all.length)).toBe(5);
  await page.click("button.dirty::-p-text(Save to device)");
  // The button stops being dirty once the setting is saved; unplugging sooner could cut that
  // short.
  await page.waitForFunction("!document.querySelector('button.dirty')");
  // Plugged in again, the unit shows what it kept and not just what it was last told.
  simUnplug("cu");
  simPlug("cu");
  expect(JSON.parse(simGet("cu", "state")).portsSpeed.PortsSpeed[0]).toMatchObject({
    Autonegotiation: 0,
    _100_FullDuplex: 1,
    _10_FullDuplex: 0,
  });
});
