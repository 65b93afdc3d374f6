/** Frames to an endpoint, for tests. */

import { internetChecksum } from "../shared/frame/checksum.ts";

export const HOST_MAC = "02:00:00:00:00:07";
export const HOST_IP = "10.0.0.7";
export const ENDPOINT_IP = "10.0.0.5";

export const macBytes = (mac: string) => Buffer.from(mac.replaceAll(":", ""), "hex");
export const ipBytes = (ip: string) => Buffer.from(ip.split(".").map(Number));
export const word = (...values: number[]) =>
  Buffer.concat(values.map((value) => Buffer.from([value >> 8, value & 0xff])));

/** A frame under the given VLANs, the outermost first. */
export function ethernet(type: number, payload: Uint8Array, vids: readonly number[] = []): Buffer {
  const tags = vids.flatMap((vid) => word(0x8100, vid));
  const macs = [macBytes("00:00:5e:00:53:10"), macBytes(HOST_MAC)];
  return Buffer.concat([...macs, ...tags, word(type), payload]);
}

export function ipv4(protocol: number, payload: Uint8Array, to = ENDPOINT_IP): Buffer {
  const head = [word(0x4500, 20 + payload.length, 1, 0, 0x4000 | protocol, 0)];
  const packet = Buffer.concat([...head, ipBytes(HOST_IP), ipBytes(to), payload]);
  packet.writeUInt16BE(internetChecksum(packet, 0, 20), 10);
  return packet;
}

export function ping(sequence: number, vids?: readonly number[]): Buffer {
  const echo = Buffer.concat([word(0x0800, 0, 77, sequence), Buffer.alloc(56, "ping")]);
  echo.writeUInt16BE(internetChecksum(echo, 0, echo.length), 2);
  return ethernet(0x0800, ipv4(1, echo), vids);
}

export function arp(operation: number, to = ENDPOINT_IP, vids?: readonly number[]): Buffer {
  const sender = [macBytes(HOST_MAC), ipBytes(HOST_IP)];
  const fields = [word(1, 0x0800, 0x0604, operation), ...sender, Buffer.alloc(6), ipBytes(to)];
  return ethernet(0x0806, Buffer.concat([...fields, Buffer.alloc(18)]), vids);
}

/** What travels in the tunnels. */
export const INNER = ethernet(0x0800, ipv4(6, Buffer.alloc(40, "inner"), "192.168.1.2"));
const INNER_IP = INNER.subarray(14);

const gre = (flags: number, protocol: number, ...rest: Uint8Array[]) =>
  ipv4(47, Buffer.concat([word(flags, protocol), ...rest]));

const vxlan = (payload: Uint8Array) =>
  ipv4(
    17,
    Buffer.concat([word(5555, 4789, 16 + payload.length, 0, 0x0800, 0, 0x12, 0x3400), payload]),
  );

/** One packet of each kind, from its IPv4 header on. */
export const TUNNELS = {
  VXLAN: vxlan(INNER),
  "ERSPAN type I": gre(0, 0x88be, INNER),
  "ERSPAN type II": gre(0x1000, 0x88be, word(0, 9, 0x1001, 0x0042, 0, 0), INNER),
  "ERSPAN type III": gre(
    0x1000,
    0x22eb,
    word(0, 9, 0x2001, 0x0042, 0, 0, 0, 1),
    word(0, 0, 0, 0),
    INNER,
  ),
  "GRE (Ethernet)": gre(0x2000, 0x6558, word(0, 7), INNER),
  "GRE (IP)": gre(0xa000, 0x0800, word(0, 0, 1, 7), INNER_IP),
  "GRE (IPv6)": gre(0, 0x86dd, Buffer.alloc(40, 0x60)),
  "GRE (0x8100)": gre(0, 0x8100, Buffer.alloc(40)),
  "IP in IP": ipv4(4, INNER_IP),
  "IPv6 in IP": ipv4(41, Buffer.alloc(40, 0x60)),
} as const;
