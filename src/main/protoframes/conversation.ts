/** One TCP conversation between client and server, whose numbers follow from what was sent. */

import { type Bytes, cat, hex, u8, u32 } from "./bytes.ts";
import { CLIENT, CLIENT6, ipFrame, SERVER, SERVER6 } from "./hosts.ts";
import { tcp } from "./layers.ts";

export const tsOpt = (value: number, echo: number): Buffer =>
  cat(u8(8), u8(10), u32(value), u32(echo));

const MSS_SACK = hex("02 04 05 B4 04 02");
const WINDOW_SCALE = hex("01 03 03 07");

export const SYN_OPTS = cat(MSS_SACK, tsOpt(0x11223344, 0), WINDOW_SCALE);
export const SYNACK_OPTS = cat(MSS_SACK, tsOpt(0x55667788, 0x11223344), WINDOW_SCALE);

export interface ConversationOptions {
  /** The initial sequence numbers. */
  readonly clientSeq?: number;
  readonly serverSeq?: number;
  readonly v6?: boolean;
  readonly clientIp?: string;
  /** The first IPv4 identification of each side, which then counts its packets. */
  readonly ids?: { readonly client: number; readonly server: number };
}

export interface Conversation {
  /** The next segment of one side, as a whole frame. */
  seg(fromClient: boolean, flags: string, payload?: Bytes, options?: Bytes): Buffer;
}

export function conversation(
  clientPort: number,
  serverPort: number,
  { clientSeq = 0x10000, serverSeq = 0x90000, v6, clientIp, ids }: ConversationOptions = {},
): Conversation {
  const [one, other] = v6 ? [CLIENT6, SERVER6] : [CLIENT, SERVER];
  const client = {
    host: { ...one, ip: clientIp ?? one.ip },
    port: clientPort,
    next: clientSeq,
    id: ids?.client,
  };
  const server = { host: other, port: serverPort, next: serverSeq, id: ids?.server };
  return {
    seg(fromClient, flags, payload = [], options = []) {
      const [from, to] = fromClient ? [client, server] : [server, client];
      const segment = tcp(from.host.ip, to.host.ip, from.port, to.port, from.next, {
        ack: flags === "S" ? 0 : to.next,
        flags,
        payload,
        options,
      });
      const frame = ipFrame(from.host, to.host, 6, segment, { id: from.id });
      from.next = (from.next + payload.length + (/[SF]/.test(flags) ? 1 : 0)) >>> 0;
      if (from.id !== undefined) from.id++;
      return frame;
    },
  };
}

/** What the client says to a port of the server, over a connection that has long been open. */
export const overTcp = (port: number, payload: Bytes, clientPort = 49152): Buffer =>
  conversation(clientPort, port).seg(true, "PA", payload);
