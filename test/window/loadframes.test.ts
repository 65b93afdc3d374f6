/** Lists for the generator as its user puts them together: from captures, sets and files. */

import type { KeyInput } from "puppeteer-core";
import { afterAll, afterEach, expect, it } from "vitest";
import type { BridgeFrame, FrameSet } from "../../src/core/shared/bridge.ts";
import { keptList } from "../keptlist.ts";
import { type Answers, closeBrowser, openWindow, type TestWindow } from "./harness.ts";
import { listing, unit } from "./units.ts";

/**
 * Holds the window of the running test. open() replaces it and the hook below checks and closes
 * it, so a test has to call open() before it touches the page.
 */
let w: TestWindow;

// Complaints are looked at before the window goes, so a test whose own checks all pass still fails
// if the window complained.
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * The size is that of the decoded data, not of the base64 text: 60 gives 60 bytes in 80
 * characters.
 */
const frame = (size: number, iface = 0, tsNs = "0"): BridgeFrame => ({
  ...{ data: btoa("x".repeat(size)), preamble: 0 },
  ...{ iface, tsNs },
});
const capture = (...frames: BridgeFrame[]) => ({ name: "a.pcap", skipped: 0, ifaces: 2, frames });

const generator = unit(0, { fpgaKind: "generator", fpga: 490 });
/**
 * Built from the unit's own MAC, so that the page finds the stored rows as those of this very
 * generator.
 */
const KEY = `pg10:${generator.mac}:0`;

/** The generator's page, with rows of these sizes from an earlier run. */
async function open(answers: Answers, ...sizes: number[]): Promise<void> {
  const frames = sizes.map((size) => frame(size));
  // The rows are handed over with the window, before the unit is announced, so they are there when
  // its page looks for them. A test's own answers come last and can replace pktgenLoad.
  w = await openWindow({
    query: "page=packetgenerator",
    width: 980,
    answers: { pktgenLoad: () => true, ...answers },
    stored: { [KEY]: JSON.stringify({ frames }) },
  });
  await w.push("onDevices", listing(generator));
}

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    // "Alt+ArrowUp" becomes Alt, held down, and ArrowUp, pressed once. The held keys are let go
    // afterwards, or they would change the keys that follow.
    const held = key.split("+") as KeyInput[];
    const last = held.pop() as KeyInput;
    for (const each of held) await w.page.keyboard.down(each);
    await w.page.keyboard.press(last);
    for (const each of held) await w.page.keyboard.up(each);
  }
}

const click = async (label: string) => {
  const button = await w.page.waitForSelector(`button::-p-text(${label})`, { visible: true });
  await button?.click();
};
/**
 * Cells are joined by commas, which the numbers may contain as well: "9,000,70" is two frames, of
 * 9,000 and 70 bytes.
 */
const column = (selector: string) =>
  w.page.$$eval(selector, (cells) => cells.map(({ textContent }) => textContent).join());
const chosen = () => column(".picker .frames td:nth-child(3)");
const sizes = () => column(".packetgen .frames td:nth-child(4)");
const route = () => w.page.$eval(".sending label:last-of-type select", (list) => list.value);

it("frames are picked, put in order and given their ports without a mouse", async () => {
  const frames = [100, 200, 300, 400].map((size) => frame(size));
  await open({ pktgenOpenCapture: () => capture(...frames) }, 60);
  await click("Load capture file…");
  await w.page.waitForSelector(".picker");
  // Enter adds the 100 from the list itself. The Shift step then marks 200 and 300 together, which
  // the button behind the next Tab adds after the 60 from the earlier run.
  await press("ArrowDown", "Enter", "ArrowDown", "Shift+ArrowDown", "Tab", "Enter");
  expect(await chosen()).toBe("60,100,200,300");
  // Delete takes the 60 out, the arrow goes on to the 200, and Alt+ArrowUp lifts that above the
  // 100.
  await press("Tab", "Tab", "Delete", "ArrowDown", "Alt+ArrowUp");
  expect(await chosen()).toBe("200,100,300");
  // The number of Tabs follows the controls of the dialog, so one more control that takes the
  // focus shifts where "b" and Enter land.
  await press("Tab", "b", "Tab", "Tab", "Tab", "Tab", "Enter");
  await w.page.waitForSelector("::-p-text(3 frame(s) loaded)");
  expect([await sizes(), await route()]).toEqual(["200,100,300", "4"]);
});

it("a capture of both ports brings them along, and a list without room is not taken", async () => {
  const frames = [frame(9000, 0), frame(9000, 1), frame(70, 1)];
  await open({ pktgenOpenCapture: () => ({ ...capture(...frames), skipped: 2 }) });
  await click("Load capture file…");
  await w.page.waitForSelector(".picker .long tr");
  // Control+a marks the rows of the list that has the focus, so the focus comes first.
  await w.page.focus(".picker .long");
  await press("Control+a");
  await click("Add selected");
  const isOff = () =>
    w.page.$eval(
      ".dialog button:last-child:is(.primary)",
      (ok) => (ok as HTMLButtonElement).disabled,
    );
  // The 70-byte frame counts as 72 here: 9,000 + 9,000 + 72 = 18,072. A frame can thus need more
  // room than it has bytes.
  expect([await column(".picker .bad"), await isOff()]).toEqual([
    ...["3 frames · 18,072 / 16,384 bytes", true],
  ]);
  // An empty list is no error to be told, yet it cannot be confirmed either.
  await click("Clear list");
  expect([await column(".picker .bad"), await isOff()]).toEqual(["", true]);
  // Filling goes on past a frame that does not fit: after the first 9,000 the second would make
  // 18,000 of 16,384, but the 70 still finds room.
  await click("Add as many as fit");
  await click("OK");
  // The 2 skipped are those the capture reported itself. The frame that found no room is not among
  // them.
  await w.page.waitForSelector("::-p-text(2 frame(s) loaded (2 skipped))");
  expect([await sizes(), await route()]).toEqual(["9,000,70", "4"]);
});

