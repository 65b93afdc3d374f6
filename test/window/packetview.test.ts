/** PACKET VIEW on the generator's page, under a real pointer and keyboard. */

import type { ElementHandle, Page } from "puppeteer-core";
import { afterAll, afterEach, beforeEach, describe, expect, it } from "vitest";
import { templatesAll } from "../../src/main/frames/catalogue.ts";
import { wrapFrame } from "../../src/main/protoframes/tunnels.ts";
import { join, tcp, udp } from "../../src/renderer/js/dissect/testing/frames.ts";
import { dissect, fillFrame, formOf } from "../../src/renderer/js/dissect.ts";
import { keptList } from "../keptlist.ts";
import { closeBrowser, drawn, openWindow, press, type TestWindow } from "./harness.ts";
import { listing, unit } from "./units.ts";

let w: TestWindow;
let page: Page;

const KEY = `pg10:${unit(0).mac}:0`;
const inText = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

const open = (...frames: readonly Uint8Array[]) =>
  openRows(frames.map((frame) => ({ data: fillFrame(frame) })));

async function openRows(
  rows: readonly { readonly data: Uint8Array; readonly preamble?: number }[],
): Promise<void> {
  const list = rows.map(({ data, preamble }) => ({ data: inText(data), preamble }));
  w = await openWindow({
    query: "page=packetgenerator",
    stored: { [KEY]: JSON.stringify({ frames: list }) },
    answers: {
      pktgenTemplatesAll: () =>
        templatesAll().map(({ rows, ...named }) => ({
          ...named,
          rows: rows.map(({ data, preamble }) => ({ data: inText(data), preamble })),
        })) as never,
      pktgenWrap: (_, kind, frame) =>
        wrapFrame(kind, Buffer.from(frame, "base64"))?.toString("base64") ?? null,
    },
  });
  page = w.page;
  await w.push("onDevices", listing(unit(0, { fpgaKind: "generator", fpga: 490 })));
  await page.waitForSelector(".frames td");
}
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

async function type(text: string): Promise<void> {
  await page.keyboard.type(text);
  await drawn(page);
}

async function select(...rows: readonly number[]): Promise<void> {
  await page.keyboard.down("Control");
  for (const row of rows)
    await page.click(`.frames tr[aria-rowindex="${row + 2}"] td:nth-child(2)`);
  await page.keyboard.up("Control");
  await drawn(page);
}

const lines = (selector = ".text") =>
  page.$$eval(`.packet-tree ${selector}`, (found) => found.map((each) => each.textContent));
const line = async (text: string) => {
  const found = await page.waitForFunction(
    (wanted) =>
      [...document.querySelectorAll<HTMLElement>(".packet-tree > .line")].find(({ textContent }) =>
        textContent.includes(wanted),
      ),
    { timeout: 5000 },
    text,
  );
  return found as ElementHandle<HTMLElement>;
};
/** A click on a line of the tree, or on a part of it. */
async function click(text: string, part?: string): Promise<void> {
  const found = await line(text);
  await (part ? await found.$(part) : found)?.click();
  await drawn(page);
}
const unfold = (text: string) => click(text, ".unfold");
const message = () => page.$eval(".packetview [role=status]", (found) => found.textContent);

/** The bytes with a look, by their places. */
const places = (look: string) =>
  page.$$eval(
    ".dump-lines > div",
    (found, wanted) =>
      found.flatMap((each, row) =>
        [...each.children]
          .slice(1, 17)
          .flatMap((cell, at) => (cell.matches(wanted) ? row * 16 + at : [])),
      ),
    `.${look}`,
  );
const byteAt = async (place: number) =>
  (await page.$$(".dump-lines > div"))[place >> 4]?.$(
    `span:nth-child(${(place & 15) + 2})`,
  ) as Promise<ElementHandle<HTMLElement>>;
const row = async (place: number) =>
  Buffer.from((await keptList(page))[place]?.data ?? "", "base64");

const plain = udp(9000, new Uint8Array(18));

