/** The Capture page as a user meets it, on a unit that answers what the test says. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, expect, it } from "vitest";
import type { CaptureConfig } from "../../src/core/shared/captureconfig.ts";
import type { CaptureStateReading, CaptureStatus, Reading } from "../../src/core/shared/reading.ts";
import type { DeviceFeatures } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { type Answers, closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * Binary megabyte, 1048576 bytes, the unit in which the expected file and cache sizes are written.
 */
const MB = 2 ** 20;
/**
 * One bit of a unit's opts. Or-ed with 0x2cf it gives 0x102cf, the value under which open() lists
 * the unit.
 */
const SLICING = 0x10000;
const HEADER_BUTTON = ".capture-button";

/**
 * Assigned anew by open(), so a test has to await open() before it uses any helper below. The hook
 * after each test reads it too.
 */
let w: TestWindow;
/** What the unit holds, and whether it takes a change. */
let features: DeviceFeatures;
/**
 * While false, featuresSet answers false and leaves features untouched, which is how a test plays
 * a unit that refuses.
 */
let takes: boolean;

/**
 * Opens the window on the page asked for, with the given localStorage, and lists one unit. It
 * returns once the header button exists, so a test can click straight away. Calling it twice in
 * one test needs a w.close() in between, as w holds one window.
 */
async function open(
  answers: Answers = {},
  stored: Record<string, string> = {},
  page = "capture",
): Promise<void> {
  // Reset here and not in a hook, so a test that wants other values has to assign them after
  // open(). The cast is needed because the block holds three fields only.
  features = { Slicing: 0, SlicingLength: 0, KeepCRC32Field: 1 } as DeviceFeatures;
  takes = true;
  w = await openWindow({
    query: `page=${page}`,
    stored,
    answers: {
      defaultDir: () => "/home/anna/Documents",
      // Reads the variable at the time of the call. Assigning features in a test therefore acts
      // like a change made at the unit by somebody else.
      featuresGet: () => features,
      // The block replaces the old one whole and is not merged. A field that the page got wrong or
      // left out would show in features afterwards, and many tests below rest on that.
      featuresSet: (_, block) => {
        if (takes) features = block;
        return takes;
      },
      rawFrameGet: () => false,
      captureStart: () => ({ ok: true }),
      ...answers,
    },
  });
  // The button waited for next belongs to a unit, so the list has to be pushed first.
  await w.push("onDevices", listing(unit(1, { opts: 0x2cf | SLICING })));
  await w.page.waitForSelector(HEADER_BUTTON);
}

// A complaint gathered by the harness fails the test even if its own expectations held. It has to
// be looked at before the window is closed.
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

const text = (selector: string) => w.page.$eval(selector, (found) => found.textContent);
/**
 * Finds an element by its exact aria-label and passes over those inside a hidden ancestor, so a
 * control on a page that is not shown cannot match.
 */
const control = (label: string) =>
  `::-p-xpath(//*[@aria-label="${label}" and not(ancestor::*[@hidden])])`;
/** A click on the line's words. */
const flip = (label: string) =>
  w.page.click(`::-p-xpath(//span[@class="setting-label"]/span[contains(.,"${label}")])`);
/**
 * Needs the whole label, unlike flip(), which is content with a part: "New file at each absolute"
 * is enough to click, but not to read the state.
 */
const isOn = (label: string) =>
  w.page.$eval(control(label), (input) => (input as HTMLInputElement).checked);

async function typeInto(selector: string, value: string): Promise<void> {
  // Three clicks select what the field holds, so the typing replaces it instead of adding to it.
  // Tab then moves the focus out, which ends the edit the way a user would.
  const field = await w.page.waitForSelector(selector);
  await field?.click({ count: 3 });
  await field?.type(value);
  await field?.press("Tab");
}

const type = (label: string, value: string) => typeInto(control(label), value);

const called = (method: string) => w.calls.filter((call) => call.method === method);

/**
 * An idle capture with nothing written. A test names only the fields that matter to it, and those
 * win because they are spread last.
 */
const status = (more: Partial<CaptureStatus>): CaptureStatus => ({
  running: false,
  highCache: false,
  usedCache: 0,
  bytesWritten: 0,
  bytesDropped: 0,
  error: 0,
  maxCache: 0,
  filesWritten: 0,
  ...more,
});

async function openPage(title: string): Promise<void> {
  // Compares the item's whole text, so the title must be the one shown in the current language.
  await w.page.click(`::-p-xpath(//*[contains(@class,"rail-item")][.="${title}"])`);
}

/** Batch control, with the unit picked. */
async function openBatch(): Promise<void> {
  // Batch control is the last tab, after those of the units. The click on the table row then picks
  // the unit that the batch buttons act on.
  await w.page.click(".tabs > .tab:last-child");
  await w.page.click(".batch tbody tr");
}

