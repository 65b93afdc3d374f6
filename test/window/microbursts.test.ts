/** The Microbursts page, in the window. */

import { afterAll, afterEach, expect, it } from "vitest";
import type { DetectorStatus, SecondSummary } from "../../src/core/shared/microburst.ts";
import type { Reading } from "../../src/core/shared/reading.ts";
import { until } from "../until.ts";
import { closeBrowser, openWindow, type TestWindow, type WindowOptions } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * Set by open(), or by a test directly, and closed after each test.
 */
let w: TestWindow;

async function open(options: WindowOptions = {}) {
  // The page comes after the spread, so options cannot lead elsewhere. A test that needs another
  // page first calls openWindow itself.
  w = await openWindow({ ...options, query: "page=microbursts" });
  await w.push("onDevices", listing(unit(0)));
}

afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * Describes a detector at 8 bytes a clock and scale 1, which the expected times below rest on. A
 * test names just what differs.
 */
const status = (enabled: boolean, more: Partial<DetectorStatus> = {}) =>
  ({
    enabled,
    active: false,
    wireBytes: 0,
    bytesPerClock: 8,
    windowScale: 1,
    windowPct: [0, 0, 0],
    ...more,
  }) as DetectorStatus;

/**
 * Runs on through all tests and is never set back, so later readings are later in time, too.
 * Starting a minute back leaves room for sixty seconds of bursts before their times would pass the
 * time of the start.
 */
let clock = Date.now() - 60_000;
/**
 * Grows with each second brought, so no two calls of burstSecond bring the same one.
 */
let sequence = 0;
/** A reading that brings a second of port A with two bursts of 10.0.0.5. */
function burstSecond(more: Partial<SecondSummary> = {}): Reading {
  clock += 1000;
  sequence++;
  // The 1,562,500 saturated clocks are the 1.00 % that the tests expect, of 156,250,000 clocks in
  // a second, which makes a clock 6.4 ns long. Both bursts lie in the third place of the
  // histogram.
  const second = {
    sequence,
    bursts: 2,
    hist: [0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0],
    saturatedClocks: 1_562_500,
    wireBytes: 1.25e8,
    winPeakBytes: [16384, 65536, 131072],
    ...more,
  } as SecondSummary;
  // The sender has as many bursts as the second itself, so its share comes to 100 %.
  const sender = {
    ...{ multi: false, hasIp: true, ip: "10.0.0.5", mac: "02:00:00:00:00:aa", bursts: 2 },
    ...{
      satSum: 1e6,
      satMax: 5e5,
      bytesSum: 2e6,
      clocksSum: 2e6,
      maxLoadBytes: 8,
      maxLoadClocks: 1,
    },
  };
  // Time and sequence are the same as in the summary, so senders and second belong together.
  const senders = [{ port: 0, at: clock, sequence, unattributed: 0, entries: [sender] }];
  return reading(0, {
    at: clock,
    microburst: [status(true), status(false)],
    summaries: [[second], []],
    senders: senders as never,
  });
}

/**
 * Hidden elements are left out, so an empty list means that nothing of the kind can be seen,
 * though it may still be in the document.
 */
const text = (selector: string) =>
  w.page.$$eval(selector, (found) =>
    found.filter((each) => each.checkVisibility()).map((each) => each.textContent),
  );
const openPage = (title: string) =>
  w.page.evaluate((wanted) => {
    const items = [...document.querySelectorAll<HTMLElement>(".rail-item")];
    // The title has to match as a whole. A title that is not on the rail clicks nothing, and the
    // test fails later, at what it expects of the page.
    items.find(({ textContent }) => textContent === wanted)?.click();
  }, title);
/**
 * Place 0 is port A and 1 is port B. The promise settles with the click, not with the unit's
 * answer, which lets a test look at the page in between.
 */
const flip = (place: number) =>
  w.page.$$eval(".detector-bar .toggle", (found, at) => (found[at] as HTMLElement).click(), place);

it("counts each second once, however often the page is shown", async () => {
  await open();
  await w.push("onSample", burstSecond());
  await w.push("onSample", burstSecond());
  // Showing the page again must not add up the same seconds anew: the sum stays at 2 + 2 = 4.
  for (const page of ["Logs", "Microbursts", "Logs", "Microbursts"]) await openPage(page);
  expect(await text(".port-line")).toEqual([
    "A4 bursts - last second 2 - link flat out 1.00 % of it",
  ]);
  expect(await text(".microbursts .chip")).toEqual(["A: 4 burst(s)"]);
  expect((await text(".senders tbody tr"))[0]).toMatch(/^▸A10\.0\.0\.54/);
  expect(await text(".senders tbody tr")).toHaveLength(1);
});

