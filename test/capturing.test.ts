/** A capture to disk as its user makes one: on the Capture page, with the header's button. */

import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

let manager: Manager;

// The tests below share this one window and its folder, and build on each other in their order:
// the second relies on the splitting that the first used, the third on a file already written.
beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit); // the generator's cables lead to the tap
  manager = await startManager({ args: ["--page=Capture"] });
  await manager.page.waitForSelector(".capture-page");
});
afterAll(() => manager?.stop());

const START = ".capture-button";

const text = (selector: string) => manager.page.$eval(selector, (found) => found.textContent);

/** The figures of the status card by their labels. */
async function figures(): Promise<Record<string, string>> {
  const rows = await manager.page.$$eval(".capture-status tr", (found) =>
    found.map((row) => [...row.cells].map((cell) => cell.textContent ?? "")),
  );
  // Each row has to be a pair of label and value, which becomes one property, such as "Files
  // written": "3".
  return Object.fromEntries(rows);
}

async function type(label: string, value: string): Promise<void> {
  const field = await manager.page.waitForSelector(`input[aria-label="${label}"]`);
  // Three clicks select what the field holds, so that typing replaces it. Tab then leaves the
  // field, which makes the browser report the change.
  await field?.click({ count: 3 });
  await field?.type(value);
  await field?.press("Tab");
}

it("writes three files of a megabyte, however often Start is clicked", async () => {
  const { page, documents } = manager;
  // The directory has to be filled in before Start is clicked, or the capture would have no place
  // to go.
  await until(() => page.$eval('input[aria-label="Capture directory"]', (field) => field.value));
  await type("Number of files", "3");
  // The second click of the pair must neither start another capture nor stop the first; the log is
  // asked for that at the end.
  await page.click(START, { count: 2 });

  await until(async () => (await figures())["Files written"] === "3");
  await until(async () => (await text(START)) === "Start Capture");
  expect(await text(".chip.state")).toBe("Idle");
  const files = readdirSync(documents).map((name) => join(documents, name));
  expect(files).toHaveLength(3);
  const about = execFileSync("capinfos", files, { encoding: "utf8" });
  // capinfos describes each file in turn, so three matches mean that all three have the format and
  // the precision.
  expect(about.match(/File type: +Wireshark\/\.\.\. - pcapng/g)).toHaveLength(3);
  expect(about.match(/File timestamp precision: +nanoseconds/g)).toHaveLength(3);

  const events = await page.evaluate("kelvane.logAll(0)");
  const starts = (events as { message: string }[]).filter(
    (each) => each.message === "Capture started",
  );
  expect(starts).toHaveLength(1);
});

it("shows a long capture at work until Stop is clicked", async () => {
  const { page } = manager;
  // Turns splitting off, so this capture has no count of files at which to end and leaves a single
  // one.
  await page.click('input[aria-label="Split the capture into files"]');
  await page.click(START);
  await until(async () => (await text(START)) === "Stop Capture");
  await until(async () => (await figures())["Write speed"]?.endsWith("b/s"));
  expect(await text(".chip.state")).toBe("Capturing");
  await page.click(START, { count: 2 });
  await until(async () => (await text(".chip.state")) === "Idle");
  // A second click taken for a new start would show only after a while, so the state is looked at
  // again.
  await sleep(2500);
  expect(await text(".chip.state")).toBe("Idle");
  expect((await figures())["Files written"]).toBe("1");
});

it("keeps the sentence of a start that was refused, until one goes well", async () => {
  const { page, documents } = manager;
  const [file] = readdirSync(documents);
  // The directory is placed below an existing file, where no folder can be created. That makes the
  // start fail on any machine.
  await type("Capture directory", join(documents, file ?? "", "captures"));
  await page.click(START);
  const refusal = await until(
    async () => (await text(".capture-status-card [role=status]")) || null,
  );
  expect(refusal).toMatch(/^cannot create the capture file .*\/captures, file name capture_%N/);
  // Later readings redraw the card and must not wipe the sentence.
  await sleep(2500); // a few readings later
  expect(await text(".capture-status-card [role=status]")).toBe(refusal);
  expect(await text(".chip.state")).toBe("Error");

  await type("Capture directory", documents);
  await page.click(START);
  await until(async () => (await text(".chip.state")) === "Capturing");
  expect(await text(".capture-status-card [role=status]")).toBe("");
});
