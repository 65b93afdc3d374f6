/*
 * Shows a PROFINET alarm as one layer that starts at the frame ID. The caller has read that ID
 * already and passes it in; the fixed header is then read by the rows of HEAD, from two bytes
 * further on. Whatever the table leaves over becomes a single data node.
 */
import { hex, type Names } from "../bytes.ts";
import { data, field, layer, push } from "../nodes.ts";
import type { Family, FrameIdDissector } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Alarms of PROFINET: IEC 61158, type 10.
//
//  frame ID 2 | destination 2 | source 2 | version 4 bits, type 4 | flags 1 | sent 2 |
//  acknowledged 2 | length 2 | …

const HIGH = 0xfc01;

const PDU_TYPE: Names = new Map([
  [0x11, "DATA-RTA-PDU, version 1"],
  [0x12, "NACK"],
  [0x13, "ACK"],
  [0x14, "ERR"],
]);

const HEAD: readonly SpecRow[] = [
  ["dst", "AlarmDstEndpoint", 2, "hex"],
  ["src", "AlarmSrcEndpoint", 2, "hex"],
  ["pdu", "PDUType", 1, "hex", { map: PDU_TYPE }],
  ["flags", "AddFlags", 1, "hex"],
  ["send", "SendSeqNum", 2],
  ["ack", "AckSeqNum", 2],
  ["vlen", "VarPartLen", 2],
];

export const alarm: FrameIdDissector = (ctx, at, end, frameId) => {
  const { f } = ctx;
  // Any ID but 0xfc01 is titled low, so this must be called for alarm frames alone.
  const title = `PROFINET Alarm (${frameId === HIGH ? "high" : "low"} priority)`;
  const made = push(ctx, layer("pn_rta", title, at, end - at, ["frameid"]));
  made.children.push(field("frameid", "FrameID", hex(frameId, 4), at, 2));
  const o = readSpec(f, made, at + 2, end, HEAD);
  // In a frame cut inside the header readSpec stops at end, and no empty node is added.
  if (o < end) {
    made.children.push(data(f, o, end, "Alarm notification (block)"));
  }
};

export const alarmFamily: Family = {
  short: { pn_rta: "PN Alarm" },
};
