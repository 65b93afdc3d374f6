import { type Bytes, cat, hex, u16 } from "./bytes.ts";
import { eth, pad60 } from "./layers.ts";
import { IP, ip4b, MAC } from "./plan.ts";

const ETHERNET_IPV4 = hex("0001 0800 06 04");

export const arpFrame = (
  operation: number,
  senderMac: Bytes,
  senderIp: string,
  targetMac: Bytes,
  targetIp: string,
  dst: Bytes,
): Buffer =>
  pad60(
    cat(
      eth(dst, senderMac, 0x0806),
      ETHERNET_IPV4,
      u16(operation),
      senderMac,
      ip4b(senderIp),
      targetMac,
      ip4b(targetIp),
    ),
  );

/** The client asks who its gateway is. */
export const arpRequest = (): Buffer =>
  arpFrame(1, MAC.client, IP.client, Buffer.alloc(6), IP.router, MAC.bcast);
