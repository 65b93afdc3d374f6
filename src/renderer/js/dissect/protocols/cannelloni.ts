import { be16, be32, hex, hexOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type EditDescriptor,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { dnp3, isDnp3 } from "./dnp3.ts";

// CAN frames over UDP, as the tool of that name sends them.
//
//  Header  version 1 | operation 1 | sequence 1 | number of CAN frames 2
//  Frame   extended 1 bit, remote 1, error 1, identifier 29 | FD 1 bit, length 7 |
//          of an FD frame: flags 1 | data … (a remote frame has none, whatever its length)

const HEADER = 5;
const FRAME_HEADER = 5;
const MOST_FRAMES = 32;
const EXTENDED = 0x80000000;
const REMOTE = 0x40000000;
const FD = 0x80;

const CLASSIC_DATA: EditDescriptor = { t: "resize-bytes", max: 8 };
const FD_DATA: EditDescriptor = { t: "resize-bytes", max: 64 };

/** One CAN frame; answers where the next one starts. */
function canFrame(ctx: DissectionContext, at: number, end: number): number {
  const { f } = ctx;
  const word = be32(f, at);
  const extended = word >= EXTENDED;
  const remote = (word & REMOTE) !== 0;
  const fd = ((f[at + 4] as number) & FD) !== 0;
  const length = (f[at + 4] as number) & 0x7f;
  const from = at + FRAME_HEADER + (fd ? 1 : 0);
  const next = remote ? from : from + length;
  const stop = Math.min(next, end);
  const idText = (id: number) => hex(id, extended ? 8 : 3);
  const id = idText(word & 0x1fffffff);
  const title = `Controller Area Network, ID: ${id}, Length: ${length}`;
  const { children } = push(ctx, layer("can", title, at, stop - at));

  const identifier = field("ident", "Identifier", hex(word, 8), at, 4);
  identifier.children.push(
    bits(f, "eff", "Extended Flag", at, 4, 31, 1),
    bits(f, "rtr", "Remote Transmission Request Flag", at, 4, 30, 1),
    bits(f, "err", "Error Message Flag", at, 4, 29, 1),
    bits(f, "id", "Identifier", at, 4, 0, 29, { hex: true, show: idText }),
  );
  const counted = bits(f, "len", "Frame-Length", at + 4, 1, 0, 7);
  children.push(identifier, bits(f, "fd", "CAN FD", at + 4, 1, 7, 1), counted);
  if (fd && from <= end) {
    children.push(field("flags", "FD Flags", hex(f[at + 5] as number, 2), at + 5, 1));
  }
  const payload = field("payload", "Data", hexOf(f, from, stop) || "(empty)", from, stop - from);
  if (!remote) {
    lenOf(counted, "u8", from, next, { mask: 0x7f });
    payload.ed = fd ? FD_DATA : CLASSIC_DATA;
  }
  children.push(payload);
  return next;
}

const cannelloni: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // Over UDP as over TCP the port is DNP3's own; cannelloni has no version that looks like it.
  if (isDnp3(f, at)) {
    dnp3(ctx, at, end);
    return;
  }
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const count = be16(f, at + 3);
  const title = `cannelloni, ${count} CAN frame${count === 1 ? "" : "s"}`;
  const operation = f[at + 1] === 0 ? "DATA (0)" : f[at + 1];
  push(ctx, layer("cannelloni", title, at, HEADER)).children.push(
    field("ver", "Version", f[at], at, 1),
    field("op", "Op Code", operation, at + 1, 1),
    field("seq", "Sequence Number", f[at + 2], at + 2, 1),
    field("count", "Number of CAN frames", count, at + 3, 2),
  );
  let o = at + HEADER;
  for (let i = 0; i < Math.min(count, MOST_FRAMES) && o + FRAME_HEADER <= end; i++) {
    o = canFrame(ctx, o, end);
  }
  if (o < end) {
    push(ctx, data(f, o, end, "Padding"));
  }
};

export const cannelloniFamily: Family = {
  udp: { 20000: cannelloni },
  short: { cannelloni: "cannelloni", can: "CAN" },
};
