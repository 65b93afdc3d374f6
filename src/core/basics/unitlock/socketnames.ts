/**
 * Locks of Linux that the programs of all users see: a socket name for each, which one process has at
 * a time. Such a name is no file: it needs no rights, and nobody can put anything else in its place.
 */

import { createHash } from "node:crypto";
import { closeSync } from "node:fs";
import { constants } from "node:os";
import { koffi } from "../native.ts";
import type { SystemLocks } from "../unitlock.ts";

const AF_UNIX = 1;
const SOCK_DGRAM = 2;
const SOCK_CLOEXEC = 0o2000000;

export function socketNames(): SystemLocks {
  const library = koffi().load("libc.so.6");
  const socket = library.func("int socket(int domain, int type, int protocol)");
  const bind = library.func("int bind(int descriptor, const uint8_t *address, uint32_t length)");
  const connect = library.func(
    "int connect(int descriptor, const uint8_t *address, uint32_t length)",
  );
  const make = (): number => socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);

  return {
    open(kind, hex) {
      const address = addressOf(kind, hex);
      const descriptor = make();
      if (descriptor < 0) return null;
      return {
        grab: () =>
          bind(descriptor, address, address.length) === 0 ||
          koffi().errno() !== constants.errno.EADDRINUSE,
        close: () => closeSync(descriptor),
      };
    },
    isHeld(kind, hex) {
      const address = addressOf(kind, hex);
      const descriptor = make();
      if (descriptor < 0) return false;
      // Reaching the holder takes nothing from anybody.
      const isHeld = connect(descriptor, address, address.length) === 0;
      closeSync(descriptor);
      return isHeld;
    },
  };
}

/** The zero in front of the name keeps it out of the file system. */
function addressOf(kind: string, hex: string): Buffer {
  const family = Buffer.from(Uint16Array.of(AF_UNIX).buffer);
  return Buffer.concat([family, Buffer.from(`\0kelvane-${kind}-${hex}${fleet()}`)]);
}

/** Simulated units have the same MACs in every folder. */
function fleet(): string {
  const folder = process.env.KELVANE_SIM_DIR;
  return folder ? `-${createHash("sha1").update(folder).digest("hex")}` : "";
}
