/** The stability bench's cards, over a run that is found, started, refused and lost. */

import { afterAll, expect, it } from "vitest";
import type {
  FrameSpacing,
  Spread,
  StabilitySnapshot,
  StatFigures,
} from "../../src/core/shared/stability.ts";
import { until } from "../until.ts";
import { type Answers, closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { unit } from "./units.ts";

afterAll(closeBrowser);

/**
 * These are nanoseconds. At the period of 1e6 ns in frames(), -0.2 ns is shown as -0.200 ppm and
 * 4.8 ns as 4.800 ppm, which the tests look for.
 */
const figures = (n: number): StatFigures => ({ n, min: -0.2, max: 4.8, mean: 0, sd: 1 });
const none = { window: null, overall: null, hist: null };
const absent = { present: false, last: null, ...none, clock: none };
const apart = (overall: StatFigures | null): Spread & { hist: null } => ({ ...none, overall });

/**
 * The window and the whole run get the same figures, so n moves both together. The lost count is
 * fixed at 3, and odd is what the card reports as other frames.
 */
const frames = (n: number, odd = 0): FrameSpacing => ({
  ...{ iface: 2, period: 1e6, rate: 1000, calibrating: null, calibrateOf: 20, lost: 3, odd },
  ...{ window: figures(n), overall: figures(n), hist: null, tie: null },
});

/**
 * Fields in more replace those above them whole, so a test that passes frames must give the full
 * list. The defaults explain the texts looked for: 61.4 seconds reads "running 61 s", and a window
 * of 4000 frames at 1000 a second reads "last 4.0 s".
 */
function snapshot(more: Partial<StabilitySnapshot> = {}): StabilitySnapshot {
  const source = { ppsDetected: true, extDetected: false, locked: true, gpsTakeover: false };
  return {
    ...{ running: true, error: null, seconds: 61.4, latches: true, quantum: 5 },
    config: { rate: 1000, ports: "both", holdTakeover: false, window: 4000, capture: true },
    source: { ...source, gpsSeen: true, extSeen: false, ntpMode: false },
    sync: { key: "gps", label: "GPS PPS" },
    frames: [frames(4000)],
    signals: { host: absent, gps: { ...absent, present: true, last: -100 }, ext: absent },
    pairs: {
      "gps-host": { a: "gps", b: "host", ...apart(figures(9)) },
      "ext-gps": { a: "ext", b: "gps", ...apart(null) },
      "ext-host": { a: "ext", b: "host", ...apart(null) },
    },
    adjust: { period: null, host: none, gps: none, ext: none, none },
    ...more,
  };
}

const SFP = { opts: 0x4f, fpga: 492 };
/**
 * Lab is the one marked as a generator, and the card selects it unasked. Copper has other opts
 * than the rest and must not be offered in the list of generators.
 */
const UNITS = [
  { ...unit(0, { name: "Tap", ...SFP }), alias: null },
  { ...unit(1, { name: "Other", ...SFP }), alias: null },
  { ...unit(2, { name: "Sender", ...SFP, fpgaKind: "generator" }), alias: "Lab" },
  { ...unit(3, { name: "Copper", opts: 0x0f, fpga: 492 }), alias: null },
];

/**
 * The script mounts the card alone in the window and leaves two handles to the tests. An "open"
 * event builds a new card in place of the old, and a "poll" event reaches whichever card is
 * current. Setting window.listed replaces the units, since devices() looks at it on each call;
 * until then UNITS is used.
 */
async function openBench(answers: Answers, stored = {}): Promise<TestWindow> {
  const w = await openWindow({
    answers,
    stored,
    code: `
      import { createStabilityCard } from "./tsbench.ts";
      const devices = () => window.listed ?? ${JSON.stringify(UNITS)};
      const device = () => devices().find(({ id }) => id === 0) ?? null;
      const context = { deviceId: () => 0, device, devices };
      let card;
      const open = () => {
        card = createStabilityCard(context as never);
        document.body.replaceChildren(...card.nodes);
        card.mount();
      };
      open();
      document.addEventListener("open", open);
      document.addEventListener("poll", () => card.poll());
    `,
  });
  await w.page.waitForSelector(".bench-status");
  return w;
}

const shown = ({ page }: TestWindow) => page.evaluate(() => document.body.textContent ?? "");
/**
 * A string given to match() is turned into a regular expression, so a text with characters such as
 * brackets or a plus sign would need escaping here. The toContain checks elsewhere compare
 * literally.
 */
const shows = (w: TestWindow, text: string | RegExp) =>
  until(async () => (await shown(w)).match(text));

/**
 * The XPath compares the button's whole text, so "Start" does not find a button that merely
 * contains the word. The locator waits until the button can be clicked.
 */
const press = ({ page }: TestWindow, name: string) =>
  page.locator(`::-p-xpath(//button[.="${name}"])`).click();

/**
 * This returns once the event is dispatched, without waiting for the service to answer, so a test
 * can act while the poll is under way.
 */
const beginPoll = ({ page }: TestWindow) =>
  page.evaluate(() => void document.dispatchEvent(new Event("poll")));

/** One at a time: the card passes over a poll that comes during another. */
async function poll(w: TestWindow): Promise<void> {
  // The first wait lets a poll already under way finish, or the new one would be passed over. The
  // second lets the new poll's answer arrive before the caller looks at the card.
  await w.answered();
  await beginPoll(w);
  await w.answered();
}

it("starts a run as it is set, draws it, and keeps its figures after the end", async () => {
  const w = await openBench({
    syncGet: () => ({ supported: false, mode: "auto", source: { key: "none", label: "alone" } }),
    tsmonStart: () => ({ error: "the generator is gone" }),
    tsmonStop: () => snapshot({ running: false }),
  });
  // A star marks the selected option, so one comparison checks the order, the labels and the
  // choice. An alias is shown in place of the name: Sender appears as Lab.
  const choices = await w.page.$$eval("select[aria-label=Generator] option", (options) =>
    options.map((option) => `${option.selected ? "*" : ""}${option.textContent}`),
  );
  expect(choices).toEqual([
    "None - traffic from elsewhere",
    `Tap ${UNITS[0]?.mac} (this unit)`,
    `Other ${UNITS[1]?.mac}`,
    `*Lab ${UNITS[2]?.mac}`,
  ]);
  await until(() => w.page.$("select[aria-label='synchronized to']:disabled"));

  await w.page.select("select[aria-label=Ports]", "b");
  await w.page.select("select[aria-label=Rate]", "100");
  await press(w, "Start");
  await shows(w, "the generator is gone");
  expect(w.calls.find(({ method }) => method === "tsmonStart")?.args).toEqual([
    0,
    { genId: 2, rate: 100, ports: "b", holdTakeover: false, capture: true },
    31,
  ]);

  // The same settings are now accepted. A refused start must leave the button ready to be pressed
  // again.
  w.answers.tsmonStart = () => snapshot();
  await press(w, "Start");
  await shows(w, "running 61 s");
  const text = await shown(w);
  // The thousands are parted by narrow no-break spaces, which an ordinary space in the expected
  // text would not match.
  expect(text).toContain(
    "INTERFACE 2 - measured period 1\u202f000\u202f000.0 ns (1000.000 frames/s)",
  );
  expect(text).toMatch(/last 4.0 s\s*-0.200 ppm\s*4.800 ppm/);
  expect(text).toMatch(/GPS PPS\s*yes\s*-100 ns\s*—\s*●/);

  await press(w, "Stop");
  await shows(w, "TIMESTAMP STABILITYstopped");
  // A further poll after the stop must not clear the last figures from the card.
  await poll(w);
  expect(await shown(w)).toContain("INTERFACE 2");
  expect(w.complaints).toEqual([]);
});

it("a unit's long name leaves what the list is for in sight", async () => {
  const w = await openBench({});
  // The 27 characters repeated nine times make an alias of 243, enough to stretch the list if
  // nothing limits its width.
  const long = UNITS.map((unit) => ({ ...unit, alias: "A tap in the third cabinet ".repeat(9) }));
  await w.page.evaluate((units) => {
    Object.assign(globalThis, { listed: units });
    document.dispatchEvent(new Event("open"));
  }, long);
  const left = await w.page.$eval(".setting > select", (list) => list.getBoundingClientRect().left);
  const help = await w.page.$(".setting:has(select) .help-bubble");
  // Nothing is greater than NaN, so a help bubble that is not found fails the check instead of
  // passing it.
  expect(left).toBeGreaterThan((await help?.boundingBox())?.x ?? Number.NaN);
});

it("finds a run that goes on, says when other frames come in, and when it is gone", async () => {
  const w = await openBench({ tsmonGet: () => snapshot() }, { "tsbench.unit": "ns" });
  await shows(w, /last 4.0 s\s*-0.2 ns\s*4.8 ns/);
  // Five more frames arrive with each of these readings, while odd goes from 0 to 10 and then to
  // 21. The first step shows the bare count, and only the second adds the warning.
  w.answers.tsmonGet = () => snapshot({ frames: [frames(4005, 10)] });
  await poll(w);
  await shows(w, "other frames 10");
  expect(await shown(w)).not.toContain("no longer evenly spaced");
  w.answers.tsmonGet = () => snapshot({ frames: [frames(4010, 21)] });
  await poll(w);
  await shows(w, "lost frames 3, other frames 21 - the traffic is no longer evenly spaced");

  // Another span is asked for at once, whatever is under way, and remembered.
  const told = later<StabilitySnapshot>();
  // The answer is held back so that the new span is chosen in the middle of a poll. beginPoll is
  // used because poll() would wait for an answer that has not been given yet.
  w.answers.tsmonGet = () => told.answer;
  await beginPoll(w);
  await w.page.select("select[aria-label=Span]", "3600");
  told.give(snapshot());
  await until(() => w.calls.some(({ method, args }) => method === "tsmonGet" && args[2] === 3600));
  expect(await w.page.evaluate(() => localStorage.getItem("tsbench.arrivalSpan"))).toBe("3600");

  w.answers.tsmonGet = () => null;
  await poll(w);
  await shows(w, "TIMESTAMP STABILITYstopped");
  await shows(w, "The run was lost");
});

it("tells of the lost run on the card that its unit has after it was gone", async () => {
  const w = await openBench({ tsmonGet: () => snapshot() });
  await shows(w, "running 61 s");
  const list = (units: readonly unknown[]) =>
    w.page.evaluate((listed) => Object.assign(window, { listed }), units);
  const open = () => w.page.evaluate(() => document.dispatchEvent(new Event("open")));
  // The run ends while the unit is off the list. The card made once it is listed again has to tell
  // of the loss, and the one after that must not repeat it.
  w.answers.tsmonGet = () => null;
  await list([]);
  await poll(w);
  await list(UNITS);
  await open();
  await shows(w, "The run was lost");
  await open();
  // A text that should be absent proves nothing until the new card has had its answers, hence this
  // wait before the check.
  await w.answered();
  expect(await shown(w)).not.toContain("The run was lost");
});

it("starts with the chosen generator, under whatever number it is listed now", async () => {
  const w = await openBench({ tsmonStart: () => ({ error: "the generator is gone" }) });
  const starts = async (units: readonly unknown[]) => {
    await w.page.evaluate((listed) => Object.assign(window, { listed }), units);
    await poll(w);
    await press(w, "Start");
    await until(() => w.calls.some(({ method }) => method === "tsmonStart"));
    // splice(0) empties the record of calls, so the next round cannot mistake this start for its
    // own.
    const { args } = w.calls.splice(0).find(({ method }) => method === "tsmonStart") ?? {};
    return args?.[1];
  };
  const [tap, other, sender] = UNITS;
  expect(await starts([tap, other, sender])).toMatchObject({ genId: 2 });
  // With the chosen generator gone, the start carries -1 rather than another unit's number.
  expect(await starts([tap, other])).toMatchObject({ genId: -1 });
  // Its former number is now another unit's.
  const replugged = [tap, { ...other, id: 2 }, { ...sender, id: 5 }];
  expect(await starts(replugged)).toMatchObject({ genId: 5 });
});
