import { wording } from "../../../core/shared/wording.ts";
import { cat } from "../bytes.ts";
import { conversation, SYN_OPTS, SYNACK_OPTS, tsOpt } from "../conversation.ts";
import { MS, type SetPlan, US } from "../set.ts";
import { appData, clientHello, serverHello, tlsRecord } from "../tls.ts";

const CHANGE_CIPHER = tlsRecord(20, [1]);

export const TLS: SetPlan = {
  id: "tls",
  name: wording("TLS session over TCP"),
  why: wording(
    "a complete HTTPS conversation: handshake with SNI and TLS 1.3 extensions, encrypted records both ways, then a clean four-way close - what a stream follower, a TLS decoder and an SNI-based filter are all supposed to read",
  ),
  gaps: [
    ...[500 * US, 500 * US, 20 * US, 600 * US, 10 * US, 500 * US, 100 * US, 300 * US],
    ...[800 * US, 10 * US, 400 * US, 2 * MS, 400 * US, 300 * US, 5 * MS],
  ],
  build: () => {
    const { seg } = conversation(49152, 443);
    return [
      seg(true, "S", [], SYN_OPTS),
      seg(false, "SA", [], SYNACK_OPTS),
      seg(true, "A", [], tsOpt(0x11223345, 0x55667788)),
      seg(true, "PA", clientHello()),
      seg(false, "PA", serverHello()),
      // The certificate, already encrypted.
      seg(false, "PA", appData(1200, 0xa1)),
      seg(true, "A"),
      seg(true, "PA", cat(CHANGE_CIPHER, appData(52, 0xb2))),
      // The request and its answer.
      seg(true, "PA", appData(180, 0xc3)),
      seg(false, "PA", appData(1380, 0xd4)),
      seg(false, "PA", appData(420, 0xd5)),
      seg(true, "A"),
      seg(true, "FA"),
      seg(false, "FA"),
      seg(true, "A"),
    ];
  },
};
