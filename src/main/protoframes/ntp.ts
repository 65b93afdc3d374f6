import { cat, hex, u8, u32 } from "./bytes.ts";
import { CLIENT, SERVER, udpFrame } from "./hosts.ts";
import { IP, ip4b, NOW } from "./plan.ts";

export const SINCE_1900 = 2208988800;
const QUESTION = 3;
const NEVER = Buffer.alloc(8);

/** A time on the day of all frames; a second has 2^32 parts. */
const stamp = (second: number, part: number): Buffer =>
  cat(u32(NOW + SINCE_1900 + second), u32(part));

const SENT = stamp(0, 0x40000000);

/** The client's question (mode 3), or the server's answer to it (mode 4). */
export function ntpFrame(mode: number, fromClient: boolean): Buffer {
  const times =
    mode === QUESTION
      ? // Stratum 0 and no clock behind it: the client knows no time yet.
        cat(hex("00 06 EC"), Buffer.alloc(12), NEVER, NEVER, NEVER, SENT)
      : cat(
          // Stratum 2, with its distance from the clock that it follows.
          hex("02 06 EC 00000100 00000200"),
          ip4b(IP.router),
          stamp(-16, 0),
          SENT,
          stamp(0, 0x40080000),
          stamp(0, 0x40090000),
        );
  const [from, to] = fromClient ? [CLIENT, SERVER] : [SERVER, CLIENT];
  return udpFrame(from, to, 123, 123, cat(u8((4 << 3) | mode), times));
}
