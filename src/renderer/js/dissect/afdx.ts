/*
 * Reads the virtual link, network and equipment of an AFDX frame out of its two MAC addresses, and
 * later what lies around the end of its IPv4 datagram. The first step leaves its layer and link
 * number in the context. The second adds fields to that same layer, so it has to run afterwards,
 * and it does nothing when no link was left there.
 */
import { be16, ip4, mac, type Names, nameOf } from "./bytes.ts";
import { bits, type DissectionContext, data, field, layer, push } from "./nodes.ts";

// Networks of aircraft: ARINC 664, part 7.
//
//  destination: 03:00:00:00, virtual link 2 | source: 02:00:00, network 1, equipment 1, interface 1 |
//  … | sequence number 1

const NETWORKS: Names = [undefined, "A", "B"];

/**
 * Network 1 gives "Network A (001)"; 0 and 3 to 7 have no name, so 3 gives "unknown (011)".
 */
function interfaceText(bitsOfNetwork: number): string {
  const name = nameOf(NETWORKS, bitsOfNetwork);
  const digits = bitsOfNetwork.toString(2).padStart(3, "0");
  return `${name ? `Network ${name}` : "unknown"} (${digits})`;
}

export function afdx(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const link = be16(f, at + 4);
  const network = (f[at + 11] as number) >> 5;
  const networkName = nameOf(NETWORKS, network) ?? `? (${network})`;
  const title = `AFDX (ARINC 664 part 7), VL ${link}, network ${networkName}`;
  const made = push(ctx, layer("afdx", title, at, 12));
  made.children.push(field("vl", "Virtual link ID", link, at + 4, 2));
  // The constant start of the source address is shown only when it differs; the IDs behind it are
  // listed either way.
  if (be16(f, at + 6) !== 0x0200 || f[at + 8] !== 0) {
    const text = `${mac(f, at + 6)} [not an AFDX address: the source does not start 02:00:00]`;
    made.children.push(field("bad", "Source address", text, at + 6, 3));
  }
  made.children.push(
    field("netid", "Network ID", f[at + 9], at + 9, 1),
    field("equip", "Equipment ID", f[at + 10], at + 10, 1),
    bits(f, "iface", "Interface (network)", at + 11, 1, 5, 3, { show: interfaceText }),
  );
  ctx.afdx = { layer: made, end, link };
}

/**
 * Closes an AFDX frame whose IPv4 datagram (its header at `ip`) ends at `stop`: the addresses are
 * checked against the virtual link, and the frame's last byte is its sequence number.
 */
export function afdxTail(ctx: DissectionContext, ip: number, stop: number, end: number): void {
  const { f, afdx: frame } = ctx;
  if (!frame) {
    return;
  }
  const dst = ip + 16;
  const own = be16(f, dst) === 0xe0e0 && be16(f, dst + 2) === frame.link;
  const verdict = own ? "(224.224 and the VL)" : "[does not carry the VL ID]";
  frame.layer.children.push(
    bits(f, "part", "Partition ID (IP source)", ip + 15, 1, 0, 5),
    field("vlip", "IP destination", `${ip4(f, dst)} ${verdict}`, dst, 4),
  );
  // Padding stops before the last byte, which is the sequence number.
  if (stop < end - 1) {
    push(ctx, data(f, stop, end - 1, "Padding"));
  }
  const sequence = f[end - 1] as number;
  const shown = sequence === 0 ? "0 (after a reset)" : sequence;
  push(ctx, layer("afdx_sn", `AFDX sequence number: ${sequence}`, end - 1, 1)).children.push(
    field("sn", "Sequence number", shown, end - 1, 1),
  );
}
