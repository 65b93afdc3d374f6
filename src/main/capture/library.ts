/** Finds the device library on this machine, binds it and initialises it, each once. */

import { existsSync } from "node:fs";
import { join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import { koffi } from "../../core/basics/native.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { installCallLog } from "./calllog.ts";
import { guardFlash } from "./flashguard.ts";
import {
  declareFunctions,
  declareIfPresent,
  type Functions,
  last,
  NAMING,
  type NamingFunctions,
  type Native,
  OPTIONAL,
  REQUIRED,
} from "./functions.ts";

/** The bound functions; absent until a library is bound. */
export let fn: Functions | undefined;
/** The two naming functions; absent when the library lacks either of them. */
export let fnNames: NamingFunctions | undefined;

/** A function that the simulated units' library alone has. */
const SIMULATION = { reset: ["KelvaneSimReset"] } as const;

let simulated = false;
let loadError: string | undefined;
let initialized = false;

/** Where the library is looked for, in order. A bare name is left to the system's own search. */
const LIB_CANDIDATES: readonly string[] = candidates(process.platform, appRoot());

function candidates(platform: NodeJS.Platform, root: string): string[] {
  if (platform === "win32") {
    return [join(root, "KelvaneAPI.dll")];
  }
  const name = platform === "darwin" ? "libKelvaneAPI.dylib" : "libKelvaneAPI.so";
  return [root, "/usr/lib", "/usr/local/lib"].map((folder) => join(folder, name)).concat(name);
}

/** Whether a device library is there. Does not initialise it. */
export function available(): boolean {
  return bind();
}

/** Why the last attempt to bind a library failed. */
export function loadFailure(): string | undefined {
  return loadError;
}

/** Whether the units exist in this computer only. */
export function isSimulated(): boolean {
  return simulated;
}

/**
 * Binds the first library that loads and has every required function. While there is none, each
 * call searches again, so a library installed meanwhile is found.
 */
export function bind(): boolean {
  if (fn !== undefined) {
    return true;
  }
  const named = process.env.KELVANE_API_LIBRARY;
  const places = named ? [named, ...LIB_CANDIDATES] : LIB_CANDIDATES;
  const found = places.filter((place) => isBareName(place) || existsSync(place));
  const reasons: string[] = [];
  for (const place of found) {
    try {
      bindLibrary(place);
      loadError = undefined;
      return true;
    } catch (error) {
      reasons.push(`${place}: ${messageOf(error)}`);
    }
  }
  // A bare name proves no file, so when nothing else was found there is no library at all.
  const nowhere = found.every(isBareName);
  const detail = reasons.join("; ");
  loadError = nowhere
    ? `not found at ${places.join(", ")}${detail === "" ? "" : ` (${detail})`}`
    : detail;
  return false;
}

function isBareName(place: string): boolean {
  return !/[\\/]/.test(place);
}

function bindLibrary(place: string): void {
  const library = koffi().load(place);
  const functions: Functions = declareFunctions(library, REQUIRED);
  for (const [key, signature] of Object.entries(OPTIONAL)) {
    Object.assign(functions, declareIfPresent(library, { [key]: signature }));
  }
  installCallLog(functions);
  guardFlash(functions);
  fnNames = declareIfPresent(library, NAMING);
  simulated = declareIfPresent(library, SIMULATION) !== undefined;
  fn = functions;
}

/** Binds the library and initialises it once in the life of the process. */
export function ensureInit(): boolean {
  if (!bind()) {
    return false;
  }
  if (!initialized) {
    initialized = true;
    fn?.initialize();
  }
  return true;
}

let beforeCall = () => {};

/**
 * For work that gives way to nothing else, however slowly a unit answers: `check` runs before each of
 * its calls, and may throw to end it.
 */
export function checkingEachCall<Answer>(check: () => void, work: () => Answer): Answer {
  beforeCall = check;
  try {
    return work();
  } finally {
    beforeCall = () => {};
  }
}

/** The functions of the initialised library, for a wrapper to call. */
export function api(): Functions | undefined {
  beforeCall();
  last.code = undefined;
  return ensureInit() ? fn : undefined;
}

/** The library's code for the call that was made last; undefined when it lacks the function. */
export function lastCode(): number | undefined {
  return typeof last.code === "number" ? last.code : undefined;
}

/** Runs a call that blocks for long on a worker thread; undefined when it cannot be made. */
export function onWorker<Args extends unknown[], R>(
  call: Native<Args, R> | undefined,
  ...args: Args
): Promise<R | undefined> {
  return new Promise((resolve) => {
    try {
      if (call === undefined) {
        resolve(undefined);
      } else {
        call.async(...args, (error, result) => resolve(error ? undefined : result));
      }
    } catch {
      resolve(undefined);
    }
  });
}
