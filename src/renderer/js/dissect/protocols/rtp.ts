/*
 * Turns a UDP payload on port 5004 into one RTP layer. The dissector tests length and version
 * first and hands whatever fails to asData as a whole. Otherwise it splits the first two bytes
 * into bits, pushes the layer, adds the fixed fields in byte order and puts what lies behind the
 * contributing sources last, as payload.
 */
import { be16, be32, hex, type Names, named } from "../bytes.ts";
import { bits, type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";

// Real-time Transport Protocol: RFC 3550.
//
//  version 2 bits, padding 1, extension 1, sources 4 | marker 1 bit, payload type 7 | sequence 2 |
//  timestamp 4 | source 4 | contributing sources … | payload …

const HEADER = 12;
const VERSION = 2;

const RTP_PT: Names = new Map([
  [0, "ITU-T G.711 PCMU"],
  [3, "GSM 06.10"],
  [4, "ITU-T G.723"],
  [8, "ITU-T G.711 PCMA"],
  [9, "ITU-T G.722"],
  [18, "ITU-T G.729"],
  [96, "dynamic"],
  [101, "telephone-event"],
]);

const payloadText = (type: number) => named(RTP_PT, type);

const rtp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // The length comes first, so that the reads up to at + 11 stay inside the range. A first byte of
  // 0x80 gives 2 and passes.
  if (end - at < HEADER || (f[at] as number) >> 6 !== VERSION) {
    asData(ctx, at, end);
    return;
  }
  const header = field("hdr", "Header", hex(be16(f, at), 4), at, 2);
  header.children.push(
    bits(f, "v", "Version", at, 2, 14, 2),
    bits(f, "p", "Padding", at, 2, 13, 1),
    bits(f, "x", "Extension", at, 2, 12, 1),
    bits(f, "cc", "Contributing source identifiers count", at, 2, 8, 4),
    bits(f, "m", "Marker", at, 2, 7, 1),
    bits(f, "pt", "Payload type", at, 2, 0, 7, { show: payloadText }),
  );
  const { children } = push(
    ctx,
    layer("rtp", "Real-Time Transport Protocol", at, end - at, ["seq"]),
  );
  const source = hex(be32(f, at + 8), 8);
  children.push(
    header,
    field("seq", "Sequence number", be16(f, at + 2), at + 2, 2),
    field("ts", "Timestamp", be32(f, at + 4), at + 4, 4),
    field("ssrc", "Synchronization source identifier", source, at + 8, 4),
  );
  // The low four bits count sources of 4 bytes: 0x82 puts the payload at at + 20.
  const payload = at + HEADER + 4 * ((f[at] as number) & 0x0f);
  if (payload < end) {
    children.push(data(f, payload, end, "Payload"));
  }
};

export const rtpFamily: Family = {
  udp: { 5004: rtp },
  short: { rtp: "RTP" },
};
