/** The evenly spaced frames of a run, sent by another unit's generator. */

import * as device from "../../main/device/index.ts";
import { ENDLESS, ROUTE_PER_FRAME } from "../shared/generatorframe.ts";
import { WORD_NS } from "../shared/pacing.ts";
import type { MonitorConfig } from "../shared/stability.ts";
import { wording } from "../shared/wording.ts";

const PORTS = { both: [0, 1], a: [0], b: [1] } as const;

/** Starts the frames; throws why it could not. */
export function startFrames(unit: device.Device, { rate, ports }: MonitorConfig): void {
  const sending = PORTS[ports];
  // One engine serves the ports in turn.
  const gapWords = Math.max(1, Math.round(1e9 / rate / sending.length / WORD_NS));
  device.pktgenProfileSet(unit, device.NO_PROFILE);
  // A start would wait for the next second, and each second begin anew.
  if (device.pktgenPps(unit)?.enabled) device.pktgenPpsSet(unit, false, 0);
  const data = udpFrame();
  const table = sending.map((port) => ({ data, gapWords, gapMaxWords: gapWords, port }));
  if (!device.pktgenLoad(unit, 0, table)) throw new Error(wording("the generator would not load"));
  device.pktgenRoute(unit, ROUTE_PER_FRAME);
  if (!device.pktgenStart(unit, 0, gapWords, ENDLESS, true)) {
    throw new Error(wording("the generator would not start"));
  }
}

const LENGTH = 252;
const ETHERNET = 14;
const IP = 20;
const PORT = 12345;

/** UDP from 10.0.0.1 to 10.0.0.2; with the FCS that the generator adds, 256 bytes. */
export function udpFrame(): Buffer {
  const frame = Buffer.from(Array.from({ length: LENGTH }, (_, offset) => offset));
  frame.fill(0, 0, ETHERNET + IP + 8);
  frame.write("020000000002" + "020000000001" + "0800" + "4500", "hex");
  frame.writeUInt16BE(LENGTH - ETHERNET, 16);
  frame.write("4011", 22, "hex");
  frame.write("0a000001" + "0a000002", 26, "hex");
  frame.writeUInt16BE(PORT, 34);
  frame.writeUInt16BE(PORT, 36);
  frame.writeUInt16BE(LENGTH - ETHERNET - IP, 38);
  return frame;
}
