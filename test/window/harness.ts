/**
 * The window in a real browser, with a bridge that answers what a test tells it to. The code runs
 * as it does in the application: bundled, under the page's own content policy.
 */

import { appendFile, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { build, type Plugin } from "esbuild";
import puppeteer, {
  type Browser,
  type HTTPRequest,
  type KeyInput,
  type Page,
} from "puppeteer-core";
import { appRoot } from "../../src/core/basics/approot.ts";
import type {
  BridgeMethods,
  BridgePushes,
  BridgeValues,
  MaybeLater,
} from "../../src/core/shared/bridge.ts";
import { findBrowser, QUIET } from "../../src/shell/browser.ts";

const ORIGIN = "http://window.test";
const RENDERER = join(appRoot(), "src/renderer");

/** A file that gets every text that the window looks up, one JSON text a line. */
const ASKED_FILE = process.env.KELVANE_ASKED_TEXTS;

const recordLookups: Plugin = {
  name: "record-lookups",
  setup(build) {
    build.onLoad({ filter: /[\\/]js[\\/]i18n\.ts$/ }, async ({ path }) => {
      const code = await readFile(path, "utf8");
      const contents = code.replace(
        /(export function t\(.*\{\n)/,
        "$1 globalThis.textAsked(text);",
      );
      return { contents, loader: "ts" };
    });
  },
};

/** What the bridge's methods answer; one that is not given answers null, where it may. */
export type Answers = { [Name in keyof BridgeMethods]?: MaybeLater<BridgeMethods[Name]> };

export interface WindowOptions {
  /** Code to run in place of the application, as if it lay in `src/renderer/js`. */
  readonly code?: string;
  readonly answers?: Answers;
  readonly values?: Partial<BridgeValues>;
  readonly theme?: "light" | "dark";
  readonly width?: number;
  readonly height?: number;
  /** The page address's query, such as `page=capture`. */
  readonly query?: string;
  /** What the window's storage holds at start. */
  readonly stored?: Readonly<Record<string, string>>;
}

export interface TestWindow {
  readonly page: Page;
  /** Every bridge call so far, in order. Answers may be replaced at any time. */
  readonly calls: { readonly method: string; readonly args: readonly unknown[] }[];
  readonly answers: Answers;
  /** Warnings, errors and uncaught failures of the page. */
  readonly complaints: string[];
  push<Name extends keyof BridgePushes>(name: Name, payload: BridgePushes[Name]): Promise<void>;
  /** Waits until every call is answered, those too that the page makes upon an answer. */
  answered(): Promise<void>;
  setTheme(theme: "light" | "dark"): Promise<void>;
  screenshot(path: string): Promise<void>;
  close(): Promise<void>;
}

/** An answer that comes when the test gives it. */
export function later<Answer>() {
  let give: (answer: Answer) => void = () => {};
  const answer = new Promise<Answer>((resolve) => {
    give = resolve;
  });
  return { answer, give };
}

let browser: Promise<Browser> | undefined;

/** One browser serves all windows of a test file: close it when the file is through. */
export async function closeBrowser(): Promise<void> {
  await (await browser)?.close();
  browser = undefined;
}

/** By their code: most windows of a test file run the same. */
const scripts = new Map<string | undefined, Promise<string>>();

function scriptOf(code: string | undefined): Promise<string> {
  const made = scripts.get(code) ?? bundle(code);
  scripts.set(code, made);
  return made;
}

async function bundle(code: string | undefined): Promise<string> {
  const folder = join(RENDERER, "js");
  const { outputFiles } = await build({
    ...(code === undefined
      ? { entryPoints: [join(folder, "app.ts")] }
      : { stdin: { contents: code, resolveDir: folder, loader: "ts" } }),
    bundle: true,
    format: "esm",
    target: "chrome120",
    write: false,
    logLevel: "silent",
    plugins: ASKED_FILE ? [recordLookups] : [],
  });
  return outputFiles[0]?.text ?? "";
}

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".css": "text/css",
  ".js": "text/javascript",
  ".svg": "image/svg+xml",
  ".png": "image/png",
};

async function serve(request: HTTPRequest, script: string): Promise<void> {
  const { origin, pathname } = new URL(request.url());
  if (origin !== ORIGIN) return request.continue();
  const contentType = TYPES[extname(pathname)];
  if (pathname === "/app.js") return request.respond({ contentType, body: script });
  try {
    await request.respond({ contentType, body: await readFile(join(RENDERER, pathname)) });
  } catch {
    await request.respond({ status: 404 });
  }
}

/** Runs in the page, before its own scripts. */
function installBridge(values: BridgeValues, stored: Readonly<Record<string, string>>): void {
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text);
  const listeners = new Map<string, ((payload: unknown) => void)[]>();
  const page = globalThis as unknown as {
    answerBridge(method: string, args: unknown[]): Promise<unknown>;
    pushBridge(name: string, payload: unknown): void;
    openCalls: number;
    kelvane: unknown;
  };
  page.openCalls = 0;
  page.pushBridge = (name, payload) => {
    for (const listener of listeners.get(name) ?? []) {
      try {
        listener(payload);
      } catch (error) {
        console.error("[listener failed]", error);
      }
    }
  };
  page.kelvane = new Proxy(values, {
    get(_, name: string) {
      if (name in values) return Reflect.get(values, name);
      if (/^on[A-Z]/.test(name)) {
        return (listener: (payload: unknown) => void) =>
          listeners.set(name, [...(listeners.get(name) ?? []), listener]);
      }
      return (...args: unknown[]) => {
        page.openCalls++;
        const answer = page.answerBridge(name, args);
        // later than what the page does upon it
        const close = () => setTimeout(() => page.openCalls--);
        answer.then(close, close);
        return answer;
      };
    },
  });
}

export async function openWindow(options: WindowOptions = {}): Promise<TestWindow> {
  const { theme = "light", width = 1280, height = 860, query, stored = {} } = options;
  browser ??= puppeteer.launch({
    executablePath: findBrowser(),
    args: [...QUIET, "--no-sandbox", "--disable-dev-shm-usage", "--force-color-profile=srgb"],
  });
  const [context, script] = await Promise.all([
    browser.then((running) => running.createBrowserContext()),
    scriptOf(options.code),
  ]);
  const page = await context.newPage();
  await page.setViewport({ width, height });

  const calls: TestWindow["calls"] = [];
  const complaints: string[] = [];
  let dark = theme === "dark";
  const answers: Answers = {
    getTheme: () => ({ dark }),
    setTheme: () => ({ dark }),
    netInterfaces: () => [],
    ...options.answers,
  };
  await page.exposeFunction("answerBridge", async (method: keyof Answers, args: never[]) => {
    calls.push({ method, args });
    const answer = answers[method] as ((...args: never[]) => unknown) | undefined;
    return (await answer?.(...args)) ?? null;
  });
  if (ASKED_FILE) {
    const asked = new Set<string>();
    await page.exposeFunction("textAsked", (text: string) => {
      if (asked.has(text)) return;
      asked.add(text);
      return appendFile(ASKED_FILE, `${JSON.stringify(text)}\n`);
    });
  }
  const values = {
    appVersion: "1.0",
    osLocale: "en-US",
    diagnosticPage: false,
    diagEnabled: false,
    copiedChanges: 0,
    ...options.values,
  };
  await page.evaluateOnNewDocument(installBridge, values, stored);
  page.on("console", (message) => {
    if (["warn", "error"].includes(message.type())) complaints.push(message.text());
  });
  page.on("pageerror", (error) => complaints.push(String(error)));
  await page.setRequestInterception(true);
  page.on("request", (request) => void serve(request, script));

  const preferTheme = () =>
    page.emulateMediaFeatures([{ name: "prefers-color-scheme", value: dark ? "dark" : "light" }]);
  await preferTheme();
  await page.goto(`${ORIGIN}/index.html${query ? `?${query}` : ""}`);
  await drawn(page); // only then it reads the code of its pages

  const push: TestWindow["push"] = (name, payload) =>
    page.evaluate(
      `pushBridge(${JSON.stringify(name)}, ${JSON.stringify(payload)})`,
    ) as Promise<void>;
  return {
    page,
    calls,
    answers,
    complaints,
    push,
    async answered() {
      // what a click or an answer changes may be sent with the picture that shows it
      for (let round = 0; round < 2; round++) {
        await drawn(page);
        await page.waitForFunction("openCalls === 0");
      }
    },
    async setTheme(wanted) {
      dark = wanted === "dark";
      await preferTheme();
      await push("onTheme", { dark });
    },
    async screenshot(path) {
      await page.screenshot({ path: path as `${string}.png` });
    },
    close: () => context.close(),
  };
}

/** Lets the page's own clock go on: what it waits for no longer than that has come by then. */
export const passed = (page: Page, ms: number) =>
  page.evaluate(`new Promise((done) => setTimeout(done, ${ms}))`);

/** Waits until the page has drawn what came last, and its cards have shared their height. */
export const drawn = (page: Page) =>
  page.evaluate(`new Promise((done) => {
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)));
  })`);

/** Presses keys one after the other, such as "Shift+End", each drawn before the next. */
export async function press(page: Page, ...keys: readonly string[]): Promise<void> {
  for (const key of keys) {
    const held = key.split("+") as KeyInput[];
    const last = held.pop() as KeyInput;
    for (const each of held) await page.keyboard.down(each);
    await page.keyboard.press(last);
    for (const each of held) await page.keyboard.up(each);
    await drawn(page);
  }
}
