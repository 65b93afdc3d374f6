/** How an SFP unit's ports are set, and what is told of its modules, in the whole program. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simGet, simPlug, simReset } from "../sim/control.ts";
import { fileDialog } from "./program/filedialog.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

let manager: Manager;

// Both units are plugged in before the Manager starts, so its first listing can already hold them.
// Both tests share this one Manager and run in order.
beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit); // its cables lead there
  manager = await startManager({ args: ["--page=Dashboard"] });
});
// The optional call covers a start that threw: `manager` is then still undefined.
afterAll(() => manager?.stop());

/**
 * Returns once the click is done, not once it has taken effect, so callers wait for what the click
 * brings.
 */
const press = async (label: string) => {
  const button = await manager.page.waitForSelector(`button::-p-text(${label})`);
  await button?.click();
};

it("a report tells of the modules though nobody has opened the page", async () => {
  const { page, documents } = manager;
  await page.waitForSelector("::-p-text(Port A · 10 Gb/s)");
  await press("Report");
  // Two menu entries match `HTML`; the destructuring skips the first and takes the second.
  const [, everyPage] = await page.$$(".reports-menu button::-p-text(HTML)");
  await everyPage?.click();
  const dialog = await fileDialog(page);
  await dialog.name("facts.html");
  await dialog.confirm();
  await page.waitForSelector("button::-p-text(Saved)");
  // Each tag becomes a blank, so a label and a value from neighbouring elements stay apart and
  // `\s+` can match between them.
  const report = readFileSync(join(documents, "facts.html"), "utf8").replace(/<[^>]*>/g, " ");
  for (const fact of [/SIM OPTICS/, /03-15-2024/, /850 nm/, /Temperature\s+[\d.]+ °C/]) {
    expect(report).toMatch(fact);
  }
  expect(report).toMatch(/Port B speed\s+10 Gb\/s/);
});

it("a port that was just set to 1 Gb/s stays there when the unit goes inline at once", async () => {
  const { page } = manager;
  await goTo(page, "Ports");
  await page.waitForSelector(".setting input:enabled");
  const [, portB] = await page.$$(".setting select");
  await portB?.select("1g");
  // Nothing waits between choosing the speed and this click: the unit may not hold the new rate
  // yet, which is the case under test.
  await page.click(".setting.flips");
  await until(() => simGet("tap", "live.InlineMode") === "1" && simGet("tap", "rate.b") === "1g");
  await page.waitForSelector("::-p-text(Current: 1 Gb/s)");
  expect(simGet("tap", "rate.a")).toBe("10g");
  // Port A keeps its rate, and the counter shows that going inline took one call.
  expect(simGet("tap", "calls.SetDeviceFeatures")).toBe("1");
  await press("Save to device");
  await until(() => simGet("tap", "saved.InlineMode") === "1");
  await page.waitForSelector("button:not(.dirty)::-p-text(Save to device)");
});
