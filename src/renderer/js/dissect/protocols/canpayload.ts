import { fromHex, hexOf, join } from "../bytes.ts";
import type { EditDescriptor, EditResult } from "../nodes.ts";

// Payloads of CAN and CAN FD (ISO 11898-1) in messages of IEEE 1722.

const FD = 0x02;
const PAD_SHIFT = 6;
const QUADLET = 4;
const MOST = 64;
const MOST_CLASSIC = 8;

/** The payload lengths of the DLC codes 0 to 15. */
const FD_LEN = [0, 1, 2, 3, 4, 5, 6, 7, 8, 12, 16, 20, 24, 32, 48, 64];

/** The DLC of a payload of `n` bytes, or -1 when CAN has no such payload. */
export function dlcOf(n: number, fd: boolean): number {
  return fd ? FD_LEN.indexOf(n) : n <= MOST_CLASSIC ? n : -1;
}

function refusalOf(n: number, fd: boolean): string | undefined {
  if (n > MOST) {
    return "A CAN payload is 64 bytes at most";
  }
  if (dlcOf(n, fd) >= 0) {
    return undefined;
  }
  return fd
    ? "A CAN FD payload is 0-8, 12, 16, 20, 24, 32, 48 or 64 bytes"
    : "A classic CAN payload is 8 bytes at most";
}

/**
 * Types back the payload of a CAN message in IEEE 1722. The message stays a whole number of
 * quadlets: its padding, and the count of it in the flags, follow the payload.
 */
export function canPayloadWriter(
  flagsAt: number,
  messageAt: number,
  payloadAt: number,
): EditDescriptor {
  const write = (f: Uint8Array, at: number, len: number, text: string): EditResult => {
    const flags = f[flagsAt] as number;
    const typed = fromHex(text);
    if (!typed) {
      return { error: "Type the payload in hexadecimal, two digits a byte" };
    }
    const error = refusalOf(typed.length, (flags & FD) !== 0);
    if (error !== undefined) {
      return { error };
    }
    const size = payloadAt - messageAt + typed.length;
    const padding = (QUADLET - (size % QUADLET)) % QUADLET;
    const rest = f.subarray(at + len + (flags >> PAD_SHIFT));
    const out = join(f.subarray(0, at), typed, new Uint8Array(padding), rest);
    out[flagsAt] = (padding << PAD_SHIFT) | (flags & ~(-1 << PAD_SHIFT));
    return { data: out, at, delta: out.length - f.length };
  };
  return { t: "custom", read: (f, at, len) => hexOf(f, at, at + len), write };
}
