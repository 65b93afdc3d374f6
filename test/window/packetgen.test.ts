/** The Packet Generator page in the window: what it shows of a unit, and what starts it. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, expect, it } from "vitest";
import type { ListedDevice } from "../../src/core/shared/devices.ts";
import {
  closeBrowser,
  drawn,
  openWindow,
  press,
  type TestWindow,
  type WindowOptions,
} from "./harness.ts";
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
    featuresGet: () => ({ InlineMode: 0 }) as never,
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
const lastArgs = (name: string) => w.calls.findLast(({ method }) => method === name)?.args ?? [];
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
  w.answers.pktgenStatus = () => ({ running: lastArgs("pktgenStart").length > 0, sent: 7 });
  await openPage("Device");
  await w.page.click(".capture-button");
  await w.answered();
  await w.page.waitForSelector(".capture-button.running");
  expect(lastArgs("pktgenLoad")[2]).toHaveLength(3);

  w.answers.saveReport = () => "/report.html";
  await w.page.evaluate(`kvReport(true, "html", "/report.html")`);
  const { body } = lastArgs("saveReport")[0] as { body: string };
  expect(body).toContain("60 - 1518 B, 547 B on average");
});

it("a shape that goes out of sight goes out of the unit, and does not come back by itself", async () => {
  const shaped = JSON.stringify({ frames: [frame(60)], shaping: { mode: "sweep" } });
  await open({ stored: { [KEY]: shaped, "pg10:expert": "1" } });
  const mode = () => (lastArgs("pktgenProfile")[1] as { mode: number } | undefined)?.mode;
  await w.page.waitForSelector("::-p-text(TRAFFIC SHAPING)", { visible: true });
  await w.page.click(".capture-button");
  await w.answered();
  expect(mode()).toBe(2);
  const flip = () => w.page.click(".generator-tools .toggle");
  await flip();
  await w.answered();
  expect(mode()).toBe(0);
  await flip();
  await w.page.waitForSelector("::-p-text(TRAFFIC SHAPING)", { visible: true });
  expect(await w.page.$eval(".shaping select", (shapes) => shapes.value)).toBe("off");
});

it("a bound comes back by an undo in its own box alone, and not into a running generator", async () => {
  const shaped = JSON.stringify({ frames: [frame(60)], shaping: { mode: "flat", min: "100" } });
  await open({ stored: { [KEY]: shaped, "pg10:expert": "1" } });
  w.answers.pktgenStatus = () => ({ running: true, sent: 7 });
  w.answers.pktgenStop = () => true;
  await w.push("onSample", reading(0));
  const at = ".shaping input[type=number]";
  const type = async (box: string, ...keys: string[]) => {
    await w.page.click(box, { count: 3 });
    await press(w.page, ...keys, "Tab");
    await w.answered();
    return w.page.$eval(at, (bound) => (bound as HTMLInputElement).value);
  };
  expect(await type(at, "1")).toBe("1");
  expect(await type(".sending .count", "Control+z")).toBe("1");
  expect(w.calls.map(({ method }) => method)).not.toContain("pktgenStop");
  expect(await type(at, "Control+z")).toBe("100");
  expect(lastArgs("pktgenStop")).toHaveLength(2);
});

it("a run that has ended does not run again when the page is opened anew", async () => {
  await open({ stored: { [KEY]: list(60) } });
  w.answers.pktgenStatus = () => ({ running: false, sent: 60 });
  await w.push("onSample", reading(0, { pktgen: { running: true, sent: 7 } }));
  await w.page.waitForSelector("::-p-text(60 frames sent)", { visible: true });
  w.answers.pktgenStatus = () => null; // nothing newer is told
  await openPage("Device");
  await openPage("Packet Generator");
  await w.answered();
  await drawn(w.page);
  expect(await text(".generator-status .engine")).toEqual(["Stopped60 frames sent"]);
  expect(await text(".capture-button")).toEqual(["Start Generator"]);
});

it("in another language, too, a running generator is there to be stopped, and what it does not send is told", async () => {
  await open({ stored: { [KEY]: list(60) } });
  const running = reading(0, { pktgen: { running: true, sent: 7 } });
  await w.push("onSample", running);
  await w.page.type(".sending .count", "9");
  await press(w.page, "Tab");
  await w.page.select(".rail-foot select", "de"); // the unit has not answered yet
  expect(await text(".capture-button")).toEqual(["Generator stoppen"]);
  await w.push("onSample", running);
  await w.page.waitForSelector("::-p-text(Änderungen gelten ab dem nächsten Start)");
});

it("frames that Wireshark wants edited join the list, and are shown taken apart", async () => {
  await open({ stored: { [KEY]: list(60) }, query: "page=logs" });
  w.answers.pktgenTakeImport = () => {
    w.answers.pktgenTakeImport = () => null;
    const given = { ...frame(70), tsNs: "0", preamble: 0, iface: 0 };
    return { name: "Wireshark", skipped: 0, ifaces: 1, frames: [given], toPacketView: true };
  };
  await w.push("onPktgenImport", {});
  await w.page.waitForSelector("::-p-text(1 frame, 70 bytes)", { visible: true });
  expect(await text(".frames tbody tr")).toHaveLength(2);
});

/** A list that is longer than its card, and the row that has the marked cell. */
async function openLong(gapMode = 0) {
  const rows = Array.from({ length: 100 }, () => frame(60));
  await open({ stored: { [KEY]: JSON.stringify({ frames: rows, gapMode }) } });
  await w.push("onSample", reading(0));
  await drawn(w.page);
}
const cell = (row: number, column: number) =>
  `.frames tr[aria-rowindex="${row + 1}"] td:nth-child(${column})`;
