/** What every frame is put together from: numbers, texts and filler as bytes. */

export type Bytes = Uint8Array | readonly number[];

export const cat = (...parts: readonly Bytes[]): Buffer =>
  Buffer.concat(parts.map((part) => (part instanceof Uint8Array ? part : Buffer.from(part))));

export const u8 = (value: number): Buffer => Buffer.of(value);

export const u16 = (value: number): Buffer => Buffer.of(value >> 8, value);

export const u32 = (value: number): Buffer =>
  Buffer.of(value >>> 24, value >>> 16, value >>> 8, value);

/** Least significant byte first, as a frame's checksum goes out and many protocols count. */
export const le16 = (value: number): Buffer => u16(value).reverse();
export const le32 = (value: number): Buffer => u32(value).reverse();

export const ascii = (text: string): Buffer => Buffer.from(text, "latin1");

/** A message by its fields, in their order. A number stands for one byte. */
export const layout = (fields: Readonly<Record<string, Bytes | number>>): Buffer =>
  cat(...Object.values(fields).map((value) => (typeof value === "number" ? u8(value) : value)));

/** A message that says how long it is: built once to be measured, and again with its length. */
export const measured = (build: (length: number) => Buffer): Buffer => build(build(0).length);

/** The parts joined, their length in front as a number of that many bytes. */
export function counted(size: 1 | 2 | 3, ...parts: readonly Bytes[]): Buffer {
  const value = cat(...parts);
  return cat(u32(value.length).subarray(4 - size), value);
}

/** The lines of a text protocol, each closed the way networks close them. */
export const crlf = (...lines: readonly string[]): string =>
  lines.map((line) => `${line}\r\n`).join("");

/** Hexadecimal digits, with blanks and line ends wherever they help the reader. */
export const hex = (digits: string): Buffer => Buffer.from(digits.replace(/\s/g, ""), "hex");

/** Bytes that look random and are the same every time; each payload has a seed of its own. */
export function fill(length: number, seed: number): Buffer {
  const bytes = Buffer.alloc(length);
  let state = seed >>> 0 || 1;
  for (let at = 0; at < length; at++) {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    bytes[at] = state >>> 16;
  }
  return bytes;
}
