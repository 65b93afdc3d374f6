/**
 * One owner at a time for a unit's memory capture, among every program that runs them: this one,
 * the command-line tool and the Wireshark capture source. The driver keeps a capture running after
 * its program has died and knows no owner. The operating system frees a dead program's lock, so a
 * lock that can be taken means that any capture still running is a leftover.
 *
 * The names of the locks are shared with the other programs. A Windows mutex belongs to the thread
 * that took it, so nothing here may move to a worker thread.
 */

import { closeSync, mkdirSync, openSync } from "node:fs";
import { constants, homedir } from "node:os";
import { join } from "node:path";
import { koffi } from "./native.ts";

interface Lock {
  /** Never waits. */
  grab(): boolean;
  close(taken: boolean): void;
}

type Open = (hex: string) => Lock | null;

/** The locks this process holds, by the unit's MAC in plain hexadecimal. */
const held = new Map<string, Lock>();

/** False when a live program holds the unit; true also where there is no lock to go by. */
export function take(mac: string | null): boolean {
  const hex = macHex(mac);
  if (held.has(hex)) return true;
  const lock = open(hex);
  if (!lock) return true;
  if (lock.grab()) {
    held.set(hex, lock);
    return true;
  }
  lock.close(false);
  return false;
}

export function release(mac: string | null): void {
  const hex = macHex(mac);
  const lock = held.get(hex);
  held.delete(hex);
  lock?.close(true);
}

/** Takes a free lock for an instant: whoever tries in that instant finds it held. */
export function heldElsewhere(mac: string | null): boolean {
  const hex = macHex(mac);
  if (held.has(hex)) return false;
  const lock = open(hex);
  if (!lock) return false;
  const taken = lock.grab();
  lock.close(taken);
  return !taken;
}

export function ours(mac: string | null): boolean {
  return held.has(macHex(mac));
}

function macHex(mac: string | null): string {
  return (mac ?? "").toLowerCase().replace(/[^0-9a-f]/g, "");
}

/** The operating system's locks, bound at the first use; null when they cannot be. */
let backend: Open | null | undefined;

function open(hex: string): Lock | null {
  if (hex.length !== 12) return null;
  if (backend === undefined) {
    try {
      backend = process.platform === "win32" ? mutexes() : lockFiles();
    } catch {
      backend = null;
    }
  }
  return backend?.(hex) ?? null;
}

const LOCK_EX = 2;
const LOCK_NB = 4;

function lockFiles(): Open {
  const library = process.platform === "darwin" ? "libSystem.B.dylib" : "libc.so.6";
  const flock = koffi().load(library).func("int flock(int descriptor, int operation)");
  return (hex) => {
    let descriptor: number;
    try {
      // The home folder, not the temporary one: a sandboxed program shares only the home.
      const folder = join(homedir(), ".local", "share", "kelvane");
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      descriptor = openSync(join(folder, `capture-${hex}.lock`), "a+", 0o600);
    } catch {
      return null;
    }
    return {
      // A file system without locks refuses every program: only "would block" names a holder.
      grab: () =>
        flock(descriptor, LOCK_EX | LOCK_NB) === 0 ||
        koffi().errno() !== constants.errno.EWOULDBLOCK,
      close: () => {
        try {
          closeSync(descriptor);
        } catch {
          // The lock goes with the process at the latest.
        }
      },
    };
  };
}

const WAIT_OBJECT_0 = 0;
const WAIT_ABANDONED = 0x80;

function mutexes(): Open {
  const kernel = koffi().load("kernel32.dll");
  const create = kernel.func("void *CreateMutexW(void *security, int owner, const char16_t *name)");
  const wait = kernel.func("uint32_t WaitForSingleObject(void *handle, uint32_t milliseconds)");
  const free = kernel.func("int ReleaseMutex(void *handle)");
  const shut = kernel.func("int CloseHandle(void *handle)");
  return (hex) => {
    const name = `Kelvane-capture-${hex}`;
    const handle = create(null, 0, `Global\\${name}`) ?? create(null, 0, `Local\\${name}`);
    if (handle === null) return null;
    return {
      grab: () => {
        const result = wait(handle, 0);
        return result === WAIT_OBJECT_0 || result === WAIT_ABANDONED;
      },
      close: (taken) => {
        if (taken) free(handle);
        shut(handle);
      },
    };
  };
}
