import { internetChecksum } from "../../../core/shared/frame/checksum.ts";
import { be16, nameOf } from "./bytes.ts";
import { ETYPE } from "./names.ts";
import { bits, type Dissector, layer, push } from "./nodes.ts";
import { asData, sets } from "./sets.ts";

// Label stacks: RFC 3032.

const MOST_LABELS = 8;

const labelText = (label: number) => (label < 16 ? `${label} (reserved)` : label);

/** The first byte of an IPv4 header without options. */
const PLAIN_IPV4 = 0x45;

/**
 * The version of the datagram behind a label stack, 0 when there is none. An Ethernet frame of a
 * pseudowire may start with a 4 or 6, too: it has its type where a datagram has its source.
 */
function ipVersion(f: Uint8Array, at: number, end: number): number {
  const version = at < end ? (f[at] as number) >> 4 : 0;
  if (f[at] === PLAIN_IPV4 || nameOf(ETYPE, be16(f, at + 12)) === undefined) {
    return version;
  }
  const size = version === 4 ? be16(f, at + 2) : 40 + be16(f, at + 4);
  const header = at + ((f[at] ?? 0) & 15) * 4;
  const sound = size === end - at || (version === 4 && internetChecksum(f, at, header) === 0);
  return sound ? version : 0;
}

export const mpls: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const stack = push(ctx, layer("mpls", "MultiProtocol Label Switching Header", at, 0, ["label0"]));
  let o = at;
  for (let i = 0, bottom = false; !bottom && i < MOST_LABELS && o + 4 <= end; i++, o += 4) {
    const label = bits(f, `label${i}`, "MPLS Label", o, 4, 12, 20, { show: labelText });
    label.mask = undefined;
    label.children.push(
      bits(f, "tc", "MPLS Traffic Class", o, 4, 9, 3),
      bits(f, "bos", "MPLS Bottom Of Label Stack", o, 4, 8, 1),
      bits(f, "ttl", "MPLS TTL", o, 4, 0, 8),
    );
    stack.children.push(label);
    bottom = ((f[o + 2] as number) & 1) === 1;
  }
  stack.len = o - at;
  const version = ipVersion(f, o, end);
  const inner = version === 4 ? sets.core.ipv4 : version === 6 ? sets.core.ipv6 : asData;
  inner(ctx, o, end);
};
