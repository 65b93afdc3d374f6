import { be16, hex } from "../bytes.ts";
import { FIRST_TYPE } from "../names.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { PRP_LEN, PRP_SUFFIX } from "../padding.ts";
import { type Family, nests, sets } from "../sets.ts";

// Two ways to send every frame over two networks at once: IEC 62439-3.
//
//  HSR  path 4 bits, size 12 | sequence 2 | type 2 | payload …
//  PRP  payload … | sequence 2 | LAN 4 bits, size 12 | suffix 2

const HSR_TAG = 6;
const SIZE = 0x0fff;

const pathText = (path: number) => `${path} (LAN ${path % 2 ? "B" : "A"})`;

/** The size in the word at `at`, which counts the bytes from `from` on. */
function size(f: Uint8Array, at: number, from: number): FrameNode {
  const made = bits(f, "lsdu", "LSDU size", at, 2, 0, 12);
  return lenOf(made, "be16", from, from + (be16(f, at) & SIZE), { mask: SIZE });
}

const hsr: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (!nests(ctx, at, end)) {
    return;
  }
  const title = "High-availability Seamless Redundancy (IEC 62439-3)";
  const from = Math.min(at + HSR_TAG, end);
  const type = be16(f, at + 4);
  const typeField = field("type", "Type", hex(type, 4), at + 4, 2);
  push(ctx, layer("hsr", title, at, from - at)).children.push(
    bits(f, "path", "Path", at, 2, 12, 4, { show: pathText }),
    size(f, at, at),
    field("seq", "Sequence number", be16(f, at + 2), at + 2, 2),
    type < FIRST_TYPE
      ? lenOf(typeField, "be16", from, from + type, { most: FIRST_TYPE - 1 })
      : typeField,
  );
  if (from < end) {
    sets.core.afterType(ctx, at + 4, end);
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

export function prpTrailer(ctx: DissectionContext, end: number): void {
  const { f } = ctx;
  const at = end - PRP_LEN;
  const lan = LAN.get((f[at + 2] ?? 0) >> 4) ?? "?";
  const title = `Parallel Redundancy Protocol trailer, LAN ${lan}`;
  push(ctx, layer("prp", title, at, PRP_LEN, ["seq"])).children.push(
    field("seq", "Sequence number", be16(f, at), at, 2),
    bits(f, "lan", "LAN", at + 2, 2, 12, 4, { show: lanText }),
    // The region starts with the type ahead of it, so that a header put in behind that counts.
    size(f, at + 2, end - (be16(f, at + 2) & SIZE) - 2),
    field("suffix", "PRP suffix", hex(PRP_SUFFIX, 4), at + 4, 2),
  );
}

const ETYPE = 0x892f;

export const hsrPrpFamily: Family = {
  etype: { [ETYPE]: hsr },
  short: { hsr: "HSR", prp: "PRP" },
};
