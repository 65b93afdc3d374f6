/** Shared by the tests of the commands. */

import { afterEach, beforeEach, vi } from "vitest";
import { main } from "./run.ts";

let printed = "";
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(process.stdout, "write").mockImplementation((text) => {
    printed += text;
    return true;
  });
});
afterEach(() => vi.restoreAllMocks());

/** Runs a command line on the simulated units. */
export async function run(line: string): Promise<{ code: number; output: string }> {
  printed = "";
  const code = await main(line.split(" "));
  return { code, output: printed };
}

/** What a command prints below the unit's line. */
export async function lines(line: string): Promise<string[]> {
  return (await run(line)).output.trimEnd().split("\n").slice(1);
}

export async function answer(line: string): Promise<Record<string, unknown>> {
  return JSON.parse((await run(`${line} --json`)).output);
}

/** The default fleet's first unit. */
export const TAP = "Kelvane Heron+ 00:00:5e:00:53:10";
