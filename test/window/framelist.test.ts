/** The generator's frame table under a real pointer and keyboard. */

import { setTimeout as sleep } from "node:timers/promises";
import type { KeyInput, Page } from "puppeteer-core";
import { afterAll, afterEach, expect, it } from "vitest";
import { closeBrowser, openWindow, press, type TestWindow } from "./harness.ts";

/**
 * Set by `list()`, which each test calls first. The hook after each test reads the page's
 * complaints from it and closes it.
 */
let open: TestWindow | undefined;

afterEach(async () => {
  expect(open?.complaints).toEqual([]);
  await open?.close();
});
afterAll(closeBrowser);

/** The list's card with so many UDP frames, each from a port of its own. */
async function list(rows: number): Promise<Page> {
  open = await openWindow({
    code: `import { b64 } from "./base64.ts";
      import { udp } from "./dissect/testing/frames.ts";
      import { fillFrame } from "./dissect.ts";
      import { createListCard } from "./pages/packetgen/listcard.ts";
      import { rowFrom } from "./pages/packetgen/saved.ts";
      import { createState } from "./pages/packetgen/state.ts";
      const context = { deviceId: () => 1, device: () => null };
      const state = createState(context);
      const card = createListCard({ context, state, load: async () => {}, keepChecksums: () => true }, {});
      document.getElementById("body").append(card.root);
      const row = (_, n) => rowFrom({ data: b64(fillFrame(udp(53, [], 1000 + n))), tsNs: n * 1000 });
      state.change({ frames: Array.from({ length: ${rows} }, row) });
      Object.assign(globalThis, { state });`,
    width: 980,
    height: 500,
  });
  await open.page.waitForSelector(".frames td");
  return open.page;
}

/**
 * Rows are found by their index and not by their place in the table, as only those near the view
 * are in the document. The index counts from 1 and the heading takes the first: row 0 has index 2.
 */
const line = (row: number) => `.frames tbody tr[aria-rowindex="${row + 2}"]`;
const cell = (row: number, heading: number) => `${line(row)} td:nth-child(${heading})`;
/**
 * Places of the headings, counted from 1, as the table has them at the start. They no longer hold
 * once a test moves or adds columns.
 */
const [SEND, NUMBER, SRC_PORT, DST_PORT, GAP] = [1, 2, 6, 8, 11];

/**
 * The selection holds row numbers counted from 0. They are sorted as numbers, since a plain sort
 * would put 18 before 2.
 */
const selected = (on: Page) => on.evaluate("[...state.now.sel].sort((a, b) => a - b).join()");
const texts = (on: Page, heading: number) =>
  on.$$eval(`.frames tbody td:nth-child(${heading})`, (cells) =>
    cells.map(({ textContent }) => textContent).join(),
  );

/**
 * Holds the key down around the click, and lets go of it afterwards so that it does not alter the
 * next step.
 */
async function click(on: Page, target: string, key?: KeyInput): Promise<void> {
  if (key) await on.keyboard.down(key);
  await on.click(target);
  if (key) await on.keyboard.up(key);
}

it("rows are selected by pointer and keyboard, and by no click on a control", async () => {
  const on = await list(20);
  const seen: unknown[] = [];
  // The click selects row 2, Shift extends that to 2 to 5, and Control takes 3 out again: 2,4,5.
  await click(on, cell(2, NUMBER));
  await click(on, cell(5, NUMBER), "Shift");
  await click(on, cell(3, SRC_PORT), "Control");
  seen.push(await selected(on));
  // The send box of a selected row changes that row's `enabled` and leaves the selection as it
  // was.
  await click(on, cell(4, SEND));
  seen.push(await selected(on), await on.evaluate("state.now.frames[4].enabled"));
  expect(seen).toEqual(["2,4,5", "2,4,5", false]);

  await on.focus(".frames");
  // The last row is 19, so Shift+ArrowUp gives 18,19. Control with an arrow moves without
  // selecting, and Space then adds row 2 to row 0. Delete removes both and selects the new row 0,
  // which Alt+ArrowDown moves to place 1.
  for (const keys of [
    ["End", "Shift+ArrowUp"],
    ["Home", "Control+ArrowDown", "Control+ArrowDown", "Space"],
    ["Delete"],
    ["Alt+ArrowDown"],
  ]) {
    await press(on, ...keys);
    seen.push(await selected(on));
  }
  expect(seen.slice(3)).toEqual(["18,19", "0,2", "0", "1"]);
  // Without 1000 and 1002 the list begins 1001,1003,1004; moving its first row down one gives
  // 1003,1001,1004.
  expect(await texts(on, SRC_PORT)).toMatch(/^1003,1001,1004,/);
});

