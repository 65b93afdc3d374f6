/** Frames of IEEE 802.3: a length in place of the type, and a header that tells what follows. */

import { type Bytes, cat, hex, u16 } from "./bytes.ts";
import { eth, pad60, type Tag } from "./layers.ts";
import { MAC } from "./plan.ts";

export function llcFrame(
  dst: Bytes,
  header: Bytes,
  payload: Bytes,
  tags: readonly Tag[] = [],
): Buffer {
  const packet = cat(header, payload);
  return pad60(cat(eth(dst, MAC.router, packet.length, tags), packet));
}

/** The header of a protocol that Cisco numbered. */
export const ciscoSnap = (protocol: number): Buffer => cat(hex("AA AA 03 00000C"), u16(protocol));