async function batch(button: string): Promise<void> {
  await w.page.click(`.batch-panel ::-p-text(${button})`);
  // Returns after the calls set off by the click were answered, but pushes no reading. What the
  // page knows from readings is still the state before the click.
  await w.answered();
}

/** Clicks Start, and lets the unit say so; what the capture was started with. */
async function start(): Promise<CaptureConfig> {
  // The same button starts and stops, so this needs a unit that the page takes to be idle.
  // Otherwise the click would ask for a stop.
  await w.page.click(HEADER_BUTTON);
  await w.answered();
  // Stands for the unit's own word that the capture runs. Without it the page would have only the
  // accepted call to go by.
  await w.push("onSample", reading(1, { capture: status({ running: true }) }));
  await w.page.waitForSelector(`${HEADER_BUTTON}.running`);
  // The newest call counts, as a test may start several captures. If the click led to no call the
  // result is undefined despite the cast, and the comparison in the test fails.
  return called("captureStart").at(-1)?.args[1] as CaptureConfig;
}

// Two windows in a row: the first starts with the defaults and edits them, the second gets the
// first one's localStorage and has to start with the edits.
it("starts one file of a megabyte when nothing was touched, and remembers every edit", async () => {
  await open();
  // The directory is filled in from the answer of defaultDir, which comes after the page is drawn.
  // A start before that would carry an empty directory.
  await w.page.waitForFunction(
    "document.querySelector('[aria-label=\"Capture directory\"]').value !== ''",
  );
  const untouched: CaptureConfig = {
    loop: false,
    fileSize: MB,
    fileDuration: 0,
    alignToClock: false,
    filesNumber: 1,
    cacheBytes: 2048 * MB,
    directory: "/home/anna/Documents",
    pattern: "capture_%N_%Y%M%D%H%m%s.pcapng",
    localTime: false,
    rawFrame: false,
    stats: true,
    microburst: false,
  };
  expect(await start()).toEqual(untouched);

  // Turning the ring buffer on switches the stop after a number of files off, as the next line
  // checks. The number itself stays in use, now as the size of the ring.
  await flip("Ring buffer");
  expect(await isOn("Stop after a number of files")).toBe(false);
  // The field falls back to the largest signed 32-bit number, 2147483647.
  await type("Number of files", "5000000000"); // more than the engine can count
  expect(
    await w.page.$eval(control("Number of files"), (field) => (field as HTMLInputElement).value),
  ).toBe("2147483647");
  await type("Number of files", "4");
  // The size is on by default, so this click turns it off and fileSize becomes 0. The two clicks
  // after it turn the duration and its alignment to the clock on.
  await flip("New file after a size");
  await flip("New file after a duration");
  await flip("New file at each absolute");
  // The value of the option is the seconds in a minute, so the 90 typed next becomes 90 * 60 =
  // 5400 seconds.
  await w.page.select(`select[aria-label="File duration"]`, "60");
  await type("File duration", "90");
  await openPage("Device"); // what was edited is kept, started or not
  // Copied out before the window closes, to be handed to the next one as its stored values.
  const stored = await w.page.evaluate(() => ({ ...localStorage }));
  await w.close();

  await open({}, stored);
  const edited = {
    loop: true,
    filesNumber: 4,
    fileSize: 0,
    fileDuration: 5400,
    alignToClock: true,
  };
  // Everything that was not edited must still equal the defaults. The sentence checked next
  // follows from the same numbers: 5400 s are 1 h 30 min, and 4 files of that length hold 6 h.
  expect(await start()).toEqual({ ...untouched, ...edited });
  expect(await text(".capture-plan + .subtitle")).toBe(
    "A new file at every 1 h 30 min clock boundary, ring buffer of 4 files (6 h): the oldest file is overwritten.",
  );
  await flip("New file after a size"); // may close a file before its time
  // Switching the size off again does not bring the alignment back; once dropped it stays off
  // until the user asks for it.
  await flip("New file after a size");
  expect(await isOn("New file at each absolute time interval")).toBe(false);
});

// Under a German locale both spellings have to give 1.5 * 1048576 = 1572864 bytes. A point read as
// a thousands separator would give 15 MB instead.
it("reads a typed comma and a typed point as the system's user means them", async () => {
  await open({}, { "kv.osLocale": "de-DE" });
  for (const typed of ["1,5", "1.5"]) {
    await type("File size", typed);
    expect(await start()).toMatchObject({ fileSize: 1.5 * MB });
    // Tells the page that the capture is over, so that the next round's click starts one instead
    // of stopping this one.
    await w.push("onSample", reading(1, { capture: status({}) }));
  }
});

