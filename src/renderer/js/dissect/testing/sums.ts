import { internetChecksum } from "../../../../core/shared/frame/checksum.ts";
import { type Bytes, be, join } from "./frames.ts";

/** Bytes with the Internet checksum of all of them written at an offset. */
export function inetSummed(bytes: Bytes, at: number): Uint8Array {
  const out = join(bytes);
  out.set(be(2, internetChecksum(out, 0, out.length, at)), at);
  return out;
}
