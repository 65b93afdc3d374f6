/** What a command is given and what it answers. */

import type { Options } from "./args.ts";

export interface Call {
  readonly opts: Options;
  /** Whether the record will be printed and not the text. */
  readonly json: boolean;
  /** The words behind the command word. */
  readonly words: readonly string[];
  /**
   * Prints a line while the command still runs; one that ends in a carriage return gives way to the
   * next. With `--json` it prints the record, where the line has one.
   */
  say(line: string, record?: object): void;
}

/** The same facts twice: `run.ts` prints the record as JSON, or the text line by line. */
export interface Answer {
  /** Absent when the command has said everything while it ran. */
  readonly record?: unknown;
  readonly text: readonly string[];
  /** The run ends with exit code 1. */
  readonly failed?: boolean;
}

export type Command = (call: Call) => Answer | Promise<Answer>;

/** What every file in `commands/` exports: its commands by their command word. */
export type Commands = Readonly<Record<string, Command>>;

/**
 * Beside them stands which calls change a unit, if any, with every word that they read: `a|b` is one
 * of these words, `<a>` any one, `[a]` may be left out, and `--a` is an option that was given.
 */
export type Changes = readonly string[];
