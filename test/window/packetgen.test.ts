/** The Packet Generator page in the window: what it shows of a unit, and what starts it. */

import { afterAll, afterEach, expect, it } from "vitest";
import type { ListedDevice } from "../../src/core/shared/devices.ts";
import { closeBrowser, openWindow, type TestWindow, type WindowOptions } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

let w: TestWindow;

const generator = (more: Partial<ListedDevice> = {}) =>
  unit(0, { fpgaKind: "generator", fpga: 490, ...more });
const KEY = `pg10:${unit(0).mac}:0`;
const frame = (size: number) => ({ data: btoa("x".repeat(size)) });
const list = (...sizes: number[]) => JSON.stringify({ frames: sizes.map(frame) });

async function open(options: WindowOptions = {}) {
  const answers = {
    ...{ pktgenLoad: () => true, pktgenRoute: () => true, pktgenStart: () => true },
    ...options.answers,
  };
  w = await openWindow({ query: "page=packetgenerator", ...options, answers });
  await w.push("onDevices", listing(generator()));
}

afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

const text = (selector: string) =>
  w.page.$$eval(selector, (found) =>
    found.filter((each) => each.checkVisibility()).map((each) => each.textContent),
  );
const openPage = (title: string) =>
  w.page.evaluate((wanted) => {
    const items = [...document.querySelectorAll<HTMLElement>(".rail-item")];
    items.find(({ textContent }) => textContent === wanted)?.click();
  }, title);

it("a unit without a generator says where to get one", async () => {
  await open();
  expect(await text(".packetgen > .card")).toEqual([]);
  await w.push("onDevices", listing(generator({ fpgaKind: "capture" })));
  await w.push("onSample", reading(0));
  expect(await text(".generator-column")).toEqual([]);
  await w.page.click(".packetgen button.link");
  expect(await text(".rail-item.active")).toEqual(["Device"]);
});

it("a start that cannot be is told where it was asked for, whatever page is shown", async () => {
  await open({ stored: { [KEY]: list(60) } });
  w.answers.featuresGet = () => ({ InlineMode: 1 }) as never;
  await openPage("Device");
  await w.page.click(".capture-button");
  const why = /^The generator only runs in SPAN mode/;
  await w.page.waitForSelector(".device-title .bad");
  expect((await text(".device-title .subtitle"))[0]).toMatch(why);
  expect(w.calls.map(({ method }) => method)).not.toContain("pktgenLoad");

  await w.page.click(".tabs > .tab:last-child");
  await w.page.click(".batch tbody tr");
  await w.page.click(".batch-panel .primary");
  await w.page.waitForSelector(".batch .refusal:not([hidden])");
  expect((await text(".batch .refusal"))[0]).toMatch(why);
});

it("a page that nobody has opened sends the list of the last run, and reports it", async () => {
  await open({ stored: { [KEY]: list(60, 64, 1518) } });
  w.answers.pktgenStatus = () => ({ running: true, sent: 7 });
  await openPage("Device");
  await w.page.click(".capture-button");
  await w.page.waitForSelector(".capture-button.running");
  const load = w.calls.find(({ method }) => method === "pktgenLoad");
  expect(load?.args[2]).toHaveLength(3);
});
