/*
 * Runs the whole program against simulated units and looks at it from outside: through its page,
 * its child processes, its log and the files it leaves. One manager, started before all tests, is
 * shared by many of them, so order matters: the listeners that the reload test installs count the
 * readings for the later test of the device host, and the last test ends that manager. Tests that
 * need a fresh home, other arguments or another browser start a program of their own. Functions
 * given to evaluate run in the page and see nothing of this module.
 */
import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { simSet } from "../sim/library.ts";
import { appRoot } from "../src/core/basics/approot.ts";
import type { Bridge } from "../src/core/shared/bridge.ts";
import { findBrowser } from "../src/shell/browser.ts";
import { type Manager, runManager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

declare const kelvane: Bridge;

/** What the tests keep in the window. */
declare const window: {
  lists: number;
  samples: number;
  nudges: number;
  answer: unknown;
  innerWidth: number;
};

const units = process.env.KELVANE_SIM_DIR ?? "";
let manager: Manager;

beforeAll(async () => {
  manager = await startManager({ env: { KV_TIMING: "1" } });
});
afterAll(() => manager.stop());

/** The processes that the Manager started, with their names. */
function children(): { pid: number; name: string }[] {
  // The equals signs leave out the header line. The name is the command line's first word, which
  // fork sets through argv0.
  const lines = execFileSync("ps", ["-o", "pid=,args=", "--ppid", String(manager.pid)], {
    encoding: "utf8",
  }).trim();
  return lines.split("\n").map((line) => {
    const [pid, name = ""] = line.trim().split(/\s+/);
    return { pid: Number(pid), name };
  });
}
const hostPid = () => children().find(({ name }) => name === "kelvane-device-host")?.pid;

test("the page has the bridge, the units and nothing else of the system", async () => {
  // The pattern for leftovers asks for at least one character after kelvane, so the bridge itself
  // passes, but a port left on the global object, such as kelvanePort, would be listed.
  const seen = await manager.page.evaluate(async () => ({
    version: kelvane.appVersion,
    diagnostic: [kelvane.diagnosticPage, kelvane.diagEnabled],
    leftovers: Object.getOwnPropertyNames(globalThis).filter((name) => /^kelvane./.test(name)),
    features: await kelvane.featuresGet(0),
    bytes: (await kelvane.diagEepromRead(0, 0, 4)) instanceof Uint8Array,
    unknown: await kelvane.featuresGet(12345),
  }));
  expect(seen).toMatchObject({
    version: "1.0",
    diagnostic: [false, false],
    leftovers: [],
    features: { Slicing: expect.any(Number) },
    bytes: true,
    unknown: null,
  });
  // A browser resolves a plain ../ before it asks, but %2f stays in the path, so the first address
  // still carries a way out of the page's folder. The second has another origin. Both navigations
  // must be aborted, which makes goto reject.
  for (const url of ["https://window.invalid/..%2fmain.mjs", "https://example.com/"]) {
    await expect(manager.page.goto(url)).rejects.toThrow("ERR_ABORTED");
  }
  const location = readFileSync(join(manager.home, ".config/Ostevar/manager-path.txt"), "utf8");
  expect(location).toBe(`${process.execPath}\n${appRoot()}\n`);
});

test("the generator's ready-made frames come with their pace and what changes in them", async () => {
  const got = await manager.page.evaluate(async () => {
    const [udp] = (await kelvane.pktgenTemplate(0, "udp4")) ?? [];
    const all = await kelvane.pktgenTemplatesAll(0);
    return {
      sets: (await kelvane.pktgenFrameSets(0))?.map(({ id }) => id),
      storm: await kelvane.pktgenFrameSet(0, "tcpstorm"),
      link: await kelvane.pktgenFrameSet(0, "small"),
      names: (await kelvane.pktgenTemplates(0))?.map(({ id }) => id),
      rows: [udp, all?.find(({ id }) => id === "udp4")?.rows[0]],
      wrapped: await kelvane.pktgenWrap(0, "gre", udp?.data ?? ""),
      refused: [await kelvane.pktgenWrap(0, "none", ""), await kelvane.pktgenFrameSet(0, "none")],
    };
  });
  const bytes = (text = "") => Buffer.from(text, "base64");
  expect(got.sets).toEqual(expect.arrayContaining(["small", "tcpstorm"]));
  expect(got.storm?.[1]).toMatchObject({ tsNs: "500064", mods: { srcMode: 0, dstMode: 3 } });
  // A test frame names the unit that it is for.
  expect(bytes(got.link?.[0]?.data).readUIntBE(6, 6)).toBeGreaterThan(0);
  expect(got.names).toContain("udp4");
  expect(got.rows[0]).toEqual(got.rows[1]);
  // Wrapping puts 38 bytes in front and leaves the udp4 frame whole behind them.
  expect(bytes(got.wrapped ?? "").subarray(38)).toEqual(bytes(got.rows[0]?.data));
  expect(got.refused).toEqual([null, null]);
});

test("a page loaded again hears of the units at once, in spite of a faulty listener", async () => {
  // Runs in every later document of this page, not just the next one; the test of a replaced host
  // relies on window.samples from here. The faulty listener is added first, so lists are counted
  // only if its error does not stop the listener after it.
  await manager.page.evaluateOnNewDocument(() => {
    window.lists = 0;
    window.samples = 0;
    document.addEventListener("DOMContentLoaded", () => {
      kelvane.onDevices(() => {
        throw new Error("faulty");
      });
      kelvane.onDevices(() => {
        window.lists += 1;
      });
      kelvane.onSample(() => {
        window.samples += 1;
      });
    });
  });
  // A host that stands still sends no list of its own.
  const host = await until(hostPid);
  process.kill(host, "SIGSTOP");
  await manager.page.reload();
  await manager.page.waitForFunction("window.lists > 0", { timeout: 6000 });
  // Left stopped, the host would be taken for frozen and killed, as a later test shows.
  process.kill(host, "SIGCONT");
  await manager.logged(/\[renderer\] .*\[listener failed\] Error: faulty/);
});

test("a window led elsewhere comes back, with what it stored", async () => {
  const { page } = manager;
  await page.evaluate(() => localStorage.setItem("kept", "yes"));
  // The program navigates back as soon as it sees the strange address, which can interrupt this
  // goto. Its failure does not matter, since the next line waits for the origin.
  await page.goto("about:blank").catch(() => {});
  await page.waitForFunction("location.origin === 'https://window.invalid'");
  expect(await page.evaluate(() => localStorage.getItem("kept"))).toBe("yes");
});

test("a window that is minimised while it loads has its pages all the same", async () => {
  const { page } = manager;
  const session = await page.createCDPSession();
  const { windowId } = await session.send("Browser.getWindowForTarget");
  const become = (windowState: "minimized" | "normal") =>
    session.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  // a wait goes by the pictures otherwise, and there are none
  const shows = (sight: string) => page.waitForFunction(sight, { polling: 50 });
  await become("minimized");
  await shows("document.hidden");
  await page.reload();
  await shows("document.querySelector('.tab.unit')");
  await page.evaluate("document.querySelector('.tab.unit').click()");
  await shows("document.querySelector('.rail-item.active')");
  await become("normal");
  await shows("document.hasFocus()");
});

test("the zoom keys zoom by half levels, between their limits", async () => {
  const { page } = manager;
  // An unzoomed page is 1280 wide, and zooming in leaves it fewer pixels: at level 0.5 about 1168,
  // and 1280 / 1168 is close to 1.2 ** 0.5, or 1.095.
  const factor = async () => 1280 / (await page.evaluate(() => window.innerWidth));
  const press = async (key: "+" | "-" | "0", level: number, times = 1) => {
    await page.keyboard.down("Control");
    for (let count = 0; count < times; count += 1) await page.keyboard.press(key);
    await page.keyboard.up("Control");
    // Neighbouring levels lie closest at the lower end, 0.579 at -3 and 0.634 at -2.5, so a
    // tolerance of 0.02 still tells them apart while allowing for widths in whole pixels.
    await until(async () => Math.abs((await factor()) - 1.2 ** level) < 0.02);
  };
  // Before its first picture a page gets no keys. A keyboard's would zoom the browser, the test's are lost.
  await page.waitForFunction("performance.getEntriesByType('paint').length > 0");
  await press("+", 0.5);
  // Nine presses lead from 0.5 to 5, and the other three run against the limit. The single step
  // down then gives 4.5, which shows that the surplus was not stored up.
  await press("+", 5, 12);
  await press("-", 4.5);
  await press("0", 0);
  await press("-", -3, 9);
  await press("0", 0);
});

test("a second start ends at once and brings the window back; a capture on its line arrives once", async () => {
  const folder = join(manager.home, "elsewhere");
  execFileSync("mkdir", [folder]);
  const frame = Buffer.alloc(60, 1);
  const header = Buffer.from("d4c3b2a1020004000000000000000000ffff000001000000", "hex");
  const record = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 60, 0, 0, 0, 60, 0, 0, 0]);
  writeFileSync(join(folder, "one.pcap"), Buffer.concat([header, record, frame]));

  // A page without the application's code leaves the frames to the test.
  await manager.page.goto("https://window.invalid/styles/palette.css");
  await manager.page.evaluate(() => {
    window.nudges = 0;
    kelvane.onPktgenImport(() => {
      window.nudges += 1;
    });
  });
  const session = await manager.page.createCDPSession();
  const { windowId } = await session.send("Browser.getWindowForTarget");
  const bounds = { windowState: "minimized" } as const;
  // Minimised first, so that the wait for a normal state below shows the second start at work.
  await session.send("Browser.setWindowBounds", { windowId, bounds });
  const first = await manager.startAgain();
  expect(first).toMatchObject({ code: 0, output: "" });
  await until(async () => {
    const now = await session.send("Browser.getWindowBounds", { windowId });
    return now.bounds.windowState === "normal";
  });
  const second = await manager.startAgain(["--to-packet-view", "one.pcap"], folder);
  expect(second).toMatchObject({ code: 0, output: "" });
  // This start cannot be passed on to the open window, so it is refused with a message, though
  // still with code 0.
  const diagnostic = await manager.startAgain(["--diagnostic"]);
  expect(diagnostic).toMatchObject({
    code: 0,
    output: expect.stringMatching(/close the open one first/),
  });
  // Within a second on an idle machine; on a busy one, measured by what Node alone takes there.
  const startedAt = Date.now();
  execFileSync(process.execPath, ["-e", "0"]);
  const node = Date.now() - startedAt;
  // If Node takes 40 ms the limit is 1000 ms; if it takes 100 ms, 2000. The faster of the two
  // starts counts, so one slow run does not fail the test.
  expect(Math.min(first.ms, second.ms)).toBeLessThan(Math.max(1000, 20 * node));
  await manager.page.waitForFunction("window.nudges === 1");
  // Taking empties the store: the second call gets null, so no capture is imported twice.
  const taken = await manager.page.evaluate(async () => [
    await kelvane.pktgenTakeImport(),
    await kelvane.pktgenTakeImport(),
  ]);
  expect(taken).toMatchObject([
    { toPacketView: true, frames: [{ data: frame.toString("base64") }] },
    null,
  ]);
  await manager.page.goto("https://window.invalid/index.html");
});

