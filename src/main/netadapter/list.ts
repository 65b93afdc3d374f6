/** The machine's network adapters, straight from Windows: milliseconds instead of seconds. */

import { koffi } from "../../core/basics/native.ts";
import type { NetConnection } from "../../core/shared/unitrecords.ts";

/** Without their addresses, but every interface: a unit's connection carries no address. */
const FLAGS = 0x010f;
/** Room for a unit that is plugged in between the two calls. */
const SLACK_BYTES = 8192;

type GetAdapters = (
  family: number,
  flags: number,
  reserved: null,
  buffer: Buffer | null,
  size: [number],
) => number;

/** Null once it has failed: it is not tried again. */
let getAdapters: GetAdapters | null | undefined;

/** Null when Windows does not tell. */
export function adapterList(): NetConnection[] | null {
  if (getAdapters === null) return null;
  try {
    getAdapters ??= koffi()
      .load("iphlpapi.dll")
      .func(
        "uint32_t __stdcall GetAdaptersAddresses(uint32_t family, uint32_t flags, void *reserved, " +
          "void *buffer, _Inout_ uint32_t *size)",
      ) as unknown as GetAdapters;
    const size: [number] = [0];
    getAdapters(0, FLAGS, null, null, size);
    if (size[0] === 0) return null;
    const buffer = Buffer.alloc(size[0] + SLACK_BYTES);
    if (getAdapters(0, FLAGS, null, buffer, [buffer.length]) !== 0) return null;
    const found = readAdapters(buffer, koffi().address(buffer));
    return found.length > 0 ? found : null;
  } catch {
    getAdapters = null;
    return null;
  }
}

const MAX_RECORDS = 512;
const RECORD_BYTES = 112;
const MAX_MAC_BYTES = 8;

/** Windows' words for an interface's state. */
const UP = 1;
const DOWN = 2;
const NOT_PRESENT = 6;
const LOWER_LAYER_DOWN = 7;

/** Walks the linked records, whose pointers lead into the buffer itself. */
export function readAdapters(buffer: Buffer, address: bigint): NetConnection[] {
  const inside = (pointer: bigint) => {
    const at = pointer - address;
    return at >= 0n && at < buffer.length ? Number(at) : -1;
  };
  const textAt = (pointer: bigint) => {
    const start = inside(pointer);
    if (start < 0) return "";
    let end = start;
    while (end + 1 < buffer.length && buffer.readUInt16LE(end) !== 0) end += 2;
    return buffer.toString("utf16le", start, end);
  };
  const found: NetConnection[] = [];
  let at = 0;
  for (let count = 0; count < MAX_RECORDS; count++) {
    if (at < 0 || at + RECORD_BYTES > buffer.length) break;
    const macBytes = Math.min(MAX_MAC_BYTES, buffer.readUInt32LE(at + 88));
    const mac = buffer.toString("hex", at + 80, at + 80 + macBytes).toUpperCase();
    const status = buffer.readUInt32LE(at + 104);
    const name = textAt(buffer.readBigUInt64LE(at + 72));
    // The ghost of a unit unplugged would answer for one that is there. Filters bound to an
    // adapter are listed like adapters, under its name and a number.
    if (status !== NOT_PRESENT && !/-\d{4}$/.test(name)) {
      found.push({
        name,
        description: textAt(buffer.readBigUInt64LE(at + 64)),
        mac: mac.replace(/(..)(?=.)/g, "$1-"),
        status: [UP, DOWN, LOWER_LAYER_DOWN].includes(status) ? "Up" : "Disabled",
        media: status === UP ? "Connected" : "Disconnected",
        speed: "",
        ifIndex: buffer.readUInt32LE(at + 4),
      });
    }
    const next = buffer.readBigUInt64LE(at + 8);
    if (next === 0n) break;
    at = inside(next);
  }
  return found;
}
