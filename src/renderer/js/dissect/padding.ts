import { be16 } from "./bytes.ts";
import { type DissectionContext, data, push } from "./nodes.ts";
import { sets } from "./sets.ts";

// What stands behind a datagram in its frame.

export const PRP_LEN = 6;
export const PRP_SUFFIX = 0x88fb;

/** Whether the last bytes of [from, end) are a PRP trailer: it names their count. */
export const endsInTrailer = (f: Uint8Array, from: number, end: number) =>
  end - from >= PRP_LEN &&
  be16(f, end - 2) === PRP_SUFFIX &&
  (be16(f, end - 4) & 0x0fff) === end - from;

/** What stands after a datagram: padding, and perhaps a PRP trailer at the region's end. */
export function afterDatagram(ctx: DissectionContext, stop: number, end: number): void {
  const { f } = ctx;
  const marked = end - stop >= PRP_LEN && be16(f, end - 2) === PRP_SUFFIX;
  const padded = marked ? end - PRP_LEN : end;
  if (stop < padded) {
    push(ctx, data(f, stop, padded, "Padding"));
  }
  if (marked) {
    sets.protocols.prpTrailer(ctx, end);
  }
}