// The window opens on the Device page, so the fields of the Capture page were not visited before
// the start. The raw format comes from rawFrameGet.
it("starts from any page, in the format that the unit is set to", async () => {
  await open({ rawFrameGet: () => true }, {}, "device");
  // The start is sent with an empty directory, while the record kept for the unit names the real
  // folder. The two differ on purpose here, so both are checked.
  expect(await start()).toMatchObject({ rawFrame: true, directory: "", fileSize: MB });
  const last = await w.page.evaluate(() => localStorage["kv.capture.last.02:00:00:00:00:01"]);
  expect(JSON.parse(last).directory).toBe("/home/anna/Documents"); // where its files are found

  // another unit, beside the first one's files
  await w.push("onDevices", listing(unit(1, { opts: 0x2cf }), unit(2)));
  // The second unit's tab. Its pattern has to begin with its own address, with hyphens for the
  // colons, so that its files do not take the names of the first unit's files in the same folder.
  await w.page.click(".tab.unit:nth-child(2)");
  await w.page.click(HEADER_BUTTON);
  const pattern = "02-00-00-00-00-02_capture_%N_%Y%M%D%H%m%s.pcapng";
  await w.page.waitForFunction(
    (name) => localStorage["kv.capture.last.02:00:00:00:00:02"]?.includes(name),
    {},
    pattern,
  );
  await w.answered();
  // The stored name and the name sent must be the same; otherwise the record would point to a file
  // that was not written.
  expect(called("captureStart").at(-1)?.args[1]).toMatchObject({ pattern });
});

// The reason stands beside the device title on the page where the click was made. It is absent on
// the Capture page, is back on return, and goes once a start succeeds.
it("says where it was clicked why no capture begins, until one does", async () => {
  const error = "the Manager is capturing from this Kelvane into memory";
  await open({ captureStart: () => ({ error }) }, {}, "device");
  const told = ".device-title .bad";
  await w.page.click(HEADER_BUTTON);
  await w.page.waitForSelector(`${told}::-p-text(${error})`);
  await openPage("Capture"); // where the status card says so
  expect(await w.page.$(told)).toBeNull();
  await openPage("Device");
  expect(await text(told)).toBe(error);
  // Replacing an entry of w.answers changes what later calls get, so one window can meet a refusal
  // first and an acceptance afterwards.
  w.answers.captureStart = () => ({ ok: true });
  await start();
  expect(await w.page.$(told)).toBeNull();
});

it("is one start or stop at a time, until a reading shows it", async () => {
  // An answer that is held back until give(), which keeps the first click pending while the second
  // one arrives.
  const started = later<{ ok: true }>();
  await open({ captureStart: () => started.answer });
  const disabled = () => w.page.$eval(HEADER_BUTTON, (button) => button.ariaDisabled);
  await w.page.click(HEADER_BUTTON, { count: 2 });
  await until(() => called("captureStart").length > 0);
  started.give({ ok: true });
  await w.answered();
  // This reading was taken five seconds ago, before the start, so its idle state says nothing
  // about the new capture and must not free the button.
  await w.push("onSample", reading(1, { at: Date.now() - 5000, capture: status({}) }));
  await w.page.click(HEADER_BUTTON);
  expect(await disabled()).toBe("true");
  // The first reading that shows the capture frees the button. Of the three clicks only one has
  // become a call, and none was taken for a stop.
  await w.push("onSample", reading(1, { capture: status({ running: true }) }));
  await w.page.waitForFunction(
    (button) => document.querySelector(button)?.ariaDisabled === "false",
    {},
    HEADER_BUTTON,
  );
  expect(called("captureStart")).toHaveLength(1);
  expect(called("captureStop")).toHaveLength(0);
});

// The counters of the capture before, 5 files and 5 MB, must not appear as those of the new one.
// From the accepted start on the file count reads 0.
it("shows a capture from its accepted start on, though it may be over before any reading", async () => {
  await open();
  const at = Date.now() - 5000;
  const before = { capture: status({ bytesWritten: 5 * MB, filesWritten: 5 }) };
  await w.push("onSample", reading(1, { at, ...before }));
  await w.page.click(HEADER_BUTTON);
  await w.page.waitForSelector(`${HEADER_BUTTON}.running`);
  const shown = async () => [
    await text(HEADER_BUTTON),
    await w.page.$eval(".mode-plate", (plate) => plate.className),
    await text(".chip.state"),
    await text(".capture-status tr:last-child td"),
  ];
  const running = ["Stop Capture", "mode-plate capturing", "Capturing", "0"];
  expect(await shown()).toEqual(running);
  // Later than the previous reading but still four seconds older than the click, so it again tells
  // of the old capture and nothing may change.
  await w.push("onSample", reading(1, { at: at + 1000, ...before })); // on its way since before
  expect(await shown()).toEqual(running);
  // The first reading after the start already reports the end. The page goes to idle and takes
  // over the one file that was written, without having seen the capture run.
  const over = { capture: status({ filesWritten: 1 }), captureEnds: [{ failure: null }] };
  await w.push("onSample", reading(1, over));
  expect(await shown()).toEqual(["Start Capture", "mode-plate", "Idle", "1"]);
});

