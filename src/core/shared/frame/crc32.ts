const POLYNOMIAL = 0xedb88320;

let table: Uint32Array | undefined;

function makeTable(): Uint32Array {
  return Uint32Array.from({ length: 256 }, (_, byte) => {
    let crc = byte;
    for (let bit = 0; bit < 8; bit++) {
      crc = crc & 1 ? (crc >>> 1) ^ POLYNOMIAL : crc >>> 1;
    }
    return crc;
  });
}

/** The CRC-32 of IEEE 802.3 over [from, to), and over the bytes that go before them, if any. */
export function crc32(frame: Uint8Array, from: number, to: number, before?: Uint8Array): number {
  table ??= makeTable();
  // The CRC of what went before, taken back to the register that the next byte finds.
  let crc = before ? ~crc32(before, 0, before.length) : -1;
  for (let at = from; at < to; at++) {
    crc = (crc >>> 8) ^ (table[(crc ^ (frame[at] as number)) & 0xff] as number);
  }
  return ~crc >>> 0;
}
