import { be16, hex } from "../bytes.ts";
import { bits, type DissectionContext, type Dissector, field, layer, push } from "../nodes.ts";
import { type Family, nests, sets } from "../sets.ts";

// Two ways to send every frame over two networks at once, from the same standard.
//
//  HSR  path 4 bits, size 12 | sequence 2 | type 2 | payload …
//  PRP  … payload | sequence 2 | LAN 4 bits, size 12 | suffix 2

const HSR_TAG = 6;
const PRP_TRAILER = 6;
const PRP_SUFFIX = 0x88fb;
const SHORTEST = 20;

const pathText = (path: number) => `${path} (LAN ${path % 2 ? "B" : "A"})`;

const hsr: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (!nests(ctx, at, end)) {
    return;
  }
  const title = "High-availability Seamless Redundancy (IEC 62439-3)";
  const from = Math.min(at + HSR_TAG, end);
  const type = be16(f, at + 4);
  push(ctx, layer("hsr", title, at, from - at)).children.push(
    bits(f, "path", "Path", at, 2, 12, 4, { show: pathText }),
    bits(f, "lsdu", "LSDU size", at, 2, 0, 12),
    field("seq", "Sequence number", be16(f, at + 2), at + 2, 2),
    field("type", "Type", hex(type, 4), at + 4, 2),
  );
  if (from < end) {
    sets.core.payloadOfEtype(ctx, type, from, end);
  }
};

const LAN = new Map([
  [0xa, "A"],
  [0xb, "B"],
]);

const lanText = (lan: number) => {
  const letter = LAN.get(lan);
  return letter ? `LAN ${letter} (${hex(lan, 1)})` : hex(lan, 1);
};

export function prpTrailer(ctx: DissectionContext, end: number): boolean {
  const { f } = ctx;
  if (end < SHORTEST || be16(f, end - 2) !== PRP_SUFFIX) {
    return false;
  }
  const at = end - PRP_TRAILER;
  const lan = LAN.get((f[at + 2] ?? 0) >> 4) ?? "?";
  const title = `Parallel Redundancy Protocol trailer, LAN ${lan}`;
  push(ctx, layer("prp", title, at, PRP_TRAILER, ["seq"])).children.push(
    field("seq", "Sequence number", be16(f, at), at, 2),
    bits(f, "lan", "LAN", at + 2, 2, 12, 4, { show: lanText }),
    bits(f, "lsdu", "LSDU size", at + 2, 2, 0, 12),
    field("suffix", "PRP suffix", hex(PRP_SUFFIX, 4), at + 4, 2),
  );
  return true;
}

const ETYPE = 0x892f;

export const hsrPrpFamily: Family = {
  etype: { [ETYPE]: hsr },
  short: { hsr: "HSR", prp: "PRP" },
};
