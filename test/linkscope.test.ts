/** Scans of the Link Scope beside captures, and what is left of one when its programs die. */

import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { simGet, simPlug, simReset, simSet } from "../sim/control.ts";
import { playCapture, readPcapng } from "../sim/framefiles.ts";
import { handleOf } from "../sim/testing.ts";
import type { Event } from "../src/core/shared/reading.ts";
import { handleForMacSync } from "../src/main/capture.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

/**
 * Drives the whole Manager against a simulated tap and scans port A while the link, a capture or
 * the program itself is disturbed. Each build gets one Manager, and its tests run on it in order:
 * the first uses up the one scan that drops the link, so the later ones can scan beside traffic.
 * What they expect is read from the page, from the simulator's state, from the capture files and
 * from the program's log. The last test kills the program and puts another one into the shared
 * variable, which afterAll then stops.
 */
let manager: Manager;

/**
 * Replaces the shared manager, so whoever still needs the old one has to keep it first. Passing a
 * home lets the new program start on what an earlier one left there.
 */
async function open(page: string, home?: string): Promise<void> {
  manager = await startManager({ args: [`--page=${page}`, "--device=Heron+"], home });
}

/** The Link Scope of a unit that nobody sends anything to. */
async function start(fpga: number): Promise<void> {
  simReset();
  simSet("tap", "fpga", fpga);
  simSet("*", "speed", 4); // of sweeps
  // Without traffic, the frames that play() sends can be counted exactly.
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "none");
  for (const unit of ["tap", "gen"]) simPlug(unit); // its cables lead there
  // The Manager starts only once the tap can be found as a capture interface by its MAC.
  await until(() => handleForMacSync(simGet("tap", "mac")) !== null);
  await open("Capture");
  const split = 'input[aria-label="Split the capture into files"]';
  await (await manager.page.waitForSelector(split))?.click();
  await goTo(manager.page, "Link Scope");
}

const text = (selector: string) => manager.page.$eval(selector, (found) => found.textContent);

const click = async (label: string) => {
  // The selector matches enabled buttons alone, so a click waits for a button that is still
  // disabled.
  const button = await manager.page.waitForSelector(`.linkscope button:enabled::-p-text(${label})`);
  await button?.click();
};

/** Scans port A to its end. */
async function scan(): Promise<void> {
  await click("Quick scan");
  // The primary button has its first label back when the scan is over, whether it went well or
  // failed.
  await until(async () => (await text(".scope-controls .primary")) === "Quick scan", 30_000);
}

/** The rates that port A ran at during a scan: one that drops the link changes them on the way. */
async function ratesOfScan(): Promise<string[]> {
  // Notes the rate at the start and then changes alone, looked at every 20 ms: a dropped link
  // gives 10g, 1g, 10g, an untouched one a single 10g.
  const rates = [simGet("tap", "rate.a")];
  const look = setInterval(() => {
    const rate = simGet("tap", "rate.a");
    if (rate !== rates.at(-1)) rates.push(rate);
  }, 20);
  // Stops the polling even when the scan times out.
  await scan().finally(() => clearInterval(look));
  return rates;
}

const status = () => text(".linkscope [role=status]");

/** A corner of port A's picture, which is full of errors in any eye. */
const corner = () =>
  manager.page.$eval(".linkscope .eye", (canvas) => {
    const pixel = (canvas as HTMLCanvasElement).getContext("2d")?.getImageData(9, 9, 1, 1);
    return [...(pixel?.data ?? [])];
  });

/**
 * 100,000 frames in 3000 ms make about 33,333 a second, the rate handed to playCapture.
 */
const COUNT = 100_000;
const PLAYED_MS = 3000;

