/** The self test's card, which no page shows yet. */

import { afterAll, afterEach, expect, it } from "vitest";
import type { RunEnd, SelfTestMessage, TestEnd } from "../../src/core/shared/selftest.ts";
import { closeBrowser, openWindow, type TestWindow } from "./harness.ts";
import { unit } from "./units.ts";

/**
 * Holds the window of the test that is running. openCard fills it, and click, send, signal, textOf
 * and calls read it at the moment they are called, so none of them works before openCard. Each
 * test opens its own window, and nothing of a run carries over to the next test.
 */
let w: TestWindow;
// Whatever complaints the window gathered fail the test here, even when all its own expectations
// held.
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * The code runs inside the page. It builds the card for device 7, hooks its follow method to the
 * pushed self test messages and leaves the card on globalThis as panel, where signal() and the
 * later evaluate calls find it.
 */
async function openCard(started: { started: true } | null = { started: true }): Promise<void> {
  w = await openWindow({
    code: `import { createSelfTest } from "./selftest.ts";
      const device = ${JSON.stringify(unit(7))};
      globalThis.panel = createSelfTest({ deviceId: () => 7, device: () => device });
      kelvane.onSelfTest(panel.follow);
      document.getElementById("body").append(panel.root);`,
    answers: { selfTestStart: () => started },
  });
}

const click = async (selector: string) => {
  await w.page.click(selector);
  await w.answered();
};
/**
 * Adds the device number that the card's deviceId() returns, so the message is one for this card.
 */
const send = (message: SelfTestMessage) => w.push("onSelfTest", { ...message, device: 7 });
/**
 * The spread copies the signal's fields into a plain object for the trip out of the page. The
 * parentheses make the braces an expression and not a block.
 */
const signal = () => w.page.evaluate("({ ...panel.signal })");
const textOf = (selector: string) =>
  w.page.$$eval(selector, (found) => found.map(({ textContent }) => textContent));
/**
 * flatMap takes away one level of arrays, so the arguments are wrapped once more: a single stop
 * for device 7 comes out as [[7]].
 */
const calls = (name: string) =>
  w.calls.flatMap(({ method, args }) => (method === name ? [args] : []));

const LINK = { id: "link", name: "Link at 1 Gb/s" };
const PLAN = { phase: "plan", tests: [LINK, { id: "gps", name: "Timing board" }] } as const;

/**
 * Later spreads win, so more overrides the defaults. The 1234 ms are what the report below prints
 * as 1.2 s.
 */
const ended = (id: string, more: Partial<TestEnd>): TestEnd => ({
  ...{ phase: "test", id, state: "pass", ms: 1234, checks: [], notes: {} },
  ...{ skipped: null, error: null, result: "" },
  ...more,
});
const over = (more: Partial<RunEnd>): RunEnd => ({
  ...{ phase: "done", pass: 0, fail: 0, skip: 0, ms: 183_400, cancelled: false, restoredTo: null },
  ...more,
});

const FAILED_LINK = ended("link", {
  state: "fail",
  result: "the link did not come back",
  checks: [
    { name: "the PHY accepts the advertised speed", ok: true, detail: "" },
    { name: "both ports link at 1 Gb/s", ok: false, detail: "the link did not come back" },
  ],
  notes: { "port A": "down" },
});

