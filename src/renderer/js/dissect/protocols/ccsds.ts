import { be16, hex, type Names, nameOf } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";

// Space packets: CCSDS 133.0-B.
//
//  version 3 bits, type 1, secondary header 1, application 11 | sequence flags 2 bits, count 14 |
//  length 2, one less than what follows | data …

const HEADER = 6;

const SEQUENCE: Names = ["Continuation", "First", "Last", "Unsegmented"];

const typeText = (command: number) => (command ? "Telecommand (1)" : "Telemetry (0)");
const sequenceText = (flags: number) => `${nameOf(SEQUENCE, flags)} (${flags})`;

function identification(f: Uint8Array, at: number): FrameNode {
  const made = field("id", "Packet Identification", hex(be16(f, at), 4), at, 2);
  made.children.push(
    bits(f, "ver", "Version", at, 2, 13, 3),
    bits(f, "type", "Type", at, 2, 12, 1, { show: typeText }),
    bits(f, "shf", "Secondary Header Flag", at, 2, 11, 1),
    bits(f, "apid", "APID", at, 2, 0, 11),
  );
  return made;
}

function sequence(f: Uint8Array, at: number): FrameNode {
  const made = field("seq", "Packet Sequence Control", hex(be16(f, at), 4), at, 2);
  made.children.push(
    bits(f, "flags", "Sequence Flags", at, 2, 14, 2, { show: sequenceText }),
    bits(f, "count", "Sequence Count", at, 2, 0, 14),
  );
  return made;
}

const ccsds: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const length = be16(f, at + 4);
  const from = at + HEADER;
  const stop = Math.min(from + length + 1, end);
  const { children } = push(ctx, layer("ccsds", "CCSDS Space Packet", at, stop - at));
  const counted = field("len", "Packet Data Length (minus one)", length, at + 4, 2);
  children.push(
    identification(f, at),
    sequence(f, at + 2),
    lenOf(counted, "be16", from, from + length + 1),
  );
  if (from < stop) {
    children.push(data(f, from, stop, "Packet Data Field"));
  }
};

export const ccsdsFamily: Family = {
  udp: { 52001: ccsds },
  short: { ccsds: "CCSDS" },
};
