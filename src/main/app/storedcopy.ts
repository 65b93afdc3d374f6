/**
 * The copy of what the window stores, in a file of our own: whole after every change, however the
 * browser or the computer ends.
 */

import { readFileSync } from "node:fs";
import { replaceFile } from "../../core/basics/tempfiles.ts";
import type { StoredItems } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { AppContext, AppHandlers } from "./context.ts";

const RETRY_MS = 5000;

interface Copy {
  /** How many the window has made, ever. */
  readonly changes: number;
  readonly items: StoredItems;
}

export interface StoredCopy {
  /** Null until the window has handed over what it has. */
  now(): Copy | null;
  replace(copy: Copy): void;
}

export function openStoredCopy(file: string): StoredCopy {
  let copy = read(file);
  let retry: NodeJS.Timeout | undefined;

  function write(): void {
    clearTimeout(retry);
    try {
      replaceFile(file, JSON.stringify(copy));
      retry = undefined;
    } catch (failure) {
      if (!retry) console.error(`[settings not written] ${messageOf(failure)}`);
      retry = setTimeout(write, RETRY_MS);
    }
  }

  return {
    now: () => copy,
    replace(next) {
      copy = next;
      write();
    },
  };
}

/** Without a file that can be read, the window hands over all that it has. */
function read(file: string): Copy | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}

export function storedHandlers({ stored }: AppContext) {
  const copied = (): StoredItems => stored.now()?.items ?? {};
  return {
    copyStored(changes, items, isAll) {
      const before = copied();
      // A browser that was killed may still have what is gone by now: it is known as removed.
      const gone = Object.fromEntries(Object.keys(before).map((key) => [key, null]));
      stored.replace({ changes, items: { ...(isAll ? gone : before), ...items } });
      return null;
    },
    copiedItems: copied,
  } satisfies Partial<AppHandlers>;
}
