/*
 * Dissects PROFINET frames by their frame ID: 0xfefc to 0xfeff are read as DCP, other IDs as
 * real-time data, and a frame without a full ID is shown as data. DCP is read forwards, as a
 * header and a list of blocks padded to an even size. A cyclic frame is measured from its back,
 * because nothing in it tells how long its data are and the status takes the last four bytes. Both
 * readers start at the frame ID, so their offsets count from there.
 */
import { be16, be32, hex, type Names, named, nameOf, printable } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { paddedEdit } from "../padded.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, tfield } from "./fields.ts";

// PROFINET: IEC 61158, type 10.
//
//  DCP    frame ID 2 | service 1 | type 1 | transaction 4 | delay 2 | length 2 | blocks …
//  Block  option 1 | suboption 1 | length 2 | value … | a byte that makes it even
//  RT     frame ID 2 | cyclic data … | cycle counter 2 | data status 1 | transfer status 1
//
// A request to get values only lists options and suboptions.

const DCP_HEADER = 12;
const BLOCK_HEADER = 4;
const OPTION = 2;
/**
 * Bounds the number of nodes one frame can produce; bytes left after that many blocks are shown as
 * one node.
 */
const MOST_BLOCKS = 16;
const STATUS = 4;
const ALL = 255;

const GET = 3;

const PN_DCP_SVC: Names = new Map([
  [GET, "Get"],
  [4, "Set"],
  [5, "Identify"],
  [6, "Hello"],
]);

const SERVICE_TYPE: Names = new Map([
  [0, "Request (0)"],
  [1, "Response Success (1)"],
  [5, "Response - Request not supported (5)"],
]);

/** A block's field over [at, to), with the two that every block starts with. */
function option(f: Uint8Array, at: number, to: number, index: number): FrameNode {
  const [number, suboption] = [f[at] as number, f[at + 1] as number];
  const text = `option ${number} suboption ${suboption}${number === ALL ? " (All)" : ""}`;
  const made = field(`blk${index}`, "Block", text, at, to - at);
  made.children.push(
    field("opt", "Option", number, at, 1),
    field("sub", "Suboption", suboption, at + 1, 1),
  );
  return made;
}

/**
 * Adds the length and the value to what option makes. The caller guarantees the four fixed bytes.
 * A value that passes end is cut, while the length field still refers to the whole region it
 * claims.
 */
function block(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const length = be16(f, at + 2);
  const from = at + BLOCK_HEADER;
  const to = Math.min(from + length, end);
  const made = option(f, at, to, index);
  made.children.push(
    lenOf(field("blen", "DCPBlockLength", length, at + 2, 2), "be16", from, from + length),
  );
  if (from < to) {
    const text = printable(f, from, to);
    const value = (text ? tfield : bytesField)("val", "Value", f, from, to);
    // The padded edit is given only if the value and its padding byte both lie inside the region:
    // a length of 3 needs 4 bytes. A value that is cut keeps what tfield or bytesField gave it.
    if (from + length + (length % 2) <= end) {
      value.ed = paddedEdit(at + 2, "be16", 2, text);
    }
    made.children.push(value);
  }
  return made;
}

