/*
 * Dissects two forms of EtherNet/IP: the encapsulation header on TCP port 44818, and implicit I/O
 * on UDP port 2222, which is a counted list of typed items. Both read their fixed parts from row
 * tables and choose a layout for the data by command or item type. Lengths found in the bytes are
 * clipped to what is there before data is shown, and bytes without a known layout are kept as raw
 * data.
 */
import { hex, le16, type Names, nameOf, printable } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, lnum, tfield } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// EtherNet/IP: ODVA's CIP Networks Library, volume 2. Least significant byte first.
//
//  Encapsulation  command 2 | length 2 | session 4 | status 4 | context 8 | options 4 | data …
//  I/O            item count 2 | items …
//  Item           type 2 | length 2 | data …

const HEADER = 24;
const ITEM_HEADER = 4;
/**
 * Bounds the nodes made for one datagram, whatever its count claims.
 */
const MOST_ITEMS = 8;
const REGISTER_SESSION = 0x0065;
const SEQUENCED_ADDRESS = 0x8002;
const CONNECTED_DATA = 0x00b1;

const ENIP_CMD: Names = new Map([
  [0x0004, "ListServices"],
  [0x0063, "ListIdentity"],
  [0x0064, "ListInterfaces"],
  [REGISTER_SESSION, "RegisterSession"],
  [0x0066, "UnRegisterSession"],
  [0x006f, "SendRRData"],
  [0x0070, "SendUnitData"],
]);

const CPF_ITEM: Names = new Map([
  [0x0000, "Null Address Item"],
  [0x000c, "CIP Identity"],
  [0x00a1, "Connected Address Item"],
  [CONNECTED_DATA, "Connected Data Item"],
  [0x00b2, "Unconnected Data Item"],
  [SEQUENCED_ADDRESS, "Sequenced Address Item"],
]);

/**
 * The callback turns the length's value into the range it measures. It gets the offset of the
 * length field, 2 behind the header's start: with the header at 54 and a length of 4, the range is
 * 56 - 2 + 24 = 78 to 82.
 */
const HEAD: readonly SpecRow[] = [
  ["cmd", "Command", 2, "lehex", { map: ENIP_CMD }],
  ["len", "Length", 2, "le", { len: (at, _f, n) => [at - 2 + HEADER, at - 2 + HEADER + n] }],
  ["session", "Session Handle", 4, "lehex"],
];

const SESSION: readonly SpecRow[] = [
  ["pver", "Protocol Version", 2, "le"],
  ["oflags", "Option Flags", 2, "lehex"],
];

const COUNT: readonly SpecRow[] = [["count", "Item Count", 2, "le"]];

/**
 * An item's length counts only the data, which starts right behind the two length bytes.
 */
const ITEM: readonly SpecRow[] = [
  ["type", "Type ID", 2, "lehex", { map: CPF_ITEM }],
  ["len", "Length", 2, "le", { len: (at, _f, n) => [at + 2, at + 2 + n] }],
];

const ADDRESS: readonly SpecRow[] = [
  ["conn", "Connection ID", 4, "lehex"],
  ["seq", "Encapsulation Sequence Number", 4, "le"],
];

const statusText = (status: number) => (status === 0 ? "Success (0x00000000)" : hex(status, 8));

const enip: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const command = le16(f, at);
  const from = at + HEADER;
  // The sender's length may reach past the bytes at hand or stop short of them, so the smaller end
  // wins.
  const stop = Math.min(from + le16(f, at + 2), end);
  const title = `EtherNet/IP (Industrial Protocol), ${nameOf(ENIP_CMD, command) ?? hex(command, 4)}`;
  const made = push(ctx, layer("enip", title, at, stop - at));
  readSpec(f, made, at, end, HEAD);
  // The table covers only the first 8 bytes. The other 16 are added here because the context's
  // bytes decide what kind of field it becomes. As text it keeps its fixed size, since the options
  // follow at + 20.
  made.children.push(
    lnum("status", "Status", f, at + 8, 4, statusText),
    printable(f, at + 12, at + 20)
      ? tfield("ctx", "Sender Context", f, at + 12, at + 20, true)
      : bytesField("ctx", "Sender Context", f, at + 12, at + 20),
    lnum("opts", "Options", f, at + 20, 4, (options) => hex(options, 8)),
  );
  if (command === REGISTER_SESSION && stop - from >= 4) {
    readSpec(f, made, from, stop, SESSION);
  } else if (from < stop) {
    made.children.push(data(f, from, stop));
  }
};

/**
 * Builds the node of one item. The caller must make sure that the 4 header bytes lie before `end`;
 * the data may be cut short. The index keeps the keys of sibling items apart.
 */
function item(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const type = le16(f, at);
  const length = le16(f, at + 2);
  const from = at + ITEM_HEADER;
  const to = Math.min(from + length, end);
  const title = `Type ID: ${nameOf(CPF_ITEM, type) ?? hex(type, 4)}`;
  const made = field(`item${index}`, title, `${length} bytes`, at, to - at);
  readSpec(f, made, at, end, ITEM);
  // Each known layout needs its minimum size; a shorter item falls through to plain bytes.
  if (type === SEQUENCED_ADDRESS && to - from >= 8) {
    readSpec(f, made, from, to, ADDRESS);
  } else if (type === CONNECTED_DATA && to - from >= 2) {
    // With exactly 2 bytes, the count uses them up and the data field reads "(empty)".
    made.children.push(
      lnum("cipseq", "CIP Sequence Count", f, from, 2),
      bytesField("data", "Data", f, from + 2, to),
    );
  } else if (from < to) {
    made.children.push(bytesField("data", "Data", f, from, to));
  }
  return made;
}

const enipIo: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const title = "EtherNet/IP implicit I/O (CIP, Common Packet Format)";
  const made = push(ctx, layer("enip_io", title, at, end - at));
  let o = readSpec(f, made, at, end, COUNT);
  const count = Math.min(le16(f, at), MOST_ITEMS);
  for (let i = 0; i < count && o + ITEM_HEADER <= end; i++) {
    made.children.push(item(f, o, end, i));
    // Steps by the claimed length, not the clipped one. An item that is cut short thus moves `o`
    // past `end`, which stops the loop and leaves nothing for the data node below.
    o += ITEM_HEADER + le16(f, o + 2);
  }
  if (o < end) {
    made.children.push(data(f, o, end));
  }
};

export const enipFamily: Family = {
  tcp: { 44818: enip },
  udp: { 2222: enipIo },
  short: { enip: "EtherNet/IP", enip_io: "CIP I/O" },
};
