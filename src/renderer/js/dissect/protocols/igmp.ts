/*
 * Shows an IGMP message as one layer: type, response time and checksum first, then what type and
 * size call for. A version 3 report gets its group records, each a node with its sources. Other
 * messages of at least 8 bytes get the group address, and a version 3 query gets its flags and
 * counts as well. Limits on records and sources bound the nodes that one message can make.
 */
import { be16, hex, ip4, type Names, nameOf } from "../bytes.ts";
import { type FrameNode, field, layer, push } from "../nodes.ts";
import { type TimeCode, timeField } from "../seconds.ts";
import { asData, type Family, type IpDissector } from "../sets.ts";
import { inetSum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Internet Group Management Protocol: RFC 2236, its version 3 RFC 3376.
//
//  Message    type 1 | response time 1 | checksum 2 | group 4 | …
//  Query 3    … | reserved 4 bits, S 1, robustness 3 | interval 1 | sources 2 | source 4 …
//  Report 3   type 1 | reserved 1 | checksum 2 | reserved 2 | records 2 | …
//  Record     type 1 | words of further data 1 | sources 2 | group 4 | source 4 … | further data …

const IGMP_T = new Map([
  [0x11, "Membership Query"],
  [0x12, "Membership Report v1"],
  [0x16, "Membership Report v2"],
  [0x17, "Leave Group"],
  [0x22, "Membership Report v3"],
]);
const QUERY = 0x11;
const REPORT_V3 = 0x22;

/**
 * Looked up by record type, which starts at 1, so the first place stays empty.
 */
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

const TYPE: readonly SpecRow[] = [["type", "Type", 1, "hex", { map: IGMP_T }]];
const GROUP: readonly SpecRow[] = [["group", "Multicast Address", 4, "ip4"]];
const QUERY_V3: readonly SpecRow[] = [
  [
    "sq",
    "S / QRV",
    1,
    "bits",
    {
      bits: [
        ["s", "S Flag", 3, 1],
        ["qrv", "QRV", 0, 3],
      ],
    },
  ],
  ["qqic", "QQIC", 1],
  ["ns", "Num Src", 2],
];

const RECORDS: readonly SpecRow[] = [
  ["rsv", "Reserved", 2],
  ["nrec", "Num Group Records", 2],
];
const RECORD_LEN = 8;
const RECORD: readonly SpecRow[] = [
  ["rtype", "Record Type", 1, "u", { map: RECORD_T }],
  ["aux", "Aux Data Len", 1],
  ["ns", "Num Src", 2],
  ["mcast", "Multicast Address", 4, "ip4"],
];

/** From 128 on, the time in a version 3 query is a mantissa of 4 bits and an exponent of 3. */
const CODED: TimeCode = {
  // Puts the implied 16 ahead of the mantissa and shifts by the exponent plus 3. Code 0x9a has
  // mantissa 10 and exponent 1: 26 << 4 is 416.
  toCount: (code) => (code < 128 ? code : ((code & 15) | 16) << (((code >> 4) & 7) + 3)),
  toCode: (count) => {
    // The exponent is the place of the highest bit less 7. For 416 that bit is 8, so the exponent
    // is 1, and 416 >> 4 is 26, whose low 4 bits are 10: code 0x9a again. Bits shifted out are
    // lost, so 420 gives the same code.
    const exponent = 31 - Math.clz32(count) - 7;
    return count < 128 ? count : 128 | (exponent << 4) | ((count >> (exponent + 3)) & 15);
  },
};

function record(f: Uint8Array, key: string, at: number): FrameNode {
  const type = f[at] ?? 0;
  const aux = f[at + 1] ?? 0;
  const sources = be16(f, at + 2);
  const text = `${ip4(f, at + 4)} ${nameOf(RECORD_T, type) ?? type}`;
  // The claimed size: 2 sources and 1 word of further data make 8 + 4 * 3 = 20 bytes. It counts
  // sources over the limit too.
  const made = field(key, "Group Record", text, at, RECORD_LEN + 4 * (sources + aux));
  let o = readSpec(f, made, at, at + RECORD_LEN, RECORD);
  for (let i = 0; i < Math.min(sources, MOST_SOURCES); i++, o += 4) {
    made.children.push(field(`src${i}`, "Source Address", ip4(f, o), o, 4));
  }
  return made;
}

function records(f: Uint8Array, made: FrameNode, at: number, end: number): void {
  const count = Math.min(be16(f, at + 2), MOST_RECORDS);
  let o = readSpec(f, made, at, end, RECORDS);
  // A record is begun only if its 8 fixed bytes fit, whatever number the report claims.
  for (let i = 0; i < count && o + RECORD_LEN <= end; i++) {
    const each = record(f, `rec${i}`, o);
    made.children.push(each);
    // Steps by the record's whole length. Going on from the last source shown would land in
    // further data or in sources that were left out.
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
  // Queries of all versions share one type, so the size tells them apart: version 3 has at least
  // 12 bytes.
  const v3Query = type === QUERY && size >= 12;
  const title = `Internet Group Management Protocol, ${nameOf(IGMP_T, type) ?? hex(type, 2)}`;
  const made = push(ctx, layer("igmp", title, at, size));
  const o = readSpec(f, made, at, end, TYPE);
  made.children.push(
    timeField("mrt", "Max Resp Time", f, o, 1, 10, v3Query ? CODED : undefined),
    inetSum(f, at + 2, at, end, whole),
  );
  // Below 8 bytes there is no room for a group or a record count, so the layer ends with the
  // checksum.
  if (size >= 8 && type === REPORT_V3) {
    records(f, made, at + HEADER_LEN, end);
  } else if (size >= 8) {
    readSpec(f, made, at + HEADER_LEN, end, v3Query ? [...GROUP, ...QUERY_V3] : GROUP);
  }
};

export const igmpFamily: Family = {
  ipproto: { 2: igmp },
  short: { igmp: "IGMP" },
};