// The button has the class dirty until both steps succeeded: the unit accepted the block, and
// featuresSave answered true. Each step is made to fail once, and localStorage gets its copy only
// after both.
it("keeps Save lit until the unit took the change and stored it", async () => {
  await open({ featuresGetSaved: () => null });
  const lit = () => w.page.$eval(".capture-page .actions button", (save) => save.className);
  const save = async () => {
    await w.page.click(".capture-page .actions button");
    await w.answered();
  };
  const said = () => text(".capture-page .actions [role=status]");
  const saves = () => w.page.evaluate("Object.keys(localStorage).filter((k) => /saved/.test(k))");

  await flip("Packet slicing");
  await w.answered();
  // Switching slicing on with a length of 0 sends 128 along, and the CRC field keeps its value.
  expect(features).toMatchObject({ Slicing: 1, SlicingLength: 128, KeepCRC32Field: 1 });
  takes = false;
  await save();
  expect([await lit(), await said()]).toEqual(["dirty", "The device refused the change."]);
  takes = true;
  w.answers.featuresSave = () => false;
  // A length of 0 is not sent. The unit keeps 128 while the failing save leaves the button lit.
  await type("Slice length (bytes):", "0"); // would leave nothing of a frame
  await save();
  expect([await lit(), await saves()]).toEqual(["dirty", []]);
  expect(features).toMatchObject({ Slicing: 1, SlicingLength: 128 });
  w.answers.featuresSave = () => true;
  await save();
  expect(await lit()).toBe("");
  expect([await said(), await saves()]).toEqual(["", ["kv.saved.02:00:00:00:00:01.features"]]);
});

// The start writes a waiting length to the unit first. If that is refused the state becomes Error
// and captureStart is not called, as the files would be cut at another length than the one on the
// screen.
it("cuts a capture at the length typed, or does not start it", async () => {
  await open();
  await flip("Packet slicing");
  await w.answered();
  await type("Slice length (bytes):", "64");
  expect(features.SlicingLength).toBe(128); // it waits for Save or a switch
  takes = false;
  await w.page.click(HEADER_BUTTON);
  await w.page.waitForFunction("document.querySelector('.chip.state').textContent === 'Error'");
  expect(called("captureStart")).toEqual([]);
  takes = true;
  await start();
  expect(features).toMatchObject({ Slicing: 1, SlicingLength: 64 });
});

// Three lengths compete: 64 waits when the switch is clicked, 128 is in the field when Start is
// clicked, and 7 is typed after that. The start must use 128.
it("cuts a capture at the length last typed, though the unit still takes another", async () => {
  await open();
  await flip("Packet slicing");
  await w.answered();
  await type("Slice length (bytes):", "64");
  const heard = later<DeviceFeatures>();
  w.answers.featuresGet = () => heard.answer;
  await flip("Synchronize timestamps");
  await type("Slice length (bytes):", "128");
  await w.page.click(HEADER_BUTTON);
  await type("Slice length (bytes):", "7"); // for a later one
  // Only now does the read that the switch waits for come back. The answer is set to the live
  // variable again right after, so that later reads see what was written.
  heard.give(features);
  w.answers.featuresGet = () => features;
  await until(() => called("captureStart").length > 0);
  expect(features).toMatchObject({ SyncTimestamps: 1, SlicingLength: 128 });
});

it("cuts the next capture at a length typed during one, when Batch control starts it too", async () => {
  let cutAt: number | undefined;
  const captureStart = () => {
    // Notes the length at the moment of the start. Looking at features afterwards could not tell
    // whether it was written before the capture began or later.
    cutAt = features.SlicingLength;
    return { ok: true } as const;
  };
  await open({ captureStart, captureStop: () => true });
  await flip("Packet slicing");
  await type("Slice length (bytes):", "64");
  await start();
  expect(cutAt).toBe(64);
  // Typed while the capture runs, so it has to wait. Even leaving the page, which otherwise hands
  // a waiting length to the unit, must not change the cut of this capture.
  await type("Slice length (bytes):", "1000");
  await openPage("Device");
  await w.answered();
  expect(features.SlicingLength).toBe(64); // the one that runs

  await openBatch();
  await batch("Stop Selected");
  // Batch control has to write the waiting 1000 first too. Refused, it shows the error in the
  // unit's row and the number of starts stays at one.
  takes = false;
  await batch("Start Selected"); // before any reading has told of the stop
  expect(await text(".batch tbody tr")).toContain("ErrorThe device refused the slice length.");
  expect(called("captureStart")).toHaveLength(1);
  takes = true;
  await batch("Start Selected");
  expect(cutAt).toBe(1000);
});

