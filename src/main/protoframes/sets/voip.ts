import { ascii, type Bytes, cat, counted, crlf, hex, u8, u16, u32 } from "../bytes.ts";
import { CLIENT, SERVER, udpFrame } from "../hosts.ts";
import { IP } from "../plan.ts";
import { MS, type SetPlan } from "../set.ts";
import { sipFrom, tone } from "../voice.ts";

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
const request = (method: string, cseq: number, more = NO_BODY, body = ""): Buffer =>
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

const answer = (status: string, cseq: string, more = NO_BODY, body = ""): Buffer =>
  sipFrom(false, body, crlf(`SIP/2.0 ${status}`, VIA, ...DIALOG, `CSeq: ${cseq}`, ...more));

const PACKETS = 24;
/** 20 ms of sound. */
const SAMPLES = 160;
const FIRST_TIMESTAMP = 0x000f4240;
const SSRC = u32(0x1234abcd);

const rtp = (i: number): Buffer =>
  udpFrame(
    CLIENT,
    SERVER,
    40000,
    40002,
    cat(
      // The first packet is marked: here the sound begins.
      [0x80, i === 0 ? 0x80 : 0],
      u16(0x1000 + i),
      u32(FIRST_TIMESTAMP + SAMPLES * i),
      SSRC,
      tone(SAMPLES, SAMPLES * i),
    ),
    { id: 0x2000 + i, df: false },
  );

/** An RTCP packet, whose length counts the words after the first. */
const rtcp = (type: number, body: Bytes): Buffer => cat([0x81, type], u16(body.length / 4), body);

/** What the sender says of its stream, and who it is. */
function rtcpReport(): Buffer {
  const senderReport = cat(
    SSRC,
    hex("E8C4A3B2 40000000"),
    u32(FIRST_TIMESTAMP + SAMPLES * PACKETS),
    u32(PACKETS),
    u32(SAMPLES * PACKETS),
    // Of the other direction it has heard nothing, and lost nothing.
    u32(0x00009999),
    Buffer.alloc(20),
  );
  const name = cat(SSRC, u8(1), counted(1, ascii(`tester@${IP.client}`)));
  // At least one zero byte ends the list, and the packet ends with a whole word.
  const description = cat(name, Buffer.alloc(4 - (name.length % 4)));
  return udpFrame(
    CLIENT,
    SERVER,
    40001,
    40003,
    cat(rtcp(200, senderReport), rtcp(202, description)),
  );
}

export const VOIP: SetPlan = {
  id: "voip",
  name: "VoIP call: SIP and RTP",
  why: "a call set up over SIP with its SDP, then twenty-four RTP packets of real G.711 audio with sequence and timestamp advancing, an RTCP sender report and the BYE - what a call tracer, a jitter measurement and a stream extractor read",
  gaps: [...[20, 200, 400, 30, 20], ...Array<number>(PACKETS).fill(20), ...[20, 40, 200]].map(
    (gap) => gap * MS,
  ),
  build: () => [
    request("INVITE", 1, [`Contact: <${TESTER}>`, ...SDP_BODY], SDP_OFFER),
    answer("100 Trying", "1 INVITE"),
    answer("180 Ringing", "1 INVITE"),
    answer("200 OK", "1 INVITE", [`Contact: <${ECHO}>`, ...SDP_BODY], SDP_ANSWER),
    request("ACK", 1),
    ...Array.from({ length: PACKETS }, (_, i) => rtp(i)),
    rtcpReport(),
    request("BYE", 2),
    answer("200 OK", "2 BYE"),
  ],
};
