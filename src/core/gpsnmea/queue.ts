/** The text that a unit keeps of its receiver: a few seconds of it. */

import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";

const TUNNEL_NMEA = [0xf5, 0x5e] as const;

const REPLY = 256;
const HEADER = 4;
/** One that carries less has emptied the queue. */
const FULL = 240;
const MOST_READS = 8;

/**
 * The text queued in the unit since the last read, or null when the unit cannot give it. `flush`
 * belongs to the first read of a unit.
 */
export function readRaw(id: number, flush = false): string | null {
  let text: string | null = null;
  for (let read = 0; read < MOST_READS; read++) {
    const preamble = [...TUNNEL_NMEA, flush && read === 0 ? 1 : 0];
    const reply = insist(() => capture.tunnelRead(id, preamble, REPLY));
    if (!reply || isUnknown(reply)) return text;
    const length = reply.readUInt16LE(0);
    text = (text ?? "") + reply.toString("latin1", HEADER, Math.min(HEADER + length, REPLY));
    if (length < FULL) break;
  }
  return text;
}

/** How firmware answers an operation that it does not have. */
const isUnknown = (reply: Uint8Array) => reply.subarray(0, 3).every((byte) => byte === 0xee);
