import {
  ascii,
  cat,
  counted,
  fill,
  hex,
  invite,
  overUdp,
  sound,
  type Template,
  u16,
} from "../../prim.ts";

const MAGIC = hex("2112A442");

/** It asks how its own address looks from outside. */
const binding = (): Buffer => {
  const software = cat(u16(0x8022), counted(2, ascii("generator-01")));
  return cat(u16(1), u16(software.length), MAGIC, fill(12, 0x57), software);
};

export const VOICE: readonly Template[] = [
  { id: "sip", name: "SIP INVITE with SDP", build: invite },
  { id: "rtp", name: "RTP packet of G.711 sound", build: () => overUdp(5004, sound(0), 5004) },
  { id: "stun", name: "STUN binding request", build: () => overUdp(3478, binding()) },
];
