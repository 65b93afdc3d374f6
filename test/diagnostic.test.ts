/** The Diagnostic page on simulated boards: what it measures, and what it does to them. */

import { afterAll, beforeAll, expect, it } from "vitest";
import { simGet, simPlug, simReset, simSet } from "../sim/control.ts";
import type { Bridge } from "../src/core/shared/bridge.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";

declare const kelvane: Bridge;

let manager: Manager;

// The units are set up before the Manager starts. The tests share this one window and run in
// order, each going on from the page and the boards as the last one left them.
beforeAll(async () => {
  simReset();
  simSet("tap", "gnss", "fixed");
  for (const unit of ["tap", "spe"]) simPlug(unit);
  manager = await startManager({
    args: ["--diagnostic", "--page=Diagnostic", "--device=Heron+"],
  });
});
// If the start failed there is no manager, and the question mark keeps that first error from being
// followed by a second.
afterAll(() => manager?.stop());

/**
 * The whole label must match, so "Read" can't hit a button that merely contains the word.
 */
const press = (text: string) =>
  manager.page.click(`.diagnostic ::-p-xpath(.//button[.="${text}"])`);

/**
 * A part of the output is enough for a match.
 */
const says = (text: string) =>
  manager.page.waitForSelector(`.diagnostic-output ::-p-text(${text})`);

it("shows what the GPS receiver says", async () => {
  const { page } = manager;
  await page.waitForSelector(".satellites tbody tr");
  // The cells alternate between label and value, so the first eight are four rows.
  const facts = await page.$$eval(".gps-facts td", (all) => all.map((cell) => cell.textContent));
  expect(facts.slice(0, 8)).toEqual([
    ...["Fix", "5 satellites, autonomous / autonomous / no fix"],
    ...["Position", "48.11730°, 11.51667°, 545.4 m"],
    ...["Dilution (P / H / V)", "1.6 / 0.9 / 1.3"],
    ...["GPS", "3 used, 3 heard, 4 in view - 38 dB-Hz mean"],
  ]);
  expect(await page.$$eval(".satellites tbody tr", (all) => all.length)).toBe(7);
});

it("erases a board's EEPROM, and never its address", async () => {
  const { page } = manager;
  // The last two rows hold the type record and the address. Only the first may change when the
  // EEPROM is erased.
  const values = () =>
    page.$$eval(".eeprom td:last-child", (all) => all.slice(-2).map((cell) => cell.textContent));
  const mac = simGet("tap", "mac");
  await press("Read");
  await says("256 bytes read");
  expect(await values()).toEqual(["0x120c", mac]);
  await press("Erase EEPROM");
  await says("EEPROM erased.");
  await press("Read");
  await says("256 bytes read");
  expect(await values()).toEqual(["no valid record", mac]);
});

it("lets nothing else at a unit whose flash is being erased", async () => {
  const { page } = manager;
  simSet("*", "speed", 10);
  await press("Erase HW firmware flash");
  await says("working…");
  // These calls go straight to the bridge, past the buttons of a page that is inert meanwhile. The
  // refusal therefore has to come from behind the page. An answer may be false or an error, but
  // not true.
  const refused = await page.evaluate(async () => [
    await kelvane.restartDevice(0),
    await kelvane.diagFlashErase(0, "fx3"),
    await kelvane.fwStart(0, "image.bit", 2),
    await kelvane.diagEepromErase(0),
  ]);
  expect(refused).not.toContain(true);
  await says("HW firmware flash erased.");
  expect(simGet("tap", "violations")).toBe("0");
  await page.waitForSelector(".page-area:not([inert])");
  // The same call that was refused during the erasure now goes through, so the lock was released.
  expect(await page.evaluate(() => kelvane.diagEepromErase(0))).toBe(true);
});

it("puts a single-pair port in a test mode", async () => {
  const { page } = manager;
  await goTo(page, simGet("spe", "mac"), "Diagnostic");
  await press("Start test mode");
  // The port stays in this mode until the second button is pressed, which also restores the link.
  await says("port A in test mode 2: the link is down until Normal operation");
  await press("Normal operation");
  await says("port A back in normal operation, auto-negotiation restarted");
});
