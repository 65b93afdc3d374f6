/*
 * Pins the edge cases of both checksums on small hand-made buffers: odd lengths, carries, lengths
 * far past the buffer's end, and the zero that UDP reserves.
 */
import { describe, expect, it } from "vitest";
import { internetChecksum, l4Checksum } from "./checksum.ts";

describe("internetChecksum", () => {
  it("takes an odd last byte for the high byte of a word, and may leave out a word", () => {
    const bytes = Uint8Array.from([0x12, 0x34, 0xab, 0xcd, 0x56]);
    expect(internetChecksum(bytes, 0, 5, 2)).toBe(~(0x1234 + 0x5600) & 0xffff);
    // The sum 0x11401 folds to 0x1401 + 1 = 0x1402, the same as taking 0xffff off once.
    expect(internetChecksum(bytes, 0, 5)).toBe(~(0x1234 + 0xabcd + 0x5600 - 0xffff) & 0xffff);
  });

  it("carries as often as the sum of a whole frame needs", () => {
    expect(internetChecksum(new Uint8Array(10_240).fill(0xff), 0, 10_240)).toBe(0);
  });

  it("counts the bytes that a crafted length adds as zero", () => {
    expect(internetChecksum(Uint8Array.of(1, 2), 0, 2 ** 32)).toBe(~0x0102 & 0xffff);
  });
});

describe("l4Checksum", () => {
  const segment = { src: 0, dst: 4, addrLen: 4, proto: 17, l4: 8, l4Len: 4, ck: 10 };

  it("never makes a UDP checksum that says there is none", () => {
    const frame = new Uint8Array(12);
    // With protocol 17 and length 4, 0xffea adds up to 0xffff, whose complement 0 becomes 0xffff
    // for UDP; protocol 6 gives 0xfff4 and so 11.
    frame.set([0xff, 0xea], 8);
    expect(l4Checksum(frame, segment)).toBe(0xffff);
    expect(l4Checksum(frame, { ...segment, proto: 6 })).toBe(11);
  });

  it("counts both halves of a long length", () => {
    const sum = l4Checksum(new Uint8Array(12), { ...segment, proto: 6, l4Len: 0x20003 });
    expect(sum).toBe(~(6 + 2 + 3) & 0xffff);
  });
});