/** Numbered frames. */
function play(): void {
  // A little-endian pcap header with link type 1, Ethernet; the fields not written stay 0.
  const head = Buffer.alloc(24);
  head.writeUInt32LE(0xa1b2_c3d4, 0);
  head.writeUInt32LE(1, 20);
  const records = Array.from({ length: COUNT }, (_, number) => {
    const record = Buffer.alloc(16 + 60);
    // Both lengths, captured and original, are 60. The frame begins after the 16 bytes of the
    // record header, so its type stands at 16 + 12 and its number right behind it.
    record.writeUInt32LE(60, 8);
    record.writeUInt32LE(60, 12);
    record.writeUInt16BE(0x88b6, 16 + 12);
    record.writeUInt32BE(number, 16 + 14);
    return record;
  });
  const file = join(manager.home, "frames.pcap");
  writeFileSync(file, Buffer.concat([head, ...records]));
  playCapture("tap", 0, file, (COUNT / PLAYED_MS) * 1000, false);
}

/** How often each played frame is in the capture, and how many of the unit's own are. */
function captured(): { readonly times: number[]; readonly own: number } {
  const frames = readdirSync(manager.documents)
    .filter((name) => name.endsWith(".pcapng"))
    .flatMap((name) => readPcapng(readFileSync(join(manager.documents, name))));
  // Indexed by frame number: 1 is a frame kept once, 0 a lost one, 2 a doubled one.
  const times = new Array<number>(COUNT).fill(0);
  let own = 0;
  for (const { bytes } of frames) {
    const type = bytes.readUInt16BE(12);
    const number = bytes.readUInt32BE(14);
    if (type === 0x88b6) times[number] = (times[number] ?? 0) + 1;
    if (type === 0x88b5) own++;
  }
  return { times, own };
}

/**
 * The label is the one that the button shows after the click, so "Stop Capture" starts a capture.
 */
const toggleCapture = async (label: string) => {
  await manager.page.click(".capture-button");
  await until(async () => (await text(".capture-button")) === label);
};

const linkEvents = async () => {
  const id = handleOf("tap"); // not always the first, while the last host is still ending
  const events = (await manager.page.evaluate(`kelvane.logAll(${id})`)) as Event[];
  return events.filter(({ source, message }) => source === "Port A" && /link/i.test(message));
};

/** Its bar has moved, so that a sweep is out. */
const isSweeping = () =>
  manager.page.$eval(".linkscope progress", (bar) => (bar as HTMLProgressElement).value > 1);

/** Kills processes that the Manager started, by a part of their command line. */
function kill(name: string): void {
  // Looks at direct children of the Manager alone. pgrep fails when nothing matches, which makes
  // this throw instead of going on with nothing killed.
  const found = execFileSync("pgrep", ["-P", String(manager.pid), "-f", name], {
    encoding: "utf8",
  });
  for (const id of found.trim().split("\n")) process.kill(Number(id), "SIGKILL");
}

/**
 * What the next program logs when it finds a unit left in mid-sweep; the table below tells which
 * lines a build brings.
 */
const HELD = /was left with its equalisers held - released/;
const SILENCED = /was left with its capture branches silenced - cleared/;

