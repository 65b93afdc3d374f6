/** What ends in the middle of a capture: the window's page, its browser, and its browser once more. */

import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

let manager: Manager;

beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit);
  manager = await startManager({ args: ["--page=Capture"] });
});
afterAll(() => manager?.stop());

const isCapturing = (page: Page) =>
  until(() =>
    page
      .$eval(".capture-button", (button) => button.textContent === "Stop Capture")
      .catch(() => false),
  );

function killBrowser(): void {
  const browser = execFileSync("pgrep", ["-P", String(manager.pid), "chrom"], { encoding: "utf8" });
  process.kill(Number(browser), "SIGSEGV");
}

it("a page that crashes is loaded again, a browser that dies is started again", async () => {
  const { page } = manager;
  await (await page.waitForSelector('input[aria-label="Split the capture into files"]'))?.click();
  await page.click(".capture-button");
  await isCapturing(page);

  const session = await page.createCDPSession();
  session.send("Page.crash").catch(() => {});
  await manager.logged(/\[renderer gone\] crashed/);
  await isCapturing(page);

  killBrowser();
  await manager.logged(/\[window broke\] its browser ended with signal SIGSEGV/);
  await isCapturing(await manager.reattach());
});

it("a browser that dies again at once ends the Manager, with its capture whole", async () => {
  killBrowser();
  const { code, output } = await manager.ended;
  expect(code).toBe(1);
  expect(output).toMatch(/browser ended twice within a minute/);
  const [file = ""] = readdirSync(manager.documents);
  await until(() => {
    const about = execFileSync("capinfos", ["-c", join(manager.documents, file)]);
    return /Number of packets: +[1-9]/.test(String(about));
  });
});
