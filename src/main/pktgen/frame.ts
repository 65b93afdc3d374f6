/** What a frame's bytes tell about its preamble and checksum. */

import * as zlib from "node:zlib";

const FCS_BYTES = 4;
/** Shorter frames were padded after their last four bytes were written, or never had an FCS. */
const MIN_FRAME_WITH_FCS = 64;

/** The checksum of Ethernet frames. An FCS carries it least significant byte first. */
export function crc32(bytes: Uint8Array, from = 0, to = bytes.length): number {
  return zlib.crc32(bytes.subarray(from, to));
}

const PREAMBLE = 0x55;
/** SFD, SMD-V, SMD-R and SMD-S0 to S3: the frame follows at once. */
const DELIMITERS = new Set([0xd5, 0x07, 0x19, 0xe6, 0x4c, 0x7f, 0xb3]);
/** SMD-C0 to C3: the count of the fragment comes before it. */
const FRAGMENT_DELIMITERS = new Set([0x61, 0x52, 0x9e, 0x2a]);

/** The length of a leading preamble with its start delimiter; 0 without one. */
export function preambleBytes(bytes: Uint8Array): number {
  const run = bytes.findIndex((byte) => byte !== PREAMBLE);
  if (run < 4 || run > 7 || bytes.length < run + 2) return 0;
  const delimiter = bytes[run] ?? 0;
  if (DELIMITERS.has(delimiter)) return run + 1;
  return FRAGMENT_DELIMITERS.has(delimiter) ? run + 2 : 0;
}

/** Whether a frame ends with its own checksum, which the unit would take for payload. */
export function hasTrailingFcs(bytes: Uint8Array): boolean {
  if (bytes.length < MIN_FRAME_WITH_FCS) return false;
  const end = bytes.length - FCS_BYTES;
  const view = new DataView(bytes.buffer, bytes.byteOffset + end, FCS_BYTES);
  return view.getUint32(0, true) === crc32(bytes, 0, end);
}

export const withoutFcs = (bytes: Uint8Array) =>
  bytes.subarray(0, Math.max(0, bytes.length - FCS_BYTES));