it("follows a flipped switch at once, and readings from before the flip change nothing", async () => {
  await open({ answers: { microburstEnable: (_, _port, on) => ({ microburst: [on, false] }) } });
  await w.push("onSample", burstSecond());
  await flip(0);
  // Checked before the answer is waited for, so the card has to go with the click itself.
  expect(await text(".microbursts .card-title")).toEqual([]);
  await w.answered();
  expect(w.calls.findLast(({ method }) => method === "microburstEnable")?.args).toEqual([
    0,
    0,
    false,
  ]);
  const checked = () =>
    w.page.$$eval(".detector-bar input", (found) => found.map((input) => input.checked));
  // This reading still has A switched on, and the switch stays off all the same. The next one has
  // A off and B on, and is followed.
  await w.push("onSample", burstSecond());
  expect(await checked()).toEqual([false, false]);
  await w.push(
    "onSample",
    reading(0, { at: clock + 2, microburst: [status(false), status(true)] }),
  );
  expect(await checked()).toEqual([false, true]);
  await flip(0);
  // Switching A on again starts its bursts at 0, while the share of the last second is still shown
  // as 1.00 %.
  expect(await text(".port-line")).toEqual([
    "A0 bursts - last second 0 - link flat out 1.00 % of it",
    "B0 bursts - last second 0 - link flat out 0.00 % of it",
  ]);
});

it("goes on with what it has when a script has switched the detector off", async () => {
  await open({ answers: { microburstEnable: (_, _port, on) => ({ microburst: [on, false] }) } });
  await flip(0);
  await w.answered();
  // Brings one second with two bursts, then a reading with both detectors off, as a script would
  // cause it. After the given clicks it returns the start of A's line, such as "A2", or undefined
  // if there is no line.
  const burstsAfter = async (...clicks: number[]) => {
    await w.push("onSample", burstSecond());
    const off = [status(false), status(false)] as never;
    await w.push("onSample", reading(0, { at: ++clock, microburst: off }));
    expect(await text(".port-line")).toEqual([]);
    for (const port of clicks) await flip(port);
    return /^A\d+/.exec((await text(".port-line"))[0] ?? "")?.[0];
  };
  // One click switches the detector on again and finds the 2 bursts kept. The next round adds 2
  // and makes 4.
  expect(await burstsAfter(0)).toBe("A2");
  expect(await burstsAfter(0)).toBe("A4");
  // Three clicks are on, off and on. The one in the middle switches off from the page, and that
  // ends the count, unlike the script's doing.
  expect(await burstsAfter(0, 0, 0), "switched off here").toBe("A0");
});

it("says that the seconds it waits for need a newer driver, until there is one", async () => {
  await open({ answers: { microburstEnable: () => ({ microburst: [true, false] }) } });
  await flip(0);
  const stream = { unsupported: true, driver: true } as const;
  await w.push("onSample", reading(0, { at: clock + 1, stream }));
  const old = "Needs a newer Kelvane driver on this computer.";
  expect(await text(".sender-status")).toEqual([old]);
  // A reading that says nothing of the stream must not take the message back. It goes when a
  // stream reports its counters, even if these are all 0.
  await w.push("onSample", reading(0, { at: clock + 2 })); // did not get that far
  expect(await text(".sender-status")).toEqual([old]);
  const answering = { bytes: 0, sections: 0, resyncs: 0 };
  await w.push("onSample", reading(0, { at: clock + 3, stream: answering }));
  expect(await text(".sender-status")).toEqual(["waiting for device samples"]);
});

it("flips a switch back that the unit refused", async () => {
  await open();
  // Set after the window has opened, as answers can be exchanged while it runs.
  w.answers.microburstEnable = () => false;
  await w.push("onSample", burstSecond());
  await flip(0);
  // The switch has to come back by the refusal alone. A reading would have put it right, too, and
  // hidden a page that forgets to.
  await until(() => w.page.$(".detector-bar input:checked")); // with no further reading
  expect(await text(".port-line")).toHaveLength(1);
});

