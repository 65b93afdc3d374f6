/** Addresses as people type them and as frames hold them. */

export { macText as macToString } from "../../main/capture/convert.ts";

const MAC = /^[\da-f]{2}([:-][\da-f]{2}){5}$/i;

export function parseMac(text: string): Uint8Array | null {
  return MAC.test(text) ? Uint8Array.from(text.split(/[:-]/), (byte) => parseInt(byte, 16)) : null;
}

/** The address `n` further on. */
export function macPlus(mac: Uint8Array, n: number): Uint8Array {
  // The sum is built in a copy, so the caller's address stays as it was.
  const sum = Uint8Array.from(mac);
  let carry = n;
  for (let at = sum.length - 1; at >= 0; at--) {
    carry += sum[at] as number;
    // The array keeps the low eight bits: ff + 1 stores 00 and carries 1 to the byte before. A
    // carry out of the first byte is lost.
    sum[at] = carry;
    carry = Math.floor(carry / 0x100);
  }
  return sum;
}

const IP = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})(?:\/(\d{1,2}))?$/;
const USUAL_PREFIX = 24;

export function parseIp(text: string): { ip: Uint8Array; prefix: number } | null {
  // Text that does not match leaves no groups, and the length check then turns it down.
  const [, ...parts] = IP.exec(text.trim()) ?? [];
  const groups = parts.slice(0, 4).map(Number);
  const prefix = Number(parts[4] ?? USUAL_PREFIX);
  const fits = groups.length === 4 && groups.every((group) => group <= 255);
  return fits && prefix >= 1 && prefix <= 32 ? { ip: Uint8Array.from(groups), prefix } : null;
}

export const ipToString = (ip: Uint8Array): string => ip.join(".");
