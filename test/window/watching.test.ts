/** The pages that tell what a unit does: Dashboard and Logs. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, expect, it } from "vitest";
import { closeBrowser, openWindow, type TestWindow, type WindowOptions } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * Every helper below works on this window, and `open` sets it anew for each test, so a test calls
 * `open` before any other helper.
 */
let w: TestWindow;

/**
 * The `query` stands after the spread, so `page` wins over one in `options`. The first entry of
 * `more` changes fields of unit 0, such as `fpgaKind`, before the listing is pushed.
 */
async function open(page: string, options?: WindowOptions, ...more: Parameters<typeof unit>[1][]) {
  w = await openWindow({ ...options, query: `page=${page}` });
  await w.push("onDevices", listing(unit(0, more[0])));
}

// A complaint from the window fails a test here even when its own expectations held.
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * The callbacks run inside the page, so they can use nothing from this file's scope but what is
 * passed to them.
 */
const texts = (selector: string) =>
  w.page.$$eval(selector, (found) =>
    found.filter((each) => each.checkVisibility()).map((each) => each.textContent),
  );
/** Line by line, without what is hidden. */
const cards = () =>
  w.page.$$eval(".dashboard .row .card:not([hidden])", (found) =>
    found.map((each) =>
      [...each.children]
        .filter((line) => line.checkVisibility())
        .map((line) => line.textContent)
        .join(" | "),
    ),
  );

/**
 * The whole text has to match, and a missing title throws at once instead of waiting for a
 * timeout.
 */
async function openPage(title: string): Promise<void> {
  const items = await w.page.$$(".rail-item:not([hidden])");
  for (const item of items) {
    if ((await item.evaluate((found) => found.textContent)) === title) return item.click();
  }
  throw new Error(`No page ${title}`);
}

it("shows a unit's links and its capture, whichever way it is connected", async () => {
  await open("dashboard");
  const linkClock = [
    { upMs: 125_000, lastDownMs: 0 },
    { upMs: 42_000, lastDownMs: 9_500 },
  ] as never;
  // 5 × 2^30 bytes read as "5.00 GB" below, so a GB is counted here as 2^30 bytes.
  const capture = { running: true, bytesWritten: 5 * 2 ** 30 } as never;
  // No speed has been told yet, so a null one shows as a dash.
  await w.push("onSample", reading(0, { linkClock, capture, speedMode: null }));
  expect(await cards()).toEqual([
    "PORT A | — | link up | Open Ports ›",
    "PORT B | — | link up | Open Ports ›",
    "CAPTURE | 5.00 GB | written to file | Open Capture ›",
  ]);
  // Inline turns the two port cards into one. Of the up times 125 s and 42 s it shows the shorter,
  // beside the 9.5 s of the same port.
  await w.push("onSample", reading(0, { linkClock, inline: true }));
  expect(await cards()).toEqual([
    "LINK | 10 Gb/s | link up 42s — last down 9.5s | Open Ports ›",
    "CAPTURE | 5.00 GB | written to file | Open Capture ›", // no news is no end
  ]);
  // Null keeps what was known before: the speed stays at 10 Gb/s from the last reading, where the
  // first reading had nothing to fall back on.
  await w.push("onSample", reading(0, { linkClock, links: null, speedMode: null, capture: null }));
  expect(await cards()).toEqual([
    "PORT A | 10 Gb/s | link up | Open Ports ›", // neither is a refusal
    "PORT B | 10 Gb/s | link up | Open Ports ›",
    "CAPTURE | 5.00 GB | written to file | Open Capture ›",
  ]);
  // Only a capture that says it is not running ends the card's figure.
  await w.push("onSample", reading(0, { capture: { running: false } as never }));
  expect((await cards()).at(-1)).toContain("not capturing");
  await w.page.click(".dashboard .link:not([hidden])");
  expect(await texts(".rail-item.active")).toEqual(["Ports"]);
});

