import {
  type Bytes,
  cat,
  eth,
  hex,
  layout,
  le16,
  MAC,
  pad60,
  type Template,
  u16,
} from "../../prim.ts";

const SLOW_PROTOCOLS = hex("01 80 C2 00 00 02");
const PAUSED = hex("01 80 C2 00 00 01");

/** Active, fast, aggregated, in step, collecting and distributing. */
const BUNDLED = 0x3f;

const side = (type: number, system: Bytes, port: number): Buffer =>
  layout({
    type,
    length: 20,
    systemPriority: u16(0x8000),
    system,
    key: u16(1),
    portPriority: u16(0x8000),
    port: u16(port),
    state: BUNDLED,
    reserved: [0, 0, 0],
  });

const lacp = (): Buffer =>
  layout({
    subtype: 1,
    version: 1,
    actor: side(1, MAC.client, 1),
    partner: side(2, MAC.server, 1),
    collector: cat([3, 16], u16(50000), Buffer.alloc(12)),
    end: [0, 0],
    reserved: Buffer.alloc(50),
  });

/** In units of 512 bit times. */
const LONGEST_PAUSE = u16(0xffff);
const NO_PAUSE = u16(0);

const macControl = (...parts: readonly Bytes[]): Buffer =>
  pad60(cat(eth(PAUSED, MAC.client, 0x8808), ...parts));

export const LINK_CONTROL: readonly Template[] = [
  {
    id: "lacp",
    name: "LACP",
    build: () => cat(eth(SLOW_PROTOCOLS, MAC.client, 0x8809), lacp()),
  },
  { id: "pause", name: "Pause (802.3x)", build: () => macControl(u16(0x0001), LONGEST_PAUSE) },
  {
    id: "pfc",
    name: "Priority flow control of priority 3 (802.1Qbb)",
    build: () =>
      macControl(
        u16(0x0101),
        u16(1 << 3),
        ...Array.from({ length: 8 }, (_, priority) => (priority === 3 ? LONGEST_PAUSE : NO_PAUSE)),
      ),
  },
  {
    id: "loop",
    name: "Loopback keepalive (ECTP)",
    // A switch sends it to itself: whoever gets it back has a loop behind the port.
    build: () => pad60(cat(eth(MAC.router, MAC.router, 0x9000), le16(0), le16(1), le16(0))),
  },
  {
    id: "wol",
    name: "Wake-on-LAN magic packet",
    build: () =>
      cat(
        eth(MAC.bcast, MAC.client, 0x0842),
        MAC.bcast,
        ...Array.from({ length: 16 }, () => MAC.server),
      ),
  },
];
