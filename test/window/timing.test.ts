/** The Timing page of a unit that does not always answer, and whose references come and go. */

import { afterAll, expect, it } from "vitest";
import type { Reading, TimingStatus } from "../../src/core/shared/reading.ts";
import type { DeviceFeatures } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { closeBrowser, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

afterAll(closeBrowser);

/**
 * The page prints this deviation of -1500 as -1.50 µs, so the figure is in nanoseconds, and
 * gpsTime as 04/03/2026, the day before the month.
 */
const board: TimingStatus = {
  ...{ boardState: 0, fix: 2, usedSats: 14, gpsSats: 10, gpsUsedSats: 7, glonassSats: 7 },
  ...{ glonassUsedSats: 4, galileoSats: 6, galileoUsedSats: 3, gpsPps: 1, externalPps: 0 },
  ...{ timestampSync: 1, deviation: -1500, precision: 15, timeSource: 2 },
  gpsTime: { year: 2026, month: 3, day: 4, hour: 5, minute: 6, second: 7 },
};

/**
 * The merge is shallow: a nested value such as gpsTime is replaced whole, so a test that changes
 * one part of it must spread the rest itself.
 */
const timed = (more: Partial<TimingStatus> = {}): Reading =>
  reading(0, { timing: { ...board, ...more } });

/**
 * A test's own answers are spread last and so replace the default for netInterfaces. The unit is
 * listed only once the window is open, and the wait for .timing lets callers push samples to a
 * page that is already drawn.
 */
async function openTiming(answers: TestWindow["answers"]): Promise<TestWindow> {
  const w = await openWindow({
    query: "page=timing",
    answers: { netInterfaces: () => [], ...answers },
  });
  await w.push("onDevices", listing(unit(0, { gps: true, opts: 0x2cf, fpga: 492 })));
  await w.page.waitForSelector(".timing");
  return w;
}

const textOf = ({ page }: TestWindow, selector: string) =>
  page.$eval(selector, (element) => element.textContent ?? "");

it("offers no setting that the unit has not told, and each change writes its own alone", async () => {
  // featuresGet reads this variable at each call, so a test changes what the unit tells by
  // assigning to it. The cast keeps the compiler from narrowing the type to null.
  let features = null as DeviceFeatures | null;
  const written: DeviceFeatures[] = [];
  const w = await openTiming({
    featuresGet: () => features,
    featuresSet: (_, wanted) => {
      written.push(wanted);
      features = wanted;
      return true;
    },
    antennaDelayGet: () => 40,
    antennaDelaySet: () => false,
  });
  await w.push("onSample", timed());
  expect(await w.page.$(".timing > .row .setting:not([hidden]) .toggle :enabled")).toBeNull();

  const told = { TimeInitSource: 2, WaitForSync: 1, PPSCompensation: 9000, Slicing: 1 };
  features = told as DeviceFeatures;
  // Each attempt pushes a sample again, so the wait does not hang on which sample makes the page
  // read the features anew.
  await until(async () => {
    await w.push("onSample", timed());
    return w.page.$(".timing .flips input:enabled:checked");
  });
  await w.page.click(".timing .flips");
  await until(() => written.length > 0);
  // The whole record is written back with WaitForSync alone turned from 1 to 0. The exact match
  // also proves that one click makes one write.
  expect(written).toEqual([{ ...told, WaitForSync: 0 }]);

  // a script has changed it since
  features = { ...told, WaitForSync: 1 } as DeviceFeatures;
  await until(async () => {
    await w.push("onSample", timed());
    return w.page.$(".timing .flips input:checked");
  });

  // what the unit refuses, and what cannot be read, brings its own value back
  const delay = "input[aria-label='GPS antenna cable delay']";
  // Three clicks select the old text so that typing replaces it, and the newline enters it. "7"
  // reaches the unit and is refused by the false answer, while "a few" is never sent. Hence a
  // single call with 7 below, though the field returns to 40 both times.
  for (const typed of ["7", "a few"]) {
    await w.page.click(delay, { count: 3 });
    await w.page.type(delay, `${typed}\n`);
    await until(() => w.page.$eval(delay, (field) => (field as HTMLInputElement).value === "40"));
  }
  const asked = w.calls.filter(({ method }) => method === "antennaDelaySet");
  expect(asked.map(({ args }) => args)).toEqual([[0, 7]]);
  expect(await textOf(w, ".timing > .actions [role=status]")).toMatch(/refused/);

  // a unit that does not answer once has its receiver still
  let silent = 0;
  w.answers.antennaDelayGet = () => {
    silent++;
    return null;
  };
  // Leaving the page and coming back makes it ask for the delay again. The count proves that the
  // null answer was really given before the field is looked for.
  for (const title of ["Logs", "Timing"]) await w.page.click(`.rail-item::-p-text(${title})`);
  await until(() => silent > 0);
  await w.page.waitForSelector(delay, { visible: true });
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("tells what the clock follows, and no deviation from nothing", async () => {
  const w = await openTiming({});
  const lamps = () =>
    w.page.$$eval(".lamp .dot", (dots) => dots.map((dot) => dot.ariaLabel).join(" "));
  await w.push("onSample", timed());
  expect(await lamps()).toBe("yes yes yes no yes yes");
  expect(await textOf(w, ".deviation")).toBe("-1.50 µs");
  expect(await textOf(w, ".timing")).toContain("04/03/2026 05:06:07 (UTC)");
  await w.page.waitForSelector(".rail-item .dot.busy:not([hidden])");

  const epoch = { ...board.gpsTime, year: 1980 };
  await w.push("onSample", timed({ fix: 1, gpsPps: 0, timeSource: 3, gpsTime: epoch }));
  // Against the first sample, the second lamp falls from yes to partly, and the third and fifth to
  // no. The other three must stay as they were.
  expect(await lamps()).toBe("yes partly no no no yes");
  expect(await textOf(w, ".deviation")).toBe("");
  expect(await textOf(w, ".timing")).toContain("No GPS time (no fix)");
  let report = "";
  w.answers.saveReport = ({ body }) => {
    // Tags become spaces, not nothing, so that a label and the value in the next cell stay apart
    // for the pattern below.
    report = body.replace(/<[^>]*>/g, " ");
    return "/report.html";
  };
  await w.page.evaluate(`kvReport(false, "html", "/report.html")`);
  expect(report).toMatch(/Deviation from PPS\s+—/);

  // A locked board must also put out the busy dot in the rail, which was seen lit after the first
  // sample.
  await w.push("onSample", timed({ boardState: 2 }));
  expect(await textOf(w, ".reception")).toBe("Timing board locked by another application.");
  expect(await w.page.$(".rail-item .dot.busy:not([hidden])")).toBeNull();
  expect(w.complaints).toEqual([]);
  await w.close();
});