it("counts what a generator sends, and reports it from a page that was never shown", async () => {
  // The answer below reads this variable at each call, so raising it changes what the window is
  // told next.
  let sent = 0;
  const written: string[] = [];
  const answers: WindowOptions["answers"] = {
    pktgenStatus: () => ({ running: true, sent }),
    saveReport: ({ body }) => {
      written.push(body);
      return "/report.html";
    },
  };
  await open("logs", { answers }, { fpgaKind: "generator" });
  await w.push("onSample", reading(0));
  await w.answered();
  // The count was 0 until now, so the report can only show this figure if it asks again.
  sent = 1_234_567;
  await w.page.evaluate(`kvReport(true, "html", "/report.html")`);
  // The closing `s` is the pattern's flag, not a rate: it lets `.*` run across line breaks.
  expect(written[0]).toMatch(/Mode<\/th><td>generator.*Packets generated<\/th><td>1,234,567/s);

  await openPage("Dashboard");
  await w.page.waitForFunction("document.body.textContent.includes('1,234,567')");
  await w.answered();
  // 1,234,567 + 5,000,000 gives the 6,234,567 expected below. The rate depends on the real time
  // between two counts, so the pattern leaves its digits open.
  sent += 5_000_000;
  await sleep(1100);
  await w.push("onSample", reading(0));
  await w.answered();
  expect((await cards()).at(-1)).toMatch(
    /^GENERATOR . 6,234,567 . packets generated — [\d.]+[kM] packets\/s . Open Packet Generator ›$/,
  );
  expect(await texts(".capture-button")).toEqual(["Stop Generator"]);
});

it("tells the log's figures in the window's language and the system's way of writing", async () => {
  const at = Date.now();
  // The figure travels apart from the sentence, so the template can be translated and 0.880
  // written as 0,880.
  const figures = { volts: "0.880" };
  const fell = { message: "VCCINT down to 0.880 V", template: "VCCINT down to {volts} V", figures };
  await open("logs", {
    answers: { logAll: () => [{ at, source: "Power", ...fell }] },
    stored: { "kv.lang": "de", "kv.osLocale": "de-DE" },
  });
  await w.page.waitForSelector(".logs tbody tr");
  expect(await texts(".logs tbody td:last-child")).toEqual(["VCCINT auf 0,880 V gefallen"]);
});

it("keeps a log that grows under the pointer, filtered by its source", async () => {
  const event = (second: number, source: string, message = "Link up") => ({
    at: new Date(2026, 2, 4, 9, 5, second).getTime(),
    source,
    message,
  });
  // The Power event comes both in the whole log and in the first reading, yet may fill only one
  // row.
  const log = [event(3, "Port A"), event(4, "Power", "<b>VCCINT</b>")];
  await open("dashboard", { answers: { logAll: () => log } });
  const first = reading(0, { log: [event(4, "Power", "<b>VCCINT</b>")] });
  await w.push("onSample", first);
  expect(await w.page.$(".rail-item .dot.busy")).not.toBeNull();

  await openPage("Logs"); // and gets the newest reading a second time
  const lines = () => texts(".logs tbody tr");
  await w.page.waitForFunction("document.querySelectorAll('.logs tbody tr').length === 2");
  expect(await lines()).toEqual([
    "04/03 09:05:04Power<b>VCCINT</b>",
    "04/03 09:05:03Port ALink up",
  ]);

  // Holding the element itself shows later whether its row was kept or built again.
  await w.page.evaluate("globalThis.held = document.querySelector('.logs tbody tr')");
  // All 600 share one second, so only their messages tell them apart.
  const burst = Array.from({ length: 600 }, (_, place) => event(5, "Port B", `Line ${place}`));
  // the whole log held an event that no reading had brought yet
  const late = [...log.slice(0, 1), ...burst.slice(0, 100)];
  // 100 new lines go above the held row, which moves from place 0 to 100. With the two old rows
  // that makes 102, as the Port A event is not counted twice.
  await w.push("onSample", reading(0, { at: first.at + 1000, log: late }));
  expect(await w.page.evaluate("held === document.querySelectorAll('.logs tbody tr')[100]")).toBe(
    true,
  );
  expect(await lines()).toHaveLength(102);
  expect(await w.page.$(".rail-item .dot.busy")).toBeNull();
  // The other 500 bring the log to 602 events, of which the table shows the newest 500.
  await w.push("onSample", reading(0, { at: first.at + 2000, log: burst.slice(100) }));
  expect(await lines()).toHaveLength(500);
  expect((await lines())[0]).toContain("Line 599");

  // The Power event had dropped out of the table's 500 rows, so the filter must search more than
  // the rows on show.
  for (const row of await w.page.$$(".logs .flips")) await row.click();
  expect(await lines()).toEqual(["04/03 09:05:04Power<b>VCCINT</b>"]);
  w.answers.logExport = () => {
    throw new Error("no space left on device");
  };
  await w.page.click(".log-actions button:last-child");
  await w.page.waitForSelector(
    "::-p-xpath(//*[@class='dialog-body'][.='no space left on device'])",
  );
  await w.page.click(".dialog-buttons button");
  // The log is emptied at its source too, so asking for it again cannot bring the lines back.
  w.answers.logAll = () => [];
  await w.page.click(".log-actions button");
  await w.page.waitForFunction("document.querySelector('.logs .empty').checkVisibility()");
  expect(w.calls.filter(({ method }) => method === "logClear")).toHaveLength(1);
});
