/**
 * The command line's grammar: words and options in any order. It is the grammar of the maker's
 * older tool, so that one script runs against both.
 */

import type { PortIndex } from "../core/shared/ports.ts";

/** An option's text, or true when it was given without one. */
export type OptionValue = string | true | undefined;
export type Options = ReadonlyMap<string, string | true>;

export interface ParsedArgs {
  /** What is no option: the command word first. */
  readonly words: readonly string[];
  readonly opts: Options;
}

/** Options that take the next word as their value. */
export const VALUED: ReadonlySet<string> = new Set(
  `device only slicing antennadelay file frames gap port salvos rate percent jitter ceiling config
  count lead shape from to every bytes swing run firmware sw hw length flags offset rules header
  vlan seconds comment hardware application clock porta portb channel slope prescale vstep back
  interval last mode enable ppscomp tssource waitforsync forcepps ppsoutput portAts portBts a b
  vlan-a vlan-b page hex 100tx 1000t`.split(/\s+/),
);

/** The feature switches, which take their on or off word after a blank too. */
export const SWITCHES: ReadonlySet<string> = new Set([
  "keepcrcerrors",
  "keepcrc32",
  "disablea",
  "disableb",
  "inline",
  "loopback",
  "timestamps",
  "syncts",
  "autonega",
  "autonegb",
]);

/** Options that are given or not. */
const PRESENCE = new Set(
  `json yes help save restart clear write fine line column release off words drop-others
  keep-arp`.split(/\s+/),
);

const ON = ["on", "yes", "1", "true"];
const OFF = ["off", "no", "0", "false"];
const SHORT = new Map([
  ["-d", "device"],
  ["-p", "port"],
]);

export function parse(args: readonly string[]): ParsedArgs {
  const words: string[] = [];
  const opts = new Map<string, string | true>();
  for (let i = 0; i < args.length; i++) {
    const word = args[i] ?? "";
    const next = args[i + 1];
    const short = SHORT.get(word);
    if (short !== undefined) {
      // Takes the next word whatever it is.
      opts.set(short, next ?? true);
      i++;
      continue;
    }
    if (!word.startsWith("--")) {
      words.push(word);
      continue;
    }
    const [, name = "", value] = /^--([^=]*)(?:=(.*))?$/s.exec(word) ?? [];
    if (value === undefined && next !== undefined && takes(name, next)) {
      opts.set(name, next);
      i++;
    } else {
      opts.set(name, value ?? true);
    }
  }
  return { words, opts };
}

/** Whether the option consumes the word behind it. */
function takes(name: string, next: string): boolean {
  if (VALUED.has(name)) return !next.startsWith("--");
  return SWITCHES.has(name) && [...ON, ...OFF].includes(next.toLowerCase());
}

export const MAC = /^([\da-f]{2}:){5}[\da-f]{2}$/i;

/** A short option with its value and no blank between: the grammar takes it for a word. */
const GLUED = /^-(?:d=?[\da-f:]+|p=?[ab01])$/i;

/**
 * `-d "$UNIT"` with nothing in the variable names no unit, and must not mean the first; nor must a
 * unit whose `-d` is missing, or was taken for the value that another option lacks.
 */
export function requireValues({ words, opts }: ParsedArgs): void {
  const [robbed, taken] = [...opts].find(([, value]) => SHORT.has(String(value))) ?? [];
  if (robbed && robbed !== "device") {
    die(`--${robbed} took ${taken} for its value: put ${taken} in front of it`);
  }
  const verb = words.find((word) => !word.startsWith("-"));
  if (verb && MAC.test(verb)) die(`a Kelvane is named with -d: -d ${verb}`);
  const glued = words.find((word) => GLUED.test(word));
  if (glued) die(`a blank belongs behind ${glued.slice(0, 2)}: ${glued}`);
  if (opts.has("device") && !textOf(opts, "device")) die('no Kelvane matches ""');
  if (opts.has("port") && !textOf(opts, "port")) die("--port takes A or B");
}

