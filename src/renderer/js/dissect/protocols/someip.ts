/*
 * Splits a payload into SOME/IP messages and shows their headers, with service discovery taken
 * apart further. The dissector calls message in a loop, and the answer of one call is the start of
 * the next. A message with the discovery service and method goes on to discovery, which walks an
 * array of entries and then one of options, both sized by length fields in the data. Such lengths
 * are cut to the bytes at hand before anything is walked, and fixed limits bound the number of
 * nodes.
 */
import { be16, be24, be32, hex, ip4, type Names, nameOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// SOME/IP and its service discovery: the AUTOSAR protocol specifications 696 and 802.
//
//  Message    service 2 | method 2 | length 4 | client 2 | session 2 | protocol version 1 |
//             interface version 1 | type 1 | return code 1 | payload …
//  Discovery  flags 1 | reserved 3 | length 4 | entries … | length 4 | options …
//  Entry      type 1 | first options 1, 1 | their numbers 4 bits, 4 | service 2 | instance 2 |
//             major version 1 | time to live 3 | minor version 4, or reserved 12 bits, counter 4,
//             group 16
//  Option     length 2, from the byte behind the type on | type 1 | reserved 1 | …

const HEADER = 16;
/**
 * The length field counts from the byte behind itself, so service, method and the length itself
 * come on top: a length of 360 means a message of 368 bytes.
 */
const COUNTED_FROM = 8;
/**
 * Several messages may share one payload. What lies behind the eighth is left to asData.
 */
const MOST_MESSAGES = 8;
/**
 * The top bit of a method ID marks an event.
 */
const EVENT = 0x8000;

const SD_SERVICE = 0xffff;
const SD_METHOD = 0x8100;
const SD_HEADER = 8;
/**
 * Comes to 28 bytes: the header, flags with the entries' length, and the options' length, both
 * arrays being empty. A shorter discovery message is shown with a plain payload.
 */
const SHORTEST_SD = HEADER + SD_HEADER + 4;
const ENTRY = 16;
const MOST_ENTRIES = 16;
/**
 * Length and type. The option's length counts neither of them but does count the reserved byte
 * that follows, so an option takes 3 bytes more than its length says.
 */
const OPTION_HEAD = 3;
const MOST_OPTIONS = 16;
const SUBSCRIBE = 0x06;
const SUBSCRIBE_ACK = 0x07;
const IPV4_ENDPOINT = 0x04;
const UDP = 0x11;

const SOMEIP_TYPE: Names = new Map([
  [0x00, "REQUEST"],
  [0x01, "REQUEST_NO_RETURN"],
  [0x02, "NOTIFICATION"],
  [0x80, "RESPONSE"],
  [0x81, "ERROR"],
  [0x20, "TP_REQUEST"],
  [0xa0, "TP_RESPONSE"],
]);

const SOMEIP_RC: Names = [
  "E_OK",
  "E_NOT_OK",
  "E_UNKNOWN_SERVICE",
  "E_UNKNOWN_METHOD",
  "E_NOT_READY",
  "E_NOT_REACHABLE",
  "E_TIMEOUT",
  "E_WRONG_PROTOCOL_VERSION",
  "E_WRONG_INTERFACE_VERSION",
  "E_MALFORMED_MESSAGE",
  "E_WRONG_MESSAGE_TYPE",
];

const SD_ENTRY: Names = new Map([
  [0x00, "FindService"],
  [0x01, "OfferService"],
  [SUBSCRIBE, "SubscribeEventgroup"],
  [SUBSCRIBE_ACK, "SubscribeEventgroupAck"],
]);

const SD_OPT: Names = new Map([
  [0x01, "Configuration"],
  [0x02, "Load Balancing"],
  [IPV4_ENDPOINT, "IPv4 Endpoint"],
  [0x06, "IPv6 Endpoint"],
  [0x14, "IPv4 Multicast"],
  [0x24, "IPv4 SD Endpoint"],
]);

const L4: Names = new Map([
  [6, "TCP"],
  [UDP, "UDP"],
]);

/**
 * Writes 0x8001 as "0x8001 (event)". The discovery method 0x8100 has the bit as well and gets the
 * same addition.
 */
const methodText = (method: number) => `${hex(method, 4)}${method & EVENT ? " (event)" : ""}`;

/**
 * Starts at the length, the fifth byte of the message, since message shows service and method
 * itself. In the range, at is the place of the length field, so at + 4 is the client ID.
 */
const CALL: readonly SpecRow[] = [
  ["len", "Length", 4, "u", { len: (at, _f, n) => [at + 4, at + 4 + n] }],
  ["client", "Client ID", 2, "hex"],
  ["session", "Session ID", 2, "hex"],
  ["pver", "SOME/IP Version", 1],
  ["iver", "Interface Version", 1],
  ["mtype", "Message Type", 1, "hex", { map: SOMEIP_TYPE }],
  ["rc", "Return Code", 1, "hex", { map: SOMEIP_RC }],
];

const SD_FLAGS: readonly SpecRow[] = [
  [
    "flags",
    "Flags",
    1,
    "hex",
    {
      bits: [
        ["reboot", "Reboot Flag", 7, 1],
        ["unicast", "Unicast Flag", 6, 1],
        ["ectl", "Explicit Initial Data Control Flag", 5, 1],
      ],
    },
  ],
  ["rsv", "Reserved", 3, "bytes"],
  ["elen", "Length of Entries Array", 4, "u", { len: (at, _f, n) => [at + 4, at + 4 + n] }],
];

const ENTRY_TYPE: readonly SpecRow[] = [
  ["type", "Type", 1, "hex", { map: SD_ENTRY }],
  ["i1", "Index 1", 1],
  ["i2", "Index 2", 1],
];

const ENTRY_ID: readonly SpecRow[] = [
  ["svc", "Service ID", 2, "hex"],
  ["inst", "Instance ID", 2, "hex"],
  ["major", "Major Version", 1],
  ["ttl", "TTL", 3],
];

const VERSION: readonly SpecRow[] = [["minor", "Minor Version", 4]];
const EVENTGROUP: readonly SpecRow[] = [["group", "Eventgroup ID", 2, "hex"]];

const OPTION: readonly SpecRow[] = [
  ["len", "Length", 2, "u", { len: (at, _f, n) => [at + OPTION_HEAD, at + OPTION_HEAD + n] }],
  ["type", "Type", 1, "hex", { map: SD_OPT }],
];

/**
 * Needs all 16 bytes from at on, which the loop in discovery checks before the call.
 */
function entry(f: Uint8Array, at: number, index: number): FrameNode {
  const type = f[at] as number;
  const ids = `Service ${hex(be16(f, at + 4), 4)}, Instance ${hex(be16(f, at + 6), 4)}`;
  const title = `Entry ${index}: ${nameOf(SD_ENTRY, type) ?? type}`;
  const made = field(`e${index}`, title, `${ids}, TTL ${be24(f, at + 9)}`, at, ENTRY);
  readSpec(f, made, at, at + ENTRY, ENTRY_TYPE);
  // One byte holds both counts: the upper four bits belong to the first run of options, the lower
  // four to the second. With 0x12 they are 1 and 2.
  made.children.push(
    bits(f, "n1", "Number of Opts 1", at + 3, 1, 4, 4),
    bits(f, "n2", "Number of Opts 2", at + 3, 1, 0, 4),
  );
  readSpec(f, made, at + 4, at + ENTRY, ENTRY_ID);
  // The last four bytes have two readings. Subscriptions and their acknowledgments keep a counter
  // in the low four bits of bytes 12 and 13 and the eventgroup in 14 and 15; other types use all
  // four as the minor version.
  if (type === SUBSCRIBE || type === SUBSCRIBE_ACK) {
    made.children.push(bits(f, "counter", "Counter", at + 12, 2, 0, 4));
    readSpec(f, made, at + 14, at + ENTRY, EVENTGROUP);
  } else {
    readSpec(f, made, at + 12, at + ENTRY, VERSION);
  }
  return made;
}

/**
 * The caller makes sure of the three bytes of the head only; an option that claims more than is
 * left ends at end.
 */
function option(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const length = be16(f, at);
  const type = f[at + 2] as number;
  const stop = Math.min(at + OPTION_HEAD + length, end);
  // An IPv4 endpoint has nine bytes behind the type: reserved 1, address 4, reserved 1, protocol
  // 1, port 2. The address is thus at at + 4, the protocol at at + 9 and the port at at + 10. If
  // they are not all there, only the length is shown.
  const endpoint = type === IPV4_ENDPOINT && stop - at >= OPTION_HEAD + 9;
  const protocol = f[at + 9] ?? 0;
  const port = be16(f, at + 10);
  const text = endpoint
    ? `${ip4(f, at + 4)}:${port} (${nameOf(L4, protocol) ?? protocol})`
    : `${length} bytes`;
  const title = `Option ${index}: ${nameOf(SD_OPT, type) ?? hex(type, 2)}`;
  const made = field(`o${index}`, title, text, at, stop - at);
  readSpec(f, made, at, stop, OPTION);
  if (endpoint) {
    const shown = protocol === UDP ? "UDP (0x11)" : hex(protocol, 2);
    made.children.push(
      field("ip", "IPv4 Address", ip4(f, at + 4), at + 4, 4),
      field("l4", "Transport Protocol", shown, at + 9, 1),
      field("port", "Port Number", port, at + 10, 2),
    );
  }
  return made;
}

function discovery(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const title = "SOME/IP Service Discovery Protocol";
  const made = push(ctx, layer("someipsd", title, at, end - at));
  const { children } = made;
  const from = readSpec(f, made, at, end, SD_FLAGS);
  // Found through the entries' length and not by where the loop stops, so the options are still
  // reached when there are more entries than are shown. It stays uncut, as the check below needs
  // to see whether it lies beyond the end.
  const optionsAt = from + be32(f, at + 4);
  const entriesEnd = Math.min(optionsAt, end);
  // A remainder shorter than 16 bytes is no entry and is passed over.
  for (let i = 0, o = from; i < MOST_ENTRIES && o + ENTRY <= entriesEnd; i++, o += ENTRY) {
    children.push(entry(f, o, i));
  }
  if (optionsAt + 4 > end) {
    return;
  }
  const length = be32(f, optionsAt);
  let o = optionsAt + 4;
  const stop = Math.min(o + length, end);
  const counted = field("olen", "Length of Options Array", length, optionsAt, 4);
  // The range covers what the field claims, even beyond the end; only the walk is held to stop.
  children.push(lenOf(counted, "be32", o, o + length));
  for (let i = 0; i < MOST_OPTIONS && o + OPTION_HEAD <= stop; i++) {
    children.push(option(f, o, stop, i));
    // Moves on by at least 3, even for an option of length 0, so the loop cannot stand still.
    o += OPTION_HEAD + be16(f, o);
  }
}

/** One message, its header being there; answers where the next one starts. */
function message(ctx: DissectionContext, at: number, end: number): number {
  const { f } = ctx;
  const service = be16(f, at);
  const method = be16(f, at + 2);
  const length = be32(f, at + 4);
  // A length that runs past the end is cut to it. The result is at least at + 8, because the
  // caller has checked for 16 bytes, so the next message starts further on even if the length is
  // 0.
  const stop = Math.min(at + COUNTED_FROM + length, end);
  const ids = `Service ID: ${hex(service, 4)}, Method ID: ${hex(method, 4)}`;
  const title = `SOME/IP Protocol (${ids}, Length: ${length})`;
  const made = push(ctx, layer("someip", title, at, stop - at));
  made.children.push(
    field("svc", "Service ID", hex(service, 4), at, 2),
    bits(f, "mid", "Method ID", at + 2, 2, 0, 16, { hex: true, show: methodText }),
  );
  const o = readSpec(f, made, at + 4, stop, CALL);
  // Both numbers must match, and o then stands behind the 16 header bytes, where the flags begin.
  if (service === SD_SERVICE && method === SD_METHOD && stop - at >= SHORTEST_SD) {
    discovery(ctx, o, stop);
  } else if (o < stop) {
    made.children.push(bytesField("payload", "Payload", f, o, stop));
  }
  return stop;
}

const someip: Dissector = (ctx, at, end) => {
  let o = at;
  for (let i = 0; i < MOST_MESSAGES && o + HEADER <= end; i++) {
    o = message(ctx, o, end);
  }
  // Takes what is too short for a header as well as what lies behind the last message shown.
  asData(ctx, o, end);
};

export const someipFamily: Family = {
  udp: { 30490: someip, 30501: someip },
  tcp: { 30501: someip },
  short: { someip: "SOME/IP", someipsd: "SOME/IP-SD" },
};
