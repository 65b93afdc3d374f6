/*
 * Reads one version byte, then passes the rest to tlvs from the offset that readSpec returns, with
 * names for the types 1 to 4.
 */
import { type Dissector, layer, push } from "../nodes.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// Cisco's negotiation of trunks, which has no public standard.

const VERSION: readonly SpecRow[] = [["ver", "Version", 1]];

const DTP_T = new Map([
  [1, "Domain"],
  [2, "Status"],
  [3, "DTP Type"],
  [4, "Neighbor"],
]);

export const dtp: Dissector = (ctx, at, end) => {
  const made = push(ctx, layer("dtp", "Dynamic Trunk Protocol", at, end - at));
  const o = readSpec(ctx.f, made, at, end, VERSION);
  tlvs(ctx.f, made, o, end, { inclusive: true, names: DTP_T });
};