/** What looks like an option, but is none of any command. */
export function unknownOptions({ words, opts }: ParsedArgs): string[] {
  const isKnown = (name: string) => [VALUED, SWITCHES, PRESENCE].some((names) => names.has(name));
  return [
    ...[...opts.keys()].filter((name) => !isKnown(name)).map((name) => `--${name}`),
    ...words.filter((word) => /^-[a-z]/i.test(word)),
  ];
}

/** Whether a presence option was given; with "=" and nothing behind it, it was not. */
export function given(opts: Options, name: string): boolean {
  return Boolean(opts.get(name));
}

/**
 * Ends the run: the message goes to standard error, and no answer is printed. What has to be put
 * back first belongs into a `finally`.
 */
export function die(message: string): never {
  throw new Error(message);
}

/** Refuses a write that cannot be undone unless `--yes` was given. */
export function needYes(opts: Options, what: string): void {
  if (!given(opts, "yes")) die(`Refused: ${what} cannot be undone - add --yes to go ahead`);
}

/** 1 or 0 for an on/off option; undefined when it is absent. */
export function onOff(value: OptionValue): 0 | 1 | undefined {
  if (value === undefined) return undefined;
  const word = value === true ? "on" : value.toLowerCase();
  if (ON.includes(word)) return 1;
  if (OFF.includes(word)) return 0;
  return die(`expected on or off, got "${value}"`);
}

const INTEGER = /^(?:[+-]?\d+|0x[\da-f]+|0o[0-7]+|0b[01]+)$/i;

/** The integer an option holds, as a 64-bit one when asked; undefined when it holds none. */
export function numberOf(value: OptionValue): number | undefined;
export function numberOf(value: OptionValue, wide: true): bigint | undefined;
export function numberOf(value: OptionValue, wide = false): number | bigint | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  if (!INTEGER.test(text)) return undefined;
  return wide ? BigInt(text) : Number(text);
}

/** The number an option holds, with decimals or without; undefined when it holds none. */
export function decimalOf(value: OptionValue): number | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  return text !== "" && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

/** The text of an option that needs one; undefined when it is absent, bare or empty. */
export function textOf(opts: Options, name: string): string | undefined {
  const value = opts.get(name);
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** The integer that a word or an option holds, within its range; anything else ends the run. */
export function ranged(value: OptionValue, low: number, high: number, message: string): number {
  const number = numberOf(value);
  return number !== undefined && number >= low && number <= high ? number : die(message);
}

/**
 * The whole number of an option within its range; undefined when the option is absent. Anything
 * else ends the run, so ask before the first write.
 */
export function inRange(
  opts: Options,
  name: string,
  low: number,
  high: number,
  message = `--${name} takes ${low} to ${high}`,
): number | undefined {
  return opts.has(name) ? ranged(opts.get(name), low, high, message) : undefined;
}

/** Of counts and seconds only the least matters; this one keeps a slip of the hand out. */
const HIGHEST_COUNT = 999_999_999;

/** A count of at least one, or of seconds; the given one when the option is absent. */
export function countOf(opts: Options, name: string, otherwise: number): number {
  return inRange(opts, name, 1, HIGHEST_COUNT) ?? otherwise;
}

/** The bytes of a hexadecimal text; blanks, colons and dashes between them do not count. */
export function hexBytes(value: OptionValue): Buffer | undefined {
  const digits = typeof value === "string" ? value.replace(/[\s:-]/g, "") : "";
  return /^(?:[\da-f]{2})+$/i.test(digits) ? Buffer.from(digits, "hex") : undefined;
}

/**
 * 0 for port A, 1 for port B. Reading takes port A for whatever else stands there; a command that
 * writes refuses it.
 */
export function portOf(opts: Options, writes = false): PortIndex {
  const port = (textOf(opts, "port") ?? "a").toLowerCase();
  if (writes && !["a", "b", "0", "1"].includes(port)) return die("--port takes A or B");
  return port === "b" || port === "1" ? 1 : 0;
}

export function letter(port: number): "A" | "B" {
  return port ? "B" : "A";
}