it("cuts the capture that runs to no length that is still being typed", async () => {
  await open();
  await start();
  const length = "Slice length (bytes):";
  // Holds back the unit's answer, clicks a switch and types a length meanwhile. Only what stood in
  // the field before the click may travel with the switch.
  const flipAndType = async (label: string, typed: string) => {
    const heard = later<DeviceFeatures>();
    w.answers.featuresGet = () => heard.answer;
    await flip(label);
    await type(length, typed); // before the unit has answered
    heard.give(features);
    await w.answered();
  };
  // Nothing had been typed before this click, so the default of 128 is sent and not the 2.
  await flipAndType("Packet slicing", "2");
  expect(features).toMatchObject({ Slicing: 1, SlicingLength: 128 });
  await type(length, "200");
  await flipAndType("Synchronize timestamps", "6");
  expect(features).toMatchObject({ SyncTimestamps: 1, SlicingLength: 200 });
  // Back to the length that the unit already took, so nothing is waiting any more. The 300 set by
  // the script next is then newer and has to survive the click on Port A.
  await type(length, "200");
  features = { ...features, SlicingLength: 300 }; // by a script
  await flipAndType("Disable Port A", "6");
  expect(features).toMatchObject({ DisablePortA: 1, SlicingLength: 300 });

  await type(length, "64");
  takes = false;
  // Refused, so this switch and its length stay to be done. The next click repeats them: both
  // switches arrive together with 640, while the 6 typed after that click stays behind.
  await flipAndType("Transmit CRC errors", "640");
  takes = true;
  await flipAndType("Disable Port B", "6"); // repeats what was refused
  expect(features).toMatchObject({ TransmitCrcErrors: 1, DisablePortB: 1, SlicingLength: 640 });
});

it("leaves another program's capture to disk cut as it is", async () => {
  await open();
  await flip("Packet slicing");
  await w.answered();
  // The constant is declared further down. That works because a test's body runs after the whole
  // module was loaded.
  const toDisk = { ...elsewhere, kind: "disk" } as const;
  await w.push("onSample", reading(1, { capture: status({}), captureState: toDisk }));
  await type("Slice length (bytes):", "64");
  await openPage("Device");
  await w.page.click(HEADER_BUTTON);
  await w.answered();
  // The waiting 64 must not reach the unit, as it would alter the files that the other program is
  // writing.
  expect(features.SlicingLength).toBe(128);
});

it("leaves as it is what the unit has not told yet", async () => {
  let silent = true;
  // A null answer means that nothing is known yet. The page must not fill the gap with zeros, or
  // the click below would switch KeepCRC32Field off along with its own change.
  await open({ featuresGet: () => (silent ? null : features) });
  await sleep(200);
  silent = false;
  await flip("Transmit CRC errors");
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Keep CRC32\"]').checked");
  expect(features).toMatchObject({ TransmitCrcErrors: 1, KeepCRC32Field: 1 });
});

it.each([
  { clicks: ["Packet slicing"], refuses: 0 },
  { clicks: ["Transmit CRC errors", "Disable Port A"], refuses: 0 },
  { clicks: ["Transmit CRC errors", "Disable Port A"], refuses: 1 },
])("keeps the unit's slice length, however early $clicks.length click(s)", async (early) => {
  const { clicks, refuses } = early;
  const heard = later<void>();
  // The block is looked up when the answer is given and not when it was asked for, so the page
  // gets the length of 300 that is set on the next line.
  await open({ featuresGet: () => heard.answer.then(() => features) });
  features = { ...features, Slicing: 1, SlicingLength: 300 };
  for (const label of clicks) await flip(label);
  // Keeps the answer that open() installed, so that the wrapper below can decide on takes first
  // and then let it store the block as usual.
  const { featuresSet } = w.answers;
  w.answers.featuresSet = (...args) => {
    // With two clicks and one refusal the limit is 1: a change is taken while the record holds one
    // call and refused from the second on. Without refusals the limit is the number of clicks.
    takes = called("featuresSet").length <= clicks.length - refuses;
    return featuresSet?.(...args) ?? false;
  };
  heard.give();
  await w.answered();
  await w.push("onSample", reading(1, { block: features }));
  await w.answered();
  expect(features).toMatchObject({ Slicing: 1, SlicingLength: 300 });
  const length = control("Slice length (bytes):");
  const shown = await w.page.$eval(length, (field) => (field as HTMLInputElement).value);
  // The switches must show as on even where the unit refused one, as the click still waits to be
  // done. The length shown is the unit's own and not the default of 128.
  expect([shown, ...(await Promise.all(clicks.map(isOn)))]).toEqual([
    "300",
    ...clicks.map(() => true),
  ]);
});

it("changes nothing that another program has set meanwhile, and shows it", async () => {
  await open();
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Keep CRC32\"]').checked");
  // Set behind the page's back after it has read the block. Sending the copy it holds would put
  // Port B back to 0, so it has to read again before it writes.
  features = { ...features, DisablePortB: 1 };
  await flip("Synchronize timestamps");
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Disable Port B\"]').checked");
  await flip("Keep CRC32");
  await w.answered();
  expect(await isOn("Keep CRC32")).toBe(false);
  expect(features).toMatchObject({ SyncTimestamps: 1, DisablePortB: 1, KeepCRC32Field: 0 });
});

