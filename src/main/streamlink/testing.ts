/** One second of a unit's stream blocks, byte by byte, for the tests. */

const hex = (text: string) => Buffer.from(text.replace(/\s/g, ""), "hex");

/** Pipe 2: 1000 valid frames and an invalid one, 625,000,000 bytes, 1001 received, 2 dropped. */
export const STATISTICS = hex(`
  05000000 68000000 02000000 76e2fa18 0000b493
  0400 0800 e903000000000000
  0500 0800 0200000000000000
  ad0b 3000 d97e0000 05010000
  e8030000 01000000 40be4025 00000000 03000000
  04000000 05000000 06000000 07000000 00000000
  00000000 68000000`);

/** Pipe 2, second 7: saturated a tenth of it, half the link's bytes, gaps of 11 bytes and more. */
export const SUMMARY = hex(`
  06000000 88000000 07000000 76e2fa18 0000b493 00000000 00000000
  ad0b 5e00 d97e0000 01010000
  0700 0300 286bee00 40420f00 e8030000 00000100 00800000 40be4025
  0100 0100 0100 0000 0000 0000 0000 0000 0000 0000 0000 0000
  00200000 00000100 00000800 0b00 ffff 02000000 05000000
  00000000000000000000 0000
  00000000 88000000`);

/** Pipe 2: its peaks, and for second 7 a table of one sender. */
export const PEAKS_AND_SENDERS = hex(`
  06000000 a0000000 07000000 76e2fa18 0000b493 00000000 00000000
  ad0b 2400 d97e0000 02010000
  01000000 02000000 03000000 04000000 00200000 00000100 00000800
  ad0b 5000 d97e0000 03010000 0700 0000 01 000000
  04 0300 286bee00 e8030000 80969800 40420f00 e8030000 20a10700 204e0000
  00fa0000 401f0000 aa0000000002 0500000a000000000000000000000000 000000
  00000000 a0000000`);

/** Pipe 1, at 1 Gb/s: burst 258 of nine senders, two of them told. */
export const BURST = hex(`
  06000000 94000000 06000000 76e2fa18 0000b493 00000000 00000000
  ad0b 6c00 d97e0000 04000000
  0201 0300 09 01 0000 0500000000010000 00080000 00400000 14000000 00100000 dc050000
  bb0000000002 0000 0701a8c0000000000000000000000000 28230000 0c000000
  cc0000000002 0000 010000000000000000000000b80d0120 d81c0000 08000000
  00000000 94000000`);

/** The driver's record around a piece of the unit's stream 1 (detectors) or 2 (Link Scope). */
export function section(stream: number, piece: Uint8Array, flags = 0): Buffer {
  const total = piece.length + 24;
  const head = [0x804b5601, total, stream | (flags << 8), 0x1234, piece.length];
  return Buffer.concat([words(...head), piece, words(total)]);
}

export function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4);
  return bytes;
}
