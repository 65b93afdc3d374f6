/** The one log of all processes, and the marks of a timed start. */

import { appendFileSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "../../core/basics/tempfiles.ts";

/** In bytes. A run may last for months, and a generator's page alone makes for some 17 MB a day. */
const LARGEST = 16 * 1024 * 1024;

/** When this process was created: what every start-up mark counts from, ms since the epoch. */
export const T0 = Math.round(performance.timeOrigin);
export const TIMING = Boolean(process.env.KV_TIMING);

let logPath: string | null = null;
/** Of the file, in bytes. */
let written = 0;

/** From now on, what goes to the console goes to the log as well, once there is one. */
export function teeConsole(): void {
  for (const level of ["log", "error", "warn"] as const) {
    const write = console[level].bind(console);
    console[level] = (...line: unknown[]) => {
      write(...line);
      append(line);
    };
  }
  // A closed terminal must not end the Manager.
  process.stdout.on("error", () => {});
  process.stderr.on("error", () => {});
}

function append(line: readonly unknown[]): void {
  if (!logPath) return;
  try {
    const texts = line.map((part) => (typeof part === "string" ? part : JSON.stringify(part)));
    const text = Buffer.from(`${new Date().toISOString()} ${texts.join(" ")}\n`);
    appendFileSync(logPath, text);
    written += text.length;
    if (written > LARGEST) keepNewest(logPath);
  } catch {
    // That line is missing; the console has it.
  }
}

function keepNewest(path: string): void {
  written = LARGEST / 2; // counted on, also when the file cannot be replaced
  const lines = readFileSync(path);
  replaceFile(path, lines.subarray(lines.indexOf("\n", lines.length - written) + 1));
}

export function openLog(folder: string, version: string): void {
  try {
    const path = join(folder, "manager.log");
    written = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    logPath = path;
    console.log(`[manager ${version} started]`);
  } catch {
    logPath = null;
  }
}

/** Where the maker's Wireshark plugin finds the Manager. */
export function writeLocation(appData: string, application: string): void {
  try {
    const path = join(appData, "Ostevar", "manager-path.txt");
    mkdirSync(dirname(path), { recursive: true });
    replaceFile(path, `${process.execPath}\n${application}\n`);
  } catch {
    // The plugin then asks for the Manager's place.
  }
}

export function mark(what: string): void {
  if (TIMING) console.log(`[t+${String(Date.now() - T0).padStart(5)} ms] main: ${what}`);
}
