/** How protocols of ISO travel over TCP. */

import { type Bytes, cat, hex, measured, u16 } from "./bytes.ts";

export const tpkt = (...parts: readonly Bytes[]): Buffer =>
  measured((length) => cat([3, 0], u16(length), ...parts));

/** Data of an open ISO connection, all of it in one piece. */
export const cotpData = (...parts: readonly Bytes[]): Buffer => tpkt(hex("02 F0 80"), ...parts);
