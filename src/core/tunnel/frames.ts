/** What a port with an address of its own sends. The hardware adds the FCS. */

import { be16, put16 } from "../shared/frame/bytes.ts";
import { internetChecksum } from "../shared/frame/checksum.ts";
import { MIN_FRAME_BYTES } from "../shared/generatorframe.ts";

const TAG_AT = 12;

export function padded(frame: Uint8Array): Uint8Array {
  if (frame.length >= MIN_FRAME_BYTES) return frame;
  const longer = new Uint8Array(MIN_FRAME_BYTES);
  longer.set(frame);
  return longer;
}

export function withVlan(frame: Uint8Array, vid: number): Uint8Array {
  if (vid === 0) return frame;
  const tag = [0x81, 0x00, (vid >> 8) & 0x0f, vid & 0xff];
  return Uint8Array.of(...frame.subarray(0, TAG_AT), ...tag, ...frame.subarray(TAG_AT));
}

export interface ArpFields {
  readonly dstMac: Uint8Array;
  readonly srcMac: Uint8Array;
  readonly op: 1 | 2;
  readonly senderMac: Uint8Array;
  readonly senderIp: Uint8Array;
  readonly targetMac: Uint8Array;
  readonly targetIp: Uint8Array;
}

/** ARP for IPv4 over Ethernet: its ethertype, then types and lengths of both addresses. */
const ARP_HEAD = [0x08, 0x06, 0, 1, 0x08, 0x00, 6, 4, 0];

export function arpFrame(fields: ArpFields): Uint8Array {
  return padded(
    Uint8Array.of(
      ...fields.dstMac,
      ...fields.srcMac,
      ...ARP_HEAD,
      fields.op,
      ...fields.senderMac,
      ...fields.senderIp,
      ...fields.targetMac,
      ...fields.targetIp,
    ),
  );
}

const EVERYBODY = new Uint8Array(6).fill(0xff);
const NOBODY = new Uint8Array(6);

/** Tells everybody whose address this is. */
export function gratuitousArp(mac: Uint8Array, ip: Uint8Array, vid = 0): Uint8Array {
  const sender = { srcMac: mac, senderMac: mac, senderIp: ip };
  const fields = { ...sender, dstMac: EVERYBODY, op: 1, targetMac: NOBODY, targetIp: ip } as const;
  return withVlan(arpFrame(fields), vid);
}

export function arpReply(
  mac: Uint8Array,
  ip: Uint8Array,
  toMac: Uint8Array,
  toIp: Uint8Array,
  vid = 0,
): Uint8Array {
  const sender = { srcMac: mac, senderMac: mac, senderIp: ip };
  const fields = { ...sender, dstMac: toMac, op: 2, targetMac: toMac, targetIp: toIp } as const;
  return withVlan(arpFrame(fields), vid);
}

const ECHO_HEADER = 8;
const FRAGMENT = 0x3fff;
const TTL = 64;

/**
 * The answer to the ping whose IPv4 header begins at `l3`, in the tags it came in. A ping that is a
 * fragment, or that the frame does not hold whole, gets none.
 */
export function icmpEchoReply(request: Uint8Array, l3: number): Uint8Array | null {
  const icmp = l3 + ((request[l3] ?? 0) & 0x0f) * 4;
  const end = l3 + be16(request, l3 + 2);
  const isFragment = (be16(request, l3 + 6) & FRAGMENT) !== 0;
  if (end < icmp + ECHO_HEADER || end > request.length || isFragment) return null;

  // A buffer's own `slice` would hand back the request itself.
  const reply = Uint8Array.from(request.subarray(0, end));
  reply.copyWithin(0, 6, 12);
  reply.set(request.subarray(0, 6), 6);
  reply.copyWithin(l3 + 16, l3 + 12, l3 + 16);
  reply.set(request.subarray(l3 + 16, l3 + 20), l3 + 12);
  reply[l3 + 8] = TTL;
  put16(reply, l3 + 10, internetChecksum(reply, l3, icmp, l3 + 10));
  reply[icmp] = 0;
  put16(reply, icmp + 2, internetChecksum(reply, icmp, end, icmp + 2));
  return padded(reply);
}
