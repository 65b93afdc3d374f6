/** A call from the client to a far end that says everything again. */

import { crlf } from "./bytes.ts";
import { IP } from "./plan.ts";
import { sipFrom } from "./voice.ts";

const TESTER = `sip:tester@${IP.client}`;
const ECHO = `sip:echo@${IP.server}`;
const SIP_CALL = `a84b4c76e66710@${IP.client}`;

const VIA = `Via: SIP/2.0/UDP ${IP.client}:5060;branch=z9hG4bK776asdhds`;
const DIALOG = [`From: <${TESTER}>;tag=1928301774`, `To: <${ECHO}>`, `Call-ID: ${SIP_CALL}`];
const NO_BODY = ["Content-Length: 0", ""];
const SDP_BODY = ["Content-Type: application/sdp", "Content-Length: {LEN}", ""];

const SDP_OFFER = crlf(
  "v=0",
  `o=tester 20250908 20250908 IN IP4 ${IP.client}`,
  "s=Ostevar generator",
  `c=IN IP4 ${IP.client}`,
  "t=0 0",
  "m=audio 40000 RTP/AVP 0 101",
  "a=rtpmap:0 PCMU/8000",
  "a=rtpmap:101 telephone-event/8000",
  "a=sendrecv",
);
const SDP_ANSWER = SDP_OFFER.replaceAll(IP.client, IP.server).replace("audio 40000", "audio 40002");

/** What the client asks of the far end. */
export const request = (method: string, cseq: number, more = NO_BODY, body = ""): Buffer =>
  sipFrom(
    true,
    body,
    crlf(
      `${method} ${ECHO} SIP/2.0`,
      VIA,
      "Max-Forwards: 70",
      ...DIALOG,
      `CSeq: ${cseq} ${method}`,
      ...more,
    ),
  );

export const answer = (status: string, cseq: string, more = NO_BODY, body = ""): Buffer =>
  sipFrom(false, body, crlf(`SIP/2.0 ${status}`, VIA, ...DIALOG, `CSeq: ${cseq}`, ...more));

/** It begins the call, and says what the client can hear. */
export const invite = (): Buffer =>
  request("INVITE", 1, [`Contact: <${TESTER}>`, ...SDP_BODY], SDP_OFFER);

/** The far end picks up. */
export const accept = (): Buffer =>
  answer("200 OK", "1 INVITE", [`Contact: <${ECHO}>`, ...SDP_BODY], SDP_ANSWER);
