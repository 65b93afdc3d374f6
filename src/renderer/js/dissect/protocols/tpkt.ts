import { be16, hex, type Names, nameOf } from "../bytes.ts";
import { type DissectionContext, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";

// OSI transport in TCP: RFC 1006 and ISO 8073.
//
//  TPKT  version 1 | reserved 1 | length 2, all of it | …
//  COTP  length 1 | PDU type 1 | …

export const TPKT_VERSION = 3;
export const TPKT_HEADER = 4;
export const CONNECT_REQUEST = 0xe0;
export const COTP_DATA = 0xf0;

export const COTP_TYPE: Names = new Map([
  [CONNECT_REQUEST, "CR Connect Request"],
  [0xd0, "CC Connect Confirm"],
  [COTP_DATA, "DT Data"],
  [0x80, "DR Disconnect Request"],
]);

/** The upper four bits of a transport PDU's type; the lower ones are a credit. */
export const cotpType = (f: Uint8Array, at: number): number => (f[at + 1] ?? 0) & 0xf0;

/** Pushes the two headers by which OSI protocols run over TCP; answers the second, if it is there. */
export function osiTransport(
  ctx: DissectionContext,
  at: number,
  end: number,
  cotpName: string,
): FrameNode | undefined {
  const { f } = ctx;
  const length = be16(f, at + 2);
  const tpkt = push(ctx, layer("tpkt", "TPKT, Version: 3", at, Math.min(TPKT_HEADER, end - at)));
  tpkt.children.push(
    field("ver", "Version", f[at] ?? 0, at, 1),
    lenOf(field("len", "Length", length, at + 2, 2), "be16", at, at + length),
  );
  const from = at + TPKT_HEADER;
  if (from >= end) {
    return undefined;
  }
  const counted = f[from] ?? 0;
  const kind = nameOf(COTP_TYPE, cotpType(f, from)) ?? hex(f[from + 1] ?? 0, 2);
  const size = Math.min(1 + counted, end - from);
  const cotp = push(ctx, layer("cotp", `${cotpName}, ${kind}`, from, size));
  cotp.children.push(
    lenOf(field("len", "Length", counted, from, 1), "u8", from + 1, from + 1 + counted),
    field("pdu", "PDU Type", hex(f[from + 1] ?? 0, 2), from + 1, 1),
  );
  return cotp;
}
