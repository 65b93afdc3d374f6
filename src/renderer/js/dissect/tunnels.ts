import { be16, be24, hex } from "./bytes.ts";
import { typeText } from "./names.ts";
import { bits, type Dissector, field, layer, push } from "./nodes.ts";
import { sets } from "./sets.ts";

// VXLAN: RFC 7348. Geneve: RFC 8926.

/** VXLAN after its UDP header. */
export const vxlan: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const flags = field("flags", "Flags", hex(be16(f, at), 4), at, 2);
  flags.children.push(
    bits(f, "g", "GBP extension", at, 2, 15, 1),
    bits(f, "i", "VNI valid (I)", at, 2, 11, 1),
  );
  push(ctx, layer("vxlan", "Virtual eXtensible Local Area Network", at, 8, ["vni"])).children.push(
    flags,
    field("vni", "VNI", be24(f, at + 4), at + 4, 3),
  );
  sets.core.ethernet(ctx, at + 8, end);
};

/** Geneve after its UDP header. */
export const geneve: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const first = f[at] as number;
  const optLen = (first & 0x3f) * 4;
  const type = be16(f, at + 2);
  const size = Math.min(8 + optLen, end - at);
  push(
    ctx,
    layer("geneve", "Generic Network Virtualization Encapsulation", at, size, ["vni"]),
  ).children.push(
    field("ver", "Version", first >> 6, at, 1),
    field("optlen", "Options length", `${optLen} bytes`, at, 1),
    field("ptype", "Protocol type", typeText(type), at + 2, 2),
    field("vni", "VNI", be24(f, at + 4), at + 4, 3),
  );
  sets.core.payloadOfEtype(ctx, type, at + size, end);
};
