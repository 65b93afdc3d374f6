/** Frames made, edited and sent as the generator's user does it, judged on the simulated wire. */

import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ElementHandle } from "puppeteer-core";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { simPlug, simReset, simUnplug } from "../sim/control.ts";
import { saveSent, sentFrames } from "../sim/framefiles.ts";
import { pcapngWrite } from "../src/main/pktgen.ts";
import { keptList } from "./keptlist.ts";
import { fileDialog } from "./program/filedialog.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { tool } from "./program/tool.ts";
import { until } from "./until.ts";

let manager: Manager;

// The tests share this window and the generator's list, so each one starts from the frames that
// the one before left there.
beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit); // the generator's cables lead to the tap
  manager = await startManager({ args: ["--page=Packet Generator"] });
  await goTo(manager.page, "GEN", "Packet Generator");
});
afterAll(() => manager?.stop());

/** What of the kind holds the text, once it is in sight. */
async function find(selector: string, text: string): Promise<ElementHandle<Element>> {
  // The text may stand in the element itself or in something inside it, so both are looked for.
  const within = `${selector}::-p-text(${text}), ${selector} ::-p-text(${text})`;
  const found = await manager.page.waitForSelector(within, { visible: true });
  // From an inner match this climbs to the element of the wanted kind, for example from a label to
  // its button.
  return (await found?.evaluateHandle((each, kind) => each.closest(kind), selector)) as never;
}
const press = async (selector: string, text: string) => (await find(selector, text)).click();

/**
 * Control is held down around the key and released after it, or later typing would turn into
 * shortcuts.
 */
async function chord(key: "a" | "z"): Promise<void> {
  const { keyboard } = manager.page;
  await keyboard.down("Control");
  await keyboard.press(key);
  await keyboard.up("Control");
}

/** Sends so many frames, other than last time, and answers how tshark reads those that left. */
async function sent(count: number, ...fields: string[]): Promise<string[]> {
  const { page, home } = manager;
  // Three clicks select the old number, so that typing replaces it, and Tab then leaves the entry
  // so that it takes effect.
  await page.click(".sending .count", { count: 3 });
  await page.keyboard.type(String(count));
  await page.keyboard.press("Tab");
  await press("button", "Start Generator");
  const foot = () => page.$eval(".generator-status", (bar) => bar.textContent);
  // The status bar's parts are joined without a space, as in "Stopped6 frames sent". After an
  // equal count the old text would match at once, before anything was sent, which is why the count
  // has to change.
  await until(async () => (await foot())?.endsWith(`Stopped${count} frames sent`));
  const file = join(home, "sent.pcapng");
  saveSent("gen", 0, file);
  // Checksums are verified only when tshark is told to. Each status field then reads 1 for a good
  // one.
  const checks = ["eth.fcs:Always", "eth.check_fcs:TRUE", "ip.check_checksum:TRUE"];
  const options = [...checks, "udp.check_checksum:TRUE"].flatMap((check) => ["-o", check]);
  const told = execFileSync(
    "tshark",
    ["-r", file, ...options, "-T", "fields", ...fields.flatMap((field) => ["-e", field])],
    { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] },
  );
  return told.trim().split("\n");
}

it("sends a capture's frames to the nanosecond, and tells when the last is out", async () => {
  const { page, documents } = manager;
  const frames = [60, 64, 1518].map((length) => ({ data: new Uint8Array(length).fill(7) }));
  writeFileSync(join(documents, "three.pcapng"), pcapngWrite(frames));
  await press("button", "Load capture file…");
  const dialog = await fileDialog(page);
  await dialog.choose("three.pcapng");
  await dialog.confirm();
  await press("button", "Add as many as fit");
  await press("button", "OK");
  await find("span", "3 frame(s) loaded");
  // Each length grows by the 4 bytes of the frame check sequence: 60, 64 and 1518 become 64, 68
  // and 1522. The second round repeats the first 1376 ns later: 70 becomes 1446 and 140 becomes
  // 1516.
  expect(await sent(6, "frame.time_relative", "frame.len", "eth.fcs.status")).toEqual([
    "0.000000000\t64\t1",
    "0.000000070\t68\t1",
    "0.000000140\t1522\t1",
    "0.000001376\t64\t1",
    "0.000001446\t68\t1",
    "0.000001516\t1522\t1",
  ]);
});

