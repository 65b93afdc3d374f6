/** The frames that several templates begin with. */

import { cat } from "../bytes.ts";
import { eth, ip4, pad60, type Tag, udp } from "../layers.ts";
import { IP, MAC } from "../plan.ts";
import { udpBody } from "../template.ts";

/** A datagram to the port that throws everything away. */
export const discarded = (sport: number, length: number): Buffer =>
  ip4(IP.client, IP.server, 17, udp(IP.client, IP.server, sport, 9, udpBody(length)));

export const v4udp = (tags: readonly Tag[] = []): Buffer =>
  pad60(cat(eth(MAC.server, MAC.client, 0x0800, tags), discarded(49152, 18)));

/** No protocol at all, just bytes that count up. */
export const counting = (length: number): Buffer =>
  cat(
    eth(MAC.server, MAC.client, 0x88b5),
    Array.from({ length }, (_, i) => i),
  );
