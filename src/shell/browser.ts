/** The browser that shows the window: which one, and how it is started. */

import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import type { Browser } from "puppeteer-core";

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

export class BrowserMissing extends Error {
  constructor() {
    super(
      `No browser for the window: install Chromium, Google Chrome or Microsoft Edge, or name one in ${SETTING}.`,
    );
  }
}

export function findBrowser(): string {
  const named = process.env[SETTING];
  const found = named ? (runs(named) ? named : undefined) : candidates().find(runs);
  if (!found) throw new BrowserMissing();
  return found;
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

export async function launchBrowser(profile: string, args: readonly string[]): Promise<Browser> {
  const executablePath = findBrowser();
  // Loaded here, so that a start that only hands its command line over does not wait for it.
  const { launch } = await import("puppeteer-core");
  return launch({
    executablePath,
    pipe: true,
    defaultViewport: null,
    ignoreDefaultArgs: true,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      ...QUIET,
      // The browser refuses to run as root with its sandbox, and says so in the window.
      ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
      `--user-data-dir=${profile}`,
      "--remote-debugging-pipe",
      // Only who holds the pipe can load one: the zoom does.
      "--enable-unsafe-extension-debugging",
      ...args,
    ],
  });
}