it("keeps what a script has just set, however quick the clicks on a slow unit", async () => {
  await open({ featuresSave: () => true });
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Keep CRC32\"]').checked");
  const { featuresSet } = w.answers;
  // The block is stored at once but the answer comes 200 ms later. That leaves a gap in which the
  // unit has changed and the page does not know it yet.
  w.answers.featuresSet = async (...args) => {
    const taken = await featuresSet?.(...args);
    await sleep(200);
    return taken ?? false;
  };
  features = { ...features, DisablePortB: 1 };
  // Clicks from inside the page, without the mouse movement and scrolling of a real click, so that
  // several fall into that gap.
  const click = (control: string) =>
    w.page.$eval(control, (found) => {
      (found as HTMLElement).click();
    });
  await click('[aria-label="Disable Port A"]');
  await click('[aria-label="Transmit CRC errors"]');
  await until(() => features.TransmitCrcErrors === 1);
  await click('[aria-label="Transmit CRC errors"]'); // before the first click is answered
  await click(".capture-page .actions button");
  await until(() => called("featuresSave").length > 0);
  // The switch clicked twice ends where it began, Port A is on, and the script's Port B is kept
  // although the page had not shown it before the first click.
  expect(features).toMatchObject({ DisablePortA: 1, DisablePortB: 1, TransmitCrcErrors: 0 });
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Disable Port B\"]').checked");
});

it("follows what a script changes, and keeps a length that waits for Save", async () => {
  await open();
  await flip("Packet slicing");
  await type("Slice length (bytes):", "64");
  // A reading that carries the unit's block. The page compares it with what it knows and asks for
  // the features again only if they differ, which the count of calls shows.
  const read = async () => {
    await w.push("onSample", reading(1, { block: features, capture: status({}) }));
    await w.answered();
  };
  const asked = () => called("featuresGet").length;
  await read();
  const before = asked();
  await read(); // nothing new
  expect(asked()).toBe(before);
  features = { ...features, DisablePortB: 1 };
  await read();
  expect(await isOn("Disable Port B")).toBe(true);
  expect(features.SlicingLength).toBe(128);
  // Leaving the page hands the waiting 64 to the unit, together with the Port B that the script
  // has set.
  await openPage("Device"); // for a start together with other units
  await until(() => features.SlicingLength === 64);
  expect(features).toMatchObject({ DisablePortB: 1, Slicing: 1 });
});

/** Another program captures into memory. */
const elsewhere: CaptureStateReading = {
  kind: "memory",
  running: true,
  orphan: false,
  mirrored: false,
  statsValid: true,
  startMs: null,
  atMs: null,
  sync: 0,
  received: [1234567, null],
  accepted: [12, 13],
  dropped: [0, 0],
};

// Null values must show as unknown and not as 0: the start time becomes a question mark, and the
// missing count of port B becomes words. The digits are grouped by narrow no-break spaces.
it("shows another program's capture, and cuts it off only after a question", async () => {
  await open();
  await w.push("onSample", reading(1, { capture: status({}), captureState: elsewhere }));
  expect(await text(".chip.state")).toBe("Capturing elsewhere");
  expect(await text(".elsewhere .subtitle")).toMatch(/is running since \?\.$/);
  const cells = await w.page.$$eval(".elsewhere td", (all) => all.map((each) => each.textContent));
  const counts = ["1\u202f234\u202f567", "12", "0", "Port B", "not known per port", "13", "0"];
  expect(cells).toEqual(["Port A", ...counts]);

  const stop = ".elsewhere button";
  await w.page.click(stop);
  await w.page.click(".dialog-buttons button"); // Cancel
  expect(called("captureStopLeftover")).toEqual([]);
  await w.page.click(stop);
  await w.page.click(".dialog-buttons .danger");
  await w.answered();
  // With orphan set the click acts at once, without a dialog. The second argument tells the two
  // cases apart: true after the question was answered, false for the orphan.
  await w.push("onSample", reading(1, { captureState: { ...elsewhere, orphan: true } }));
  await w.page.click(stop);
  await w.answered();
  expect(called("captureStopLeftover").map(({ args }) => args)).toEqual([
    [1, true],
    [1, false],
  ]);
});

