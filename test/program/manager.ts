/**
 * The whole program under test: the Manager as `npm start` runs it, without a display, with a home
 * folder and units of its own. Its window is the real one, reached through the debugging port.
 */

import { spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import puppeteer, { type Browser, type Page } from "puppeteer-core";
import { appRoot } from "../../src/core/basics/approot.ts";
import { until } from "../until.ts";

const APPLICATION = join(appRoot(), "dist/main.mjs");
const LONGEST_START_MS = 40_000; // a start shares its machine with other tests

export interface ManagerOptions {
  readonly args?: readonly string[];
  readonly env?: NodeJS.ProcessEnv;
  /** The folder it is started in. */
  readonly cwd?: string;
  /** The home folder of an earlier run, to start on what that left behind. */
  readonly home?: string;
}

export interface Ended {
  readonly code: number | null;
  readonly output: string;
  readonly ms: number;
}

export interface Manager {
  /** The window's page. */
  readonly page: Page;
  readonly pid: number;
  readonly home: string;
  readonly documents: string;
  /** `manager.log` so far. */
  log(): string;
  /** Waits until the log has a line that matches, and answers it. */
  logged(wanted: RegExp, ms?: number): Promise<string>;
  /** A later start of the same user, run to its end. */
  startAgain(args?: readonly string[], cwd?: string): Promise<Ended>;
  /** Attaches to the window anew, after it was closed and opened again. */
  reattach(): Promise<Page>;
  /** Resolves when the process ends by itself. */
  readonly ended: Promise<Ended>;
  /** Ends it as a terminal would, and removes its home unless an earlier run's was given. */
  stop(): Promise<void>;
}

/** A home folder as a desktop lays it out. */
function makeHome(): string {
  const home = mkdtempSync(join(tmpdir(), "kelvane-home-"));
  for (const folder of ["Documents", "tmp", ".config"]) mkdirSync(join(home, folder));
  writeFileSync(join(home, ".config/user-dirs.dirs"), 'XDG_DOCUMENTS_DIR="$HOME/Documents"\n');
  return home;
}

/** The process alone, without a look into its window. */
export function spawnManager(home: string, args: readonly string[], { cwd, env }: ManagerOptions) {
  const startedAt = Date.now();
  const child = spawn(process.execPath, [APPLICATION, "--ozone-platform=headless", ...args], {
    cwd: cwd ?? home,
    env: {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: join(home, ".config"),
      TMPDIR: join(home, "tmp"),
      INIT_CWD: undefined,
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
  }
  const ended = new Promise<Ended>((resolve) => {
    child.on("close", (code) => resolve({ code, output, ms: Date.now() - startedAt }));
  });
  return { child, ended, output: () => output };
}

/** The browser that runs on the profile, once it lets itself be attached to. */
export async function attachTo(profile: string): Promise<Browser | null> {
  const file = join(profile, "DevToolsActivePort");
  const [port, path] = existsSync(file) ? readFileSync(file, "utf8").split("\n") : [];
  if (path === undefined) return null;
  // The file of an earlier browser stays until the next one has written its own.
  const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`;
  return puppeteer.connect({ browserWSEndpoint, defaultViewport: null }).catch(() => null);
}

/** Runs the Manager to its end: for starts that open no window. */
export function runManager(home: string, options: ManagerOptions = {}): Promise<Ended> {
  return spawnManager(home, options.args ?? [], options).ended;
}

export async function startManager(options: ManagerOptions = {}): Promise<Manager> {
  const home = options.home ?? makeHome();
  const data = join(home, ".config/Kelvane Manager");
  const args = ["--remote-debugging-port=0", ...(options.args ?? [])];
  const { child, ended, output } = spawnManager(home, args, options);
  let tester: Browser | undefined;

  async function attach(): Promise<Page> {
    const browser = await until(() => {
      if (child.exitCode !== null) throw new Error(`the Manager ended: ${output()}`);
      return attachTo(join(data, "window"));
    }, LONGEST_START_MS);
    tester = browser;
    const page = await until(async () =>
      (await browser.pages()).find((each) => each.url().startsWith("https://")),
    );
    await page.waitForFunction("document.readyState === 'complete'");
    return page;
  }

  const page = await attach().catch(async (failure) => {
    // Nobody has anything yet to stop it by.
    child.kill("SIGTERM");
    await ended;
    throw failure;
  });

  const log = () => {
    const path = join(data, "manager.log");
    return existsSync(path) ? readFileSync(path, "utf8") : "";
  };
  return {
    page,
    pid: child.pid ?? 0,
    home,
    documents: join(home, "Documents"),
    log,
    logged: (wanted, ms = LONGEST_START_MS) =>
      until(
        () =>
          log()
            .split("\n")
            .find((line) => wanted.test(line)),
        ms,
      ),
    startAgain: (more = [], cwd) => runManager(home, { ...options, args: more, cwd }),
    async reattach() {
      await tester?.disconnect();
      return attach();
    },
    ended,
    async stop() {
      await tester?.disconnect();
      child.kill("SIGTERM");
      await ended;
      // Its browser still writes for a moment: each retry has to look at the whole folder again.
      if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
