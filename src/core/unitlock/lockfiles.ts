/** Locks of Linux and macOS: a file for each, which its holder has locked. */

import { closeSync, existsSync, mkdirSync, openSync } from "node:fs";
import { constants } from "node:os";
import { join } from "node:path";
import { koffi } from "../native.ts";
import { sharedFolder } from "../sharedfolder.ts";
import type { SystemLocks } from "../unitlock.ts";

const LOCK_SH = 1;
const LOCK_EX = 2;
const LOCK_NB = 4;

export function lockFiles(): SystemLocks {
  const library = process.platform === "darwin" ? "libSystem.B.dylib" : "libc.so.6";
  const flock = koffi().load(library).func("int flock(int descriptor, int operation)");
  // A file system without locks refuses every program: only "would block" names a holder.
  const grab = (descriptor: number, operation: number): boolean =>
    flock(descriptor, operation | LOCK_NB) === 0 || koffi().errno() !== constants.errno.EWOULDBLOCK;

  return {
    open(kind, hex) {
      const path = lockFile(kind, hex);
      const descriptor = attempt(() => {
        mkdirSync(sharedFolder(), { recursive: true, mode: 0o700 });
        return openSync(path, "a+", 0o600);
      });
      if (descriptor === undefined) return null;
      return {
        grab: () => grab(descriptor, LOCK_EX),
        // The lock goes with the process at the latest.
        close: () => attempt(() => closeSync(descriptor)),
      };
    },
    isHeld(kind, hex) {
      const path = lockFile(kind, hex);
      if (!existsSync(path)) return false;
      const descriptor = attempt(() => openSync(path, "r"));
      if (descriptor === undefined) return false;
      // Shared, so that two programs that ask never take each other for a holder.
      const isFree = grab(descriptor, LOCK_SH);
      attempt(() => closeSync(descriptor));
      return !isFree;
    },
  };
}

const lockFile = (kind: string, hex: string) => join(sharedFolder(), `${kind}-${hex}.lock`);

function attempt<Answer>(work: () => Answer): Answer | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
