/*
 * Shows an ARP packet as one layer of 28 bytes, with its fields at the offsets that Ethernet and
 * IPv4 addresses give them; the two size fields are shown but don't move anything.
 */
import { be16, hex, ip4, mac, type Names, nameOf } from "./bytes.ts";
import { type Dissector, data, field, layer, push } from "./nodes.ts";

// Address resolution: RFC 826.

const ARP_LEN = 28;

const ARP_OPS: Names = [undefined, "request", "reply"];

export const arp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // A shorter packet is shown whole as data, so no field reaches past the end.
  if (end - at < ARP_LEN) {
    push(ctx, data(f, at, end, "Truncated ARP"));
    return;
  }
  const op = be16(f, at + 6);
  const name = nameOf(ARP_OPS, op);
  const title = `Address Resolution Protocol (${name ?? `opcode ${op}`})`;
  push(ctx, layer("arp", title, at, ARP_LEN, ["spa", "tpa"])).children.push(
    field("htype", "Hardware type", be16(f, at), at, 2),
    field("ptype", "Protocol type", hex(be16(f, at + 2), 4), at + 2, 2),
    field("hlen", "Hardware size", f[at + 4], at + 4, 1),
    field("plen", "Protocol size", f[at + 5], at + 5, 1),
    field("op", "Opcode", name ? `${name} (${op})` : op, at + 6, 2),
    field("sha", "Sender MAC address", mac(f, at + 8), at + 8, 6),
    field("spa", "Sender IP address", ip4(f, at + 14), at + 14, 4),
    field("tha", "Target MAC address", mac(f, at + 18), at + 18, 6),
    field("tpa", "Target IP address", ip4(f, at + 24), at + 24, 4),
  );
  // In an Ethernet payload of 46 bytes, 18 are left for this.
  if (at + ARP_LEN < end) {
    push(ctx, data(f, at + ARP_LEN, end, "Padding"));
  }
};
