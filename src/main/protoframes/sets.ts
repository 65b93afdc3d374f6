/** Conversations of real protocols, in the order in which they are offered. */

import { type ProtocolSet, timed } from "./set.ts";
import { FRAGMENTS } from "./sets/fragments.ts";
import { INFRA } from "./sets/infra.ts";
import { IPV6 } from "./sets/ipv6.ts";
import { PTP } from "./sets/ptp.ts";
import { TAGGED } from "./sets/tagged.ts";
import { TCPSTORM } from "./sets/tcpstorm.ts";
import { TLS } from "./sets/tls.ts";
import { TUNNELS } from "./sets/tunnels.ts";
import { VOIP } from "./sets/voip.ts";
import { WEB } from "./sets/web.ts";

export const SETS: readonly ProtocolSet[] = [
  TLS,
  VOIP,
  WEB,
  TUNNELS,
  TAGGED,
  PTP,
  INFRA,
  IPV6,
  FRAGMENTS,
  TCPSTORM,
].map(timed);