describe("a field", () => {
  beforeEach(async () => {
    await open(plain, udp(9001, new Uint8Array(18)), tcp(80, new Uint8Array(10)));
    await select(0);
  });
  const doubleClick = async (text: string) => (await line(text)).click({ count: 2 });

  it("lights its bytes, and a byte finds its field", async () => {
    await unfold("Internet Protocol");
    await click("Time to live");
    expect(await places("lit")).toEqual([22]);
    await (await byteAt(31)).hover();
    expect(await lines(".hot > .text")).toEqual(["Destination address: 10.1.0.2"]);
    expect(await places("lit")).toEqual([22, 30, 31, 32, 33]);
    await (await byteAt(8)).hover();
    expect((await lines(".hot > .text"))[0]).toMatch(/^Ethernet II/);
  });

  it("is typed in the base that the user wants, or given up", async () => {
    await unfold("User Datagram");
    await doubleClick("Destination port");
    await type("0x10");
    await press(page, "Enter");
    expect(await lines()).toContain("Destination port: 16");
    await press(page, "Enter"); // the keyboard is still on the line
    const otherBase = async () => {
      await (await page.waitForSelector(".packet-tree .text button"))?.click();
      return page.$eval(".packet-tree input", ({ value }) => value);
    };
    expect(await otherBase()).toBe("0x0010");
    await type("20");
    expect(await otherBase()).toBe("32");
    await press(page, "Enter");
    expect(await lines()).toContain("Destination port: 32");
    await doubleClick("Destination port");
    await type("70000");
    await press(page, "Enter");
    expect(await message()).toBe("Too large for this field: 65535 at most");
    await press(page, "Escape");
    expect([await message(), (await lines()).includes("Destination port: 32")]).toEqual(["", true]);
  });

  it("goes to every selected frame that has it, and is undone at once", async () => {
    await select(1);
    await unfold("User Datagram");
    expect(await lines()).toContain("Destination port: ≠ varies (2 values)");
    await doubleClick("Destination port");
    await type("53");
    await press(page, "Enter");
    expect(await lines()).toContain("Destination port: 53 (DNS)");
    await press(page, "Control+z");
    expect(await lines()).toContain("Destination port: ≠ varies (2 values)");
  });

  it("stays in every frame when its box is left as it opened, also where they differ", async () => {
    await select(1);
    await unfold("User Datagram");
    await doubleClick("Destination port");
    await press(page, "Enter");
    expect(await lines()).toContain("Destination port: ≠ varies (2 values)");
    expect([await message(), await page.$(".packet-tree input")]).toEqual(["", null]);
  });

  it("of one bit is a switch, on only where it is set in every frame", async () => {
    await select(0, 2); // the first no longer
    await unfold("Transmission Control");
    await unfold("Flags: 0x018");
    await click("Syn");
    expect(await lines()).toContain(".... .... ..1. = Syn: Set");
    await click("Syn", ".toggle");
    expect(await lines()).toContain(".... .... ..0. = Syn: Not set");
  });

  it("has a menu of its usual values, and becomes a column of the list", async () => {
    await unfold("Internet Protocol");
    await (await line("Protocol: 17")).click({ button: "right" });
    const items = await page.$$eval(".menu-item", (found) => found.map((item) => item.textContent));
    expect([items.length, items[4], items[11]]).toEqual([
      17,
      "17 — UDP",
      "Other value…Double-click",
    ]);
    await (await page.waitForSelector(".menu-item::-p-text(Add as a column)"))?.click();
    await page.waitForSelector(".frames th::-p-text(IPv4 › Protocol)");
  });
});

describe("bytes", () => {
  it("are typed digit by digit into every frame, and undone at once for these frames", async () => {
    await open(join(plain, [0x5a]), join(plain, [0x34]));
    await select(0, 1);
    await (await byteAt(60)).click();
    await type("1");
    expect([(await row(0))[60], (await row(1))[60]]).toEqual([0x1a, 0x1a]);
    await type("f");
    await type("0");
    expect([(await row(0))[60], (await row(1))[60]]).toEqual([0x0f, 0x0f]);
    await select(1);
    await (await byteAt(60)).click();
    await type("77");
    await press(page, "Control+z");
    expect([(await row(0))[60], (await row(1))[60]]).toEqual([0x0f, 0x0f]);
    await press(page, "Control+z");
    expect([(await row(0))[60], (await row(1))[60]]).toEqual([0x5a, 0x34]);

    await type("7");
    await press(page, "Control+z");
    await type("8"); // in place of the 7
    expect((await row(0))[60]).toBe(0x8a);
  });

  it("of a preempted frame leave right trailers on all of its fragments, however fast", async () => {
    const rows = templatesAll().find(({ id }) => id === "mp-frag3")?.rows ?? [];
    await openRows(rows);
    await select(0, 1, 2);
    await (await byteAt(40)).click();
    await page.evaluate(() => {
      for (const key of "a7b")
        document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    });
    await drawn(page);
    const list = (await keptList(page)).map(({ data }, k) => ({
      data: Buffer.from(data, "base64"),
      preamble: rows[k]?.preamble ?? 0,
    }));
    expect(list.map(({ data }) => data[40])).toEqual([0xa7, 0xa7, 0xa7]);
    const trailers = list.map(({ data }, k) => dissect(data, formOf(list, k)).at(-1)?.children[1]);
    expect(trailers.map((fcs) => [fcs?.name, fcs?.value?.slice(11)])).toEqual([
      ["mCRC", "[correct]"],
      ["mCRC", "[correct]"],
      ["FCS", "[correct]"],
    ]);
  });

  it("are forgotten with an undo that comes before they are drawn", async () => {
    await open(join(plain, [0x5a, 0x5b]));
    await select(0);
    await (await byteAt(60)).click();
    await page.evaluate(() => {
      for (const init of [{ key: "7" }, { key: "z", ctrlKey: true }])
        document.activeElement?.dispatchEvent(
          new KeyboardEvent("keydown", { ...init, bubbles: true }),
        );
    });
    await press(page, "ArrowRight");
    await type("8");
    expect((await row(0)).subarray(60)).toEqual(Buffer.from([0x5a, 0x8b]));
  });

  it("are marked, inserted and deleted by keyboard", async () => {
    await open(plain);
    await select(0);
    await page.focus(".dump");
    await press(page, "ArrowRight", "ArrowDown", "Shift+ArrowRight", "Shift+ArrowRight");
    expect(await places("caret")).toEqual([16, 17, 18]);
    await press(page, "Delete");
    expect(await message()).toBe("A frame cannot be shorter than 60 bytes");
    await press(page, "Insert", "Insert");
    expect([(await row(0)).length, await places("caret")]).toEqual([62, [16]]);
    await press(page, "Shift+ArrowRight", "Enter", "ArrowDown", "ArrowDown");
    expect(await page.$eval(".menu-item.active", (item) => item.textContent)).toBe(
      "Delete 2 bytes",
    );
    await press(page, "Enter");
    expect(await row(0)).toEqual(Buffer.from(plain));
  });
});

