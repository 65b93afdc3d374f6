/** What ends in the middle of a capture: page, browser, device host, and everything at a log-out. */

import { execFileSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterEach, beforeEach, expect, it } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

let manager: Manager;

// Each test ends the Manager or a part of it, so each gets a new one, with a capture already
// running into split files.
beforeEach(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit);
  manager = await startManager({ args: ["--page=Capture"] });
  const { page } = manager;
  await (await page.waitForSelector('input[aria-label="Split the capture into files"]'))?.click();
  await page.click(".capture-button");
  await isCapturing(page);
});
afterEach(() => manager?.stop());

/**
 * While the page is crashed or loading, the query fails. That counts as "not yet", and until asks
 * again.
 */
const isCapturing = (page: Page) =>
  until(() =>
    page
      .$eval(".capture-button", (button) => button.textContent === "Stop Capture")
      .catch(() => false),
  );

/** The processes that the Manager started, by a part of their command line. */
const started = (name: string) =>
  execFileSync("pgrep", ["-f", "-P", String(manager.pid), name], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map(Number);

function end(signal: NodeJS.Signals, ...processes: number[]): void {
  for (const each of processes) process.kill(each, signal);
}

/**
 * The first name in the folder is taken. With no file yet, the path is that of the folder itself.
 */
const captureFile = () => join(manager.documents, readdirSync(manager.documents)[0] ?? "");

/**
 * The first digit must be 1 to 9, so a file that opens but holds 0 packets does not pass.
 */
async function expectWholeCapture(): Promise<void> {
  await until(() => {
    const about = execFileSync("capinfos", ["-c", captureFile()]);
    return /Number of packets: +[1-9]/.test(String(about));
  });
}

it("goes on without its page and its browser, which come back; a browser that dies again ends it", async () => {
  const session = await manager.page.createCDPSession();
  // The page dies before it can answer, so the call is not awaited and its failure is swallowed.
  session.send("Page.crash").catch(() => {});
  await manager.logged(/\[renderer gone\] crashed/);
  // The new page shows the capture as running, which it can know only from outside itself.
  await isCapturing(manager.page);

  end("SIGSEGV", ...started("chrom"));
  await manager.logged(/\[window broke\] its browser ended with signal SIGSEGV/);
  // The old page object went with the browser, so the test needs a new connection to go on.
  await isCapturing(await manager.reattach());

  // The second death falls within a minute of the first, and the Manager gives up with code 1
  // instead of starting a third browser. The capture file must still be readable.
  end("SIGSEGV", ...started("chrom"));
  const { code, output } = await manager.ended;
  expect(code).toBe(1);
  expect(output).toMatch(/browser ended twice within a minute/);
  await expectWholeCapture();
});

it("says that a capture was lost with the device host, and leaves its file whole", async () => {
  // What the host's cache still holds is lost with it.
  await until(() => statSync(captureFile()).size > 20_000);
  // The Manager and its page live on here, so the page is where the loss has to be told.
  end("SIGKILL", ...started("devicehost"));
  await manager.page.waitForSelector("::-p-text(The capture broke off: the Manager's connection)");
  await expectWholeCapture();
});

it("ends in order when the user logs out, which every process is told", async () => {
  // An empty name matches any command line, so this is each direct child, and the Manager last. It
  // must not take the browser's end for a crash, which the log would show.
  end("SIGTERM", ...started(""), manager.pid);
  expect(await manager.ended).toMatchObject({ code: 0 });
  expect(manager.log()).not.toMatch(/browser ended twice|did not start/);
  await expectWholeCapture();
});