it("edits all selected frames at once, and takes each edit back whole", async () => {
  const { page } = manager;
  // Opens the menu of a layer, hovers over each entry but the last to unfold its submenu, and
  // clicks the last. "Encapsulate", "VXLAN" hovers over the first and clicks the second.
  const menu = async (layer: string, ...path: string[]) => {
    await (await find(".packet-tree > .line", layer)).click({ button: "right" });
    for (const entry of path.slice(0, -1)) await (await find(".menu-item", entry)).hover();
    await press(".menu-item", path.at(-1) ?? "");
  };
  await press("button", "Clear");
  for (const count of [1, 2]) {
    await press("button", "Add packet");
    await page.waitForSelector(".ctxmenu input");
    await page.keyboard.type("DNS query (IPv4/UDP)");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    // The new row must be there before the next packet is added.
    await until(async () => (await page.$$(".frames tbody tr")).length === count);
  }
  // The list is kept as it was before the edits, to compare with after they are undone.
  const made = await keptList(page);
  await chord("a");
  await find(".packetview *", "2 frames");
  await page.evaluate("new Promise((done) => setTimeout(done))"); // the tree follows the bytes

  const ip = await find(".packet-tree > .line", "Internet Protocol");
  await (await ip.$(".unfold"))?.click();
  const address = await find(".packet-tree > .line", "Destination address");
  // A double click opens the value for editing, and what is typed replaces it.
  await (await address.$(".text"))?.click({ count: 2 });
  await page.keyboard.type("203.0.113.77");
  await page.keyboard.press("Enter");
  await find(".packet-tree > .line", "Destination address: 203.0.113.77");
  // Each edit is awaited in the tree before the next, because the next one looks for its layer
  // there.
  await menu("Ethernet II", "Insert header after", "VLAN tag (802.1Q)");
  await find(".packet-tree > .line", "802.1Q");
  await menu("Ethernet II", "Encapsulate", "VXLAN");
  await find(".packet-tree > .line", "VXLAN");

  const fields = ["vxlan.vni", "vlan.id", "ip.dst", "ip.checksum.status", "udp.checksum.status"];
  const frame = "200\t100\t203.0.113.20,203.0.113.77\t1,1\t1,1";
  expect(await sent(2, ...fields)).toEqual([frame, frame]);
  // One step back for each edit, newest first, though each changed two frames. The count typed for
  // sending is a step too.
  for (const _ of ["count", "tunnel", "tag", "address"]) await chord("z");
  expect(await keptList(page)).toEqual(made);
});

it("a saved list comes back, and is what the page sends though a script loaded another", async () => {
  const { page, documents, home } = manager;
  const sizes = () =>
    page.$$eval(".frames td:nth-child(4)", (cells) => cells.map((cell) => cell.textContent));
  const before = await sizes();
  await press("button", "Save config…");
  // The proposed name is accepted as it stands, and the list is loaded again from generator.json
  // below.
  await (await fileDialog(page)).confirm();
  await find("div", "Configuration saved.");
  // The list is cleared first, so that what appears later can come only from the file.
  await press("button", "Clear");
  await find("span", "No frames loaded");
  await press("button", "Load config…");
  const dialog = await fileDialog(page);
  await dialog.choose("generator.json");
  await dialog.confirm();
  await find("span", "2 frame(s) from generator.json");
  expect(await sizes()).toEqual(before);
  const config = join(documents, "generator.json");
  // The command-line tool reads the same file and finds two frames of 76 bytes, together 152.
  expect((await tool(`pktgen show --config ${config}`)).output).toMatch(
    /^2 frame\(s\), 152 bytes/m,
  );

  vi.stubEnv("HOME", home); // the user's other program
  const other = join(home, "other.json");
  // "55" repeated 100 times is a frame of 100 bytes, unlike those on the page.
  writeFileSync(other, JSON.stringify([{ hex: "55".repeat(100) }]));
  const unit = "-d 00:00:5e:00:53:20";
  expect(await tool(`pktgen load --file ${other} ${unit}`)).toMatchObject({ code: 0 });
  expect(await tool(`pktgen send --frames 2 ${unit}`)).toMatchObject({ code: 0 });
  expect(sentFrames("gen", 0).map(({ bytes }) => bytes.length)).toEqual([100, 100]);
  // The unit now holds the other program's frame. The page must load its own list again before it
  // sends, or no DNS name would be found.
  expect(new Set(await sent(4, "dns.qry.name"))).toEqual(new Set(["www.kelvane.test"]));
});

it("a unit that was without power sends the list, not what its memory woke up with", async () => {
  simUnplug("gen");
  // Only the tap's tab is left once the Manager has noticed the loss. Plugged in sooner, the
  // generator might not count as having been away.
  await until(async () => (await manager.page.$$(".tab.unit")).length === 1);
  simPlug("gen");
  await goTo(manager.page, "Packet Generator");
  // The page still has its list, but the unit has lost its own, so the list must be loaded again
  // before sending.
  expect(new Set(await sent(6, "dns.qry.name"))).toEqual(new Set(["www.kelvane.test"]));
});
