/*
 * Shows a UDLD message as one layer: the four header bytes as fields, then the TLVs, which tlvs
 * adds to the same layer.
 */
import { hex, type Names, nameOf } from "../bytes.ts";
import { bits, type DissectionContext, data, field, layer, push } from "../nodes.ts";
import { oddSumField } from "./oddsum.ts";
import { tlvs } from "./tlvs.ts";

// Unidirectional Link Detection: RFC 5171.
//
//  version 3 bits, opcode 5 | flags 1 | checksum 2 | TLVs …

const OPCODES: Names = ["Reserved", "Probe", "Echo", "Flush"];

const UDLD_T = new Map([
  [1, "Device ID"],
  [2, "Port ID"],
  [3, "Echo"],
  [4, "Message Interval"],
  [5, "Timeout Interval"],
  [6, "Device Name"],
  [7, "Sequence Number"],
]);

/**
 * A listed opcode reads Probe (1), an unlisted one such as 9 reads 9 (9).
 */
const OPCODE = { show: (op: number) => `${nameOf(OPCODES, op) ?? op} (${op})` };

export function udld(ctx: DissectionContext, at: number, end: number, whole: boolean): void {
  const { f } = ctx;
  const made = push(ctx, layer("udld", "Unidirectional Link Detection", at, end - at));
  // With fewer than four bytes the checksum is incomplete and no TLV can start, so the rest stays
  // plain data.
  if (at + 4 > end) {
    made.children.push(data(f, at, end));
    return;
  }
  made.children.push(
    bits(f, "ver", "Version", at, 1, 5, 3),
    bits(f, "opcode", "Opcode", at, 1, 0, 5, OPCODE),
    field("flags", "Flags", hex(f[at + 1] ?? 0, 2), at + 1, 1),
    oddSumField(f, at, end, whole),
  );
  tlvs(f, made, at + 4, end, { inclusive: true, names: UDLD_T });
}