it("a cell's menu sets every selected row, and keeps what it refuses", async () => {
  const on = await list(4);
  await press(on, "Tab", "Tab", "Tab"); // past the card's arrow and its "?"
  // Shift+ArrowDown selects rows 0 and 1, the arrows to the right walk to the destination port,
  // and Enter opens the menu for both rows.
  await press(on, "Home", "Shift+ArrowDown", "ArrowRight", "ArrowRight", "ArrowRight", "Enter");
  expect(await on.$eval(".menu-input", (box) => box.textContent)).toBe("Destination port - 2 rows");
  await on.keyboard.type("70000");
  await press(on, "Enter");
  expect(await on.$eval(".menu-input .bad", (why) => why.textContent)).toBe(
    "Row 1: A port is a whole number from 0 to 65535",
  );
  // The refused 70000 is still in the box, so it has to be selected for 99 to replace it.
  await press(on, "Control+a");
  await on.keyboard.type("99");
  await press(on, "Enter");
  expect(await texts(on, DST_PORT)).toBe("99,99,53,53");

  // the keyboard is back in the table, and a double click takes the selection along
  await press(on, "Control+ArrowDown", "Space");
  // The keys before this added row 2 to the selection. The double click falls on row 1, which is
  // part of it, so the menu opens for all three rows.
  await on.click(cell(1, GAP), { count: 2 });
  await on.waitForSelector(".menu-input");
  expect(await on.$eval(".menu-input", (box) => box.textContent)).toBe("Gap - 3 rows");
  await on.keyboard.type("2 ms");
  await press(on, "Enter");
  const gaps = await on.$$eval(".frames .gap", (boxes) =>
    boxes.map((box) => (box as HTMLInputElement).value),
  );
  // The boxes show microseconds: 2 ms reads 2,000. The fourth row was not selected and keeps its
  // 0.0064.
  expect(gaps).toEqual(["2,000", "2,000", "2,000", "0.0064"]);

  // Row 1 has port 99, as has row 0, so these two become the selection. Row 2 was selected before
  // and must drop out of it, or Delete would leave a single row.
  await on.click(cell(1, DST_PORT), { button: "right" });
  await on.click(".menu-item::-p-text(Select the same)");
  await press(on, "Delete");
  expect(await texts(on, DST_PORT)).toBe("53,53");
});

it("an edit elsewhere leaves what is typed, and where the table is scrolled to", async () => {
  const on = await list(255);
  await on.evaluate("state.change({ gapMode: 1 })");
  await on.focus(".frames");
  await press(on, "End");
  const box = `${line(250)} .gap`;
  await on.click(box, { count: 2 });
  await on.keyboard.type("12");
  // Reads the entry's value, whether it has the keyboard, and its height on the screen. Comparing
  // all three before and after shows a lost entry as well as a shifted table.
  const held = () =>
    on.$eval(box, (each) => [
      (each as HTMLInputElement).value,
      each === document.activeElement,
      Math.round(each.getBoundingClientRect().top),
    ]);
  const before = await held();
  expect(before.slice(0, 2)).toEqual(["12", true]);
  // Each row but the edited one becomes a new object, so the table has to redraw around a box that
  // is in use.
  await on.evaluate(
    "state.change({ frames: state.now.frames.map((row, at) => at === 250 ? row : { ...row, port: 1 }), route: 4 })",
  );
  await sleep(50);
  expect(await held()).toEqual(before);
  await on.$eval(".frames", (frames) => frames.scrollTo(0, 0));
  await sleep(50);
  // Of 255 rows fewer than 40 may be in the document, even though the row being edited is now far
  // out of view.
  expect(await on.$$eval(".frames tbody tr", ({ length }) => length)).toBeLessThan(40);
  await press(on, "Tab");
  // Tab ends the entry, and the value must arrive although the table was scrolled away from it. 12
  // µs in words of 6.4 ns are 12000 / 6.4 = 1875.
  expect(await on.evaluate("state.now.frames[250].gapWords")).toBe(1875);
});

