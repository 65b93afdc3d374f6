/** What the operating system does for the application. */

import { type ChildProcess, fork as forkProcess, spawn } from "node:child_process";
import { join } from "node:path";

/** An opener that still runs after so long has found its program. */
const OPENED_MS = 3000;

const OPENERS: Partial<Record<NodeJS.Platform, string>> = {
  // By its full path: a bare name would be looked for in the current folder first.
  win32: join(process.env.SystemRoot ?? "", "explorer.exe"),
  darwin: "open",
};

export function openPath(path: string): Promise<string> {
  const opener = OPENERS[process.platform] ?? "xdg-open";
  return new Promise((resolve) => {
    const child = spawn(opener, [path], { stdio: "ignore", detached: true });
    const patience = setTimeout(() => resolve(""), OPENED_MS);
    const answer = (error: string) => {
      clearTimeout(patience);
      resolve(error);
    };
    child.on("error", (error) => answer(error.message));
    child.on("exit", (code) => {
      // The Windows one ends with 1 when it has done its work.
      const failed = code !== 0 && process.platform !== "win32";
      answer(failed ? `${opener} could not open ${path}` : "");
    });
    child.unref();
  });
}

/** The child shows in the system's process list under the name. */
export function fork(
  module: string,
  { name, env }: { name: string; env: NodeJS.ProcessEnv },
): ChildProcess {
  const options = {
    argv0: name,
    env,
    execArgv: [],
    serialization: "advanced" as const,
    stdio: ["ignore", "pipe", "pipe", "ipc"] as ["ignore", "pipe", "pipe", "ipc"],
  };
  return forkProcess(module, options);
}

/** What a locale's name begins with. "C" and "POSIX" name none. */
const LANGUAGE = /^[a-z]{2,3}(-|$)/;

/**
 * How the user's system writes numbers and dates; empty when it does not say so in a way known. Whether
 * there are rules for the language, the page finds out: asking here would take 20 ms of each start.
 */
export function systemLocale(): string {
  if (process.platform !== "linux") return Intl.DateTimeFormat().resolvedOptions().locale;
  const { LC_ALL, LC_NUMERIC, LANG } = process.env;
  const name = (LC_ALL || LC_NUMERIC || LANG || "").replace(/[.@].*$/, "").replace("_", "-");
  try {
    return LANGUAGE.test(name) ? Intl.getCanonicalLocales(name).join() : "";
  } catch {
    return ""; // something malformed
  }
}
