import {
  type Bytes,
  CLIENT,
  cat,
  IP,
  ip4b,
  layout,
  measured,
  NOW,
  ROUTER,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const UPTIME = u32(3_600_000);
const SECONDS = u32(NOW);
const PACKETS = 12;
const BYTES = 9000;
const PORTS = cat(u16(49152), u16(443));
const TCP = 6;
const PUSHED_AND_ACKNOWLEDGED = 0x18;

const version5 = (): Buffer =>
  layout({
    version: u16(5),
    count: u16(1),
    uptime: UPTIME,
    seconds: SECONDS,
    nanoseconds: u32(0),
    sequence: u32(1),
    engine: [0, 0],
    sampling: u16(0),
    from: ip4b(IP.client),
    to: ip4b(IP.server),
    nextHop: ip4b(IP.router),
    interfaces: cat(u16(1), u16(2)),
    packets: u32(PACKETS),
    bytes: u32(BYTES),
    first: u32(3_590_000),
    last: u32(3_595_000),
    ports: PORTS,
    padding: 0,
    flags: PUSHED_AND_ACKNOWLEDGED,
    protocol: TCP,
    service: 0,
    systems: u32(0),
    masks: [24, 24],
    padding2: u16(0),
  });

/** The fields of a flow, by their numbers and sizes. */
const FIELDS = [
  [8, 4],
  [12, 4],
  [7, 2],
  [11, 2],
  [4, 1],
  [1, 4],
  [2, 4],
] as const;

const TEMPLATE = 256;

const set = (id: number, content: Bytes): Buffer =>
  measured((length) => {
    const padding = Buffer.alloc(-(4 + content.length) & 3);
    return cat(u16(id), u16(length), content, padding);
  });

/** What a flow's record looks like, and one such record. */
const records = (templateSet: number): Buffer =>
  cat(
    set(templateSet, cat(u16(TEMPLATE), u16(FIELDS.length), ...FIELDS.flat().map(u16))),
    set(TEMPLATE, cat(ip4b(IP.client), ip4b(IP.server), PORTS, [TCP], u32(BYTES), u32(PACKETS))),
  );

const SEQUENCE = u32(1);

const version9 = (): Buffer => cat(u16(9), u16(2), UPTIME, SECONDS, SEQUENCE, u32(1), records(0));

const ipfix = (): Buffer =>
  measured((length) => cat(u16(10), u16(length), SECONDS, SEQUENCE, u32(2), records(2)));

const toCollector = (port: number, message: Buffer): Buffer =>
  udpFrame(CLIENT, ROUTER, 49152, port, message);

export const FLOWS: readonly Template[] = [
  { id: "netflow5", name: "NetFlow 5", build: () => toCollector(2055, version5()) },
  { id: "netflow9", name: "NetFlow 9", build: () => toCollector(2055, version9()) },
  { id: "ipfix", name: "IPFIX", build: () => toCollector(4739, ipfix()) },
];