it("a capture of an SFP unit, which numbers its ports from 2 on, brings them along, too", async () => {
  const frames = [frame(100, 2), frame(200, 3), frame(300, 3)];
  await open({ pktgenOpenCapture: () => ({ ...capture(...frames), ifaces: 8 }) });
  await click("Load capture file…");
  await click("Add as many as fit");
  await click("OK");
  await w.page.waitForSelector("::-p-text(3 frame(s) loaded)");
  // The port is counted from the first one of the unit: interfaces 2, 3 and 3 become ports 0, 1
  // and 1.
  const ports = await w.page.$$eval(".packetgen .frames td select", (all) =>
    all.map((choice) => (choice as HTMLSelectElement).value).join(),
  );
  expect([ports, await route()]).toEqual(["0,1,1", "4"]);
});

it("a frame that was added twice is two rows, edited each by itself", async () => {
  await open({ pktgenOpenCapture: () => capture(frame(60)) });
  await click("Load capture file…");
  await click("Add as many as fit");
  await click("Add as many as fit");
  await click("OK");
  await w.page.waitForSelector("::-p-text(2 frame(s) loaded)");
  await w.page.click(".packetgen .frames tbody td:nth-child(2)");
  await w.page.waitForSelector(".dump-lines > div");
  await w.page.focus(".dump");
  // The frame consists of the byte 0x78 throughout, so an "a" changes it at whatever digit it is
  // typed.
  await press("ArrowDown", "a");
  const [first, second] = await keptList(w.page);
  // If both rows shared one frame object, the edit would show in the second as well.
  expect([first?.data === frame(60).data, second?.data]).toEqual([false, frame(60).data]);
});

it("a conversation replays at its own pace, with the silence that ends its cycle", async () => {
  const set = { id: "call", name: "Call", why: "for a test", bytes: 200, wire: [100, 100] };
  const sets: FrameSet[] = [{ ...set, kind: "protocol", frames: 2, spanNs: 64_000 }];
  const { data } = frame(60);
  const mods = { srcMode: 3, dstMode: 0, sportMode: 0, dportMode: 0 };
  const pktgenFrameSet = () => [
    { data, tsNs: "0", mods },
    { data, tsNs: "6400", mods: null },
  ];
  // The 200-byte row is there to be replaced: two rows are left after loading, not three.
  await open({ pktgenFrameSets: () => sets, pktgenFrameSet }, 200);
  await click("Prepared frames…");
  await w.answered();
  expect(await column(".dialog .setting .muted")).toBe("2 frames, 200 B · 64 µs");
  await click("Load all");
  await w.page.waitForSelector("::-p-text(2 frame(s) loaded)");
  // A word lasts 6.4 ns. From 0 to 6,400 ns are 1,000 words, less 10 makes 990. The last frame
  // waits for the end of the 64,000 ns: 57,600 ns are 9,000 words, less 10 makes 8,990. Modes that
  // are null are kept as 0.
  const rows = await keptList(w.page);
  // 10 of the words are the frame's own
  expect(rows.map(({ gapWords, srcMode }) => [gapWords, srcMode])).toEqual([
    [990, 3],
    [8990, 0],
  ]);
});

it("what keeps a file from being read or written is told", async () => {
  const refusal = { error: "Not a capture file" };
  const pktgenSaveConfig = () => ({ error: "ENOSPC: no space left on device" });
  await open({ pktgenOpenCapture: () => refusal, pktgenSaveConfig }, 60);
  await click("Load capture file…");
  await w.page.waitForSelector(".bad::-p-text(Not a capture file)");
  await click("Save config…");
  await w.page.waitForSelector(".bad::-p-text(was not saved: ENOSPC: no space left on device)");
  // No configuration is provided here. Pressing the button must take the earlier message away and
  // leave the list as it was.
  await click("Load config…");
  await w.page.waitForFunction(() => !document.querySelector(".subtitle.bad")?.textContent);
  expect(await sizes()).toBe("60");
});

it("a list that was put together for a unit that is gone by then is no silent loss", async () => {
  await open({ pktgenOpenCapture: () => capture(frame(100)) }, 60);
  await click("Load capture file…");
  await click("Add as many as fit");
  // An empty listing unplugs the unit while the picker is still open, so the OK below belongs to a
  // page that has been replaced.
  await w.push("onDevices", listing());
  await w.push("onDevices", listing(generator)); // back, with a page of its own
  await click("OK");
  await w.page.waitForSelector("::-p-text(the unit was unplugged meanwhile)", { visible: true });
  // Nothing may be sent to the unit that came back, and its stored list still has the one row from
  // before.
  expect(w.calls.map(({ method }) => method)).not.toContain("pktgenLoad");
  expect(await keptList(w.page)).toHaveLength(1);
});
