/** Locks of Linux and macOS: a file for each, which its holder has locked. */

import { closeSync, constants, existsSync, openSync } from "node:fs";
import { constants as system } from "node:os";
import { join } from "node:path";
import { koffi } from "../native.ts";
import { isGuest, makeSharedFolder, sharedFolder } from "../sharedfolder.ts";
import type { SystemLocks } from "../unitlock.ts";

const LOCK_SH = 1;
const LOCK_EX = 2;
const LOCK_NB = 4;

/** Whatever else a user may have put in the file's place holds up no program of root's. */
const EXISTING = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

export function lockFiles(): SystemLocks {
  const library = process.platform === "darwin" ? "libSystem.B.dylib" : "libc.so.6";
  const flock = koffi().load(library).func("int flock(int descriptor, int operation)");
  // A file system without locks refuses every program: only "would block" names a holder.
  const grab = (descriptor: number, operation: number): boolean =>
    flock(descriptor, operation | LOCK_NB) === 0 || koffi().errno() !== system.errno.EWOULDBLOCK;

  return {
    open(kind, hex) {
      const path = lockFile(kind, hex);
      const descriptor = attempt(() => {
        makeSharedFolder();
        return isGuest() ? openSync(path, EXISTING) : openSync(path, "a+", 0o600);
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
      const descriptor = attempt(() => openSync(path, EXISTING));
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
