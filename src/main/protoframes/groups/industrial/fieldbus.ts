import {
  type Bytes,
  cat,
  crc32,
  eth,
  hex,
  layout,
  le16,
  le32,
  MAC,
  NOW,
  pad60,
  type Template,
  u16,
} from "../../prim.ts";

const WRITE_TO = 5;
const BROADCAST_READ = 7;
const LOGICAL_READ_WRITE = 12;
const MORE = 0x8000;

interface Datagram {
  readonly command: number;
  readonly address: Bytes;
  readonly data: Bytes;
}

/** The master sends them with an empty count, to which each slave that did its part adds. */
const datagrams = (...all: readonly Datagram[]): Buffer =>
  cat(
    ...all.map(({ command, address, data }, i) =>
      layout({
        command,
        index: i,
        address,
        length: le16(data.length | (i < all.length - 1 ? MORE : 0)),
        interrupts: le16(0),
        data,
        worked: le16(0),
      }),
    ),
  );

const ethercat = (...all: readonly Datagram[]): Buffer => {
  const content = datagrams(...all);
  return pad60(cat(eth(MAC.bcast, MAC.client, 0x88a4), le16(0x1000 | content.length), content));
};

/** The process data of all slaves, and the state that they are in. */
const cycle = (): Buffer =>
  ethercat(
    { command: LOGICAL_READ_WRITE, address: le32(0x10000), data: Buffer.alloc(32) },
    { command: BROADCAST_READ, address: cat(le16(0), le16(0x0130)), data: Buffer.alloc(2) },
  );

const SLAVE = 1001;
const MAILBOX = 0x1000;

/** The slave's vendor, by the object that holds its identity. */
const upload = (): Buffer =>
  ethercat({
    command: WRITE_TO,
    address: cat(le16(SLAVE), le16(MAILBOX)),
    data: layout({
      length: le16(10),
      master: le16(0),
      priority: 0,
      canOpen: 0x13,
      request: le16(0x2000),
      upload: 0x40,
      object: le16(0x1018),
      part: 1,
      data: le32(0),
    }),
  });

const MANAGING_NODE = 240;
const EVERY_NODE = 255;

const powerlink = (dst: Bytes, ...parts: readonly Bytes[]): Buffer =>
  pad60(cat(eth(dst, MAC.client, 0x88ab), ...parts));

const startOfCycle = (): Buffer =>
  layout({
    startOfCycle: 1,
    to: EVERY_NODE,
    from: MANAGING_NODE,
    reserved: 0,
    flags: u16(0),
    time: cat(le32(NOW), le32(0)),
    relative: Buffer.alloc(8),
  });

const pollRequest = (): Buffer =>
  layout({
    pollRequest: 3,
    to: 1,
    from: MANAGING_NODE,
    reserved: 0,
    ready: hex("01 00"),
    mapping: 0x10,
    reserved2: 0,
    size: le16(8),
    data: Buffer.alloc(8),
  });

/** The first telegram of a running ring; the sum covers the frame up to where it stands. */
function sercos(): Buffer {
  const start = cat(eth(MAC.bcast, MAC.client, 0x88cd), [0x20, 0x04]);
  return cat(start, le32(crc32(start, 0, start.length)), Buffer.alloc(40));
}

const ccLink = (): Buffer =>
  layout({
    to: 1,
    cyclic: 0x20,
    from: 0,
    master: 2,
    sequence: u16(1),
    length: u16(32),
    data: Buffer.alloc(32),
  });

export const FIELDBUS: readonly Template[] = [
  { id: "ethercat", name: "EtherCAT cycle", build: cycle },
  { id: "ethercat-coe", name: "EtherCAT mailbox, CoE upload of the identity", build: upload },
  {
    id: "epl-soc",
    name: "POWERLINK start of cycle",
    build: () => powerlink(hex("01 11 1E 00 00 01"), startOfCycle()),
  },
  {
    id: "epl-preq",
    name: "POWERLINK poll request",
    build: () => powerlink(MAC.server, pollRequest()),
  },
  { id: "sercos", name: "SERCOS III master telegram", build: sercos },
  {
    id: "cclink",
    name: "CC-Link IE cyclic data",
    build: () => pad60(cat(eth(MAC.bcast, MAC.client, 0x890f), ccLink())),
  },
];
