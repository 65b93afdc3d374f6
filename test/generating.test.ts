/** Frames sent as the generator's user sends them: from a capture file, with the header's button. */

import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { saveSent, sentFrames } from "../sim/framefiles.ts";
import { pcapngWrite } from "../src/main/pktgen.ts";
import { fileDialog } from "./program/filedialog.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { tool } from "./program/tool.ts";
import { until } from "./until.ts";

let manager: Manager;

beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen"]) simPlug(unit); // the generator's cables lead to the tap
  manager = await startManager({ args: ["--page=Packet Generator"] });
  const tab = await manager.page.waitForSelector(".tab.unit::-p-text(GEN)");
  await tab?.click();
  const item = await manager.page.waitForSelector(".rail-item::-p-text(Packet Generator)");
  await item?.click();
});
afterAll(() => manager?.stop());

const text = (selector: string) => manager.page.$eval(selector, (found) => found.textContent);
const press = async (label: string) => {
  const button = await manager.page.waitForSelector(`button::-p-text(${label})`);
  await button?.click();
};

it("sends a capture's frames to the nanosecond, and tells when the last is out", async () => {
  const { page, documents, home } = manager;
  const frames = [60, 64, 1518].map((length) => ({ data: new Uint8Array(length).fill(7) }));
  writeFileSync(join(documents, "three.pcapng"), pcapngWrite(frames));
  await press("Load capture file…");
  const dialog = await fileDialog(page);
  await dialog.choose("three.pcapng");
  await dialog.confirm();
  await press("Add as many as fit");
  await press("OK");
  await page.waitForSelector("::-p-text(3 frame(s) loaded)");
  await page.type(".sending .count", "6");
  await page.keyboard.press("Tab");
  await press("Start Generator");
  await until(async () => (await text(".generator-status"))?.endsWith("Stopped6 frames sent"));

  const file = join(home, "sent.pcapng");
  saveSent("gen", 0, file);
  const fields = ["frame.time_relative", "frame.len", "eth.fcs.status"];
  const args = ["-r", file, "-o", "eth.fcs:Always", "-o", "eth.check_fcs:TRUE", "-T", "fields"];
  const told = execFileSync("tshark", [...args, ...fields.flatMap((field) => ["-e", field])], {
    encoding: "utf8",
  });
  const good = "1";
  expect(told.trim().split("\n")).toEqual([
    `0.000000000\t64\t${good}`,
    `0.000000070\t68\t${good}`,
    `0.000000140\t1522\t${good}`,
    `0.000001376\t64\t${good}`,
    `0.000001446\t68\t${good}`,
    `0.000001516\t1522\t${good}`,
  ]);
});

it("a saved list comes back, and is what the page sends though a script loaded another", async () => {
  const { page, documents, home } = manager;
  const sizes = () =>
    page.$$eval(".frames td:nth-child(4)", (cells) => cells.map((cell) => cell.textContent));
  const before = await sizes();
  await press("Save config…");
  await (await fileDialog(page)).confirm();
  await page.waitForSelector("::-p-text(Configuration saved.)");
  await press("Clear");
  await page.waitForSelector("::-p-text(No frames loaded)");
  await press("Load config…");
  const dialog = await fileDialog(page);
  await dialog.choose("generator.json");
  await dialog.confirm();
  await page.waitForSelector("::-p-text(3 frame(s) from generator.json)");
  expect(await sizes()).toEqual(before);
  const config = join(documents, "generator.json");
  expect((await tool(`pktgen show --config ${config}`)).output).toMatch(
    /^3 frame\(s\), 1642 bytes/m,
  );

  vi.stubEnv("HOME", home); // the user's other program
  const other = join(home, "other.json");
  writeFileSync(other, JSON.stringify([{ hex: "55".repeat(100) }]));
  const unit = "-d 00:00:5e:00:53:20";
  expect(await tool(`pktgen load --file ${other} ${unit}`)).toMatchObject({ code: 0 });
  expect(await tool(`pktgen send --frames 2 ${unit}`)).toMatchObject({ code: 0 });
  const sent = () => sentFrames("gen", 0).map(({ bytes }) => bytes.length);
  expect(sent()).toEqual([100, 100]);
  await press("Start Generator");
  const own: number[] = [];
  await until(() => own.push(...sent()) >= 6);
  expect(own).toEqual([60, 64, 1518, 60, 64, 1518]);
});
