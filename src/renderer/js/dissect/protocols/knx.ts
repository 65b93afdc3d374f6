/*
 * Takes apart KNXnet/IP messages on UDP port 3671. `knx` reads the common header and chooses by
 * service: search and connect requests hold endpoints, and a tunnelling request holds a cEMI
 * frame, which gets a layer of its own. Other services, and bodies too short for their service,
 * are shown as plain data.
 */
import { be16, hex, hexOf, ip4, type Names, nameOf } from "../bytes.ts";
import { BYTES, type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed, readSpec, type SpecRow } from "./rows.ts";

// KNXnet/IP: ISO 22510.
//
//  Message     length 1 | version 1 | service 2 | length 2, all of it | …
//  Endpoint    length 1 | protocol 1 | address 4 | port 2
//  Tunnelling  length 1 | channel 1 | sequence 1 | reserved 1 | cEMI …
//  cEMI        code 1 | length 1 | additional information … | control 2 | source 2 |
//              destination 2 | length 1 | control 2 | data …

const HEADER = 6;
const ENDPOINT = 8;
const TUNNEL_HEADER = 4;
const SHORTEST_CEMI = 10;
const SEARCH_REQUEST = 0x0201;
const CONNECT_REQUEST = 0x0205;
const TUNNELING_REQUEST = 0x0420;
const GROUP = 0x80;

const KNX_ST: Names = new Map([
  [SEARCH_REQUEST, "SEARCH_REQUEST"],
  [0x0202, "SEARCH_RESPONSE"],
  [0x0203, "DESCRIPTION_REQUEST"],
  [CONNECT_REQUEST, "CONNECT_REQUEST"],
  [0x0206, "CONNECT_RESPONSE"],
  [0x0207, "CONNECTIONSTATE_REQUEST"],
  [TUNNELING_REQUEST, "TUNNELING_REQUEST"],
  [0x0421, "TUNNELING_ACK"],
  [0x0530, "ROUTING_INDICATION"],
]);

/**
 * The position in the list is the protocol number, so the empty first place keeps 1 on UDP and 2
 * on TCP.
 */
const HOST_PROTOCOL: Names = [undefined, "IPv4 UDP", "IPv4 TCP"];

const CEMI_CODE: Names = new Map([
  [0x11, "L_Data.req"],
  [0x29, "L_Data.ind"],
  [0x2e, "L_Data.con"],
]);

/**
 * The total length stands at byte 4 and counts the header too, hence the step back of 4.
 */
const HEAD: readonly SpecRow[] = [
  ["hlen", "Header Length", 1],
  ["ver", "Protocol Version", 1, "hex"],
  ["svc", "Service Type Identifier", 2, "hex", { map: KNX_ST }],
  ["tlen", "Total Length", 2, "u", { len: (at, _f, n) => [at - 4, at - 4 + n] }],
];

const ENDPOINT_ROWS: readonly SpecRow[] = [
  ["len", "Structure Length", 1],
  ["proto", "Host Protocol", 1, "u", { map: HOST_PROTOCOL }],
  ["ip", "IP Address", 4, "ip4"],
  ["port", "Port Number", 2],
];

const TUNNEL: readonly SpecRow[] = [
  ["clen", "Structure Length", 1],
  ["chan", "Channel", 1],
  ["seq", "Sequence Counter", 1],
  ["rsv", "Reserved", 1],
];

/**
 * Four bits of area, four of line and a byte of device: 0x11 0x05 becomes 1.1.5.
 */
function individual(f: Uint8Array, at: number): string {
  const area = f[at] ?? 0;
  return `${area >> 4}.${area & 15}.${f[at + 1] ?? 0}`;
}

/**
 * Here the first byte splits into five and three bits: 0x0a 0x03 becomes 1/2/3, where `individual`
 * would give 0.10.3.
 */
function group(f: Uint8Array, at: number): string {
  const main = f[at] ?? 0;
  return `${main >> 3}/${main & 7}/${f[at + 1] ?? 0}`;
}

/** The second control byte, three before it, says what kind of address this is. */
const destination = (f: Uint8Array, at: number) =>
  ((f[at - 3] ?? 0) & GROUP ? group : individual)(f, at);

