/** One TCP conversation between client and server, whose numbers follow from what was sent. */

import { type Bytes, cat, hex, u8, u32 } from "./bytes.ts";
import { eth, ip4, ip6, pad60, tcp } from "./layers.ts";
import { IP, MAC, V6 } from "./plan.ts";

export const tsOpt = (value: number, echo: number): Buffer =>
  cat(u8(8), u8(10), u32(value), u32(echo));

const MSS = hex("02 04 05 B4");
const SACK_PERMITTED = hex("04 02");
const WINDOW_SCALE = hex("01 03 03 07");

export const SYN_OPTS = cat(MSS, SACK_PERMITTED, tsOpt(0x11223344, 0), WINDOW_SCALE);
export const SYNACK_OPTS = cat(MSS, SACK_PERMITTED, tsOpt(0x55667788, 0x11223344), WINDOW_SCALE);

export interface ConversationOptions {
  /** The initial sequence numbers. */
  readonly clientSeq?: number;
  readonly serverSeq?: number;
  readonly v6?: boolean;
}

export interface Conversation {
  /** The next segment of one side, as a whole frame. */
  seg(fromClient: boolean, flags: string, payload?: Bytes, options?: Bytes): Buffer;
}

export function conversation(
  clientPort: number,
  serverPort: number,
  { clientSeq = 0x10000, serverSeq = 0x90000, v6 = false }: ConversationOptions = {},
): Conversation {
  const ip = v6 ? V6 : IP;
  const client = { mac: MAC.client, ip: ip.client, port: clientPort, next: clientSeq };
  const server = { mac: MAC.server, ip: ip.server, port: serverPort, next: serverSeq };
  return {
    seg(fromClient, flags, payload = [], options = []) {
      const [from, to] = fromClient ? [client, server] : [server, client];
      const segment = tcp(from.ip, to.ip, from.port, to.port, from.next, {
        ack: flags === "S" ? 0 : to.next,
        flags,
        payload,
        options,
      });
      from.next = (from.next + payload.length + (/[SF]/.test(flags) ? 1 : 0)) >>> 0;
      return pad60(
        v6
          ? cat(eth(to.mac, from.mac, 0x86dd), ip6(from.ip, to.ip, 6, segment))
          : cat(eth(to.mac, from.mac, 0x0800), ip4(from.ip, to.ip, 6, segment)),
      );
    },
  };
}
