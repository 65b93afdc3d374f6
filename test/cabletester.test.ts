/** A copper cable with a broken pair, found by the unit itself and by hand. */

import { afterAll, beforeAll, expect, it } from "vitest";
import { simPlug, simReset, simSet } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";

let manager: Manager;

beforeAll(async () => {
  simReset();
  simPlug("cu");
  // One entry per pair, states before the slash and metres behind it. Pair B is the second of
  // each: 1 and 7 show as "Open" and "7 m".
  simSet("cu", "cable.a", "0,1,0,0/12,7,12,12");
  manager = await startManager({ args: ["--page=Cable Tester"] });
});
afterAll(() => manager?.stop());

it("a broken pair is told with its distance, and readings go on during the test", async () => {
  const { page } = manager;
  // Waits for the subtitle that names the test, so that the row is not read before that test's
  // result is shown.
  const pairB = async (test: string) => {
    await page.waitForSelector(`.cabletester .subtitle::-p-text(${test} test, )`);
    return page.$$eval(".cabletester tr:nth-child(2) > td", (cells) =>
      cells.slice(0, 3).map((cell) => cell.textContent),
    );
  };
  expect(await pairB("Automatic")).toEqual(["Pair B", "Open", "7 m"]);

  // Changed before the click, so that the manual result cannot be mistaken for the automatic one.
  simSet("cu", "cable.a", "0,2,0,0/12,9,12,12");
  const button = await page.waitForSelector(".cabletester button:enabled");
  // The counter lives on the page's global object, where the later evaluate finds it.
  await page.evaluate(`{
    globalThis.readings = 0;
    kelvane.onSample(() => readings++);
  }`);
  await button?.click();
  expect(await pairB("Manual")).toEqual(["Pair B", "Short", "9 m"]);
  expect(await page.evaluate("readings")).toBeGreaterThan(5); // in the test's 8 s
});
