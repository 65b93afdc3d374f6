/*
 * Supplies an SSH greeting and a key exchange that continues the same TCP stream.
 */
import { internetChecksum } from "../../../../../core/shared/frame/checksum.ts";
import { be, fromHex, join, tcp, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const NAMES = [
  "curve25519-sha256",
  "ssh-ed25519",
  "aes256-ctr",
  "aes256-ctr",
  "hmac-sha2-256",
  "hmac-sha2-256",
  "none",
  "none",
  "",
  "",
];

const LISTS = join(...NAMES.flatMap((names) => [be(4, names.length), names]));
const MESSAGE = join([20], fromHex("00112233445566778899aabbccddeeff"), LISTS, [0, 0, 0, 0, 0]);
/**
 * Fills the packet to a multiple of 8, with 9 to 16 bytes: MESSAGE has 144, so 149 leaves 5 and
 * the padding is 11, in all 160.
 */
const PADDING = 8 + 8 - ((5 + MESSAGE.length) % 8);

const GREETING = tcp(22, join("SSH-2.0-Terminal_1.0\r\n"));

/** The next segment after the greeting, without which tshark reads no packets. */
function afterGreeting(payload: Uint8Array): Uint8Array {
  const frame = tcp(22, payload);
  // Keeps the greeting's source address, so both frames belong to one connection.
  frame.set(GREETING.subarray(26, 30), 26);
  // The IP header sum covers the address just changed.
  frame.set(be(2, internetChecksum(frame, 14, 34, 24)), 24);
  // Sequence numbers go on after the greeting: 54 bytes are headers, 22 are text, so this is 23.
  frame.set(be(4, 1 + GREETING.length - 54), 38);
  return withSum(frame, 16);
}

export const samples: FamilySamples = {
  samples: [
    {
      name: "SSH greeting",
      frame: GREETING,
      layers: ["ssh"],
    },
    {
      name: "SSH key exchange",
      frame: afterGreeting(
        join(be(4, 1 + MESSAGE.length + PADDING), [PADDING], MESSAGE, new Uint8Array(PADDING)),
      ),
      layers: ["ssh"],
    },
  ],
};
