/*
 * Reads VRRP advertisements carried directly in IP as protocol 112. Both versions share the first
 * four bytes and the checksum's place, and differ in the two bytes between, in what the checksum
 * covers and in address size. The checksum is placed by the offset that readSpec returns, and the
 * addresses follow the eight-byte header.
 */
import { l4Checksum } from "../../../../core/shared/frame/checksum.ts";
import { hexOf, ip4 } from "../bytes.ts";
import { checked, field, layer, push } from "../nodes.ts";
import { asData, type Family, type IpDissector, segmentOf } from "../sets.ts";
import { inetSum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Virtual Router Redundancy Protocol: version 2 by RFC 3768, version 3 by RFC 5798.
//
//  Version 2  version 4 bits, type 4 | router 1 | priority 1 | addresses 1 | authentication 1 |
//             interval 1 | checksum 2 | address 4 …
//  Version 3  version 4 bits, type 4 | router 1 | priority 1 | addresses 1 |
//             reserved 4 bits, interval 12 | checksum 2 | address 4 or 16 …

const HEADER_LEN = 8;
const MOST_ADDRESSES = 16;

const HEAD: readonly SpecRow[] = [
  [
    "vt",
    "Version / Packet type",
    1,
    "bits",
    {
      bits: [
        ["ver", "Version", 4, 4],
        ["type", "Packet type", 0, 4, (type) => (type === 1 ? "Advertisement (1)" : type)],
      ],
    },
  ],
  ["vrid", "Virtual Rtr ID", 1],
  ["prio", "Priority", 1],
  ["count", "Addr Count", 1],
];

const VERSION_2: readonly SpecRow[] = [
  ["auth", "Auth Type", 1],
  ["adver", "Adver Int", 1, "u", { show: (seconds) => `${seconds} s` }],
];

const VERSION_3: readonly SpecRow[] = [
  ["int", "Adver Int", 2, "bits", { bits: [["adver", "Adver Int (centiseconds)", 0, 12]] }],
];

const vrrp: IpDissector = (ctx, at, end, pseudo, whole) => {
  if (end - at < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const version = (f[at] ?? 0) >> 4;
  const count = f[at + 3] ?? 0;
  const title = `Virtual Router Redundancy Protocol v${version}`;
  const made = push(ctx, layer("vrrp", title, at, end - at));
  const { children } = made;
  // Either version's rows fill two bytes after the common four, so ck is at + 6. Versions other
  // than 2 are read with the layout of version 3.
  const ck = readSpec(f, made, at, end, [...HEAD, ...(version === 2 ? VERSION_2 : VERSION_3)]);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segmentOf(pseudo, ck));
  // Version 2 sums the message alone; version 3 also takes in the IP pseudo-header, hence the
  // segment built from pseudo.
  children.push(
    version === 2
      ? inetSum(f, ck, at, end, whole)
      : checked("checksum", "Checksum", f, ck, whole, sumOf),
  );
  const size = version === 3 && pseudo.v6 ? 16 : 4;
  let o = at + HEADER_LEN;
  // Three limits hold: the announced count, sixteen, and the bytes present. A count of 200 in a
  // 20-byte message with 4-byte addresses yields three fields.
  for (let i = 0; i < Math.min(count, MOST_ADDRESSES) && o + size <= end; i++, o += size) {
    const text = size === 4 ? ip4(f, o) : hexOf(f, o, o + size);
    children.push(field(`ip${i}`, "IP Address", text, o, size));
  }
};

export const vrrpFamily: Family = {
  ipproto: { 112: vrrp },
  short: { vrrp: "VRRP" },
};