it("asks before it ends another program's capture to disk, and not because of one silent reading", async () => {
  await open({ captureStop: () => true });
  const running = { capture: status({ running: true }) };
  await w.push("onSample", reading(1, { ...running, othersCapture: true }));
  // A reading that knows nothing of the capture must neither turn the button back to Start nor
  // make the page forget that the capture belongs to another program.
  await w.push("onSample", reading(1, { capture: null }));
  expect(await text(HEADER_BUTTON)).toBe("Stop Capture");
  await w.page.click(HEADER_BUTTON);
  await w.page.click(".dialog-buttons button"); // Cancel
  expect(called("captureStop")).toEqual([]);
  await w.page.click(HEADER_BUTTON);
  await w.page.click(".dialog-buttons .danger");
  await until(() => called("captureStop").length > 0);
  await w.push("onSample", reading(1, { capture: status({}) }));
  await start();
  // No dialog is answered here, so the second captureStop can only come if the page asks no
  // question about its own capture.
  await w.page.click(HEADER_BUTTON); // the Manager's own
  await until(() => called("captureStop").length > 1);
});

it("keeps what a capture's file says at its start from changing under it", async () => {
  await open();
  const guarded = ["Raw frames", "Keep CRC32"];
  // The labels of the settings that are disabled at the moment, in page order. That is why both
  // lists are sorted before they are compared.
  const locked = () =>
    w.page.$$eval(".capture-page .setting input:disabled", (all) =>
      all.map((input) => input.ariaLabel),
    );
  const push = (more: Partial<Reading>) => w.push("onSample", reading(1, more));
  const idle = { capture: status({}) };
  await w.page.waitForFunction("document.querySelector('[aria-label=\"Keep CRC32\"]').checked");
  // The page still believes the unit to be idle, so the switch can be clicked. The refusal and the
  // running capture have to put it back to what the unit holds.
  takes = false; // the capture began before the click
  await flip("Keep CRC32");
  await w.answered();
  await push({ capture: status({ running: true }) });
  expect(await isOn("Keep CRC32")).toBe(true);
  expect((await locked()).sort()).toEqual(guarded.sort());
  await w.page.hover(control("Raw frames"));
  await w.page.waitForSelector("::-p-text(Not during a capture)");
  // An orphan in memory locks nothing, while a capture to disk by another program locks both
  // settings although this unit's own status is idle.
  await push({ ...idle, captureState: { ...elsewhere, orphan: true } });
  expect(await locked()).toEqual([]);
  await push({ ...idle, captureState: { ...elsewhere, kind: "disk" } });
  expect(await locked()).toHaveLength(2);
  await push(idle);
  expect(await locked()).toEqual([]);
});

it("takes a reading once, though the page gets it again when it is shown", async () => {
  await open();
  const speed = () => text(".capture-status tr:nth-child(2) td");
  const at = Date.now();
  const running = (bytesWritten: number) => ({ capture: status({ running: true, bytesWritten }) });
  await w.push("onSample", reading(1, { at, ...running(0) }));
  // Five million bytes in one second are 40 Mb/s, a figure that takes two readings to work out.
  await w.push("onSample", reading(1, { at: at + 1000, ...running(5e6) }));
  const measured = await speed();
  expect(measured).toMatch(/b\/s$/);
  await openPage("Device");
  // A reading without capture figures arrives while another page is shown. On return the speed and
  // the state have to be those from before, not worked out again from a reading already used.
  await w.push("onSample", { id: 1, at: at + 2000, selfTest: true, links: null });
  await openPage("Capture");
  expect([await speed(), await text(".chip.state")]).toEqual([measured, "Capturing"]);
});

it("goes on counting a capture's lost frames in another language, and anew when the unit is back", async () => {
  await open();
  // Sixteen counters, of which only the last, the lost frames, differs from 0.
  const counters = (dropped: number) => [...Array(15).fill(0), dropped];
  const take = async (second: number, dropped: number) => {
    const capture = status({ running: true, bytesWritten: second });
    const at = Date.now() + second * 1000;
    await w.push("onSample", reading(1, { at, capture, counters: counters(dropped) }));
    return text(".capture-status tr:nth-child(3) td");
  };
  await take(1, 1000);
  // The first reading sets the base, so 1340 - 1000 = 340 is shown. After the change of language
  // 1345 gives 345, which proves that the base of 1000 was kept.
  expect(await take(2, 1340)).toBe("340");
  await w.page.select(".rail-foot select", "de");
  expect(await text(".capture-status tr:nth-child(3) td")).toBe("340");
  expect(await text(".chip.state")).toBe("Zeichnet auf");
  expect(await take(3, 1345)).toBe("345");

  // The unit disappears and comes back, so its old base is worth nothing. The reading of 1400
  // becomes the new one and 0 is shown.
  await w.push("onDevices", listing());
  await w.push("onDevices", listing(unit(1, { opts: 0x2cf | SLICING })));
  expect(await take(4, 1400)).toBe("0");
});

