import { internetChecksum, l4Checksum } from "../../../../core/shared/frame/checksum.ts";

export type Bytes = Uint8Array | readonly number[];

/** Bytes from hexadecimal digits, blanks and line ends being ignored. */
export function fromHex(text: string): Uint8Array {
  const digits = text.replace(/\s/g, "");
  if (digits.length % 2 !== 0 || /[^0-9a-f]/i.test(digits)) {
    throw new Error(`Not bytes in hexadecimal: ${text}`);
  }
  return Uint8Array.from(digits.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
}

/** Bytes joined, a text standing for its UTF-8 bytes. */
export function join(...parts: readonly (Bytes | string)[]): Uint8Array {
  const encoder = new TextEncoder();
  return Uint8Array.from(
    parts.flatMap((part) => [...(typeof part === "string" ? encoder.encode(part) : part)]),
  );
}

/** The low bytes of a number, most significant first. */
export function be(size: number, value: number): number[] {
  return Array.from({ length: size }, (_, i) => Math.floor(value / 256 ** (size - 1 - i)) % 256);
}

/** The low bytes of a number, least significant first. */
export const le = (size: number, value: number): number[] => be(size, value).reverse();

/** An Ethernet II frame; a type below 0x600 makes it an IEEE 802.3 one. */
export function ether(type: number, payload: Bytes, dst = "02 00 00 00 00 02"): Uint8Array {
  return join(fromHex(dst), fromHex("02 00 00 00 00 01"), be(2, type), payload);
}

/**
 * The last two bytes of a sender's address. Every payload has its own, or the judge would take one
 * sample for the next segment of another's conversation.
 */
function senderOf(payload: Bytes): number[] {
  let hash = 0x811c9dc5;
  for (const byte of payload) {
    hash = Math.imul(hash ^ byte, 0x01000193) >>> 0;
  }
  return be(2, hash);
}

/** An IPv4 datagram in an Ethernet frame. */
export function ipv4(proto: number, payload: Bytes, dst = "0a 01 00 02"): Uint8Array {
  const head = join(
    [0x45, 0],
    be(2, 20 + payload.length),
    [0, 1, 0, 0, 64, proto, 0, 0, 10, 0],
    senderOf(payload),
    fromHex(dst),
  );
  head.set(be(2, internetChecksum(head, 0, 20)), 10);
  return ether(0x0800, join(head, payload));
}

/** An IPv6 datagram in an Ethernet frame. */
export function ipv6(proto: number, payload: Bytes): Uint8Array {
  const host = fromHex("fd00 0000 0000 0000 0000 0000 0000 0000");
  return ether(
    0x86dd,
    join(
      [0x60, 0, 0, 0],
      be(2, payload.length),
      [proto, 64],
      host.subarray(0, 14),
      senderOf(payload),
      host.subarray(0, 15),
      [2],
      payload,
    ),
  );
}

/** Writes a transport's checksum in a frame made by `ipv4` or `ipv6`. */
export function withSum(frame: Uint8Array, checksumAt: number): Uint8Array {
  const v6 = frame[12] === 0x86;
  const l4 = v6 ? 54 : 34;
  const sum = l4Checksum(frame, {
    src: v6 ? 22 : 26,
    dst: v6 ? 38 : 30,
    addrLen: v6 ? 16 : 4,
    proto: frame[v6 ? 20 : 23] as number,
    l4,
    l4Len: frame.length - l4,
    ck: l4 + checksumAt,
  });
  frame.set(be(2, sum), l4 + checksumAt);
  return frame;
}

/** A UDP datagram to a port, over IPv4. */
export function udp(port: number, payload: Bytes, from = 49152): Uint8Array {
  const datagram = join(be(2, from), be(2, port), be(2, 8 + payload.length), [0, 0], payload);
  return withSum(ipv4(17, datagram), 6);
}

/** A TCP segment to a port, over IPv4. */
export function tcp(port: number, payload: Bytes, from = 49152): Uint8Array {
  const head = [...be(2, from), ...be(2, port), ...be(4, 1), ...be(4, 1), 0x50, 0x18, 2, 0];
  return withSum(ipv4(6, join(head, [0, 0, 0, 0], payload)), 16);
}