it("follows a run test by test, and hands out what it found", async () => {
  await openCard();
  // The long run and its length are set before the start, because selfTestStart takes both as they
  // stand at the click. An empty only asks for the whole plan.
  await w.page.click(".toggle");
  await w.page.select("select", "60");
  await click(".primary");
  expect(calls("selfTestStart")).toEqual([[7, { longRun: true, longRunMinutes: 60, only: [] }]]);
  await send(PLAN);
  await send({ phase: "log", line: "set aside for the run: a field filter was set" });
  await send({ phase: "test", id: "link", state: "running" });
  // Just the link was reported as running, so the second test of the plan still waits.
  expect(await textOf(".test .chip")).toEqual(["In progress", "Waiting"]);
  expect(await signal()).toMatchObject({ busy: true, alert: false });
  await send(FAILED_LINK);
  await send(ended("gps", { state: "skip", skipped: "no timing board fitted" }));
  // The summary takes its counts from this message. It leaves out the zero for passed, which the
  // text report further down does print.
  await send(over({ fail: 1, skip: 1, restoredTo: "10 Gb/s" }));

  expect(await textOf(".test .result")).toEqual(["the link did not come back", "not run"]);
  expect(await textOf("details[open] .name")).toEqual(["Link at 1 Gb/s"]);
  expect(await textOf(".summary > *")).toEqual([
    "FAILED",
    "1 failed, 1 skipped — 183 s",
    "unit left at 10 Gb/s",
  ]);
  expect(await signal()).toMatchObject({ busy: false, alert: true, good: false });

  await click(".actions button:nth-of-type(3)");
  const [text, name] = calls("selfTestExport")[0] as [string, string];
  expect(name).toMatch(/^kelvane-selftest-020000000007-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.txt$/);
  // The time of the run is replaced before comparing, as it differs each time. The dot does not
  // match a line break, so the pattern ends within that line.
  expect(text.replace(/\d{4}-.*Z/, "NOW")).toBe(`Kelvane self test
  unit       Kelvane Heron+  02:00:00:00:00:07
  firmware   0.2.5.17   HW firmware 480   driver 1.13.4.0
  run at     NOW
  result     FAILED  (0 passed, 1 failed, 1 skipped, 183 s)

[ FAIL ] Link at 1 Gb/s   (1.2 s)
           => the link did not come back
           ok    the PHY accepts the advertised speed
           FAIL  both ports link at 1 Gb/s  -- the link did not come back
           .     port A: down

[ SKIP ] Timing board   (1.2 s)
           skipped: no timing board fitted

notes from the run
  set aside for the run: a field filter was set
`);
  // The empty object accepts a second row of any content, while the table must still have two
  // rows.
  expect(await w.page.evaluate("panel.report()")).toMatchObject([
    { kind: "facts", title: "Self test" },
    { kind: "table", rows: [["Link at 1 Gb/s", "FAIL", "1.2 s", FAILED_LINK.result], {}] },
  ]);

  // Answers can be swapped while the window is open. A failed export has to end as words on the
  // card.
  w.answers.selfTestExport = () => Promise.reject(new Error("ENOSPC: no space left on device"));
  await click(".actions button:nth-of-type(3)");
  await w.page.waitForSelector(".bad::-p-text(no space left)");
});

it("runs one test again and keeps what the others found", async () => {
  await openCard();
  await click(".primary");
  await send(PLAN);
  await send(FAILED_LINK);
  await send(ended("gps", { result: "3D fix" }));
  await send(over({ pass: 1, fail: 1 }));
  await click(".test button");
  expect(calls("selfTestStart").at(-1)).toEqual([7, expect.objectContaining({ only: ["link"] })]);
  expect(await textOf("details[open]")).toHaveLength(1); // the button opens and closes nothing
  // The new plan names the link alone: its old failure gives way to Waiting, and the other test,
  // absent from this plan, keeps its Passed.
  await send({ phase: "plan", tests: [LINK] });
  expect(await textOf(".test .chip")).toEqual(["Waiting", "Passed"]);
  await send(ended("link", { result: "both ports up at 1 Gb/s" }));
  // This end counts the repeated test only. With the link passed and the earlier pass kept, no
  // failure is left, so the alert goes and good comes on.
  await send(over({ pass: 1 }));
  expect(await textOf(".test .result")).toEqual(["both ports up at 1 Gb/s", "3D fix"]);
  expect(await signal()).toMatchObject({ alert: false, good: true });
});

it("calls no run a success that was stopped, broke off or never began", async () => {
  await openCard();
  await click(".primary");
  await send(PLAN);
  await click(".actions button:nth-of-type(2)");
  expect(calls("selfTestStop")).toEqual([[7]]);
  // Nothing failed and one test passed, yet cancelled alone keeps good from being set.
  await send(over({ pass: 1, cancelled: true }));
  expect(await textOf(".summary > *")).toEqual(["STOPPED", "1 passed — 183 s — stopped early"]);
  expect(await signal()).toMatchObject({ busy: false, alert: false, good: false });

  await click(".primary");
  // The fail count is 0 here. The error by itself makes the run FAILED and raises the alert.
  await send(over({ ms: 0, error: "the device went away" }));
  expect(await textOf(".summary .chip, [role=alert]")).toEqual(["FAILED", "the device went away"]);
  expect(await signal()).toMatchObject({ alert: true, good: false });
  expect(await w.page.evaluate("panel.reportText()")).toContain("  result     FAILED  (0 passed");

  // Null means that the run did not begin. The start button must be usable again afterwards, or
  // the user could not try once more.
  w.answers.selfTestStart = () => null;
  await click(".primary");
  await w.page.waitForFunction("/did not start/.test(panel.root.textContent)");
  expect(await w.page.evaluate("document.querySelector('.primary').disabled")).toBe(false);
});