it("says that a capture broke off, whatever page is shown", async () => {
  await open({}, {}, "device");
  const at = Date.now();
  await w.push("onSample", reading(1, { at, capture: status({ running: true }) }));
  const captureEnds = [{ failure: "The capture broke off: the disk is full" }];
  await w.push("onSample", reading(1, { at: at + 1000, capture: status({}), captureEnds }));
  expect(await w.page.$(".rail-item .dot.bad")).not.toBeNull();
  await openPage("Capture");
  // The end is reported in one reading only. The next one does not mention it, and the error has
  // to stay on the card and in the batch table.
  await w.push("onSample", reading(1, { at: at + 2000, capture: status({}) }));
  expect(await text(".chip.state")).toBe("Error");
  expect(await text(".capture-status-card .bad.subtitle")).toBe(captureEnds[0]?.failure);
  await w.page.click(".tabs > .tab:last-child");
  expect(await text(".batch tbody tr")).toContain(`Error${captureEnds[0]?.failure}`);
});

it("tells that a capture came to its own end, until the next one, and of none that was stopped", async () => {
  let stops = true;
  await open({ captureStop: () => stops }, {}, "device");
  // The classes of the dots that can be seen in the rail. An empty list means that there is
  // nothing to tell.
  const dots = () =>
    w.page.$$eval(".rail-item:not([hidden]) .dot:not([hidden])", (all) =>
      all.map((dot) => dot.className),
    );
  const end = { capture: status({}), captureEnds: [{ failure: null }] };
  await start();
  await w.push("onSample", reading(1, end));
  expect(await dots()).toEqual(["dot ok"]);
  await w.page.click(HEADER_BUTTON);
  await w.page.waitForSelector(`${HEADER_BUTTON}.running`);
  await w.push("onSample", reading(1, { capture: status({ running: true }) }));
  expect(await dots()).toEqual(["dot busy"]);
  await w.page.click(HEADER_BUTTON);
  await w.answered();
  await w.push("onSample", reading(1, end));
  // The same reading gave an ok dot above. Here the user had asked for the end, so it is no news.
  expect(await dots()).toEqual([]);

  // The stop is refused and the capture goes on, so the end that follows is again its own and
  // earns the dot.
  stops = false;
  await start();
  await w.page.click(HEADER_BUTTON);
  await w.answered();
  await w.push("onSample", reading(1, { capture: status({ running: true }) }));
  await w.push("onSample", reading(1, end));
  expect(await dots()).toEqual(["dot ok"]); // the unit had refused to stop

  stops = true;
  await openBatch();
  await batch("Start Selected");
  // The stop has to be remembered although the page has not yet seen the capture run; otherwise
  // the end would be announced as its own.
  await batch("Stop Selected"); // before any reading has told of the start
  await w.push("onSample", reading(1, end));
  await w.page.click(".tab.unit");
  expect(await dots()).toEqual([]);
});

it("keeps each change at once, however the program ends", async () => {
  await open({ pickDirectory: () => "/captures" });
  // Looks for a piece of text in all stored values together. The closing quote in the wanted text
  // makes sure that the value ends there.
  const isStored = (wanted: string) =>
    w.page.waitForFunction(`Object.values(localStorage).join().includes('${wanted}')`);
  await w.page.focus(control("File name pattern"));
  await w.page.keyboard.press("End");
  // The space at the end is typed but not stored: the text waited for ends right after _lab.
  await w.page.keyboard.type("_lab "); // and no Tab
  await isStored('.pcapng_lab"');
  await w.page.keyboard.press("Tab");
  await w.page.click("::-p-xpath(//button[.='Reset'])");
  await isStored('.pcapng"');
  await w.page.click("::-p-xpath(//button[.='Browse'])");
  await isStored('"directory":"/captures"');
  await flip("Statistics in the file");
  await isStored('"stats":false');
});

it("says that the unit refuses its markers, until it takes one", async () => {
  await open({ injectMarker: () => false });
  await w.page.click(".markers button");
  const refused = '//*[@role="status"][.="The device refused the change."]';
  await w.page.waitForSelector(`::-p-xpath(${refused})`);
  w.answers.injectMarker = () => true;
  await w.page.click(".markers button");
  // Waits until the message is gone or hidden, so a marker that was taken clears the earlier
  // refusal.
  await w.page.waitForSelector(`::-p-xpath(${refused})`, { hidden: true });
});

it("numbers its markers, and stops sending them when the page is left", async () => {
  await open();
  // The largest unsigned 32-bit number. The marker after it has to carry 0, and the run then goes
  // on with 1 and 2.
  await typeInto(".markers label:nth-child(2) input", "4294967295");
  await w.page.click(".markers button");
  await typeInto(".markers label:nth-child(4) input", "0.05");
  await w.page.click(".marker-run");
  await w.page.waitForFunction("document.querySelector('.markers input').value >= 3");
  await openPage("Device");
  // Lets calls under way finish before they are counted. After the pause the count must be the
  // same, or the run would have outlived its page.
  await w.answered();
  const sent = called("injectMarker").map(({ args }) => args[1]);
  expect(sent.slice(0, 4)).toEqual([4294967295, 0, 1, 2]);
  await sleep(300);
  expect(called("injectMarker")).toHaveLength(sent.length);
});
