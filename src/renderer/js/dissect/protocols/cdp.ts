import { type DissectionContext, layer, push } from "../nodes.ts";
import { oddSumField } from "./oddsum.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// Cisco's discovery of neighbours, which has no public standard.
//
//  version 1 | time to live 1 | checksum 2 | TLVs …

const VERSION: readonly SpecRow[] = [["ver", "Version", 1]];
const TTL: readonly SpecRow[] = [["ttl", "TTL", 1, "u", { show: (ttl) => `${ttl} s` }]];

const CDP_T = new Map([
  [1, "Device ID"],
  [2, "Addresses"],
  [3, "Port ID"],
  [4, "Capabilities"],
  [5, "Software Version"],
  [6, "Platform"],
  [10, "Native VLAN"],
  [11, "Duplex"],
]);

export function cdp(ctx: DissectionContext, at: number, end: number, whole: boolean): void {
  const { f } = ctx;
  const made = push(ctx, layer("cdp", "Cisco Discovery Protocol", at, end - at));
  const o = readSpec(f, made, at, end, VERSION);
  if (at + 4 <= end) {
    readSpec(f, made, o, end, TTL);
    made.children.push(oddSumField(f, at, end, whole));
    tlvs(f, made, at + 4, end, { inclusive: true, names: CDP_T });
  }
}
