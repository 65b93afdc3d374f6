/*
 * Breaks an EIGRP packet, carried as IP protocol 88, into one layer with a field for each header
 * value and its TLVs. Version, opcode and checksum are read by hand, and the remaining header rows
 * come from a table. The offset returned by one step is where the next begins, so the order of the
 * calls follows the order of the bytes.
 */
import { named, nameOf } from "../bytes.ts";
import { field, layer, push } from "../nodes.ts";
import { asData, type Family, type IpDissector } from "../sets.ts";
import { inetSum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// Enhanced Interior Gateway Routing Protocol: RFC 7868.
//
//  version 1 | opcode 1 | checksum 2 | flags 4 | sequence 4 | acknowledge 4 | router 2 | AS 2 |
//  TLVs …

const HEADER_LEN = 4;

const OPCODES = new Map([
  [1, "Update"],
  [3, "Query"],
  [4, "Reply"],
  [5, "Hello"],
  [10, "SIA-Query"],
  [11, "SIA-Reply"],
]);

const AFTER_CHECKSUM: readonly SpecRow[] = [
  ["flags", "Flags", 4, "hex"],
  ["seq", "Sequence", 4],
  ["ack", "Acknowledge", 4],
  ["vrid", "Virtual Router ID", 2],
  ["as", "Autonomous System", 2],
];

const NAMES = new Map([
  [1, "Parameters"],
  [4, "Software Version"],
  [0x102, "IPv4 Internal Route"],
]);

const eigrp: IpDissector = (ctx, at, end, _pseudo, whole) => {
  // Four bytes cover version, opcode and checksum, the fields read directly below.
  if (end - at < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const op = f[at + 1] ?? 0;
  const made = push(ctx, layer("eigrp", `Cisco EIGRP, ${nameOf(OPCODES, op) ?? op}`, at, end - at));
  made.children.push(
    field("ver", "Version", f[at] ?? 0, at, 1),
    field("op", "Opcode", named(OPCODES, op), at + 1, 1),
    inetSum(f, at + 2, at, end, whole),
  );
  const o = readSpec(f, made, at + 4, end, AFTER_CHECKSUM);
  // The table's rows take 4 + 4 + 4 + 2 + 2 = 16 bytes, so the TLVs of a full header start at +
  // 20.
  tlvs(f, made, o, end, { inclusive: true, names: NAMES });
};

export const eigrpFamily: Family = {
  ipproto: { 88: eigrp },
  short: { eigrp: "EIGRP" },
};
