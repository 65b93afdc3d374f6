/** The load's shape as its user sets it: the card's boxes, what the unit is given, and what comes out. */

import { afterAll, afterEach, expect, it } from "vitest";
import type { GeneratorProfile } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { closeBrowser, drawn, openWindow, type TestWindow, type WindowOptions } from "./harness.ts";

/**
 * Runs in the page: the card and the summary share one state, so a change made through either the
 * boxes or state.change reaches both. settle looks up globalThis.settles at each call, so a test
 * can turn it off later, and an unset value counts as true. The frames and the expert setting are
 * put in before restore(), which then brings in what a test has stored.
 */
const CODE = `
  import { createShapingCard } from "./pages/packetgen/shaping.ts";
  import { createSummary } from "./pages/packetgen/summary.ts";
  import { createState } from "./pages/packetgen/state.ts";
  import { rowFrom } from "./pages/packetgen/saved.ts";
  const device = { fpga: 490, fpgaKind: "generator", mac: "02:00:00:00:00:01" };
  const context = { deviceId: () => 1, device: () => device, devices: () => [device] };
  const state = createState(context);
  const card = createShapingCard({ context, state, settle: async () => globalThis.settles ?? true });
  document.getElementById("body").append(card.root, createSummary({ state }));
  const row = (size) => rowFrom({ data: btoa("x".repeat(size)) });
  Object.assign(globalThis, { state, card, row });
  state.change({ expert: true, fpga: 490, frames: [row(60)] });
  state.restore();`;
/**
 * The storage key contains the mac of the device in CODE. The two have to agree, or the stored
 * shape is not found.
 */
const KEY = "pg10:02:00:00:00:00:01:0";

/**
 * The window of the current test, set by open(). The helpers below use it when called, so open()
 * comes first in each test.
 */
let w: TestWindow;
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

const open = async (options: WindowOptions = {}) => {
  // The unit accepts each profile unless a test gives its own answer. The merged answers are
  // passed after the spread of options, which would otherwise put the unmerged ones back.
  const answers = { pktgenProfile: () => true, ...options.answers };
  w = await openWindow({ code: CODE, ...options, answers });
};

/**
 * The async wrapper lets the code use await, and return hands a value back to the test.
 */
const run = (code: string) => w.page.evaluate(`(async () => { ${code} })()`);
/**
 * The profiles that went to the unit, oldest first, so at(-1) is the latest and the length tells
 * how many were sent.
 */
const sent = () =>
  w.calls
    .filter(({ method }) => method === "pktgenProfile")
    .map(({ args }) => args[1] as GeneratorProfile);

/** The words and boxes in sight, from left to right. */
const line = () =>
  w.page.$$eval(".shaping .labelled :is(span, input, select)", (parts) =>
    parts
      .filter((part) => part.checkVisibility() && !part.querySelector("span"))
      .map((part) => ("value" in part ? `[${part.value}]` : part.textContent))
      .filter(Boolean)
      .join(" "),
  );
const note = () => w.page.$eval(".shaping-note", (found) => found.textContent);
const plan = () => w.page.$eval(".plan > .subtitle", (found) => found.textContent);

/** Chooses or types, as the keyboard does it. */
async function set(label: string, value: string, place = 0): Promise<void> {
  // Several labels may carry the same word. place picks one of them in document order, counted
  // from 0.
  const labels = await w.page.$$(
    `xpath/.//label[contains(@class, "labelled")][span[.="${label}"]]`,
  );
  // If no label fits, nothing is set and no error is raised, so the expectation that follows has
  // to prove the change.
  const control = await labels[place]?.$("input, select");
  if (await control?.evaluate((found) => found.matches("select"))) await control?.select(value);
  else {
    // The triple click selects the old value, so that typing replaces it instead of adding to it.
    // Enter then commits the new one.
    await control?.click({ count: 3 });
    await control?.type(value);
    await control?.press("Enter");
  }
  // Two frames give the page time to draw the change before the test reads it.
  await run("await new Promise(requestAnimationFrame); await new Promise(requestAnimationFrame)");
}

it("shows what belongs to a shape, and gives it to the unit", async () => {
  await open();
  expect([await line(), await note()]).toEqual(["Profile [off]", ""]);
  await set("Profile", "random");
  const jitter = "Jitter ± [0] words, held for [1] to [1] packets";
  expect(await line()).toMatch(
    `Profile [random] in [load] from [100] % to [5] % every [8] ${jitter}`,
  );
  await w.answered();
  // The frame of 60 bytes is given to the unit as 72 frameBytes. The note then tells what the
  // whole words of gap really yield: 95.5 % where 100 % was asked for, and 5.3 % for 5 %.
  expect(sent().at(-1)).toMatchObject({ mode: 1, minWords: 0, maxWords: 17, frameBytes: 72 });
  expect(await note()).toBe("95.5 % of the link at the tightest, 5.3 % at the widest");
  expect(await plan()).toMatch(/^a draw every 1 s, one run shown - 33.2 %/);

  await set("Profile", "flat");
  expect(await line()).toMatch(`Profile [flat] in [load] at [100] % ${jitter}`);
  // A share above the range is brought back to its limit, so 300 becomes 100.
  await set("at", "300");
  expect(await line()).toContain("at [100] %");
  // Load and gap each keep a shape of their own. The flat one belongs to load, so gap starts with
  // off, and the unit is told so with mode 0.
  await set("in", "gap");
  expect(await line()).toBe("Profile [off]");
  await w.answered();
  expect(sent().at(-1)).toMatchObject({ mode: 0, rateDomain: 0 });
  await set("Profile", "sweep");
  expect(await line()).toMatch("in [gap] from [2] × 8 B to [200] × 8 B every");
  // The two steps taken back are the sweep and the switch to gap. The unit must follow the undo as
  // well, which the last line checks.
  await run("state.undo(); state.undo()");
  await until(async () => (await line()).startsWith("Profile [flat] in [load]"));
  await until(() => sent().at(-1)?.rateDomain === 1);
});

