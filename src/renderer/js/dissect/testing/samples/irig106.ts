/*
 * Two chapter 10 packets to UDP port 50003; packet puts the transfer header, lengths and sum
 * around a body.
 */
import { fromHex, join, le, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const unjudged = "tshark doesn't know chapter 10";

/** A packet with the sum of its header's words. */
function packet(type: number, body: string): Uint8Array {
  const bytes = fromHex(body);
  // 24 is the 22 bytes of head and the 2 of the sum.
  const length = 24 + bytes.length;
  const head = join(
    fromHex("25eb 0500"),
    le(4, length),
    le(4, bytes.length),
    [6, 1, 0, type],
    fromHex("010203040506"),
  );
  // Reads the bytes as little-endian words: 25 eb adds 0x25 + 0xeb00 = 0xeb25. The total can pass
  // 0xffff, while its field has room for the low 16 bits.
  const sum = head.reduce((total, byte, i) => total + (i % 2 ? byte << 8 : byte), 0);
  return udp(50003, join(fromHex("01 070000"), head, le(2, sum), bytes));
}

export const samples: FamilySamples = {
  samples: [
    {
      name: "Chapter 10 packet with a MIL-STD-1553 message",
      frame: packet(0x19, "01000000 0102030405060000 0000 0400 0800 2228 3412 7856 0028 0000"),
      layers: ["ch10udp", "ch10", "mil1553"],
      unjudged,
    },
    {
      name: "Chapter 10 packet with the time",
      frame: packet(0x11, "01000000 50341200 30120200"),
      layers: ["ch10udp", "ch10", "data"],
      unjudged,
    },
  ],
};
