/** The browser that shows the window: which one, and how it is started. */

import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Browser, ConnectionTransport } from "puppeteer-core";

const SETTING = "KELVANE_BROWSER";

const PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "chrome",
  "microsoft-edge",
  "microsoft-edge-stable",
];

const MAC = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Chromium.app/Contents/MacOS/Chromium",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];

const WINDOWS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** The browser would otherwise call home, offer to be the default one, or slow a covered window. */
const QUIET = [
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-client-side-phishing-detection",
  "--disable-search-engine-choice-screen",
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication",
  "--no-first-run",
  "--no-default-browser-check",
  "--no-pings",
  "--password-store=basic",
  "--use-mock-keychain",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];

const LONGEST_COMPLAINT = 10_000;

export function findBrowser(): string {
  const named = process.env[SETTING];
  const found = named ? (runs(named) ? named : undefined) : candidates().find(runs);
  if (found) return found;
  throw new Error(
    `No browser for the window: install Chromium, Google Chrome or Microsoft Edge, or name one in ${SETTING}.`,
  );
}

function candidates(): string[] {
  if (process.platform === "darwin") return MAC.map((path) => join("/Applications", path));
  if (process.platform === "win32") {
    const roots = ["ProgramFiles", "ProgramFiles(x86)", "LocalAppData"];
    return roots.flatMap((root) => WINDOWS.map((path) => join(process.env[root] ?? "", path)));
  }
  const folders = (process.env.PATH ?? "").split(delimiter);
  return PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, program)));
}

function runs(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

const ends = new WeakMap<Browser, Promise<void>>();

export async function launchBrowser(profile: string, args: readonly string[]): Promise<Browser> {
  const child = spawn(
    findBrowser(),
    [
      ...QUIET,
      // The browser refuses to run as root with its sandbox, and says so in the window.
      ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
      `--user-data-dir=${profile}`,
      "--remote-debugging-pipe",
      // Only who holds the pipe can load one: the zoom does.
      "--enable-unsafe-extension-debugging",
      ...args,
    ],
    { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"] },
  );
  const failed = earlyEnd(child);
  // The library loads while the browser starts; both take their time.
  const { connect } = await import("puppeteer-core");
  try {
    const connected = connect({ transport: pipeTo(child), defaultViewport: null });
    // One that ended while the library loaded never answers.
    const browser = await Promise.race([connected, failed]);
    ends.set(
      browser,
      failed.catch(() => {}),
    );
    return browser;
  } catch {
    child.kill();
    return failed;
  }
}

/** Completes when nothing of it runs any more: it writes into its profile to the last. */
export async function endBrowser(browser: Browser): Promise<void> {
  await browser.close();
  await ends.get(browser);
}

/** Fails with the browser's own words when it ends before it can be spoken to. */
function earlyEnd(child: ChildProcess): Promise<never> {
  let complaint = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    complaint = (complaint + text).slice(-LONGEST_COMPLAINT);
  });
  const failed = new Promise<never>((_, reject) => {
    child.on("error", reject);
    child.on("close", () => {
      // It complains of a missing message bus at every start, also at one that succeeds.
      const reason = /ERROR:(?!\S*bus\.cc)\S*\] (.*)/.exec(complaint)?.[1] ?? "it gave no reason";
      reject(new Error(`The window's browser did not start: ${reason}`));
    });
  });
  failed.catch(() => {}); // Later on its end is the window's.
  return failed;
}

/** Messages travel as text with a zero byte after each. */
function pipeTo(child: ChildProcess): ConnectionTransport {
  const [, , , output, input] = child.stdio as [null, null, Readable, Writable, Readable];
  const transport: ConnectionTransport = {
    send: (message) => output.write(`${message}\0`),
    close: () => output.end(),
  };
  let pieces: string[] = [];
  input.setEncoding("utf8").on("data", (text: string) => {
    const [end = "", ...following] = text.split("\0");
    pieces.push(end);
    if (following.length === 0) return;
    const messages = [pieces.join(""), ...following];
    pieces = messages.splice(-1);
    // One at a time: what waits for a message must have run before the next one.
    for (const message of messages) setImmediate(() => transport.onmessage?.(message));
  });
  input.on("close", () => {
    // One that listens no more would keep its window, and its profile from the next one.
    child.kill();
    transport.onclose?.();
  });
  output.on("error", () => {}); // A browser that is gone closes the other pipe too.
  return transport;
}
