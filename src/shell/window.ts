/** One window: a browser of its own that shows one page and nothing else. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, CDPSession, Protocol, Target } from "puppeteer-core";
import { appRoot } from "../core/basics/approot.ts";
import { atMostEvery } from "../core/shared/atmostevery.ts";
import { watchBounds } from "./bounds.ts";
import { openBridge, spell } from "./bridge.ts";
import { endOf, launchBrowser } from "./browser.ts";
import type { FileDialogs } from "./dialogs.ts";
import { createLongLists } from "./longlists.ts";
import { ORIGIN } from "./page/messages.ts";
import { servePageFiles } from "./pagefiles.ts";
import type { ShellWindow, WindowOptions } from "./shell.ts";
import { addressOf } from "./taskbar.ts";
import type { BrowserTheme } from "./theme.ts";
import { createZoom, type ZoomKey } from "./zoom.ts";

const PAGE_PORT = "kelvanePort";
const DESK_PORT = "kelvaneDesk";

/** The page may copy, and learn about the displays. */
const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "windowManagement",
];

export interface WindowSurroundings {
  /** The window's class, by which the desktop knows it from the browser's other windows. */
  readonly name: string;
  /** For what the browser keeps between runs. */
  readonly dataFolder: string;
  readonly theme: BrowserTheme;
  readonly dialogs: FileDialogs;
  /** Switches of the application's own command line that are meant for the browser. */
  readonly browserArgs: readonly string[];
}

export async function openBrowserWindow(
  options: WindowOptions,
  surroundings: WindowSurroundings,
): Promise<ShellWindow> {
  const { name, dataFolder, theme, dialogs, browserArgs } = surroundings;
  const { events } = options;
  const browser = await launchBrowser(join(dataFolder, "window"), [
    `--app=${addressOf(name, blankPage(options))}`,
    `--class=${name}`,
    `--window-size=${options.width},${options.height}`,
    // The page takes over the blank one's process: to start another would hold up its first picture.
    "--renderer-process-limit=1",
    ...(options.devTools ? ["--auto-open-devtools-for-tabs"] : []),
    ...browserArgs,
  ]);
  let isClosing = false;
  const gone = new Promise<void>((resolve) => {
    browser.once("disconnected", async () => {
      theme.detach();
      dialogs.detach();
      if (isClosing) events.closed();
      else events.broke(await endOf(browser));
      resolve();
    });
  });
  const close = async () => {
    isClosing = true;
    await browser.close().catch(() => {});
    await gone;
  };
  try {
    // The developer tools are a page, too, and may be there first.
    const target = await browser.waitForTarget(
      (candidate) => candidate.type() === "page" && candidate.url().startsWith("data:"),
    );
    browser.on("targetdestroyed", (destroyed) => {
      if (destroyed === target) close();
    });
    return { ...(await openPage(browser, target, options, surroundings)), close };
  } catch (error) {
    // Whoever waits for a window that broke hears of that first.
    if (!browser.connected) await gone;
    throw error;
  }
}

