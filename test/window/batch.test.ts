/** Several units started and stopped together. */

import { afterAll, afterEach, beforeEach, expect, it } from "vitest";
import { closeBrowser, openWindow, type TestWindow } from "./harness.ts";
import { unit } from "./units.ts";

/** Stands for the shell: a list of units, and a generator page that tells what it is asked. */
const SHELL = `
  import { learnCapture } from "./diskcapture/control.ts";
  import { createCaptureControl } from "./pages/capturecontrol.ts";
  const engine = {
    on: false,
    anyRunning: () => engine.on,
    syncRunning: async () => engine.on,
    refusal: null,
    startAll: async () => {
      await kelvane.pktgenStatus("start");
      engine.on = engine.refusal === null;
      return engine.refusal;
    },
    stopAll: async () => { await kelvane.pktgenStatus("stop"); engine.on = false; },
  };
  const page = { units: [], engine };
  const view = createCaptureControl({ devices: () => page.units, generatorOf: () => page.engine, changed() {} });
  document.body.replaceChildren(view.root);
  Object.assign(window, page, {
    list(units) { page.units = units; view.refresh(); },
    read(id, running, more) {
      const reading = { id, at: Date.now(), capture: { running }, ...more };
      learnCapture(page.units.find((unit) => unit.id === id), reading);
      view.onSample(reading);
    },
  });
  view.mount();
`;

/**
 * The ids equal the row numbers in the table. Unit 0 generates, unit 3 is already capturing when
 * listed, and unit 4 has firmware too old to be started.
 */
const UNITS = [
  unit(0, { fpgaKind: "generator" }),
  unit(1),
  unit(2),
  unit(3),
  unit(4, { firmware: "0.2.5.10" }),
].map((each) => ({ ...each, alias: null, running: each.id === 3, elsewhere: false }));

let w: TestWindow;
beforeEach(async () => {
  // What the bridge answers unless a test replaces an entry in `w.answers` after the window has
  // opened.
  const answers = {
    defaultDir: () => "/captures",
    captureStart: () => ({ ok: true as const }),
    captureStop: () => true,
  };
  w = await openWindow({ code: SHELL, answers });
  // `list` is one of the globals that the shell code puts on the window.
  await w.page.evaluate(`list(${JSON.stringify(UNITS)})`);
});
// Each test gets a window of its own, and any complaint collected there fails it even if its own
// expectations held. The browser is shared and closes at the very end.
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * The state is a row's last cell. textContent joins the word Error and its explanation without a
 * space, which is why the expected texts read "ErrorSW firmware".
 */
const states = () =>
  w.page.$$eval(".batch tbody tr", (rows) => rows.map((row) => row.lastElementChild?.textContent));
const pickAll = async () => {
  for (const row of await w.page.$$(".batch tbody tr")) await row.click();
};
const START = ".batch-panel .primary";
const STOP = ".batch-panel .primary + button";
/**
 * Serves after each click as the sign that the batch is through, because the start button is
 * usable again only then.
 */
const ready = () => w.page.waitForSelector(`${START}:enabled`);
/**
 * Keeps the order of the calls and only their first argument: a unit's id for captures, "start" or
 * "stop" for the generator. The engine in the shell calls pktgenStatus just to leave this trace.
 */
const asked = () =>
  w.calls
    .filter(({ method }) => /capture|pktgen/.test(method))
    .map(({ method, args }) => `${method} ${args[0]}`);

it("starts captures before generators, and stops them after", async () => {
  expect(await w.page.$(`${START}:enabled`)).toBeNull();
  await pickAll();
  // A double click must not start anything twice; the list below has each call once.
  await w.page.click(START, { count: 2 });
  await ready();
  // Unit 3 is missing because it already runs, and unit 4 because its firmware is refused before
  // any call. The generator comes last, so that captures are running when its frames begin.
  const starts = ["captureStart 1", "captureStart 2", "pktgenStatus start"];
  expect(asked()).toEqual(starts);
  await w.page.click(START); // nothing is started anew before a reading shows that it runs
  await ready();
  expect(asked()).toEqual([...starts, "pktgenStatus start"]);
  expect(await states()).toEqual([
    "Generating",
    "Capturing",
    "Capturing",
    "Capturing",
    "ErrorSW firmware: 0.2.5.10, 0.2.5.17 needed. Update the device first: see the Device page.",
  ]);
  // Unit 2 is not writing to disk by this reading, but its captureState tells of a capture in
  // memory, so it counts as capturing elsewhere.
  await w.page.evaluate("read(1, true); read(2, false, { captureState: { kind: 'memory' } })");
  expect((await states()).slice(1, 3)).toEqual(["Capturing", "Capturing elsewhere"]);

  // Emptied in place, so that `asked` tells only of what follows.
  w.calls.length = 0;
  await w.page.click(STOP);
  await ready();
  // Stopping asks every capture unit that is picked, also unit 4, which was never started, and it
  // clears that unit's error as well.
  const stops = [1, 2, 3, 4].map((id) => `captureStop ${id}`);
  expect(asked()).toEqual(["pktgenStatus stop", ...stops]);
  expect(await states()).toEqual(["Idle", "Idle", "Idle", "Idle", "Idle"]);

  w.calls.length = 0; // at once, before any reading has told of the stop
  await w.page.click(START);
  await ready();
  // Unit 3 was skipped at the first start as already running. Its accepted stop now outweighs the
  // `running` it was listed with.
  expect(asked()).toContain("captureStart 3");
});

