import { be16, named, nameOf } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { tfield } from "./fields.ts";

// Trivial File Transfer Protocol: RFC 1350.
//
//  Request    opcode 2 | file name … | 0 | mode … | 0 | options …
//  Data, ack  opcode 2 | block 2 | data …

const READ = 1;
const WRITE = 2;
const DATA = 3;
const ACK = 4;

const TFTP_OP = new Map([
  [READ, "Read request"],
  [WRITE, "Write request"],
  [DATA, "Data"],
  [ACK, "Acknowledgement"],
  [5, "Error"],
  [6, "Option acknowledgement"],
]);

/** Where the text that starts at `from` ends: at its zero byte, or with the region. */
function textEnd(f: Uint8Array, from: number, end: number): number {
  const zero = f.subarray(from, end).indexOf(0);
  return zero < 0 ? end : from + zero;
}

function request(f: Uint8Array, at: number, end: number): FrameNode[] {
  const fileEnd = textEnd(f, at + 2, end);
  const modeAt = Math.min(fileEnd + 1, end);
  const modeEnd = textEnd(f, modeAt, end);
  const fields = [
    tfield("file", "Source file", f, at + 2, fileEnd),
    tfield("mode", "Type", f, modeAt, modeEnd),
  ];
  if (modeEnd + 1 < end) {
    fields.push(data(f, modeEnd + 1, end, "Padding"));
  }
  return fields;
}

export const tftp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const op = be16(f, at);
  const title = `Trivial File Transfer Protocol (${nameOf(TFTP_OP, op) ?? op})`;
  const { children } = push(ctx, layer("tftp", title, at, end - at));
  children.push(field("op", "Opcode", named(TFTP_OP, op), at, 2));
  if (op === READ || op === WRITE) {
    children.push(...request(f, at, end));
  } else if (op === DATA || op === ACK) {
    children.push(field("block", "Block", be16(f, at + 2), at + 2, 2));
    if (op === DATA && at + 4 < end) {
      children.push(data(f, at + 4, end));
    }
  } else if (at + 2 < end) {
    children.push(data(f, at + 2, end));
  }
};

export const tftpFamily: Family = {
  udp: { 69: tftp },
  short: { tftp: "TFTP" },
};