const inSight = (selector: string) =>
  w.page.$eval(selector, (found) => {
    const { left, top, height } = found.getBoundingClientRect();
    return [top + 3, top + height - 3].every((y) =>
      found.contains(document.elementFromPoint(left + 9, y)),
    );
  });

it("the row that was gone to stays in sight when PACKET VIEW takes half of the room", async () => {
  await openLong();
  await w.page.focus(".frames");
  await press(w.page, "End");
  await drawn(w.page);
  expect(await inSight(cell(100, 5))).toBe(true);
  await w.page.focus(".splitter"); // also by hand, up to where the page would scroll
  await press(w.page, ...Array(5).fill("Shift+ArrowUp"));
  expect(await inSight(cell(100, 5))).toBe(true);
  const over = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;
  expect(await w.page.$eval(".page-area", over)).toBe(0);

  await w.page.focus(".frames");
  await press(w.page, "Home", " ");
  await drawn(w.page);
  // the second click lands where the row was, and PACKET VIEW is now
  const { x, y } = (await (await w.page.$(cell(15, 4)))?.boundingBox()) ?? { x: 0, y: 0 };
  await w.page.mouse.click(x + 9, y + 9, { count: 1 });
  await drawn(w.page);
  await w.page.mouse.down({ clickCount: 2 });
  await w.page.mouse.up({ clickCount: 2 });
  await w.page.waitForSelector(".ctxmenu ::-p-text(Frame size)");
  await w.page.keyboard.type("80");
  await press(w.page, "Enter");
  expect(await text(cell(15, 4))).toEqual(["80"]);
  expect(await inSight(cell(15, 4))).toBe(true);

  const scrolled = () => w.page.$eval(".frames", ({ scrollTop }) => scrollTop);
  const before = await scrolled();
  await openPage("Device");
  await openPage("Packet Generator");
  expect([before > 0, await scrolled()]).toEqual([true, before]);
});

it("a double click opens its cell's menu, also while something else is typed", async () => {
  await openLong(1);
  const doubleClick = async (row: number) => {
    await w.page.click(cell(row, 4), { count: 2 });
    await w.page.waitForSelector(".ctxmenu ::-p-text(Frame size)");
  };
  await w.page.click(`${cell(3, 11)} input`, { count: 3 });
  await w.page.keyboard.type("55");
  await doubleClick(9);
  await w.page.keyboard.type("70");
  await doubleClick(2); // gives the other one up
  await w.page.keyboard.type("80");
  await press(w.page, "Enter");
  expect(await text(cell(2, 4))).toEqual(["80"]);
  expect(await text(cell(9, 4))).toEqual(["60"]);
  const gap = () => w.page.$eval(`${cell(3, 11)} input`, ({ value }) => value);
  expect(await gap()).toBe("55.0016");
  await w.page.click(`${cell(3, 11)} input`, { count: 3 });
  await w.page.keyboard.type("2 min"); // no unit that it knows
  await press(w.page, "Tab");
  expect(await gap()).toBe("55.0016");
});

it("a narrow window shows all of the settings under the list", async () => {
  const pps = { enabled: false, leadNs: 0, aligned: false, taken: 0, missed: 0 };
  await open({
    stored: { [KEY]: list(60, 64, 1518) },
    answers: { pktgenPps: () => pps },
    width: 980,
  });
  await w.push("onSample", reading(0));
  await w.page.waitForSelector(".pps", { visible: true });
  await w.page.focus(".frames");
  await press(w.page, "ArrowDown");
  await drawn(w.page);
  const end = (selector: string) =>
    w.page.$eval(selector, (found) => found.getBoundingClientRect().bottom);
  expect(await end(".sending")).toBeLessThan(await end(".frame-list"));
});

it("up and down lead from gap to gap, also to those that are not drawn", async () => {
  await openLong(1);
  await w.page.click(`${cell(3, 11)} input`);
  for (let row = 0; row < 30; row++) await w.page.keyboard.press("ArrowDown");
  await w.page.keyboard.type("77");
  await press(w.page, "ArrowUp");
  expect(await inSight(`${cell(32, 11)} input`)).toBe(true);
  const gaps = await w.page.$$eval("input.gap", (boxes) => boxes.map(({ value }) => value));
  expect(gaps).toContain("76.9984");
});

it("a column is dragged to its place, and the rows stay at theirs", async () => {
  await openLong();
  const { mouse } = w.page;
  const top = (to?: number) =>
    w.page.$eval(
      ".frames",
      (list, y) => {
        if (y !== undefined) list.scrollTop = y;
        return list.scrollTop;
      },
      to,
    );
  await top(900);
  const middle = async (column: number) => {
    const heading = await w.page.$(`.frames th:nth-child(${column})`);
    const { x = 0, y = 0, width = 0 } = (await heading?.boundingBox()) ?? {};
    return { x: x + width * 0.4, y: y + 9 };
  };
  const [from, to] = [await middle(9), await middle(5)]; // from Type to Src IP
  await mouse.move(from.x, from.y);
  await mouse.down();
  for (const part of [0.1, 0.4, 0.7, 1, 1.01]) {
    await mouse.move(from.x + (to.x - from.x) * part, from.y);
    await sleep(100); // as long as it takes a browser to begin to scroll
  }
  await mouse.up();
  await w.page.waitForSelector(".frames th:nth-child(5)::-p-text(Type)");
  expect(await top()).toBe(900);
});
