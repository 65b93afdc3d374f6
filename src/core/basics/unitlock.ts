/**
 * Locks on a unit that all programs of this computer see, one kind for each thing that only one
 * program may do at a time. The operating system frees a dead program's lock.
 *
 * A Windows mutex belongs to the thread that took it, so nothing here may move to a worker thread.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { lockFiles } from "./unitlock/lockfiles.ts";
import { mutexes } from "./unitlock/mutexes.ts";
import { socketNames } from "./unitlock/socketnames.ts";

/** One kind of lock. None of its calls waits. */
export interface UnitLock {
  /** False when a live program holds the unit; true also where there is no lock to go by. */
  take(mac: string | null): boolean;
  release(mac: string | null): void;
  heldElsewhere(mac: string | null): boolean;
  ours(mac: string | null): boolean;
}

export function unitLock(kind: string): UnitLock {
  /** The locks this process holds, by the unit's MAC in plain hexadecimal. */
  const held = new Map<string, SystemLock>();
  return {
    take(mac) {
      const hex = macHex(mac);
      if (held.has(hex)) return true;
      const lock = system(hex)?.open(kind, hex);
      if (!lock) return true;
      if (lock.grab()) {
        held.set(hex, lock);
        return true;
      }
      lock.close(false);
      return false;
    },
    release(mac) {
      const hex = macHex(mac);
      const lock = held.get(hex);
      held.delete(hex);
      lock?.close(true);
    },
    heldElsewhere(mac) {
      const hex = macHex(mac);
      return !held.has(hex) && (system(hex)?.isHeld(kind, hex) ?? false);
    },
    ours: (mac) => held.has(macHex(mac)),
  };
}

const POLL_MS = 5;

/** Waits its turn for so long, behind this process's own work too, without holding the thread. */
export async function takeInTurn(
  lock: UnitLock,
  mac: string | null,
  limitMs: number,
): Promise<boolean> {
  const deadline = performance.now() + limitMs;
  while (lock.ours(mac) || !lock.take(mac)) {
    if (performance.now() > deadline) return false;
    await sleep(POLL_MS);
  }
  return true;
}

function macHex(mac: string | null): string {
  return (mac ?? "").toLowerCase().replace(/[^0-9a-f]/g, "");
}

export interface SystemLock {
  /** Never waits. */
  grab(): boolean;
  close(taken: boolean): void;
}

export interface SystemLocks {
  open(kind: string, hex: string): SystemLock | null;
  /** Takes a free lock for an instant at most: whoever tries in that instant finds it held. */
  isHeld(kind: string, hex: string): boolean;
}

/** The operating system's locks, bound at the first use; null when they cannot be. */
let locks: SystemLocks | null | undefined;

function system(hex: string): SystemLocks | null {
  if (hex.length !== 12) return null;
  if (locks === undefined) {
    try {
      locks = systemLocks();
    } catch {
      locks = null;
    }
  }
  return locks;
}

function systemLocks(): SystemLocks {
  if (process.platform === "win32") return mutexes();
  // The maker's Wireshark capture source knows only the files, which lie in each user's home.
  return process.platform === "linux" ? together([lockFiles(), socketNames()]) : lockFiles();
}

/** Whoever holds one of them holds the unit, and only all of them are a lock of ours. */
function together(all: readonly SystemLocks[]): SystemLocks {
  return {
    open(kind, hex) {
      const opened = all.map((each) => each.open(kind, hex)).filter((lock) => lock !== null);
      if (opened.length === 0) return null;
      return {
        grab: () => opened.every((lock) => lock.grab()),
        close: (taken) => {
          for (const lock of opened) lock.close(taken);
        },
      };
    },
    isHeld: (kind, hex) => all.some((each) => each.isHeld(kind, hex)),
  };
}