it("a slow unit gets the last of many changes, and no more than one at a time", async () => {
  await open();
  const answers: ((taken: boolean) => void)[] = [];
  // Each call stays open until the test resolves it, so the unit is as slow as the test wants.
  w.answers.pktgenProfile = () => new Promise((resolve) => answers.push(resolve));
  await set("Profile", "flat");
  // Three changes fall into the time of the first call. After its answer one more call goes out,
  // with the 7 words that belong to 30 %, and 90 and 70 are dropped.
  for (const share of ["90", "70", "30"]) await set("at", share);
  expect(sent()).toHaveLength(1);
  (await until(() => answers[0]))(true);
  await until(() => sent().length === 2);
  expect(sent()[1]).toMatchObject({ minWords: 7 });
  (await until(() => answers[1]))(true);
  await w.answered();
  expect(sent()).toHaveLength(2);
});

it("says why a unit does not keep to a shape, until it does", async () => {
  // The unit refuses each profile here. The reason shown depends on what was asked of it: a walk
  // in load, a share of 0 %, or a shape in gap.
  await open({ answers: { pktgenProfile: () => false } });
  await set("Profile", "sweep");
  await until(async () => (await note()) === "this device cannot walk a profile in load");
  await set("to", "0");
  await until(async () => (await note())?.startsWith("0 % needs the newer generator firmware"));
  await set("in", "gap");
  await until(async () => (await note()) === "this device does not have profiles");
  w.answers.pktgenProfile = () => true;
  // Nothing about the shape has changed. Sending it again is enough to replace the reason with the
  // figures once the unit accepts.
  await run("await card.send()");
  expect(await note()).toMatch(/% of the link at the tightest/);
  await set("in", "load");
  // The share of the link is worked out from the frames, so without any there is no figure to
  // show.
  await run("state.change({ frames: [] })");
  await until(async () => (await note()) === "load frames to see what that comes to");
  expect(await w.page.$eval(".plan > :not([hidden])", (found) => found.textContent)).toBe(
    "Load frames and choose a profile to see what will go out",
  );
});

it("a unit that keeps its shape when told to have none is not started", async () => {
  await open();
  await set("Profile", "flat");
  w.answers.pktgenProfile = () => false;
  await set("Profile", "off");
  await until(async () => (await note()) === "The device refused the change.");
  // send() returns the reason why a start must not follow, or null when nothing stands in its way.
  // A refused off counts as a reason, since the unit may still run the flat shape.
  expect(await run("return card.send()")).toBe("The device refused the change.");
  await run("state.change({ fpga: 451 })"); // it knows no shapes
  expect(await run("return card.send()")).toBeNull();
});

it("does not claim a shape for which the engine would not stop", async () => {
  await open();
  // The engine does not come to rest, so no profile may go out at all: sent() stays empty although
  // the unit would have accepted.
  await run("globalThis.settles = false");
  await set("Profile", "sweep");
  await until(async () => (await note()) === "The device refused the change.");
  expect(sent()).toEqual([]);
  const taken = "the generator is in use";
  await run(`state.change({ taken: "${taken}" })`);
  await set("to", "10");
  await until(async () => (await note()) === taken);
  // No box is touched after this. The card tries again by itself once the state changes, and the
  // one profile that goes out is the sweep, mode 2.
  await run("globalThis.settles = true; state.change({ taken: null })");
  await until(async () => (await note())?.includes("% of the link at the tightest"));
  expect(sent()).toMatchObject([{ mode: 2 }]);
});

it("a shape of the last run waits for a start; after it, it follows the speed of the port", async () => {
  const shaping = { mode: "flat", min: "10" };
  const frames = [{ data: btoa("x".repeat(500)) }];
  await open({ stored: { [KEY]: JSON.stringify({ frames, shaping }), "pg10:expert": "1" } });
  await until(async () => (await line()).startsWith("Profile [flat] in [load] at [10]"));
  const reading = async (change: string) => {
    // follow() is given the state from before the change, so the old value has to be kept before
    // state.change replaces it.
    await run(`const before = state.now; state.change({ ${change} }); card.follow(before)`);
    await drawn(w.page);
  };
  await reading("fpga: 461");
  await reading("speedCur: [true, true]");
  // The shape was restored and the speed was read, but nobody has started the generator, so the
  // unit must be left alone.
  expect(sent()).toEqual([]);
  await run("await card.send()");
  await reading("speedCur: [false, true]");
  await reading("speedCur: [false, false], linkUp: [true, true]");
  await w.answered();
  // The start and the two readings after it come to two profiles, 27 words and then 13, so not
  // every reading causes one.
  expect(sent().map(({ minWords }) => minWords)).toEqual([27, 13]);
  await run("card.forget()"); // another program may run the generator by now
  await reading("speedCur: [true, true]");
  expect(sent()).toHaveLength(2);
});

it("an older unit has no runs, and the card stays folded", async () => {
  await open({ stored: { "kv.pg.shapingFolded": "1" } });
  // line() reads the visible parts only, so a folded card gives an empty string.
  expect(await line()).toBe("");
  await w.page.click(".fold-arrow");
  await run("state.change({ fpga: 461 })");
  await set("Profile", "square");
  // The pattern ends right after the word count: for this firmware the boxes for how long a jitter
  // is held are absent.
  expect(await line()).toMatch(/Jitter ± \[0\] words$/);
  expect(await w.page.evaluate('localStorage.getItem("kv.pg.shapingFolded")')).toBe("0");
});