const dcp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < DCP_HEADER) {
    asData(ctx, at, end);
    return;
  }
  const service = f[at + 2] as number;
  const type = f[at + 3] as number;
  const length = be16(f, at + 10);
  const from = at + DCP_HEADER;
  const stop = Math.min(from + length, end);
  const kind = type === 0 ? "request" : "response";
  const title = `PROFINET DCP, ${nameOf(PN_DCP_SVC, service) ?? service} ${kind}`;
  const { children } = push(ctx, layer("pn_dcp", title, at, end - at, ["frameid"]));
  const delay = type === 0 ? "ResponseDelay" : "Reserved";
  children.push(
    field("frameid", "FrameID", hex(be16(f, at), 4), at, 2),
    field("svc", "ServiceID", named(PN_DCP_SVC, service), at + 2, 1),
    field("svctype", "ServiceType", nameOf(SERVICE_TYPE, type) ?? type, at + 3, 1),
    field("xid", "Xid", hex(be32(f, at + 4), 8), at + 4, 4),
    field("delay", delay, be16(f, at + 8), at + 8, 2),
    lenOf(field("dlen", "DCPDataLength", length, at + 10, 2), "be16", from, from + length),
  );
  // Only the request of a Get lists bare pairs of option and suboption; its response has full
  // blocks with lengths.
  const listed = service === GET && type === 0;
  const least = listed ? OPTION : BLOCK_HEADER;
  let o = from;
  // An entry is read only if its fixed part fits, which is what lets option and block read those
  // bytes unchecked.
  for (let i = 0; i < MOST_BLOCKS && o + least <= stop; i++) {
    children.push(listed ? option(f, o, o + OPTION, i) : block(f, o, stop, i));
    const size = listed ? 0 : be16(f, o + 2);
    // Steps over the padding byte too: a block of length 3 takes 4 + 3 + 1 = 8 bytes. A length
    // that reaches past stop ends the loop.
    o += least + size + (size % 2);
  }
  if (o < end) {
    children.push(data(f, o, end, "Padding"));
  }
};

function frameIdText(id: number): string {
  if (id >= 0x8000 && id < 0xc000) {
    return `${hex(id, 4)} (RT_CLASS_1, cyclic)`;
  }
  return id >= 0xc000 && id < 0xfc00 ? `${hex(id, 4)} (RT_CLASS_UDP)` : hex(id, 4);
}

const stationText = (ok: number) => (ok ? "Normal operation" : "Problem detected");
const providerText = (run: number) => (run ? "Run" : "Stop");
const stateText = (primary: number) => (primary ? "Primary" : "Backup");

/**
 * Shifts count from the lowest bit, and bits 6 and 3 are not shown. In 0x35 the bits 5, 4, 2 and 0
 * are set, which reads as normal operation, running, valid and primary.
 */
function dataStatus(f: Uint8Array, at: number): FrameNode {
  const made = field("ds", "DataStatus", hex(f[at] as number, 2), at, 1);
  made.children.push(
    bits(f, "ignore", "Ignore", at, 1, 7, 1),
    bits(f, "station", "Station problem indicator", at, 1, 5, 1, { show: stationText }),
    bits(f, "provider", "DataItem provider state", at, 1, 4, 1, { show: providerText }),
    bits(f, "valid", "DataValid", at, 1, 2, 1),
    bits(f, "redundancy", "Redundancy", at, 1, 1, 1),
    bits(f, "primary", "State", at, 1, 0, 1, { show: stateText }),
  );
  return made;
}

/**
 * The status is found by counting back from end, so end must be where the frame's own bytes stop.
 * In a frame of 11 bytes the cyclic data take offsets 2 to 6 and the cycle counter starts at 7.
 */
const rt: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const title = "PROFINET Real-Time Protocol";
  const { children } = push(ctx, layer("pn_rt", title, at, end - at, ["frameid"]));
  const id = be16(f, at);
  children.push(field("frameid", "FrameID", frameIdText(id), at, 2));
  const from = at + 2;
  const status = end - STATUS;
  // Only the frames of the cyclic classes close with their status.
  if (id < 0x0100 || id >= 0xfc00 || status < from) {
    if (from < end) {
      children.push(data(f, from, end));
    }
    return;
  }
  children.push(
    bytesField("cyclic", "Cyclic data (IOxS included)", f, from, status),
    field("cycle", "CycleCounter", be16(f, status), status, 2),
    dataStatus(f, status + 2),
    field("ts", "TransferStatus", hex(f[status + 3] as number, 2), status + 3, 1),
  );
};

const profinet: Dissector = (ctx, at, end) => {
  const id = be16(ctx.f, at);
  if (end - at < 2) {
    asData(ctx, at, end);
  } else {
    // At least the two bytes of the ID are there at this point; dcp checks for its longer header
    // itself.
    (id >= 0xfefc && id <= 0xfeff ? dcp : rt)(ctx, at, end);
  }
};

const ETYPE = 0x8892;

export const profinetFamily: Family = {
  etype: { [ETYPE]: profinet },
  short: { pn_rt: "PROFINET RT", pn_dcp: "PN-DCP" },
};
