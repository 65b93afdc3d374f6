import { wording } from "../../../core/shared/wording.ts";
import { ascii, type Bytes, cat, counted, hex, u8, u16, u32 } from "../bytes.ts";
import { CLIENT, SERVER, udpFrame } from "../hosts.ts";
import { IP } from "../plan.ts";
import { MS, type SetPlan } from "../set.ts";
import { accept, answer, invite, request } from "../sip.ts";
import { FIRST_TIMESTAMP, SAMPLES, SSRC, sound } from "../voice.ts";

const PACKETS = 24;
const rtp = (i: number): Buffer =>
  udpFrame(CLIENT, SERVER, 40000, 40002, sound(i), { id: 0x2000 + i, df: false });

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
  name: wording("VoIP call: SIP and RTP"),
  why: wording(
    "a call set up over SIP with its SDP, then twenty-four RTP packets of real G.711 audio with sequence and timestamp advancing, an RTCP sender report and the BYE - what a call tracer, a jitter measurement and a stream extractor read",
  ),
  gaps: [...[20, 200, 400, 30, 20], ...Array<number>(PACKETS).fill(20), ...[20, 40, 200]].map(
    (gap) => gap * MS,
  ),
  build: () => [
    invite(),
    answer("100 Trying", "1 INVITE"),
    answer("180 Ringing", "1 INVITE"),
    accept(),
    request("ACK", 1),
    ...Array.from({ length: PACKETS }, (_, i) => rtp(i)),
    rtcpReport(),
    request("BYE", 2),
    answer("200 OK", "2 BYE"),
  ],
};
