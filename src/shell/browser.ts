/** The browser that shows the window: which one, and how it is started. */

import { type ChildProcess, spawn } from "node:child_process";
import {
  accessSync,
  constants,
  readFileSync,
  readlinkSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { homedir, hostname } from "node:os";
import { basename, delimiter, join } from "node:path";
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

/** Parts of an address line that our windows don't have: each would be a page of its own beside ours. */
const ADDRESS_LINE = ["WebUIOmniboxPopup", "WebUIOmniboxAimPopup"];
const UNUSED = ["Translate", "MediaRouter", "OptimizationHints", "AutofillServerCommunication"];
/** A process for each site: the window has but one, and would wait for a second process. */
const SITES = ["SitePerProcess"];

/** The browser would otherwise call home, offer to be the default one, or slow a covered window. */
export const QUIET: readonly string[] = [
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-client-side-phishing-detection",
  "--disable-search-engine-choice-screen",
  `--disable-features=${[...UNUSED, ...ADDRESS_LINE, ...SITES].join()}`,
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

/** Whether one is named or installed. */
export const hasBrowser = () => Boolean(process.env[SETTING]) || candidates().some(runs);

export function findBrowser(): string {
  const named = process.env[SETTING];
  const found = (named ? onPath(named) : candidates()).find(runs);
  if (found) return found;
  throw new Error(
    named
      ? `${SETTING} names ${named}, which is no program that runs here.`
      : `No browser for the window: install Chromium, Google Chrome or Microsoft Edge, or name one in ${SETTING}.`,
  );
}

function candidates(): string[] {
  if (process.platform === "darwin") return MAC.map((path) => join("/Applications", path));
  if (process.platform === "win32") {
    const roots = ["ProgramFiles", "ProgramFiles(x86)", "LocalAppData"];
    return roots.flatMap((root) => WINDOWS.map((path) => join(process.env[root] ?? "", path)));
  }
  return PROGRAMS.flatMap(onPath);
}

/** Where the system looks for a program; one named with its folder is only there. */
function onPath(program: string): string[] {
  if (basename(program) !== program) return [program];
  return (process.env.PATH ?? "").split(delimiter).map((folder) => join(folder, program));
}

function runs(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

const SNAP = /\/snap\/bin\/([\w-]+)/;
/** The script that starts a snap is short, a browser is not. */
const LONGEST_SCRIPT = 10_000;

/**
 * The folder, or where the browser can have one like it: a snap may write into no hidden folder and
 * has a temporary folder that nobody else sees.
 */
export function browserFolder(folder: string): string {
  const browser = findBrowser();
  const script = statSync(browser).size < LONGEST_SCRIPT ? readFileSync(browser, "latin1") : "";
  const snap = (SNAP.exec(browser) ?? SNAP.exec(script))?.[1];
  return snap ? join(homedir(), "snap", snap, "common", basename(folder)) : folder;
}

/** File systems that other computers may have, too: NFS, SMB and CIFS, 9P, FUSE. */
const SHARED = new Set([0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x65735546]);

/**
 * The browser takes a profile whose lock names another computer for one that is in use there. Mostly
 * it is this computer under its former name, and the lock a killed browser's. Two browsers on one
 * profile would damage it, so whoever calls this is the only one on this computer.
 */
function freeProfile(profile: string): void {
  const lock = join(profile, "SingletonLock");
  try {
    const holder = readlinkSync(lock).replace(/-\d+$/, "");
    if (holder !== hostname() && !SHARED.has(statfsSync(profile).type)) rmSync(lock);
  } catch {
    // there is none
  }
}

/** How each browser ended, once nothing of it runs any more. */
const ends = new WeakMap<Browser, Promise<string>>();

export async function launchBrowser(profile: string, args: readonly string[]): Promise<Browser> {
  freeProfile(profile);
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
  // One that still starts, or asks something first, would outlive this process.
  const kill = () => child.kill();
  process.on("exit", kill);
  const end = new Promise<string>((resolve) => {
    child.on("close", (code, signal) => {
      process.off("exit", kill);
      resolve(signal ? `signal ${signal}` : `code ${code}`);
    });
  });
  const failed = earlyEnd(child);
  // The library loads while the browser starts; both take their time.
  const { connect } = await import("puppeteer-core");
  try {
    const connected = connect({ transport: pipeTo(child), defaultViewport: null });
    // One that ended while the library loaded never answers.
    const browser = await Promise.race([connected, failed]);
    ends.set(browser, end);
    return browser;
  } catch {
    child.kill();
    return failed;
  }
}

/** Completes when nothing of it runs any more: it writes into its profile to the last. */
export async function endBrowser(browser: Browser): Promise<void> {
  await browser.close();
  await endOf(browser);
}

export async function endOf(browser: Browser): Promise<string> {
  return (await ends.get(browser)) ?? "";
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
      reject(new Error(`The window's browser did not start: ${reasonIn(complaint)}`));
    });
  });
  failed.catch(() => {}); // Later on its end is the window's.
  return failed;
}

/** The browser's own words for what went wrong, or those of the script that should have started it. */
function reasonIn(complaint: string): string {
  // It complains of a missing message bus at every start, also at one that succeeds.
  const own = /(?:ERROR|FATAL):(?!\S*bus\.cc)\S*\] (.*)/.exec(complaint)?.[1];
  const others = complaint.split("\n").filter((line) => /^[^\s[]/.test(line));
  return own ?? (others.join(" ") || "it gave no reason");
}

/** Messages travel as text with a zero byte after each. */
function pipeTo(child: ChildProcess): ConnectionTransport {
  const [, , , output, input] = child.stdio as [null, null, Readable, Writable, Readable];
  const transport: ConnectionTransport = {
    send: (message) => output.write(`${message}\0`),
    // It was told to end by then; without its line it would stop on the spot and leave files behind.
    close() {},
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
