/** The command-line tool as a script runs it: one process for each command. */

import { spawn } from "node:child_process";
import { join } from "node:path";
import { appRoot } from "../../src/core/basics/approot.ts";

export interface Ran {
  readonly code: number | null;
  readonly output: string;
  readonly errors: string;
}

const program = (name: string) => join(appRoot(), "dist", name);

/** Starts one of the programs; `closeAfter` closes its output behind that text, as `head` does. */
export function start(name: string, args: readonly string[], units?: string, closeAfter?: string) {
  // Units of two fleets share their MACs, so each has a home folder for its locks.
  const env = { ...process.env, ...(units ? { KELVANE_SIM_DIR: units, HOME: units } : {}) };
  const child = spawn(process.execPath, [program(name), ...args], { env });
  let output = "";
  let errors = "";
  child.stdout.setEncoding("utf8").on("data", (text: string) => {
    output += text;
    if (closeAfter && output.includes(closeAfter)) child.stdout.destroy();
  });
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors += text;
  });
  const ended = new Promise<Ran>((resolve) => {
    child.on("close", (code) => resolve({ code, output, errors }));
  });
  return { child, ended };
}

/** Runs a command line, in which blanks part the words; `units` is the folder of a fleet. */
export function tool(line: string, units?: string): Promise<Ran> {
  return start("kelvane-cmd.cjs", line.split(" "), units).ended;
}

/** The command line of the simulated units. */
export function sim(line: string, units?: string): Promise<Ran> {
  return start("sim.mjs", line.split(" "), units).ended;
}