it("starts a unit that was listed anew since the click as it is listed now", async () => {
  // The same unit under a new id: the spread keeps its mac, so id 7 is what id 2 was.
  const anew = UNITS.map((each) => (each.id === 2 ? { ...each, id: 7 } : each));
  // The list changes while the batch still waits for unit 1, so unit 2's turn comes when its old
  // id no longer exists. Ids gathered at the click would be stale by then.
  w.answers.captureStart = async (id) => {
    if (id === 1) await w.page.evaluate(`list(${JSON.stringify(anew)})`);
    return { ok: true };
  };
  await pickAll();
  await w.page.click(START);
  await ready();
  expect(asked()).toContain("captureStart 7");
  expect((await states())[2]).toBe("Capturing");
});

it("leaves alone what another program writes to disk", async () => {
  // Both units write to disk, but only unit 3's reading says that another program does it. Unit 1
  // is therefore stopped below and unit 3 is not.
  await w.page.evaluate("read(1, true); read(3, true, { othersCapture: true })");
  expect((await states())[3]).toBe("Capturing elsewhere");
  await pickAll();
  await w.page.click(STOP);
  await ready();
  expect(asked()).toEqual(["pktgenStatus stop", ...[1, 2, 4].map((id) => `captureStop ${id}`)]);
});

it("keeps a refusal until the unit captures, and remembers where files went", async () => {
  const refusal = "cannot create the capture file (folder /captures, file name a)";
  w.answers.captureStart = (id) => (id === 1 ? { error: refusal } : { ok: true });
  w.answers.rawFrameGet = (id) => id === 2; // its files must say so
  // With a refusal set, the engine's startAll returns this text and stays off.
  await w.page.evaluate("engine.refusal = 'No frame is ticked to be sent.'");
  await pickAll();
  await w.page.click(START);
  await ready();
  expect((await states())[0]).toBe("ErrorNo frame is ticked to be sent.");
  // The key ends in the unit's mac, whose last digit equals its id here. Only a start that
  // succeeded is remembered, so unit 1 has null.
  const kept = await w.page.evaluate(
    "[1, 2].map((id) => localStorage.getItem('kv.capture.last.02:00:00:00:00:0' + id))",
  );
  // The mac's colons become dashes in the file name.
  const pattern = "02-00-00-00-00-02_capture_%N_%Y%M%D%H%m%s.pcapng";
  expect(kept).toEqual([null, JSON.stringify({ directory: "/captures", pattern })]);
  const configs = w.calls
    .filter(({ method }) => method === "captureStart")
    .map(({ args }) => args[1]);
  // The flag is asked for each unit on its own. The array's length is compared too, so no third
  // capture was tried.
  expect(configs).toMatchObject([{ rawFrame: false }, { rawFrame: true }]);

  // A reading without a capture doesn't clear the refusal; the one with `running` true at the end
  // does.
  await w.page.evaluate("read(1, false)");
  expect((await states())[1]).toBe(`Error${refusal}`);
  // The id stays 1 and only the mac differs. The refusal belongs to the mac: it is gone for this
  // unit and back once the former one is listed again.
  const others = UNITS.map((each) =>
    each.id === 1 ? { ...each, mac: "02:00:00:00:00:99" } : each,
  );
  await w.page.evaluate(`list(${JSON.stringify(others)})`); // another unit under that id
  expect((await states())[1]).toBe("Idle");
  await w.page.evaluate(`list(${JSON.stringify(UNITS)})`);
  expect((await states())[1]).toBe(`Error${refusal}`);
  await w.page.evaluate("read(1, true)");
  expect((await states())[1]).toBe("Capturing");
});

it("forgets a unit that left, and counts a click that a refresh falls into", async () => {
  const row = await w.page.$(".batch tbody tr:nth-child(2)");
  const box = await row?.boundingBox();
  await w.page.mouse.move((box?.x ?? 0) + 20, (box?.y ?? 0) + 10);
  await w.page.mouse.down();
  // The refresh falls between press and release. If it replaced the row's element, the browser
  // would have no common target for the two and the row would get no click.
  await w.page.evaluate(`list(${JSON.stringify(UNITS)})`);
  await w.page.mouse.up();
  expect(await w.page.$(`${START}:enabled`)).not.toBeNull();
  // Units 0 and 1 leave, and with unit 1 the only tick, so there is nothing left to start.
  await w.page.evaluate(`list(${JSON.stringify(UNITS.slice(2))})`);
  expect(await w.page.$(`${START}:enabled`)).toBeNull();
  await w.page.evaluate("list([])");
  const empty = await w.page.$eval(".batch .empty", (found) => found.checkVisibility());
  expect(empty).toBe(true);
});
