import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { join } from "node:path";
import { ROOT } from "./prepare.mjs";

const INSTANCE = join(ROOT, "dist/.instance");

/**
 * The Manager that runs from `dist`, whose files must not change under it, with the device library
 * it was given; null when none runs.
 */
export function runningInstance() {
  try {
    // After a restart of the computer the number may be another program's.
    if (statSync(INSTANCE).mtimeMs < Date.now() - uptime() * 1000) return null;
    const instance = JSON.parse(readFileSync(INSTANCE, "utf8"));
    process.kill(instance.pid, 0);
    return instance;
  } catch {
    return null;
  }
}

/** This process becomes the Manager. */
export function becomeInstance() {
  const library = process.env.KELVANE_API_LIBRARY;
  writeFileSync(INSTANCE, JSON.stringify({ pid: process.pid, library }));
  process.on("exit", () => rmSync(INSTANCE, { force: true }));
}
