import {
  cat,
  eth,
  hex,
  ip4,
  layout,
  le32,
  MAC,
  overUdp,
  type Template,
  u32,
  udp,
  udpBody,
} from "../../prim.ts";

const LINK = 7;

/**
 * A frame by network A on virtual link 7, which its group addresses name too. Its last byte counts
 * the link's frames, and is 0 for the first one after a reset.
 */
function afdx(): Buffer {
  const from = "10.1.2.1";
  const to = `224.224.0.${LINK}`;
  const packet = ip4(from, to, 17, udp(from, to, 49152, 9000, udpBody(17)), { df: false, ttl: 1 });
  return cat(eth(hex("03 00 00 00 00 07"), hex("02 00 00 01 02 20"), 0x0800), packet, [0]);
}

const NORMAL = 3;
/** Of a word's value, but for its sign. */
const VALUE_BITS = 18;

/**
 * A word of ARINC 429, its value a part of the greatest that there is. The label is the one part
 * whose first bit is the highest.
 */
function word(label: number, value: number, greatest: number): Buffer {
  const bits = label.toString(2).padStart(8, "0");
  const reversed = Number.parseInt([...bits].reverse().join(""), 2);
  const part = (value / greatest) * 2 ** VALUE_BITS;
  const content = reversed | (part << 10) | (NORMAL << 29);
  const ones = (content >>> 0).toString(2).replaceAll("0", "").length;
  return le32(ones % 2 === 0 ? content | (1 << 31) : content);
}

/** In feet, and in knots. */
const ALTITUDE = word(0o203, 35_000, 131_072);
const AIRSPEED = word(0o206, 280, 1024);

/** Object 100 from unit 18, on the channel for normal operation. */
const canId = ((4 << 26) | (18 << 19) | (100 << 2)) >>> 0;

const canAerospace = (): Buffer =>
  layout({ version: 1, frames: 1, id: u32(canId), length: 8, data: Buffer.alloc(8) });

/** It keeps the clocks of all together, once a cycle; its own delay is added on the way. */
const integration = (): Buffer =>
  layout({
    cycle: u32(1),
    members: u32(1),
    reserved: u32(0),
    priority: 1,
    domain: 1,
    integration: 2,
    reserved2: Buffer.alloc(5),
    delay: Buffer.alloc(8),
    padding: Buffer.alloc(18),
  });

export const AIRCRAFT: readonly Template[] = [
  { id: "afdx", name: "AFDX (ARINC 664)", build: afdx },
  { id: "a429", name: "ARINC 429 over UDP", build: () => overUdp(4317, cat(ALTITUDE, AIRSPEED)) },
  { id: "a825", name: "ARINC 825 over UDP", build: () => overUdp(4318, canAerospace()) },
  {
    id: "tte",
    name: "TTEthernet integration frame",
    build: () => cat(eth(hex("AB AD BA BE 0F CE"), MAC.client, 0x891d), integration()),
  },
];
