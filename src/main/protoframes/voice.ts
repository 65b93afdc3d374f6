/** What a call is made of: the messages that set it up, and a tone to hear. */

import { ascii, cat, u16, u32 } from "./bytes.ts";
import { CLIENT, SERVER, udpFrame } from "./hosts.ts";

const CLIP = 32635;
const BIAS = 0x84;

/** The G.711 mu-law code of a 16-bit sample. */
export function ulaw(sample: number): number {
  const sign = sample < 0 ? 0x80 : 0;
  const value = Math.min(Math.abs(sample), CLIP) + BIAS;
  // The bias keeps a bit set at or above the lowest segment's.
  const exponent = 24 - Math.clz32(value);
  const mantissa = (value >> (exponent + 3)) & 0xf;
  return ~(sign | (exponent << 4) | mantissa) & 0xff;
}

const SAMPLES_A_SECOND = 8000;
const HERTZ = 440;
const LOUDNESS = 8000;

/** A part of one endless tone, from the sample with that number on. */
export const tone = (length: number, start: number): Buffer =>
  Buffer.from(
    Array.from({ length }, (_, i) => {
      const turn = ((start + i) * HERTZ) / SAMPLES_A_SECOND;
      return ulaw(Math.round(LOUDNESS * Math.sin(2 * Math.PI * turn)));
    }),
  );

/** 20 ms of sound. */
export const SAMPLES = 160;
export const FIRST_TIMESTAMP = 0x000f4240;
export const SSRC = u32(0x1234abcd);

/** An RTP packet with a piece of the tone. */
export const sound = (i: number): Buffer =>
  cat(
    // The first packet is marked: here the sound begins.
    [0x80, i === 0 ? 0x80 : 0],
    u16(0x1000 + i),
    u32(FIRST_TIMESTAMP + SAMPLES * i),
    SSRC,
    tone(SAMPLES, SAMPLES * i),
  );

const SIP_PORT = 5060;

/** A SIP message as a whole frame; "{LEN}" in its head becomes the length of the body. */
export function sipFrom(fromClient: boolean, body: string, head: string): Buffer {
  const message = ascii(head.replace("{LEN}", String(body.length)) + body);
  const [from, to] = fromClient ? [CLIENT, SERVER] : [SERVER, CLIENT];
  return udpFrame(from, to, SIP_PORT, SIP_PORT, message);
}
