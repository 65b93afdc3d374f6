/*
 * Times what a user feels at the keyboard: from a keydown to the picture it leads to, in a packet
 * generator list of 255 frames that are all selected. openList stores the list, opens the window
 * and puts a probe into the page; press sends one key and reads that probe. The bench walks the
 * steps of WORK in order for seven rounds and fails if the slowest key of a step was over the
 * limit. The steps build on one another, and a round ends by restoring the list for the next.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { KeyInput, Page } from "puppeteer-core";
import { bench, expect } from "vitest";
import { udp } from "../../src/renderer/js/dissect/testing/frames.ts";
import { closeBrowser, openWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

const MOST_MS = 50;
const ROUNDS = 7;
const TABLE = ".frames";
const BYTES = ".dump";
const TREE = ".packet-tree";

/** What a user does who works on all frames at once: where, and with which keys. */
const WORK = [
  ["goes to the last", TABLE, "Control+End"],
  ["selects all but one", TABLE, "Shift+ArrowUp"],
  ["selects all", TABLE, "Shift+End"],
  ["goes to the first", TABLE, "Control+Home"],
  ["opens the menu of an address", TABLE, "Enter"],
  ["types another one", null, ..."10.1.1.1"],
  ["gives it to all", null, "Enter"],
  ["takes that back", TABLE, "Control+z"],
  ["does it again", TABLE, "Control+y"],
  ["copies all", TABLE, "Control+c"],
  ["goes to a byte", BYTES, "ArrowDown"],
  ["types it in all", BYTES, "a", "b"],
  ["inserts one in all", BYTES, "Insert"],
  ["takes it out of all", BYTES, "Delete"],
  ["unfolds a layer", TREE, "Home", "ArrowDown", "ArrowRight"],
  ["opens its last field", TREE, "End", "ArrowUp", "ArrowUp", "Enter"],
  ["types there", null, ..."10.1.1.2"],
  ["gives the field to all", null, "Enter"],
  ["folds the layer", TREE, "Home", "ArrowDown", "ArrowLeft"],
  ["deletes all", TABLE, "Delete"],
] as const;

async function openList(): Promise<Page> {
  const frame = (_: unknown, n: number) => ({
    data: Buffer.from(udp(53, new Uint8Array(18), 1000 + n)).toString("base64"),
  });
  const list = { frames: Array.from({ length: 255 }, frame) };
  const { page, push } = await openWindow({
    query: "page=packetgenerator",
    stored: { [`pg10:${unit(0).mac}:0`]: JSON.stringify(list) },
  });
  await push("onDevices", listing(unit(0, { fpgaKind: "generator", fpga: 490 })));
  await push("onSample", reading(0));
  await page.waitForSelector(`${TABLE} td`);
  // from the key to the picture that shows what it did
  await page.evaluate(() => {
    const taken: number[] = [];
    Object.assign(globalThis, { taken });
    // A message posted from an animation frame is handled as a task of its own after the callback,
    // so layout and painting that the key caused can be counted too, which a reading inside the
    // callback would miss.
    const drawn = new MessageChannel();
    let pressed = 0;
    drawn.port1.onmessage = () => taken.push(performance.now() - pressed);
    const note = ({ timeStamp }: KeyboardEvent) => {
      pressed = timeStamp;
      requestAnimationFrame(() => drawn.port2.postMessage(null));
    };
    addEventListener("keydown", note, true);
  });
  return page;
}

async function press(page: Page, keys: string): Promise<number> {
  const held = keys.split("+") as KeyInput[];
  const key = held.pop() as KeyInput;
  for (const each of held) await page.keyboard.down(each);
  await sleep(50);
  // Held modifiers fire keydown too and leave their own times; the pause above lets those arrive
  // before they are dropped. The array is emptied in place because the probe's closure holds that
  // very one.
  await page.evaluate("taken.length = 0");
  await page.keyboard.press(key);
  await sleep(150);
  const [ms = Number.NaN] = (await page.evaluate("taken")) as number[];
  for (const each of held) await page.keyboard.up(each);
  return ms;
}

bench(
  `with 255 frames selected, no key takes more than ${MOST_MS} ms`,
  async () => {
    const page = await openList();
    await page.focus(TABLE);
    await press(page, "Home");
    await press(page, "Control+a");
    const taken = WORK.map((): number[] => []);
    for (let round = 0; round < ROUNDS; round++) {
      for (const [at, [, where, ...keys]] of WORK.entries()) {
        if (where) await page.focus(where);
        for (const key of keys) taken[at]?.push(await press(page, key));
      }
      await press(page, "Control+z"); // all are back, and selected
    }
    await closeBrowser();
    const slow = WORK.filter(([does], at) => {
      const times = taken[at]?.sort((a, b) => a - b) ?? [];
      // Seven rounds of a one-key step give 7 times, and the middle one is at index 3; a step of
      // eight typed characters gives 56.
      const [usual = Number.NaN, most = Number.NaN] = [times[times.length >> 1], times.at(-1)];
      console.log(`${usual.toFixed(0)} ms, at most ${most.toFixed(0)} ms: ${does}`);
      // Written as a negation so that NaN, which press returns when no picture was noted, counts
      // as slow.
      return !(most <= MOST_MS);
    });
    expect(slow).toEqual([]);
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);