test("a stopped device host is replaced, its calls answer null, readings resume", async () => {
  const stopped = await until(hostPid);
  process.kill(stopped, "SIGSTOP");
  const startedAt = Date.now();
  // The promise is not returned, as evaluate would then wait until the lost call is answered. The
  // text set first tells a call still pending from one answered with null.
  await manager.page.evaluate(() => {
    window.answer = "none yet";
    kelvane.featuresGet(0).then((answer) => {
      window.answer = answer;
    });
  });
  // For a moment there may be no host at all, which must not pass for a new one.
  await until(() => {
    const now = hostPid();
    return now !== undefined && now !== stopped;
  });
  expect(Date.now() - startedAt).toBeLessThan(15_000);
  expect(await manager.page.evaluate(() => window.answer)).toBeNull();
  await manager.logged(/\[device host frozen - killing for respawn\]/);
  await manager.logged(/\[\d+ call\(s\) lost with the host\]/);
  await manager.page.evaluate(() => {
    window.samples = 0;
  });
  await manager.page.waitForFunction("window.samples > 5", { timeout: 5000 });
});

test("a browser killed under the computer's former name keeps nobody out", async () => {
  const home = mkdtempSync(join(units, "renamed-"));
  const profile = join(home, ".config/Kelvane Manager/window");
  mkdirSync(profile, { recursive: true });
  mkdirSync(join(home, "tmp"));
  // Chromium locks a profile with a symbolic link whose target is the computer's name and a
  // process number. With another computer's name in it, the browser by itself would take the
  // profile for in use elsewhere.
  symlinkSync("oldname-4242", join(profile, "SingletonLock"));
  const renamed = await startManager({ home });
  await renamed.page.waitForSelector(".tabs");
  await renamed.stop();
});