async function openPage(
  browser: Browser,
  target: Target,
  options: WindowOptions,
  { dataFolder, theme, dialogs }: WindowSurroundings,
): Promise<Omit<ShellWindow, "close">> {
  const { events, developer } = options;
  const session = await target.createCDPSession();
  if (!developer) {
    browser.on("targetcreated", async (popUp) => {
      if (popUp.type() !== "page") return;
      const page = await popUp.page().catch(() => null);
      await page?.close().catch(() => {});
    });
  }

  const start = `${ORIGIN}/${options.page}${options.query && `?${options.query}`}`;
  const bounds = watchBounds(session, options);
  const zoom = createZoom(browser, join(dataFolder, "zoom"));
  watchPage(session, options, start);
  const lists = createLongLists(spell);
  session.on("Runtime.executionContextsCleared", lists.clear);

  const prepared = Promise.all([
    openBridge(session, {
      name: PAGE_PORT,
      script: `((port) => { ${options.bridge} })(${JSON.stringify(PAGE_PORT)});`,
      answer: (method, payload) => options.answer(method, payload),
      lists,
    }),
    openBridge(session, {
      name: DESK_PORT,
      world: "shell",
      script: deskScript(developer),
      answer(method, payload) {
        switch (method) {
          case "theme":
            return theme.seen(payload as boolean);
          case "resized":
            return bounds.then(({ changed }) => changed());
          case "display":
            return events.displayChanged(payload as Parameters<typeof events.displayChanged>[0]);
          case "zoom":
            return zoom(payload as ZoomKey);
          default:
            return dialogs.answer(method, payload);
        }
      },
      lists,
    }),
    theme.attach(session),
    session.send("Browser.grantPermissions", { origin: ORIGIN, permissions: PERMISSIONS }),
    session.send("Browser.setDownloadBehavior", { behavior: "deny" }),
    session.send("Page.enable"),
    session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
    session.send("Runtime.enable"),
    session.send("Log.enable"),
    session.send("Inspector.enable"),
  ]);
  // The page is asked for at once, and given only when all is prepared for it.
  const loaded = servePageFiles(session, options.folder, lists, {
    from: prepared,
    onMissingPage: (path) => events.loadFailed("ERR_FILE_NOT_FOUND", path),
  }).then(() => load(session, start, options));
  // Awaited together: a browser that ends meanwhile fails all of them.
  const [[bridge, desk], { restore }] = await Promise.all([prepared, bounds, loaded]);
  dialogs.attach(desk);

  return {
    push: bridge.push,
    async bringForward() {
      try {
        await restore();
        await session.send("Page.bringToFront");
      } catch {
        // The window was closed in the meantime.
      }
    },
  };
}

/** What stands in the window until the page paints: its colour alone, in the desktop's theme. */
function blankPage({ title, background }: WindowOptions): string {
  return `<title>${title}</title><style>html{background:${background.light}}
@media(prefers-color-scheme:dark){html{background:${background.dark}}}</style>`;
}

function deskScript(developer: boolean): string {
  const script = readFileSync(join(appRoot(), "dist/page/desk.js"), "utf8");
  return `((desk) => { ${script} })(${JSON.stringify({ port: DESK_PORT, developer })});`;
}

async function load(session: CDPSession, url: string, { events }: WindowOptions): Promise<void> {
  try {
    const { errorText } = await session.send("Page.navigate", { url });
    if (errorText) events.loadFailed("navigation", errorText);
  } catch {
    // The window was closed in the meantime.
  }
}

/** A page that crashes is loaded again, but not more often. */
const RELOAD_MS = 10_000;

const LEVELS: Readonly<Record<string, true>> = { warning: true, error: true, assert: true };

function watchPage(session: CDPSession, options: WindowOptions, start: string): void {
  const { events } = options;
  let isOurs = false;
  let isReady = false;
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    isOurs = frame.url.startsWith(`${ORIGIN}/`);
    // Whatever led away from the page, the window has no other.
    if (!isOurs && !frame.url.startsWith("data:")) load(session, start, options);
  });
  session.on("Page.lifecycleEvent", ({ name }) => {
    if (name !== "firstPaint" || !isOurs || isReady) return;
    isReady = true;
    events.ready();
  });
  session.on("Page.loadEventFired", () => {
    if (isOurs) events.loaded();
  });
  session.on("Runtime.consoleAPICalled", ({ type, args, stackTrace }) => {
    if (!LEVELS[type]) return;
    const place = stackTrace?.callFrames[0];
    events.complaint(place?.url ?? "", (place?.lineNumber ?? -1) + 1, args.map(textOf).join(" "));
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails }) => {
    const { url, lineNumber, text, exception } = exceptionDetails;
    events.complaint(url ?? "", lineNumber + 1, exception ? textOf(exception) : text);
  });
  session.on("Log.entryAdded", ({ entry }) => {
    if (LEVELS[entry.level]) events.complaint(entry.url ?? "", entry.lineNumber ?? 0, entry.text);
  });
  const untilReload = atMostEvery(RELOAD_MS);
  session.on("Inspector.targetCrashed", () => {
    events.gone("crashed");
    setTimeout(() => load(session, start, options), untilReload());
  });
}

function textOf({ value, description, subtype }: Protocol.Runtime.RemoteObject): string {
  if (typeof value === "string") return value;
  // What describes an error is its whole stack.
  if (subtype === "error" && description) return description.split("\n", 1).join();
  return description ?? JSON.stringify(value) ?? "undefined";
}
