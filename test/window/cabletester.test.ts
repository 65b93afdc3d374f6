/** Cable tests that fail, come from the unit itself, or end when their page is left. */

import { afterAll, afterEach, expect, it } from "vitest";
import { CAPABILITY } from "../../src/core/shared/capability.ts";
import type { PerPort } from "../../src/core/shared/ports.ts";
import type { CableTestReading } from "../../src/core/shared/reading.ts";
import type { CableDiag } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { type Answers, closeBrowser, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

let w: TestWindow;

/**
 * Lists unit 3 as the only one, with copper ports. `opts` decides which kind of cable test the
 * page offers.
 */
const plug = (opts: number) => {
  const kind = { sfp: false, tenG: false, fpgaKind: null } as const;
  return w.push("onDevices", listing(unit(3, { ...kind, opts: opts | CAPABILITY.spanMode })));
};

/**
 * The page is named in the address, but its content appears only after a unit is plugged in, so
 * the unit is pushed before the wait.
 */
async function open(opts: number, answers: Answers): Promise<void> {
  w = await openWindow({ query: "page=cable tester", answers });
  await plug(opts);
  await w.page.waitForSelector(".cabletester");
}
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/** The words that a port's card shows. */
const card = (p: 0 | 1) =>
  w.page.$$eval(
    `.cabletester > .row .card:nth-child(${p + 1}) :is(td, .empty, .subtitle, .chip)`,
    (all) => {
      // Parts that are hidden stay in the document, so only visible ones may count as shown.
      const shown = all.filter((each) => each.checkVisibility());
      return shown.map((each) => each.textContent).join(" ");
    },
  );
/**
 * One button per port, in the order of the ports, so that index 0 is port A here and in `press`.
 */
const enabled = () =>
  w.page.$$eval(".cabletester button", (all) =>
    all.map((each) => !(each as HTMLButtonElement).disabled),
  );
/**
 * Clicks from within the page. On a disabled button this does nothing, which lets the tests press
 * twice in a row.
 */
const press = (p: 0 | 1) =>
  w.page.$$eval(".cabletester button", (all, at) => (all[at] as HTMLButtonElement).click(), p);
const openPage = (title: string) =>
  w.page.click(`::-p-xpath(//*[contains(@class,"rail-item")][.="${title}"])`);

/** Every page is made anew, twice. */
async function speakGermanAndEnglish(): Promise<void> {
  // English comes last because the expectations are written in it.
  for (const language of ["de", "en"]) await w.page.select(".rail-foot select", language);
}

/** The page's part of the unit's report. */
async function report(): Promise<string> {
  // The answer to saveReport catches the body instead of writing a file. Tags and white space
  // shrink to single spaces, so that the patterns can run across cells.
  let text = "";
  w.answers.saveReport = ({ body }) => {
    text = body.slice(body.indexOf("Cable Tester")).replace(/<[^>]+>|\s+/g, " ");
    return "/report.html";
  };
  await w.page.evaluate(`kvReport(false, "html", "/report.html")`);
  return text.replace(/ +/g, " ");
}

it("a copper port shows its newest test, and a failed one isn't covered up by an older one", async () => {
  // Holds the resolver of each test that was asked for, so the steps below decide when it ends and
  // how.
  const tests: ((result: { status: number[]; lengthMeters: number[] } | null) => void)[] = [];
  await open(CAPABILITY.phyVSC8502, {
    cableTest: () => new Promise((resolve) => tests.push(resolve)),
  });
  // Pair B gets the second status and a length of 7 m; the page shows status 0 as OK and 1 as
  // Open.
  const tested = (at: number, second = 0): CableTestReading => ({
    ...{ status: [0, second, 0, 0], lengthMeters: [12, 7, 12, 12], at, auto: true },
  });
  const tell = (cableTest: PerPort<CableTestReading | null>, cableTestRunning = false) =>
    w.push("onSample", reading(3, { cableTest, cableTestRunning }));

  // A test that the unit runs by itself blocks both buttons, though neither port has a result yet.
  await tell([null, null], true);
  expect(await card(1)).toMatch(/Not tested yet automatic test running/);
  expect(await enabled()).toEqual([false, false]);
  // One millisecond back, so that this automatic result is older than any test started by hand
  // below.
  const before = Date.now() - 1;
  await tell([tested(before, 1), null], true);
  expect(await card(0)).toMatch(/Pair B Open 7 m .*Automatic test, .* fault/);
  await tell([tested(before, 1), null]);
  expect(await card(1)).toMatch(/Not tested yet idle/);

  await press(0);
  await press(0);
  expect(await card(0)).toMatch(/Testing… testing/);
  // The page is left while the test still runs, and its outcome must arrive all the same.
  await openPage("Logs");
  await until(() => tests.length === 1);
  await speakGermanAndEnglish();
  tests[0]?.(null);
  // The page may not have handled the outcome yet, so the sample is pushed again on each try until
  // the rail shows the fault.
  await until(async () => {
    await tell([tested(before, 1), null]);
    return w.page.$(".rail-item .dot.bad");
  });
  await openPage("Cable Tester");
  await tell([tested(before, 1), null]);
  // The sample still carries the older automatic result, but the card tells of the failed test.
  // The report below gives that older result, since a failed test has no figures to print.
  expect(await card(0)).toMatch(/Not tested yet test failed/);
  expect(await report()).toMatch(
    /Port A — automatic test, .* Pair B Open 7 m Pair C OK 12 m .*Port B: Not tested yet/,
  );
  // The second press found the button disabled, so two presses made one call.
  expect(tests).toHaveLength(1);

  await press(0);
  await until(() => tests.length === 2);
  await speakGermanAndEnglish();
  expect(await card(0)).toMatch(/Testing… testing/);
  // A length of 0 is shown as "< 3 m" rather than as zero.
  tests[1]?.({ status: [0, 0, 0, 0], lengthMeters: [0, 12, 12, 255] });
  await until(async () => {
    await tell([tested(before, 1), null]);
    return /Pair A OK < 3 m .*Manual test, .* all pairs ok/.test(await card(0));
  });
  await speakGermanAndEnglish();
  await tell([tested(before, 1), null]);
  expect(await card(0)).toMatch(/Manual test/);
  expect(await report()).toMatch(/Port A — manual test/);
  // A second ahead, so it is surely newer than the manual test and takes its place on the card.
  await tell([tested(Date.now() + 1000, 1), null]);
  expect(await card(0)).toMatch(/Pair B Open 7 m .*Automatic test/);

  // Once the unit has left the list, its results are dropped, even if a unit with the same id
  // comes back.
  await w.push("onDevices", listing());
  await plug(CAPABILITY.phyVSC8502);
  expect(await card(0)).toMatch(/Not tested yet idle/);
});

it("a single-pair port reads its report while it is shown, and tells a refused pulse", async () => {
  const port = { state: 3, lengthMeters: 12, fault: 1, sqi: 255, mse: 0xffff };
  // The answer reads this variable at each call, so setting it to null later makes the following
  // reads come back empty.
  let told: CableDiag | null = { version: 1, ports: [port, port] } as unknown as CableDiag;
  await open(CAPABILITY.cableDiag, { cableDiag: () => told, cableTdr: () => false });
  await until(async () => /Distance to fault 12 m Fault open circuit/.test(await card(0)));

  await press(1);
  await press(1);
  await until(async () => /test failed/.test(await card(1)));
  // The arguments are the unit's id and the port. Only one call was made, because the second press
  // met a disabled button.
  expect(w.calls.filter(({ method }) => method === "cableTdr")).toEqual([
    { method: "cableTdr", args: [3, 1] },
  ]);
  // The refused pulse leaves port B's button disabled at this point, while port A's isn't
  // affected.
  expect(await enabled()).toEqual([true, false]);

  // The failed pulse doesn't take the port's last reading out of the report.
  expect(await report()).toMatch(/Port B State Valid Distance to fault 12 m Fault open circuit/);

  told = null;
  // Samples are pushed on each try because the page may need a further one before it reads again.
  await until(async () => {
    await w.push("onSample", reading(3));
    return /no report/.test(await card(0));
  });
  await openPage("Logs");
  const reads = w.calls.filter(({ method }) => method === "cableDiag").length;
  // The pause and the sample after it give a page that still reads its chance to do so; the count
  // of calls must stay as it was.
  await new Promise((resolve) => setTimeout(resolve, 1100));
  await w.push("onSample", reading(3));
  expect(w.calls.filter(({ method }) => method === "cableDiag")).toHaveLength(reads);
});