it("columns are moved, added and removed", async () => {
  const on = await list(2);
  const columns = () => on.evaluate("state.now.columns.join()");
  // Plays a drop by events made in the page, at a share of the heading's width: 0.9 lands near its
  // right edge and goes behind the column, 0.1 lands near the left and goes before it. The values
  // are passed as arguments because the function runs in the page.
  const drop = (onto: number, share: number, type: string, text: string) =>
    on.$eval(
      `.frames th:nth-child(${onto})`,
      (heading, share, type, text) => {
        const { left, width } = heading.getBoundingClientRect();
        const dataTransfer = new DataTransfer();
        dataTransfer.setData(type, text);
        const at = { dataTransfer, clientX: left + width * share, bubbles: true, cancelable: true };
        heading.dispatchEvent(new DragEvent("dragover", at));
        heading.dispatchEvent(new DragEvent("drop", at));
      },
      ...([share, type, text] as const),
    );
  await drop(1, 0.9, "application/x-pg-col", "type");
  await drop(GAP, 0.1, "application/x-pv-field", '{"path":"/ip/ttl"}');
  // A drop of plain text is not a column, so `seq` must not turn up in the list.
  await drop(3, 0.1, "text/plain", "seq");
  expect(await columns()).toBe("on,type,n,port,bytes,src,sport,dst,dport,f:/ip/ttl");
  await on.waitForSelector(".remove-column");
  expect(
    await on.$eval(".frames th:nth-child(10)", (heading) => heading.firstChild?.textContent),
  ).toBe("IPv4 › Time to live");
  expect(await texts(on, 10)).toBe("64,64");

  await on.focus(".frames th:nth-child(10)");
  // The first Alt+ArrowLeft takes the new column before `dport`. ArrowLeft then moves on to `dst`,
  // and the second Alt+ArrowLeft takes that one before `sport`.
  await press(on, "Alt+ArrowLeft", "ArrowLeft", "Alt+ArrowLeft");
  expect(await columns()).toBe("on,type,n,port,bytes,src,dst,sport,f:/ip/ttl,dport");
  // Two steps to the right lead from `dst` over `sport` to the added column, whose menu then
  // removes it.
  await press(on, "ArrowRight", "ArrowRight", "Enter", "ArrowDown", "Enter");
  expect(await columns()).toBe("on,type,n,port,bytes,src,dst,sport,dport");
});

it("a row goes before the one that it is dropped on, and in a box the pointer selects", async () => {
  const on = await list(5);
  const drag = async (from: string, to: string, share: number) => {
    // Both boxes are measured before the button goes down, as the table may change its look during
    // the drag.
    const [start, end] = await Promise.all(
      [from, to].map((each) => on.$eval(each, (box) => box.getBoundingClientRect().toJSON())),
    );
    await on.mouse.move(start.x + 20, start.y + 10);
    await on.mouse.down();
    const there = [end.x + end.width * share, end.y + 10] as const;
    await on.mouse.move(...there, { steps: 4 });
    await sleep(50); // a drag tells where it is now and then
    await on.mouse.move(...there);
    await on.mouse.up();
    await sleep(50);
  };
  // Row 0 is dropped on row 3 and lands before it, so 1000 stands between 1002 and 1003.
  await drag(cell(0, NUMBER), cell(3, NUMBER), 0.5);
  expect(await texts(on, SRC_PORT)).toBe("1001,1002,1000,1003,1004");

  await on.evaluate("state.change({ gapMode: 1, gap: 1e9 })");
  await on.click(cell(4, GAP));
  const box = `${line(1)} .gap`;
  await drag(box, box, 0.9);
  // The same movement inside a gap box has to select its text: the selection ends beyond the
  // fourth character, and the order of the rows stays as the first drag left it.
  expect(await on.$eval(box, (each) => (each as HTMLInputElement).selectionEnd)).toBeGreaterThan(4);
  expect(await texts(on, SRC_PORT)).toBe("1001,1002,1000,1003,1004");
});
