/** Frames with bits that the unit would never send by itself. */

import { fill, hex } from "../bytes.ts";
import { CLIENT, SERVER, udpFrame } from "../hosts.ts";
import { fcsOf, rawFrame, type Template, type TemplateFrame } from "../template.ts";
import { counting, v4udp } from "./plain.ts";

const raw = (id: string, name: string, build: () => TemplateFrame): Template => ({
  id,
  name,
  group: "Raw",
  build: () => [build()],
});

export const RAW: readonly Template[] = [
  raw("raw-normal", "Frame with its preamble and SFD (raw)", () => rawFrame(v4udp())),
  raw("raw-runt", "Runt, 44 bytes on the wire (raw)", () => rawFrame(counting(26))),
  raw("raw-badfcs", "Bad FCS (raw)", () => {
    const frame = v4udp();
    return rawFrame(frame, { fcs: fcsOf(frame) ^ 0xdeadbeef });
  }),
  raw("raw-shortpre", "Short preamble, 3 octets (raw)", () =>
    rawFrame(v4udp(), { preamble: hex("55 55 55") }),
  ),
  raw("raw-jumbo", "Jumbo, 9000 bytes on the wire (raw)", () =>
    rawFrame(udpFrame(CLIENT, SERVER, 49152, 9, fill(8954, 0x9000))),
  ),
];