const addressType = (isGroup: number) => (isGroup ? "Group" : "Individual");

const CEMI_HEAD: readonly SpecRow[] = [
  ["mc", "Message Code", 1, "hex"],
  ["addil", "Add Info Length", 1],
];

/**
 * Ctrl2, Source and Destination must stay next to each other in this order, since `destination`
 * looks for its address type bit exactly three bytes back.
 */
const LINK_DATA: readonly SpecRow[] = [
  ["ctrl1", "Ctrl1", 1, "hex"],
  [
    "ctrl2",
    "Ctrl2",
    1,
    "hex",
    {
      bits: [
        ["gaddr", "Address Type", 7, 1, addressType],
        ["hops", "Hop Count", 4, 3],
      ],
    },
  ],
  ["src", "Source", 2, individual],
  ["dst", "Destination", 2, destination],
  ["npdul", "NPDU length", 1],
  ["tpci", "TPCI / APCI", 2, "hex"],
  ["data", "Data", -1, "bytes"],
];

/**
 * The rows are built anew for each frame, because its second byte says how much additional
 * information comes before the control bytes. With 0 there Ctrl1 is at byte 2, with 4 it is at
 * byte 6.
 */
const cemi = fixed(
  "cemi",
  (f, at) => {
    const code = f[at] ?? 0;
    return `Common External Message Interface, ${nameOf(CEMI_CODE, code) ?? hex(code, 2)}`;
  },
  (f, at) => [
    ...CEMI_HEAD,
    ["addi", "Additional Information", f[at + 1] ?? 0, "bytes"],
    ...LINK_DATA,
  ],
);

/**
 * Reads eight bytes without a check of its own, so a caller must have made sure that they are
 * there.
 */
function endpoint(f: Uint8Array, key: string, name: string, at: number): FrameNode {
  const made = field(key, name, `${ip4(f, at + 2)}:${be16(f, at + 6)}`, at, ENDPOINT);
  readSpec(f, made, at, at + ENDPOINT, ENDPOINT_ROWS);
  return made;
}

function connection(f: Uint8Array, at: number, end: number): FrameNode[] {
  // The two endpoints take 16 bytes. The caller asks for 20, so at least four are left for the
  // request information.
  const from = at + 2 * ENDPOINT;
  const information = "Connection Request Information";
  const request = field("cri", information, hexOf(f, from, end), from, end - from);
  request.ed = BYTES;
  return [
    endpoint(f, "ctl", "Control Endpoint", at),
    endpoint(f, "data", "Data Endpoint", at + ENDPOINT),
    request,
  ];
}

const knx: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const service = be16(f, at + 2);
  // The smaller of the stated and the captured length bounds the body. A stated length below 6
  // makes `size` negative, and then no branch below adds anything.
  const stop = Math.min(at + be16(f, at + 4), end);
  const title = `KNXnet/IP, ${nameOf(KNX_ST, service) ?? hex(service, 4)}`;
  const made = push(ctx, layer("knxip", title, at, stop - at));
  readSpec(f, made, at, end, HEAD);
  const from = at + HEADER;
  const size = stop - from;
  // Each size check belongs to its service's condition, so a request that is too short falls
  // through to the last branch and its bytes still show up.
  if (service === SEARCH_REQUEST && size >= ENDPOINT) {
    made.children.push(endpoint(f, "disc", "Discovery Endpoint", from));
  } else if (service === CONNECT_REQUEST && size >= 2 * ENDPOINT + 4) {
    made.children.push(...connection(f, from, stop));
  } else if (service === TUNNELING_REQUEST && size >= TUNNEL_HEADER) {
    const body = readSpec(f, made, from, stop, TUNNEL);
    if (stop - body >= SHORTEST_CEMI) {
      cemi(ctx, body, stop);
    }
  } else if (size > 0) {
    made.children.push(data(f, from, stop));
  }
};

export const knxFamily: Family = {
  udp: { 3671: knx },
  short: { knxip: "KNXnet/IP", cemi: "cEMI" },
};