// Build 490 scans beside a capture and leaves the status empty, while 460 refuses. After a kill,
// 460 has one more thing to clear.
describe.each([
  { fpga: 490, besideCapture: /^$/, clearedLater: [HELD] },
  {
    fpga: 460,
    besideCapture: /^scan failed: memory capture refused/,
    clearedLater: [HELD, SILENCED],
  },
])("build $fpga", ({ fpga, besideCapture, clearedLater }) => {
  beforeAll(() => start(fpga));
  afterAll(() => manager?.stop());

  it("drops the link for the first scan alone", async ({ task }) => {
    if (task.result?.retryCount) {
      // Only a unit just started has a first scan.
      await manager.stop();
      await start(fpga);
    }
    // A count of 0 becomes null, so the wait goes on until the link's first event is logged.
    // Events from this index on belong to the scan.
    const before = await until(async () => (await linkEvents()).length || null); // read once
    expect(await ratesOfScan()).toEqual(["10g", "1g", "10g"]);
    expect(await text(".linkscope .card")).toMatch(/Excellent.*53 % UI.*39 %/);
    const dropped = await linkEvents();
    expect(dropped.slice(before).map(({ message }) => message)).toEqual(["Link down", "Link up"]);
    expect(await ratesOfScan()).toEqual(["10g"]);
    await sleep(1500); // a reading later
    expect(await linkEvents()).toEqual(dropped);
  });

  it("a capture keeps each of its frames beside a scan", async () => {
    // Kept for comparison: the picture has to look the same afterwards, whether the scan beside
    // the capture ran or was refused.
    const drawn = await corner();
    await toggleCapture("Stop Capture");
    play();
    // The clock starts with the playing and is awaited after the scan, so both overlap and the
    // capture stops no sooner than 500 ms after the last frame is due.
    const played = sleep(PLAYED_MS + 500);
    await sleep(500);
    await scan();
    expect(await status()).toMatch(besideCapture);
    expect(await corner()).toEqual(drawn);
    await played;
    await toggleCapture("Start Capture");
    const { times, own } = captured();
    expect(times.filter((count) => count !== 1).length).toBe(0);
    expect(own).toBe(0);
  });

  it("goes on while a change of language builds the page anew, whose Stop ends it", async () => {
    const { page } = manager;
    await click("Deep scan");
    await until(isSweeping);
    const old = await page.$(".linkscope");
    // The event alone is enough, with the language left as it is: the page is built anew, as the
    // detached old root shows, and the new one has to show the sweep still going.
    await page.$eval("select:has([value=en])", (list) => list.dispatchEvent(new Event("change")));
    expect(await old?.evaluate((root) => root.isConnected)).toBe(false);
    expect(await isSweeping()).toBe(true);
    await click("Stop");
    expect(await status()).toBe("");
    expect(await text(".scope-progress .result")).toBe("");
  });

  it("a device host that dies ends the scan, and a later one goes well", async () => {
    await click("Deep scan");
    await until(isSweeping);
    kill("devicehost");
    // An empty status counts as not yet, so the wait ends with the first message.
    expect(await until(async () => (await status()) || null, 30_000)).toMatch(
      /^scan failed: The device stopped answering/,
    );
    await until(async () => {
      await scan(); // as it was told: try again
      return (await status()) === "";
    }, 30_000);
  });

  it("a page that crashes in mid-sweep leaves a unit that captures", async () => {
    const { page } = manager;
    await click("Deep scan");
    await until(isSweeping);
    const session = await page.createCDPSession();
    // The crash may take the answer to this command with it, so its failure is ignored.
    session.send("Page.crash").catch(() => {});
    await manager.logged(/renderer gone/);
    // Asking a crashed page throws; null keeps the wait going until the page is back.
    await until(() => page.$(".capture-button").catch(() => null), 30_000);
    await until(async () => {
      // Looks before it clicks, since a click on a running capture would stop it.
      if ((await text(".capture-button")) === "Stop Capture") return true;
      await page.click(".capture-button");
      await sleep(2000); // a unit that is not given back yet refuses
      return false;
    }, 30_000);
    await toggleCapture("Start Capture");
    expect(simGet("tap", "reg.0139")).toBe("00");
    await goTo(page, "Link Scope");
  });

  it("a program killed in mid-sweep leaves nothing that the next one doesn't clear", async () => {
    // open() below puts the new program into manager, and the killed one is still needed for its
    // home and its stop().
    const killed = manager;
    await click("Deep scan");
    await until(isSweeping);
    kill("devicehost"); // else it gives the unit back by itself
    process.kill(killed.pid, "SIGKILL");
    await killed.ended;
    try {
      await open("Link Scope", killed.home);
      for (const cleared of clearedLater) await manager.logged(cleared);
      // The log tells what was cleared; the unit's own state has to agree that no capture is left
      // on.
      await until(() => JSON.parse(simGet("tap", "state")).capture.kind === 0);
    } finally {
      await killed.stop();
    }
  });
});
