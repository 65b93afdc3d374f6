/** Locks of Windows: a named mutex for each. */

import { koffi } from "../native.ts";
import type { SystemLock, SystemLocks } from "../unitlock.ts";

const WAIT_OBJECT_0 = 0;
/** Its holder died. */
const WAIT_ABANDONED = 0x80;
const SYNCHRONIZE = 0x0010_0000;

export function mutexes(): SystemLocks {
  const kernel = koffi().load("kernel32.dll");
  const create = kernel.func("void *CreateMutexW(void *security, int owner, const char16_t *name)");
  const find = kernel.func("void *OpenMutexW(uint32_t access, int inherit, const char16_t *name)");
  const wait = kernel.func("uint32_t WaitForSingleObject(void *handle, uint32_t milliseconds)");
  const free = kernel.func("int ReleaseMutex(void *handle)");
  const shut = kernel.func("int CloseHandle(void *handle)");

  /** The mutex of all sessions, or that of this one where the system refuses the other. */
  const lockOf = (
    kind: string,
    hex: string,
    get: (name: string) => bigint | null,
  ): SystemLock | null => {
    const name = `Kelvane-${kind}-${hex}`;
    const handle = get(`Global\\${name}`) ?? get(`Local\\${name}`);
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

  return {
    open: (kind, hex) => lockOf(kind, hex, (name) => create(null, 0, name)),
    isHeld(kind, hex) {
      // One that nobody has open does not exist.
      const lock = lockOf(kind, hex, (name) => find(SYNCHRONIZE, 0, name));
      const isFree = lock?.grab() ?? true;
      lock?.close(isFree);
      return !isFree;
    },
  };
}
