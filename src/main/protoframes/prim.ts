/** The pieces that templates are built of. */

export { fold, sum16 } from "../../core/shared/frame/checksum.ts";
export { crc32 } from "../../core/shared/frame/crc32.ts";
export { ascii, cat, fill, hex, le32, u8, u16, u32 } from "./bytes.ts";
export { conversation } from "./conversation.ts";
export { eth, gre, icmp4, icmp6, ip4, ip6, pad60, tcp, udp } from "./layers.ts";
export { IP, ip4b, ip6b, MAC, V6 } from "./plan.ts";
export { rawFrame, udpBody } from "./template.ts";
