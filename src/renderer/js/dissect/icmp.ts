/*
 * Takes ICMP messages for IPv4 and IPv6 apart, each into a single layer. Both functions show type,
 * code and checksum first, then the fields of the few types they know. They differ in the
 * checksum: ICMP sums its own bytes only, while ICMPv6 also covers a pseudo-header, which its
 * caller has to pass in.
 */
import { internetChecksum, l4Checksum } from "../../../core/shared/frame/checksum.ts";
import { be16, hex, ip6, type Names } from "./bytes.ts";
import { coded } from "./names.ts";
import { checked, type DissectionContext, data, field, layer, push } from "./nodes.ts";
import { type IpDissector, segmentOf } from "./sets.ts";

// ICMP: RFC 792, for IPv6 RFC 4443.

const ICMP4: Names = new Map([
  [0, "Echo (ping) reply"],
  [3, "Destination unreachable"],
  [4, "Source quench"],
  [5, "Redirect"],
  [8, "Echo (ping) request"],
  [9, "Router advertisement"],
  [10, "Router solicitation"],
  [11, "Time exceeded"],
  [12, "Parameter problem"],
  [13, "Timestamp"],
  [14, "Timestamp reply"],
]);

const ICMP6: Names = new Map([
  [1, "Destination unreachable"],
  [2, "Packet too big"],
  [3, "Time exceeded"],
  [4, "Parameter problem"],
  [128, "Echo (ping) request"],
  [129, "Echo (ping) reply"],
  [130, "Multicast listener query"],
  [131, "Multicast listener report"],
  [133, "Router solicitation"],
  [134, "Router advertisement"],
  [135, "Neighbor solicitation"],
  [136, "Neighbor advertisement"],
  [137, "Redirect"],
  [143, "Multicast listener report v2"],
]);

export function icmp(ctx: DissectionContext, at: number, end: number, whole: boolean): void {
  const { f } = ctx;
  if (end - at < 4) {
    push(ctx, data(f, at, end, "Truncated ICMP"));
    return;
  }
  const type = f[at] as number;
  // The last argument is the place of the checksum itself, which can't be part of its own sum.
  const sumOf = (frame: Uint8Array) => internetChecksum(frame, at, end, at + 2);
  const { children } = push(
    ctx,
    layer("icmp", "Internet Control Message Protocol", at, end - at, ["type"]),
  );
  children.push(
    field("type", "Type", coded(ICMP4, type), at, 1),
    field("code", "Code", f[at + 1], at + 1, 1),
    checked("checksum", "Checksum", f, at + 2, whole, sumOf),
  );
  let o = at + 4;
  // A request or reply shorter than 8 bytes has no room for both numbers, so its rest is shown as
  // data.
  if ((type === 8 || type === 0) && end - at >= 8) {
    const ident = be16(f, o);
    children.push(
      field("ident", "Identifier", `${ident} (${hex(ident, 4)})`, o, 2),
      field("seq", "Sequence number", be16(f, o + 2), o + 2, 2),
    );
    // `o` moves only when the two numbers were shown; for other types the data starts right behind
    // the checksum, at byte 4.
    o += 4;
  }
  if (o < end) {
    children.push(data(f, o, end));
  }
}

export const icmp6: IpDissector = (ctx, at, end, pseudo, whole) => {
  const { f } = ctx;
  if (end - at < 4) {
    push(ctx, data(f, at, end, "Truncated ICMPv6"));
    return;
  }
  const type = f[at] as number;
  // The segment joins the pseudo-header to the place of the checksum, two bytes into the message.
  const segment = segmentOf(pseudo, at + 2);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  const { children } = push(
    ctx,
    layer("icmpv6", "Internet Control Message Protocol v6", at, end - at, ["type"]),
  );
  children.push(
    field("type", "Type", coded(ICMP6, type), at, 1),
    field("code", "Code", f[at + 1], at + 1, 1),
    checked("checksum", "Checksum", f, at + 2, whole, sumOf),
  );
  // The target address is at bytes 8 to 23, hence the minimum of 24.
  if ((type === 135 || type === 136) && end - at >= 24) {
    children.push(field("target", "Target address", ip6(f, at + 8), at + 8, 16));
  } else if ((type === 128 || type === 129) && end - at >= 8) {
    children.push(
      field("ident", "Identifier", be16(f, at + 4), at + 4, 2),
      field("seq", "Sequence", be16(f, at + 6), at + 6, 2),
    );
  }
};