test("what the window has stored is there without the browser's profile", async () => {
  const home = mkdtempSync(join(units, "kept-"));
  mkdirSync(join(home, "tmp"));
  const named = await startManager({ home });
  await (await named.page.waitForSelector(".tab.unit"))?.click();
  await (await named.page.waitForSelector(".device-name .icon-button"))?.click();
  await named.page.keyboard.type("Rack 4");
  await named.page.keyboard.press("Enter");
  await named.page.waitForSelector(".tab.unit::-p-text(Rack 4)");
  await named.stop();
  // its browser still writes for a moment
  await rm(join(home, ".config/Kelvane Manager/window"), { recursive: true, maxRetries: 10 });

  // The home is the same but the browser's folder is gone, so the name can only come from what the
  // program kept outside it.
  const next = await startManager({ home });
  await next.page.waitForSelector(".tab.unit::-p-text(Rack 4)");
  await next.stop();
});

test("the developer tools open beside the window, not in its place", async () => {
  const developed = await startManager({ args: ["--dev"] });
  const shown = () =>
    developed.page
      .browser()
      .targets()
      .filter((target) => target.type() === "page")
      .map((target) => target.url().split(":", 1)[0]);
  // Exactly two pages: tools put in the window's place would leave no https. The window begins
  // with a blank data: page, so the right pair may take a moment to appear.
  await until(() => shown().sort().join() === "devtools,https");
  await developed.stop();
});

