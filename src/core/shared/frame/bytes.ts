// Multi-byte numbers in a frame. A byte past its end is read as 0.

export const be16 = (f: Uint8Array, at: number): number => ((f[at] ?? 0) << 8) | (f[at + 1] ?? 0);

/**
 * Only the low 16 bits of the value reach the frame: a byte array keeps each number modulo 256,
 * and ignores a write past its end.
 */
export function put16(f: Uint8Array, at: number, value: number): void {
  f[at] = value >> 8;
  f[at + 1] = value;
}

export const be24 = (f: Uint8Array, at: number): number => (be16(f, at) << 8) | (f[at + 2] ?? 0);

/**
 * Multiplying keeps the result unsigned: a shift by 16 would turn 0x80000000 negative, and `be64`
 * would spread that sign over its upper half.
 */
export const be32 = (f: Uint8Array, at: number): number => be16(f, at) * 0x10000 + be16(f, at + 2);

export const be64 = (f: Uint8Array, at: number): bigint =>
  (BigInt(be32(f, at)) << 32n) | BigInt(be32(f, at + 4));

export const le16 = (f: Uint8Array, at: number): number => (f[at] ?? 0) | ((f[at + 1] ?? 0) << 8);

export const le24 = (f: Uint8Array, at: number): number => le16(f, at) | ((f[at + 2] ?? 0) << 16);

export const le32 = (f: Uint8Array, at: number): number => le16(f, at) + le16(f, at + 2) * 0x10000;
