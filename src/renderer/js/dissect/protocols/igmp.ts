import { be16, hex, ip4, type Names, named, nameOf } from "../bytes.ts";
import { bits, type FrameNode, field, layer, push } from "../nodes.ts";
import { asData, type Family, type IpDissector } from "../sets.ts";
import { inetSum } from "./fields.ts";

//  | type 1 | response time 1 | checksum 2 | group 4 |
//      a version 3 query goes on:  | S : 1, QRV : 3 | QQIC 1 | sources 2 | source 4 … |
//  | 0x22 | reserved 1 | checksum 2 | reserved 2 | records 2 |                 version 3 report
//      | type 1 | words of aux data 1 | sources 2 | group 4 | source 4 … | aux data |   a record

const IGMP_T = new Map([
  [0x11, "Membership Query"],
  [0x12, "Membership Report v1"],
  [0x16, "Membership Report v2"],
  [0x17, "Leave Group"],
  [0x22, "Membership Report v3"],
]);
const QUERY = 0x11;
const REPORT_V3 = 0x22;

const RECORD_T: Names = [
  undefined,
  "Mode Is Include",
  "Mode Is Exclude",
  "Change To Include Mode",
  "Change To Exclude Mode",
  "Allow New Sources",
  "Block Old Sources",
];

const HEADER_LEN = 4;
const MOST_RECORDS = 16;
const MOST_SOURCES = 16;

/** Tenths of a second; from 128 on a version 3 query holds a mantissa and an exponent. */
function responseTime(code: number, v3Query: boolean): number {
  return v3Query && code >= 128 ? ((code & 15) | 16) << (((code >> 4) & 7) + 3) : code;
}

function record(f: Uint8Array, key: string, at: number): FrameNode {
  const type = f[at] ?? 0;
  const aux = f[at + 1] ?? 0;
  const sources = be16(f, at + 2);
  const text = `${ip4(f, at + 4)} ${nameOf(RECORD_T, type) ?? type}`;
  const made = field(key, "Group Record", text, at, 8 + 4 * (sources + aux));
  made.children.push(
    field("rtype", "Record Type", named(RECORD_T, type), at, 1),
    field("aux", "Aux Data Len", aux, at + 1, 1),
    field("ns", "Num Src", sources, at + 2, 2),
    field("mcast", "Multicast Address", ip4(f, at + 4), at + 4, 4),
  );
  for (let i = 0; i < Math.min(sources, MOST_SOURCES); i++) {
    const o = at + 8 + 4 * i;
    made.children.push(field(`src${i}`, "Source Address", ip4(f, o), o, 4));
  }
  return made;
}

function records(f: Uint8Array, made: FrameNode, at: number, end: number): void {
  const count = be16(f, at + 6);
  made.children.push(
    field("rsv", "Reserved", be16(f, at + 4), at + 4, 2),
    field("nrec", "Num Group Records", count, at + 6, 2),
  );
  let o = at + 8;
  for (let i = 0; i < Math.min(count, MOST_RECORDS) && o + 8 <= end; i++) {
    const each = record(f, `rec${i}`, o);
    made.children.push(each);
    o += each.len;
  }
}

const igmp: IpDissector = (ctx, at, end, _pseudo, whole) => {
  if (end - at < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const size = end - at;
  const type = f[at] ?? 0;
  const v3Query = type === QUERY && size >= 12;
  const title = `Internet Group Management Protocol, ${nameOf(IGMP_T, type) ?? hex(type, 2)}`;
  const made = push(ctx, layer("igmp", title, at, size));
  made.children.push(
    field("type", "Type", named(IGMP_T, type, 2), at, 1),
    field("mrt", "Max Resp Time", `${responseTime(f[at + 1] ?? 0, v3Query) / 10} s`, at + 1, 1),
    inetSum(f, at + 2, at, end, whole),
  );
  if (size >= 8 && type === REPORT_V3) {
    records(f, made, at, end);
  } else if (size >= 8) {
    made.children.push(field("group", "Multicast Address", ip4(f, at + 4), at + 4, 4));
  }
  if (v3Query) {
    made.children.push(
      bits(f, "s", "S Flag", at + 8, 1, 3, 1),
      bits(f, "qrv", "QRV", at + 8, 1, 0, 3),
      field("qqic", "QQIC", f[at + 9], at + 9, 1),
      field("ns", "Num Src", be16(f, at + 10), at + 10, 2),
    );
  }
};

export const igmpFamily: Family = {
  ipproto: { 2: igmp },
  short: { igmp: "IGMP" },
};
