import { type Bytes, be, join } from "./frames.ts";

/** A BER element: its tag, the length and the value, a text standing for its UTF-8 bytes. */
export function ber(tag: number, ...parts: readonly (Bytes | string)[]): Uint8Array {
  const value = join(...parts);
  const length = value.length < 0x80 ? [value.length] : [0x82, ...be(2, value.length)];
  return join([tag], length, value);
}
