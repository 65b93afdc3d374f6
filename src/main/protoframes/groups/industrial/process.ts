import {
  cat,
  eth,
  hex,
  layout,
  MAC,
  measured,
  overUdp,
  pad60,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const HART = 5094;
/** A port of its own: whoever follows a session takes all that comes from there for a part of it. */
const CLIENT_PORT = 49168;
const START_SESSION = 0;
const PASS_ON = 3;

const hart = (id: number, body: Buffer): Buffer =>
  measured((length) =>
    layout({ version: 1, request: 0, id, status: 0, sequence: u16(1), length: u16(length), body }),
  );

/** The first master, who is gone after 30 seconds of silence. */
const SESSION = cat([1], u32(30_000));

/** Command 0, which every device answers with its identity; last the exclusive or of all bytes. */
const IDENTIFY = hex("02 80 00 00 82");

const ffhse = (): Buffer =>
  measured((length) =>
    layout({
      version: 1,
      numbered: 0x80,
      sessionRequest: 0x04,
      idle: 0x83,
      address: u32(0),
      length: u32(length),
      number: u32(1),
    }),
  );

const NO_DOMAIN = Buffer.alloc(16, 0xff);

/** A manager's test packet, which comes back to its other port if the ring is whole. */
const mrp = (): Buffer =>
  layout({
    version: u16(1),
    test: hex("02 12"),
    priority: u16(0x8000),
    manager: MAC.client,
    port: u16(1),
    closed: u16(1),
    transitions: u16(0),
    milliseconds: u32(1000),
    common: hex("01 12"),
    sequence: u16(1),
    domain: NO_DOMAIN,
    end: hex("00 00"),
  });

export const PROCESS: readonly Template[] = [
  {
    id: "hart",
    name: "HART-IP start of a session",
    build: () => overUdp(HART, hart(START_SESSION, SESSION), CLIENT_PORT),
  },
  {
    id: "hart-command",
    name: "HART-IP command 0",
    build: () => overUdp(HART, hart(PASS_ON, IDENTIFY), CLIENT_PORT),
  },
  { id: "ffhse", name: "Foundation Fieldbus HSE idle", build: () => overUdp(1090, ffhse()) },
  {
    id: "mrp",
    name: "MRP test",
    build: () => pad60(cat(eth(hex("01 15 4E 00 00 01"), MAC.client, 0x88e3), mrp())),
  },
];
