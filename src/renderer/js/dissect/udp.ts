import { l4Checksum } from "../../../core/shared/frame/checksum.ts";
import { application } from "./application.ts";
import { be16 } from "./bytes.ts";
import { portText } from "./names.ts";
import { CHECKSUM, checked, data, type FrameNode, field, layer, lenOf, push } from "./nodes.ts";
import { type IpDissector, type PseudoHeader, segmentOf } from "./sets.ts";
import { geneve, vxlan } from "./tunnels.ts";

// UDP: RFC 768.

const UDP_LEN = 8;
const VXLAN_PORT = 4789;
const GENEVE_PORT = 6081;

/** The checksum of a datagram, which covers what its own length says. */
function udpChecksum(
  f: Uint8Array,
  at: number,
  end: number,
  length: number,
  pseudo: PseudoHeader,
  whole: boolean,
): FrameNode {
  if (!pseudo.v6 && be16(f, at + 6) === 0) {
    const none = field("checksum", "Checksum", "0x0000 [none]", at + 6, 2);
    none.ed = CHECKSUM;
    return none;
  }
  const covered = whole && length >= UDP_LEN && at + length <= end;
  const segment = segmentOf(pseudo, at + 6, length);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  return checked("checksum", "Checksum", f, at + 6, covered, sumOf);
}

export const udp: IpDissector = (ctx, at, end, pseudo, whole) => {
  const { f } = ctx;
  if (end - at < UDP_LEN) {
    push(ctx, data(f, at, end, "Truncated UDP"));
    return;
  }
  const sport = be16(f, at);
  const dport = be16(f, at + 2);
  const length = be16(f, at + 4);
  push(ctx, layer("udp", "User Datagram Protocol", at, UDP_LEN, ["sport", "dport"])).children.push(
    field("sport", "Source port", portText(sport), at, 2),
    field("dport", "Destination port", portText(dport), at + 2, 2),
    lenOf(field("len", "Length", length, at + 4, 2), "be16", at, at + length),
    udpChecksum(f, at, end, length, pseudo, whole),
  );
  const from = at + UDP_LEN;
  const stop = Math.min(end, at + length);
  if (dport === VXLAN_PORT && stop - from >= 8) {
    vxlan(ctx, from, stop);
  } else if (dport === GENEVE_PORT && stop - from >= 8) {
    geneve(ctx, from, stop);
  } else {
    application(ctx, sport, dport, from, stop, "udp");
  }
};
