/** Single messages that everybody knows. */

import { cat } from "../bytes.ts";
import { conversation } from "../conversation.ts";
import { addressQuery } from "../dns.ts";
import { HTTP_GET } from "../http.ts";
import { eth, pad60 } from "../layers.ts";
import { lldpFrame } from "../lldp.ts";
import { MAC } from "../plan.ts";
import { ptpHdr, SYNC_TIME, TWO_STEP } from "../ptp.ts";
import type { Template } from "../template.ts";
import { counting } from "./plain.ts";

export const MESSAGES: readonly Template[] = [
  {
    id: "ptp",
    name: "PTP Sync (Ethernet, 0x88F7)",
    build: () =>
      pad60(cat(eth(MAC.ptp, MAC.client, 0x88f7), ptpHdr(0, 44, 0, 0, TWO_STEP), SYNC_TIME)),
  },
  { id: "lldp", name: "LLDP", build: () => lldpFrame() },
  { id: "raw", name: "Raw Ethernet, payload pattern", build: () => counting(46) },
  { id: "dns", name: "DNS query (IPv4/UDP)", build: addressQuery },
  {
    id: "http",
    name: "HTTP GET (IPv4/TCP)",
    build: () =>
      conversation(49153, 80, { clientSeq: 0x30001, serverSeq: 0x70001 }).seg(true, "PA", HTTP_GET),
  },
];