test("without a browser one line says what to do", async () => {
  const home = join(manager.home, "bare");
  const env = { KELVANE_BROWSER: "", PATH: "/nowhere" };
  const { code, output } = await runManager(home, { cwd: "/", env });
  expect(code).toBe(1);
  // Without the m flag the pattern spans the whole output, so a second line would fail it.
  expect(output).toMatch(/^No browser for the window: install .* KELVANE_BROWSER\.\n$/);
  rmSync(home, { recursive: true, force: true });
});

/** Passes on what the browser is told, up to the question for its window's place. */
const dyingBrowser = () => `#!${process.execPath}
  import { spawn } from "node:child_process";
  import { createReadStream, createWriteStream } from "node:fs";
  const stdio = ["ignore", "ignore", "ignore", "pipe", "pipe"];
  const browser = spawn(${JSON.stringify(findBrowser())}, process.argv.slice(2), { stdio });
  browser.stdio[4].pipe(createWriteStream("", { fd: 4 }));
  createReadStream("", { fd: 3 }).on("data", (told) => {
    if (!told.includes("getWindowForTarget")) return browser.stdio[3].write(told);
    browser.kill("SIGKILL");
    process.exit(3);
  });`;

test("a browser that ends while its window opens is told of in one line", async () => {
  const home = mkdtempSync(join(units, "dying-"));
  mkdirSync(join(home, "tmp"));
  const browser = join(home, "browser.mjs");
  // Executable and .mjs, as it is started by its first line and uses import. Descriptors 3 and 4
  // are the browser's debugging pipe: commands come in by 3, answers go out by 4.
  writeFileSync(browser, dyingBrowser(), { mode: 0o755 });
  const { code, output } = await runManager(home, { env: { KELVANE_BROWSER: browser } });
  expect(code).toBe(1);
  const told = output.split("\n").filter((line) => !/^\[host/.test(line));
  const broke = "[window broke] its browser ended with code 3";
  // The code told is the 3 of dyingBrowser's process.exit. The program tries once more after the
  // first browser, hence the line twice, and then gives up. The empty text follows the last line
  // break.
  expect(told).toEqual([
    expect.stringMatching(/^\[manager .* started\]$/),
    broke,
    broke,
    expect.stringMatching(/browser ended twice within a minute/),
    "",
  ]);
});

test("--kelvane-cmd is the command-line tool, beside an open window", async () => {
  const { code, output } = await manager.startAgain(["--kelvane-cmd", "list"]);
  expect({ code, output }).toEqual({ code: 0, output: expect.stringContaining("Kelvane") });
  expect(readdirSync(manager.home)).not.toContain("manager.log");
});

test("a window closed during a firmware write: a later start brings it back, else the write ends", async () => {
  const image = join(appRoot(), "firmware/bitstream-0496-capture.bit");
  simSet("*", "speed", 3);
  await manager.page.evaluate(async (file) => {
    // Listens before the write is asked for, so that the first list with a unit updating is not
    // missed. The page is closed only after that, in the midst of the write.
    const updating = new Promise<void>((resolve) => {
      kelvane.onDevices(({ devices }) => {
        if (devices.some((unit) => unit.updating)) resolve();
      });
    });
    if (await kelvane.fwStart(0, file, 2)) await updating;
  }, image);
  await manager.page.close();
  await manager.logged(/quitting when it ends/);
  expect(await manager.startAgain()).toMatchObject({ code: 0 });

  const page = await manager.reattach();
  await page.close();
  // No window is left, so the program ends by itself once the write is done; only then are the
  // files read.
  expect((await manager.ended).code).toBe(0);
  const flashes = readdirSync(units).filter((name) => name.endsWith(".hw"));
  const written = flashes.map((name) => readFileSync(join(units, name)));
  // The write went to one unit, so one matching file is enough, but it must equal the image byte
  // for byte.
  expect(written.some((flash) => flash.equals(readFileSync(image)))).toBe(true);
});
