/*
 * Dissects an EtherCAT frame into a header layer, a layer for each datagram and a data layer for
 * what remains. The frame's length limits how far datagrams are read, and each datagram's length
 * word gives both the step to the next one and whether there is one. Datagrams that may hold a
 * mailbox are passed on through the shared `sets`.
 */
import { hex, le16, type Names, named, nameOf } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family, sets } from "../sets.ts";
import { bytesField, lnum } from "./fields.ts";

// EtherCAT: IEC 61158, type 12. Least significant byte first.
//
//  Frame     type 4 bits, reserved 1, length 11 | datagrams …
//  Datagram  command 1 | index 1 | slave 2 | offset 2 | more 1 bit, flags 4, length 11 |
//            interrupt 2 | data … | working counter 2

const HEADER = 2;
const DATAGRAM = 10;
const COUNTER = 2;
/**
 * Masks the low 11 bits, which hold the length both in the frame header and in a datagram; the
 * bits above must not leak into offsets.
 */
const LENGTH = 0x7ff;
const MORE = 0x8000;
const COMMANDS = 1;
const MOST_DATAGRAMS = 16;
/** They read and write the process image of all slaves, by one address of 4 bytes. */
const LOGICAL: readonly number[] = [10, 11, 12];
const FPRD = 4;
const FPWR = 5;
/** Where a slave's mailboxes start. */
const MAILBOX = 0x1000;

/**
 * The position in the list is the command's number, so the order matters: LRD is entry 10, as in
 * LOGICAL.
 */
const ECAT_CMD: Names = [
  "NOP",
  "APRD",
  "APWR",
  "APRW",
  "FPRD",
  "FPWR",
  "FPRW",
  "BRD",
  "BWR",
  "BRW",
  "LRD",
  "LWR",
  "LRW",
  "ARMW",
  "FRMW",
];

const LE = { le: true };
const typeText = (type: number) => (type === COMMANDS ? "EtherCAT command (0x1)" : type);
const hex4 = (value: number) => hex(value, 4);

/**
 * Needs the 10 header bytes and 2 more before `end`, which the caller's loop checks. The data
 * itself may be cut short.
 */
function datagram(f: Uint8Array, at: number, end: number): FrameNode {
  const command = f[at] as number;
  const length = le16(f, at + 6) & LENGTH;
  const from = at + DATAGRAM;
  const to = Math.min(from + length, end);
  const title = `EtherCAT datagram: ${nameOf(ECAT_CMD, command) ?? command}, ${length} bytes`;
  const made = layer("ecat_dg", title, at, Math.min(from + length + COUNTER, end) - at);
  const dlen = bits(f, "dlen", "Length", at + 6, 2, 0, 11, LE);
  // A logical address takes the same four bytes as slave and offset, so only the names of the two
  // halves change.
  const logical = LOGICAL.includes(command);
  made.children.push(
    field("cmd", "Cmd", named(ECAT_CMD, command), at, 1),
    field("idx", "Index", hex(f[at + 1] as number, 2), at + 1, 1),
    lnum("adp", logical ? "Logical Addr (low)" : "Slave Addr", f, at + 2, 2, hex4),
    lnum("ado", logical ? "Logical Addr (high)" : "Offset Addr", f, at + 4, 2, hex4),
    lenOf(dlen, "le16", from, from + length, { mask: LENGTH }),
    bits(f, "more", "More EtherCAT datagrams", at + 6, 2, 15, 1, LE),
    lnum("irq", "Interrupt", f, at + 8, 2, hex4),
    bytesField("data", "Data", f, from, to),
    lnum("wkc", "Working Cnt", f, from + length, 2),
  );
  // The mailbox node is added after the fields above, so it becomes the datagram's last child.
  if ((command === FPRD || command === FPWR) && le16(f, at + 4) >= MAILBOX) {
    sets.protocols.ecatMailbox(f, made, from, to);
  }
  return made;
}

const ethercat: Dissector = (ctx, at, end) => {
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const word = le16(ctx.f, at);
  const from = at + HEADER;
  const stop = Math.min(from + (word & LENGTH), end);
  // Starting the view at 0 keeps offsets equal to those in the full frame, while its end hides the
  // bytes behind the frame's stated length.
  const f = ctx.f.subarray(0, stop);
  const length = bits(f, "len", "Length", at, 2, 0, 11, LE);
  push(ctx, layer("ecat", "EtherCAT frame header", at, HEADER)).children.push(
    lenOf(length, "le16", from, from + (word & LENGTH), { mask: LENGTH }),
    bits(f, "type", "Type", at, 2, 12, 4, { le: true, show: typeText }),
  );
  let o = from;
  let more = word >> 12 === COMMANDS;
  for (let i = 0; more && i < MOST_DATAGRAMS && o + DATAGRAM + COUNTER <= stop; i++) {
    push(ctx, datagram(f, o, stop));
    const size = le16(f, o + 6);
    // A length word of 0x8002 means 2 data bytes and another datagram, so the step is 10 + 2 + 2 =
    // 14.
    o += DATAGRAM + (size & LENGTH) + COUNTER;
    more = (size & MORE) !== 0;
  }
  // Reads from `ctx.f`, because the shortened view ends at `stop`. If no datagram was taken, for
  // instance because the type is not 1, the rest is called "Data".
  if (o < end) {
    push(ctx, data(ctx.f, o, end, o > from ? "Padding" : "Data"));
  }
};

const ETYPE = 0x88a4;

export const ethercatFamily: Family = {
  etype: { [ETYPE]: ethercat },
  short: { ecat: "EtherCAT", ecat_dg: "ECAT datagram" },
};