it("shows the rate that the unit measures against, whatever was asked of it", async () => {
  // What the unit measures at, and whether it takes a new rate. The answers below read both at the
  // time of the call, so the test can change them as it goes.
  let forced = false;
  let obeys = true;
  await open({
    stored: { "mb:rate:02:00:00:00:00:00:0": "1g" },
    answers: {
      // Port B answers null, so its choice of a rate is expected to stay hidden while that of port
      // A is shown.
      microburstGetRate: (_, port) => (port === 0 ? { forced, is1g: forced } : null),
      microburstSetRate: (_id, _port, on) => {
        if (obeys) forced = on;
        return obeys;
      },
    },
  });
  await w.push("onSample", burstSecond());
  await w.push("onSample", reading(0, { at: clock + 1, microburst: [status(true), status(true)] }));
  await w.page.waitForFunction(
    "[...document.querySelectorAll('.microbursts .collapser select')].map((s) => s.checkVisibility()).join() === 'true,false'",
  );
  // Nobody has touched the choice yet: the page itself sent the stored "1g" to a unit that was not
  // forced to it.
  expect(forced).toBe(true); // told again what it forgot
  const rate = ".microbursts .collapser select";
  const shown = (value: string) =>
    w.page.waitForFunction(
      (at, wanted) => document.querySelector<HTMLSelectElement>(at)?.value === wanted,
      {},
      rate,
      value,
    );
  await shown("1g");
  obeys = false;
  // Selecting puts "auto" into the list at first, so the wait that follows ends when the page has
  // set it back to the unit's "1g".
  await w.page.select(rate, "auto");
  await shown("1g");
  // The 2 bursts came before the rate was set, and the count no longer has them.
  expect((await text(".port-line"))[0]).toMatch(/^A0 bursts/);
});

it("names windows and bursts by the rate they are measured at", async () => {
  await open();
  // Returns the names of the windows and, last, the second entry of the choice by length, the
  // shortest burst that can be asked for.
  const scaled = async (a: 1 | 8, b: 1 | 8) => {
    const ports = [a, b].map((windowScale) => status(true, { windowScale }));
    await w.push("onSample", reading(0, { at: ++clock, microburst: ports as never }));
    const options = await w.page.$$eval(".detector-bar option", (all) =>
      all.map((o) => o.textContent),
    );
    const shortest = await w.page.$$eval(".sender-choices option", (all) => all[1]?.textContent);
    return [...options, shortest];
  };
  // Each window is eight times as long as the one before, so scale 8 moves the names one step: 13
  // µs becomes 105 µs. Ports that differ are both named, and the shortest burst follows the finer
  // of them.
  expect(await scaled(1, 8)).toEqual([
    "13 µs / 105 µs",
    "105 µs / 839 µs",
    "839 µs / 6.7 ms",
    "≥13 µs",
  ]);
  // Ports of the same scale share one name instead of repeating it.
  expect(await scaled(8, 8)).toEqual(["105 µs", "839 µs", "6.7 ms", "≥105 µs"]);
});

it("leads from a burst to its packets in Wireshark", async () => {
  const mac = "02:00:00:00:00:00";
  const place = { directory: "/captures", pattern: "a_%N.pcapng" };
  await open({
    answers: { wiresharkOpenEvents: () => ({ error: "Wireshark was not found on this machine" }) },
  });
  const click = () => w.page.click(".sender-actions button:nth-of-type(2)");
  const told = (words: string) =>
    w.page.waitForFunction(
      (wanted) => document.querySelector(".sender-message")?.textContent === wanted,
      {},
      words,
    );
  await w.push("onSample", burstSecond());
  // Nothing is selected yet, so the page answers by itself, before any capture is looked for.
  await click();
  await told("Select events or senders first");
  await w.page.click(".senders .unfold");
  // Selects one second of the unfolded sender. The filter further down is made from that second
  // and the sender's address.
  await w.page.click(".senders tr.child");
  await click();
  await told("No capture of this Kelvane to open: capture first");
  // Written straight into the storage of the open page, which therefore has to look there at the
  // click and not just when it loads.
  await w.page.evaluate(
    (key, value) => localStorage.setItem(key, value),
    `kv.capture.last.${mac}`,
    JSON.stringify(place),
  );
  await click();
  await told("Wireshark was not found on this machine");
  w.answers.wiresharkOpenEvents = () => ({ ok: true, unmerged: "No space left on device" });
  await click();
  await told("Only the first of several capture files was opened: No space left on device");
  // The reading's time is in milliseconds, the filter's in seconds. The span reaches from 3 s
  // before that time to 1 s after it.
  const [lo, hi] = [clock / 1000 - 3, clock / 1000 + 1];
  const filter = `frame.time_epoch >= ${lo.toFixed(3)} && frame.time_epoch <= ${hi.toFixed(3)} && (ip.src == 10.0.0.5)`;
  expect(w.calls.findLast(({ method }) => method === "wiresharkOpenEvents")?.args).toEqual([
    { dir: place.directory, pattern: place.pattern, lo, hi, filter },
  ]);

  w.answers.wiresharkLiveFilter = () => ({ ok: true });
  const captureState = { kind: "memory", running: true, orphan: false, statsValid: false };
  const idle = { running: false } as never;
  // With a capture running, the same click sends the filter there and opens no file. This reading
  // is newer, but the filter stays the same, as it follows the selection.
  await w.push(
    "onSample",
    reading(0, { at: ++clock, capture: idle, captureState: captureState as never }),
  );
  await click();
  await told("Filter sent to the live capture in Wireshark");
  expect(w.calls.findLast(({ method }) => method === "wiresharkLiveFilter")?.args).toEqual([
    filter,
  ]);
});