describe("the card", () => {
  const card = ".generator-column > .card:has(.packetview)";
  const isFolded = () => page.$eval(card, (found) => found.matches(".folded"));

  it("opens with a selection, unless the user has folded it", async () => {
    await open(plain, plain);
    const seen = [await isFolded()];
    await select(0);
    seen.push(await isFolded());
    await page.click(`${card} .fold-arrow`);
    await select(1);
    await select(0, 1);
    seen.push(await isFolded());
    expect(seen).toEqual([true, false, true]);
  });

  it("keeps what is unfolded while other frames are shown", async () => {
    await open(plain, tcp(80, new Uint8Array(10)));
    await select(0);
    await unfold("Internet Protocol");
    await select(0, 1);
    expect(await lines()).toContain("Protocol: 6 (TCP)");
  });

  it("drops a tunnel that comes for frames no longer shown", async () => {
    await open(plain, tcp(80, new Uint8Array(10)));
    const { pktgenWrap } = w.answers;
    let answer = () => {};
    w.answers.pktgenWrap = async (...args) => {
      await new Promise<void>((resolve) => {
        answer = resolve;
      });
      return pktgenWrap?.(...args) ?? null;
    };
    await select(0);
    await (await line("Ethernet II")).click({ button: "right" });
    await (await page.waitForSelector(".menu-item::-p-text(Encapsulate)"))?.hover();
    await (await page.waitForSelector(".menu-item::-p-text(VXLAN)"))?.click();
    await select(0, 1);
    answer();
    await drawn(page);
    expect([(await row(0)).length, (await row(1)).length]).toEqual([60, 64]);
  });
});

describe("the page's keys", () => {
  const message = () =>
    page.$$eval(".generator-column .card [role=status]", ([found]) => found?.textContent);

  it("are the list's, save in a box and in what has keys of its own", async () => {
    await open(plain, tcp(80, new Uint8Array(10)));
    const rows = () => page.$$eval(".frames tbody tr", (found) => found.length);
    await select(0);
    await page.focus(".dump");
    await press(page, "Control+a");
    expect((await lines()).length).toBe(4); // of one frame
    await page.focus(".frames");
    await press(page, "Control+a", "Control+c");
    expect(await message()).toBe("2 frame(s) copied");
    await press(page, "Control+v");
    expect([await rows(), await message()]).toEqual([4, "2 frame(s) pasted"]);
    await page.focus(".sending .count");
    await press(page, "Control+z", "Control+v");
    expect(await rows()).toBe(4);
    await page.focus(".dump");
    await press(page, "Control+z");
    expect(await rows()).toBe(2);
    await press(page, "Control+Shift+z", "Control+z", "Control+y");
    expect(await rows()).toBe(4);
    await page.evaluate(() => {
      const init = { key: "я", code: "KeyZ", ctrlKey: true, bubbles: true }; // on a Russian keyboard
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", init));
    });
    await drawn(page);
    expect(await rows()).toBe(2);
  });
});
