import { be16 } from "../../../core/shared/frame/bytes.ts";

// What a user types as an address or a number. White space around the text is the caller's.

export const NOT_MAC = "Not a MAC address: six pairs of hexadecimal, e.g. 02:00:00:00:00:01";
export const NOT_IPV4 = "Not an IPv4 address: type four numbers from 0 to 255, e.g. 192.168.1.10";
export const NOT_IPV6 =
  "Not an IPv6 address: type eight groups of hexadecimal, :: for a run of zeros";

/** Four decimal numbers; leading zeros are decimal, too. */
export function parseIpv4(text: string): Uint8Array | null {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(text)) {
    return null;
  }
  const numbers = text.split(".").map(Number);
  return numbers.every((number) => number <= 255) ? Uint8Array.from(numbers) : null;
}

const GROUPS = 8;

/** The text with a dotted IPv4 address at its end written as two groups. */
function withoutDots(text: string): string {
  const tail = text.lastIndexOf(":") + 1;
  const dotted = parseIpv4(text.slice(tail));
  return dotted
    ? `${text.slice(0, tail)}${be16(dotted, 0).toString(16)}:${be16(dotted, 2).toString(16)}`
    : text;
}

/** Eight groups of hexadecimal, one run of zero groups perhaps written as "::". */
export function parseIpv6(text: string): Uint8Array | null {
  const halves = withoutDots(text)
    .split("::")
    .map((half) => (half === "" ? [] : half.split(":")));
  const [left = [], right = []] = halves;
  const written = left.length + right.length;
  const complete =
    halves.length === 1 ? written === GROUPS : halves.length === 2 && written < GROUPS;
  if (!complete || ![...left, ...right].every((group) => /^[0-9a-f]{1,4}$/i.test(group))) {
    return null;
  }
  const zeros = new Array<string>(GROUPS - written).fill("0");
  return Uint8Array.from(
    [...left, ...zeros, ...right].flatMap((group) => {
      const word = Number.parseInt(group, 16);
      return [word >> 8, word & 0xff];
    }),
  );
}

/** Six pairs of hexadecimal digits, with colons, dashes or nothing between them. */
export function parseMac(text: string): Uint8Array | null {
  const typed = text.trim();
  return /^([0-9a-f]{2}[:-]?){5}[0-9a-f]{2}$/i.test(typed)
    ? Uint8Array.from(typed.match(/[0-9a-f]{2}/gi) ?? [], (pair) => Number.parseInt(pair, 16))
    : null;
}

/** The digits of a whole number, decimal or 0x hexadecimal; undefined for anything else. */
export function digitsOf(text: string): string | undefined {
  const digits = text.replace(/[\s_]/g, "");
  return /^(0x[0-9a-f]+|\d+)$/i.test(digits) ? digits : undefined;
}

/** A whole number of 0 to `max`. */
export function parseUint(text: string, max: number): number | null {
  const value = Number(digitsOf(text) ?? Number.NaN);
  return Number.isSafeInteger(value) && value <= max ? value : null;
}
