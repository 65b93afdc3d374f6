/** The line that a call of the device library writes into the log. `effects.ts` says which calls do. */

import { clockText } from "../../core/shared/clocktext.ts";
import { EFFECTS } from "./effects.ts";
import type { Functions, Native } from "./functions.ts";

let silent = false;

/** Runs work that any frame from the network can set off. Logged, its calls would fill the disk. */
export function unlogged<Answer>(work: () => Answer): Answer {
  silent = true;
  try {
    return work();
  } finally {
    silent = false;
  }
}

/** Puts the logging form of every function that is logged in its place. */
export function installCallLog(functions: Functions): void {
  const entries = functions as Record<string, Native<unknown[]> | undefined>;
  for (const [key, effect] of Object.entries(EFFECTS)) {
    const call = entries[key];
    if (call !== undefined && effect.isLogged) {
      entries[key] = logged(key, call);
    }
  }
}

export function logged(key: string, call: Native<unknown[]>): Native<unknown[]> {
  const line = (at: Date, args: unknown[], outcome: string) => {
    if (silent) return;
    const secret = secretArgument(key, args);
    const texts = args.map((arg) => argText(arg, arg === secret));
    console.log(`[api ${clockText(at, "ms")} ${key}(${texts.join(", ")})${outcome}]`);
  };
  const synchronous = (...args: unknown[]) => {
    const at = new Date();
    const result = call(...args);
    line(at, args, ` -> ${result}`);
    return result;
  };
  const async = (...args: unknown[]) => {
    line(new Date(), args.slice(0, -1), " async");
    (call.async as (...args: unknown[]) => void)(...args);
  };
  return Object.assign(synchronous, { async });
}

/** Where an SFP module takes its password, in its second page. */
const PASSWORD_ENTRY = { page: 1, first: 123, last: 126 };

/** The argument that carries a module's password, which no log may hold. */
function secretArgument(key: string, args: unknown[]): unknown {
  if (key === "sfpPassword") {
    return args[2];
  }
  if (key === "sfpEepromWrite") {
    const [, , page, offset, data, length] = args;
    const first = Number(offset);
    const last = first + Number(length) - 1;
    if (page === PASSWORD_ENTRY.page && first <= PASSWORD_ENTRY.last) {
      return last >= PASSWORD_ENTRY.first ? data : undefined;
    }
  }
  return undefined;
}

function argText(arg: unknown, secret: boolean): string {
  if (ArrayBuffer.isView(arg)) {
    const length = secret ? 0 : Math.min(8, arg.byteLength);
    const first = Buffer.from(arg.buffer, arg.byteOffset, length).toString("hex");
    return `<${arg.byteLength}B${first && ` ${first}`}>`;
  }
  if (Array.isArray(arg) && isFrame(arg[0])) {
    return framesText(arg);
  }
  if (typeof arg === "object" && arg !== null) {
    return jsonText(arg).slice(0, 80);
  }
  if (typeof arg === "string") {
    return JSON.stringify(arg.slice(0, 60));
  }
  return String(arg);
}

interface Frame {
  gapWords: number | bigint;
  gapMaxWords: number | bigint;
}

function isFrame(value: unknown): value is Frame {
  return typeof value === "object" && value !== null && "gapWords" in value;
}

function framesText(frames: Frame[]): string {
  const gaps = frames
    .slice(0, 12)
    .map(({ gapWords, gapMaxWords }) =>
      Number(gapMaxWords) === 0 ? `${gapWords}` : `${gapWords}..${gapMaxWords}`,
    );
  const more = frames.length > 12 ? " ..." : "";
  return `[${frames.length} frames, gap words ${gaps.join(" ")}${more}]`;
}

/** JSON has no 64-bit integers: a record that holds one is written empty. */
function jsonText(value: object): string {
  try {
    return JSON.stringify(value);
  } catch {
    return "{}";
  }
}
