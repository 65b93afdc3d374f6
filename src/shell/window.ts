/** One window: a browser of its own that shows one page and nothing else. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession, Protocol } from "puppeteer-core";
import { appRoot } from "../core/approot.ts";
import { openBridge } from "./bridge.ts";
import { launchBrowser } from "./browser.ts";
import type { FileDialogs } from "./dialogs.ts";
import { ORIGIN } from "./page/messages.ts";
import { servePageFiles } from "./pagefiles.ts";
import type { ShellWindow, WindowOptions, WindowState, WindowStateEvent } from "./shell.ts";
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
  /** For what the browser keeps between runs. */
  readonly dataFolder: string;
  readonly theme: BrowserTheme;
  readonly dialogs: FileDialogs;
  /** Switches of the application's own command line that are meant for the browser. */
  readonly browserArgs: readonly string[];
}

export async function openBrowserWindow(
  options: WindowOptions,
  { dataFolder, theme, dialogs, browserArgs }: WindowSurroundings,
): Promise<ShellWindow> {
  const { events, developer } = options;
  const browser = await launchBrowser(join(dataFolder, "window"), [
    `--app=${blankPage(options)}`,
    `--window-size=${options.width},${options.height}`,
    ...(options.devTools ? ["--auto-open-devtools-for-tabs"] : []),
    ...browserArgs,
  ]);
  const target = await browser.waitForTarget((candidate) => candidate.type() === "page");
  const session = await target.createCDPSession();

  const closed = new Promise<void>((resolve) => {
    browser.once("disconnected", () => {
      theme.detach();
      dialogs.detach();
      events.closed();
      resolve();
    });
  });
  const close = async () => {
    await browser.close().catch(() => {});
    await closed;
  };
  browser.on("targetdestroyed", (gone) => {
    if (gone === target) close();
  });
  if (!developer) {
    browser.on("targetcreated", async (popUp) => {
      if (popUp.type() !== "page") return;
      const page = await popUp.page().catch(() => null);
      await page?.close().catch(() => {});
    });
  }

  const start = `${ORIGIN}/${options.page}${options.query && `?${options.query}`}`;
  const bounds = await watchBounds(session, options);
  const zoom = createZoom(browser, join(dataFolder, "zoom"));
  watchPage(session, options, start);

  const [bridge, desk] = await Promise.all([
    openBridge(session, {
      name: PAGE_PORT,
      script: `((port) => { ${options.bridge} })(${JSON.stringify(PAGE_PORT)});`,
      answer: (method, payload) => options.answer(method, payload),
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
            return bounds.changed();
          case "display":
            return events.displayChanged(payload as Parameters<typeof events.displayChanged>[0]);
          case "zoom":
            return zoom(payload as ZoomKey);
          default:
            return dialogs.answer(method, payload);
        }
      },
    }),
    servePageFiles(session, options.folder, (path) =>
      events.loadFailed("ERR_FILE_NOT_FOUND", path),
    ),
    theme.attach(session),
    session.send("Browser.grantPermissions", { origin: ORIGIN, permissions: PERMISSIONS }),
    session.send("Browser.setDownloadBehavior", { behavior: "deny" }),
    session.send("Page.enable"),
    session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
    session.send("Runtime.enable"),
    session.send("Log.enable"),
    session.send("Inspector.enable"),
  ]);
  dialogs.attach(desk);
  await load(session, start, options);

  return {
    push: bridge.push,
    async bringForward() {
      try {
        await bounds.restore();
        await session.send("Page.bringToFront");
      } catch {
        // The window was closed in the meantime.
      }
    },
    close,
  };
}

/** What stands in the window until the page paints: its colour alone, in the desktop's theme. */
function blankPage({ title, background }: WindowOptions): string {
  const page = `<title>${title}</title><style>html{background:${background.light}}
@media(prefers-color-scheme:dark){html{background:${background.dark}}}</style>`;
  return `data:text/html,${encodeURIComponent(page)}`;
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
  session.on("Inspector.targetCrashed", () => events.gone("crashed"));
}

function textOf({ value, description, subtype }: Protocol.Runtime.RemoteObject): string {
  if (typeof value === "string") return value;
  // What describes an error is its whole stack.
  if (subtype === "error" && description) return description.split("\n", 1).join();
  return description ?? JSON.stringify(value) ?? "undefined";
}

async function watchBounds(session: CDPSession, options: WindowOptions) {
  const { minWidth, minHeight, events } = options;
  const { windowId } = await session.send("Browser.getWindowForTarget");
  let before: Protocol.Browser.WindowState = "normal";

  const event = (now: Protocol.Browser.WindowState): WindowStateEvent | null => {
    if (now === "maximized" && before === "normal") return "maximize";
    if (now === "fullscreen") return "enter-full-screen";
    if (before === "fullscreen") return "leave-full-screen";
    return before === "maximized" && now === "normal" ? "unmaximize" : null;
  };
  const read = async (): Promise<WindowState & { state: Protocol.Browser.WindowState }> => {
    const { bounds } = await session.send("Browser.getWindowBounds", { windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState: state = "normal" } = bounds;
    const maximized = state === "maximized";
    return { x: left, y: top, width, height, maximized, fullscreen: state === "fullscreen", state };
  };

  return {
    async changed(): Promise<void> {
      const { state, ...now } = await read();
      if (state === "minimized") return;
      const name = state === before ? null : event(state);
      before = state;
      if (name) events.stateChanged(name, now);
      if (state !== "normal" || (now.width >= minWidth && now.height >= minHeight)) return;
      await session.send("Browser.setWindowBounds", {
        windowId,
        bounds: {
          width: Math.max(now.width, minWidth),
          height: Math.max(now.height, minHeight),
        },
      });
    },
    async restore(): Promise<void> {
      const { state } = await read();
      if (state !== "minimized") return;
      const bounds = { windowState: before };
      await session.send("Browser.setWindowBounds", { windowId, bounds });
    },
  };
}
