import { be16, le16, le24, type Names, nameOf } from "../bytes.ts";
import { type Dissector, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Seamless Message Protocol: the SLMP specification of the CC-Link Partner Association. Least
// significant byte first, but for the subheader.
//
//  3E frame  subheader 2 | message
//  4E frame  subheader 2 | serial 2 | reserved 2 | message
//  Message   network 1 | controller 1 | module 2 | station 1 | length 2 | …
//  Request   timer 2 | command 2 | subcommand 2 | device 3 | code 1 | points 2 | …

const FRAMES: Names = new Map([
  [0x5000, "3E request"],
  [0xd000, "3E response"],
  [0x5400, "4E request"],
  [0xd400, "4E response"],
]);
const RESPONSE = 0x8000;
const SERIAL = 0x0400;

const COMMAND: Names = new Map([
  [0x0401, "Device Read (batch)"],
  [0x1401, "Device Write (batch)"],
  [0x0101, "Read Type Name"],
]);

const DEVICE: Names = new Map([
  [0xa8, "D (data register)"],
  [0x90, "M (internal relay)"],
  [0x9c, "X (input)"],
  [0x9d, "Y (output)"],
]);

const SUBHEADER: readonly SpecRow[] = [["sub", "Subheader", 2, "hex"]];
const NUMBERED: readonly SpecRow[] = [
  ...SUBHEADER,
  ["serial", "Serial No.", 2, "le"],
  ["rsv", "Reserved", 2],
];
const HEAD: readonly SpecRow[] = [
  ["net", "Network No.", 1],
  ["pc", "PC No.", 1, "hex"],
  ["io", "Request destination module I/O No.", 2, "lehex"],
  ["stn", "Request destination module station No.", 1],
  ["len", "Request data length", 2, "le", { len: (at, _f, n) => [at + 2, at + 2 + n] }],
];

const REQUEST_ROWS: readonly SpecRow[] = [
  ["timer", "Monitoring timer", 2, "le"],
  ["cmd", "Command", 2, "lehex", { map: COMMAND }],
  ["subcmd", "Subcommand", 2, "lehex"],
  ["dev", "Head device No.", 3, le24],
  ["code", "Device code", 1, "hex", { map: DEVICE }],
  ["points", "Number of device points", 2, "le"],
];

const slmp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const subheader = be16(f, at);
  const frame = nameOf(FRAMES, subheader);
  if (frame === undefined) {
    // The middle of a long message, or one in text.
    asData(ctx, at, end);
    return;
  }
  const title = `Seamless Message Protocol (MELSEC), ${frame}`;
  const made = push(ctx, layer("slmp", title, at, end - at));
  const head = readSpec(f, made, at, end, subheader & SERIAL ? NUMBERED : SUBHEADER);
  const from = readSpec(f, made, head, end, HEAD);
  if (!(subheader & RESPONSE)) {
    readSpec(f, made, from, Math.min(from + le16(f, from - 2), end), REQUEST_ROWS);
  }
};

export const slmpFamily: Family = {
  udp: { 5007: slmp },
  tcp: { 5007: slmp },
  short: { slmp: "SLMP" },
};
