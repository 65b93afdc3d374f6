import { fromHex, hexOf, join, NOT_HEX, txt } from "./bytes.ts";
import { lenRead, lenWrite } from "./lengths.ts";
import type { EditDescriptor, LengthEncoding } from "./nodes.ts";

const ENCODER = new TextEncoder();

/**
 * Types back a value that is padded to a multiple of `align` bytes and counted, without its
 * padding, by the length field at `lenAt`. The frame changes by whole multiples; the block's own
 * length is set so that it is right once every length has followed that change.
 */
export function paddedEdit(
  lenAt: number,
  enc: LengthEncoding,
  align: number,
  asText: boolean,
): EditDescriptor {
  const padded = (n: number) => Math.ceil(n / align) * align;
  return {
    t: "custom",
    read: (f, at, len) => (asText ? txt(f, at, at + len) : hexOf(f, at, at + len, " ")),
    write: (f, at, len, text) => {
      const typed = asText ? ENCODER.encode(text) : fromHex(text);
      if (!typed) {
        return NOT_HEX;
      }
      const delta = padded(typed.length) - padded(len);
      const padding = new Uint8Array(padded(typed.length) - typed.length);
      const out = join(f.subarray(0, at), typed, padding, f.subarray(at + padded(len)));
      lenWrite(out, lenAt, enc, lenRead(f, lenAt, enc) + typed.length - len - delta);
      return { data: out, at, delta };
    },
  };
}