it("keeps the second under the pointer there while newer ones come in", async () => {
  await open({ height: 640 });
  for (let n = 0; n < 30; n++) await w.push("onSample", burstSecond());
  await w.page.click(".senders .unfold");
  // The handle stays with this one row, so its place can be compared after other rows have come.
  const [first] = await w.page.$$(".senders tr.child");
  await first?.hover();
  const place = () => first?.evaluate((row) => row.getBoundingClientRect().top);
  const before = await place();
  await w.push("onSample", burstSecond());
  expect(await place()).toBe(before);

  await w.page.mouse.down();
  // A second that arrives between press and release must not move or replace the row, or the click
  // would be lost or hit another one.
  await w.push("onSample", burstSecond());
  await w.page.mouse.up();
  // 30 at first, one while hovering and one during the press make 32. Waiting for the last shows
  // that it was held back at most, not dropped.
  await w.page.waitForFunction("document.querySelectorAll('.senders tr.child').length === 32");
  expect(await first?.evaluate((row) => row.classList.contains("sel"))).toBe(true);
  expect(await place()).toBe(before);
});

it("reports what was watched, from a page that was never shown", async () => {
  const written: string[] = [];
  const saveReport: NonNullable<WindowOptions["answers"]>["saveReport"] = ({ body }) => {
    written.push(body);
    return "/report.html";
  };
  // Opened directly, as open() would show the Microbursts page, and the point is that counting
  // does not need it.
  w = await openWindow({ query: "page=logs", answers: { saveReport } });
  await w.push("onDevices", listing(unit(0)));
  await w.push("onSample", burstSecond({ ifgMin: 12, ifgMax: 99, ifgShort: 1 }));
  await w.push("onSample", burstSecond({ ifgMin: 12, ifgMax: 99, ifgShort: 1 }));
  // The last status has another scale and clock than the seconds counted before it. The report has
  // to go by the rate of those seconds, not by this one.
  const slow = status(true, { windowScale: 8, bytesPerClock: 0.8 }); // an eye scan's, for a moment
  await w.push("onSample", reading(0, { at: ++clock, microburst: [slow, status(false)] }));
  await w.page.evaluate(`kvReport(true, "html", "/report.html")`);
  // Pictures are marked before the other tags are removed, or no trace of the chart would be left
  // to look for.
  const plain = written[0]
    ?.replace(/<img[^>]*>/g, "[chart]")
    .replace(/<[^>]+>/g, " ")
    .replace(/\s+/g, " ");
  expect(plain).toContain("Port A 4 1.00 %");
  expect(plain).toContain("&lt;52 µs 4 0");
  // Two seconds add up to 4 bursts, 4,000,000 clocks and 4,000,000 bytes. Per burst that is
  // 1,000,000 clocks of 6.4 ns, or 6.40 ms, and 1.0 MB.
  expect(plain).toContain("A 10.0.0.5 4 6.40 ms 3.20 ms 1.0 MB 100.0 %");
  expect(plain).toContain("Covered A 2 s, B 0 s.");
  expect(plain).toMatch(/Burst durations.*\[chart\]/);
});
