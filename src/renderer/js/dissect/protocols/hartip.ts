/*
 * Shows a HART-IP message as one layer, over UDP and TCP alike: the header from a table of rows,
 * then either the two Session Initiate fields or the body as raw data. The length in the header
 * decides where the message stops, and bytes behind that become a layer of padding.
 */
import { be16, be32, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// HART over IP: the HART specification of the FieldComm Group.
//
//  Message           version 1 | message type 1 | message ID 1 | status 1 | sequence 2 |
//                    length 2, all of it | …
//  Session Initiate  master type 1 | inactivity close timer 4

const HEADER = 8;
const INITIATE = 0;
const INITIATE_SIZE = 13;

const MESSAGE_TYPE: Names = new Map([
  [0, "Request"],
  [1, "Response"],
  [2, "Publish"],
  [3, "Error"],
  [15, "NAK"],
]);

const HART_MSG: Names = new Map([
  [INITIATE, "Session Initiate"],
  [1, "Session Close"],
  [2, "Keep Alive"],
  [3, "Pass Through"],
]);

/**
 * The length sits 6 bytes into the message but counts from its first byte, hence the region that
 * starts at `at - 6`.
 */
const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["mtype", "Message Type", 1],
  ["mid", "Message ID", 1, "u", { map: HART_MSG }],
  ["status", "Status", 1],
  ["seq", "Sequence Number", 2],
  ["bc", "Message Length", 2, "u", { len: (at, _f, n) => [at - 6, at - 6 + n] }],
];

const hartip: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const type = f[at + 1] as number;
  const id = f[at + 2] as number;
  const from = at + HEADER;
  // Held between two bounds: a length below 8 still leaves the whole header in the layer, and one
  // that is too large stops at `end`.
  const stop = Math.max(from, Math.min(at + be16(f, at + 6), end));
  const title = `HART-IP, ${nameOf(MESSAGE_TYPE, type) ?? type}, ${nameOf(HART_MSG, id) ?? id}`;
  const made = push(ctx, layer("hart_ip", title, at, stop - at));
  readSpec(f, made, at, stop, HEAD);
  // 13 is the header, 1 byte of master type and 4 of timer. A shorter body is shown as raw data.
  if (id === INITIATE && stop - at >= INITIATE_SIZE) {
    const master = f[from] as number;
    made.children.push(
      field("master", "Master Type", master === 1 ? "Primary Host (1)" : master, from, 1),
      field("timer", "Inactivity Close Timer", `${be32(f, from + 1)} ms`, from + 1, 4),
    );
  } else if (from < stop) {
    made.children.push(data(f, from, stop));
  }
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

export const hartipFamily: Family = {
  udp: { 5094: hartip },
  tcp: { 5094: hartip },
  short: { hart_ip: "HART-IP" },
};
