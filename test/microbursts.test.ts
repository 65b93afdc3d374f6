/** The bursts of a simulated unit, watched and traced to their senders in the running program. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { readScenario, simPlug, simReset, simSet } from "../sim/control.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

/**
 * Watches the simulated bursts arrive in the page's port line and in its table of senders. The
 * tests share one Manager and build on each other: the first switches the detector on, the second
 * changes the speed and puts it back to 10g, and the last two tell the simulator exactly what a
 * second holds. Totals run on from test to test, so they are checked against each other or left
 * out of the comparison.
 */
let manager: Manager;

beforeAll(async () => {
  simReset();
  simPlug("tap");
  simPlug("gen"); // whose cables lead to the tap
  manager = await startManager({ args: ["--page=Microbursts", "--device=Heron+"] });
  await goTo(manager.page, "53:10", "Microbursts");
});
afterAll(() => manager?.stop());

/** The port's line, and the senders' rows: cells from "Port" to "Load max". */
const shown = () =>
  manager.page.evaluate(() => ({
    line: document.querySelector(".port-line")?.textContent ?? "",
    senders: [...document.querySelectorAll<HTMLTableRowElement>(".senders tbody tr")].map((row) =>
      [...row.cells].slice(1).map((cell) => cell.textContent),
    ),
  }));

it("shows the unit's figures to the digit, and stands still meanwhile", async () => {
  const { page } = manager;
  await page.click(".detector-bar .toggle");
  await until(async () => (await shown()).senders.length === 2);
  await page.waitForSelector(".microbursts .gaps", { visible: true });
  // Counting starts once the table stands, so its first appearance isn't taken for a shift.
  await page.evaluate(() => {
    const seen = Object.assign(globalThis, { shifts: 0 });
    new PerformanceObserver((list) => {
      seen.shifts += list.getEntries().length;
    }).observe({ type: "layout-shift" });
  });
  await sleep(4000);

  const { line, senders } = await shown();
  // The total depends on when the page is read, so it is taken from the line and the rest follows
  // from it. Two bursts a second, one for each row, make 12 in total 6 in each row.
  const [, total] = /^A(\d+) bursts/.exec(line) ?? [];
  expect(line).toBe(`A${total} bursts - last second 2 - link flat out 0.07 % of it`);
  const seconds = String(Number(total) / 2);
  // At 10 Gb/s, 492.2 us carry about 615.2 kB and 246.1 us about 307.6 kB. Together they fill
  // 738.3 us of a second, the 0.07 % in the line.
  const [single, several] = ["492.2 us", "246.1 us"];
  const full = ["100.0 %", "100.0 %"];
  expect(senders).toEqual([
    ["A", "10.0.0.5", seconds, single, single, single, "615.2 kB", ...full],
    ["A", "Port Oversubscription", seconds, several, several, several, "307.6 kB", ...full],
  ]);
  expect(await page.evaluate("shifts")).toBe(0);
  const sideways = "document.querySelector('.page-area').scrollWidth";
  expect(
    await page.evaluate(`${sideways} - document.querySelector('.page-area').clientWidth`),
  ).toBe(0);
  expect(manager.log()).not.toContain("[renderer]");
});

it("keeps what it measured when the port changes its speed", async () => {
  for (const [speed, last] of [
    ["1g", /last second 4\d\d /],
    ["10g", /last second 2 /],
  ] as const) {
    // Both ends of the cable change, as a link needs the same speed on either side.
    for (const unit of ["tap", "gen"]) simSet(unit, "rate.a", speed);
    await until(async () => last.test((await shown()).line));
  }
  const { line, senders } = await shown();
  // The rows' counts have to add up to the line's total, so no burst from before the change may be
  // lost.
  const bursts = senders.reduce((sum, [, , count]) => sum + Number(count), 0);
  expect(line).toMatch(`A${bursts} bursts`);
  expect(senders.map((row) => row.slice(-2))).toEqual(senders.map(() => ["100.0 %", "100.0 %"]));
});

it("follows a second that is told exactly", async () => {
  const told = readScenario("second-half").units?.tap?.["second.a"] ?? "";
  simSet("tap", "second.a", told);
  // Compares the end of the line alone, because the total in front of it includes the earlier
  // tests.
  await until(async () =>
    (await shown()).line.endsWith("last second 3 - link flat out 10.00 % of it"),
  );
  const gaps = await manager.page.$$eval(
    ".microbursts .subtitle",
    (lines) => lines[0]?.textContent,
  );
  expect(gaps).toBe("smallest 12 B - largest ≥ 65535 B - 2 at 12 B or less");
});

it("keeps a sender's load after a moment in which the port was measured against 1 Gb/s", async () => {
  const sender = "10.0.0.77";
  const figures = "1,5360,5360,5360,42880,42880,42880,8000,42880,8000";
  const order = `bursts=1 sat=5360 bytes=42880 hist=0,0,1 s=02:00:00:00:00:77,${sender},${figures}`;
  // The last cell is "Load max"; undefined until the sender has a row.
  const load = async () => (await shown()).senders.find((row) => row[1] === sender)?.at(-1);
  // The same figures are told three times, and only the speed measured against changes. Back on
  // auto, 67.0 % has to return: the 100.0 % in between must not stick as a maximum.
  for (const [at, [rate, wanted]] of [
    ["auto", "67.0 %"],
    ["1g", "100.0 %"],
    ["auto", "67.0 %"],
  ].entries()) {
    await manager.page.select(".microbursts .collapser select", String(rate));
    // The number rises with each step, 100 to 102, so that the same figures make a new order.
    simSet("tap", "second.a", `seq=${100 + at} ${order}`);
    await until(async () => (await load()) === wanted);
  }
});
