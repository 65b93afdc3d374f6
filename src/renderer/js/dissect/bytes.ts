import { be16 } from "../../../core/shared/frame/bytes.ts";

export { be16, be24, be32, be64, le16, le24, le32 } from "../../../core/shared/frame/bytes.ts";

const PAIRS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

/** "0x" and at least `digits` lower-case hexadecimal digits. */
export function hex(value: number | bigint, digits: number): string {
  return `0x${value.toString(16).padStart(digits, "0")}`;
}

/** A checksum's text: its value (`digits` of hexadecimal), and the verdict against the right one. */
export function sumText(have: number, want: number, digits: number): string {
  const verdict = have === want ? "[correct]" : `[incorrect, should be ${hex(want, digits)}]`;
  return `${hex(have, digits)} ${verdict}`;
}

/** The bytes of [from, to) in hexadecimal, cut at the frame's end. */
export function hexOf(f: Uint8Array, from: number, to: number, separator = ""): string {
  const end = Math.min(to, f.length);
  let text = "";
  for (let at = from; at < end; at++) {
    text += (at > from ? separator : "") + PAIRS[f[at] as number];
  }
  return text;
}

export const NOT_HEX = { error: "Type the bytes in hexadecimal, two digits a byte" };

/**
 * Bytes typed in hexadecimal, two digits each, however they are separated; undefined for others. A
 * dash separates only behind a digit: in front of a number it makes that negative.
 */
export function fromHex(text: string): Uint8Array | undefined {
  const digits = text.replace(/0x|[\s:,]|(?<=[\da-f]\s*)-/gi, "");
  if (digits.length % 2 !== 0 || /[^0-9a-f]/i.test(digits)) {
    return undefined;
  }
  return Uint8Array.from(digits.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
}

export function join(...parts: readonly ArrayLike<number>[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

/** The first `most` bytes of [from, to) in hexadecimal, with "…" when there are more. */
export function hexStart(f: Uint8Array, from: number, to: number, most: number): string {
  return to - from > most ? `${hexOf(f, from, from + most)}…` : hexOf(f, from, to);
}

// A byte-order mark is part of a field's bytes: dropped, it would be lost when typed back.
const UTF8 = new TextDecoder("utf-8", { ignoreBOM: true });

/** The bytes of [from, to) as UTF-8 text, cut at the frame's end. */
export function txt(f: Uint8Array, from: number, to: number): string {
  return from < to ? UTF8.decode(f.subarray(from, to)) : "";
}

/** Whether there are bytes in [from, to) and all of them are plain text. */
export function printable(f: Uint8Array, from: number, to: number): boolean {
  for (let at = from; at < to; at++) {
    const byte = f[at] ?? 0;
    if (byte !== 9 && byte !== 10 && byte !== 13 && (byte < 32 || byte > 126)) {
      return false;
    }
  }
  return to > from;
}

export const mac = (f: Uint8Array, at: number): string => hexOf(f, at, at + 6, ":");

export const ip4 = (f: Uint8Array, at: number): string =>
  `${f[at] ?? 0}.${f[at + 1] ?? 0}.${f[at + 2] ?? 0}.${f[at + 3] ?? 0}`;

/** An IPv6 address, its first longest run of two or more zero groups written as "::". */
export function ip6(f: Uint8Array, at: number): string {
  let runAt = -1;
  let runLen = 1;
  for (let i = 0; i < 8; i++) {
    let n = 0;
    while (i + n < 8 && be16(f, at + 2 * (i + n)) === 0) {
      n++;
    }
    if (n > runLen) {
      runAt = i;
      runLen = n;
    }
    i += n;
  }
  let text = "";
  for (let i = 0; i < 8; i++) {
    if (i === runAt) {
      text += "::";
      i += runLen - 1;
    } else {
      text += (text === "" || text.endsWith(":") ? "" : ":") + be16(f, at + 2 * i).toString(16);
    }
  }
  return text;
}

/** Names by number. Not a plain object: a number read from a frame must find nothing else. */
export type Names = ReadonlyMap<number, string> | readonly (string | undefined)[];

export function nameOf(names: Names, value: number): string | undefined {
  return names instanceof Map ? names.get(value) : (names as readonly string[])[value];
}

/** A coded value: its name or "unknown", and the number in brackets (`digits` of hexadecimal). */
export function named(names: Names, value: number, digits?: number): string {
  const number = digits === undefined ? value : hex(value, digits);
  return `${nameOf(names, value) ?? "unknown"} (${number})`;
}
