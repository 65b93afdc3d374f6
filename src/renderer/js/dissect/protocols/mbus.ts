import { hex, type Names, sumText } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Meter-Bus: EN 13757-2.
//
//  0x68 | length 1 | length 1 | 0x68 | control 1 | address 1 | information 1 | data … |
//  sum 1 | 0x16
//
// Both lengths count, and the sum covers, what stands between the second 0x68 and the sum.

const LONG_FRAME = 0x68;
const STOP = 0x16;
const COUNTED_FROM = 4;
const DATA_FROM = 7;

const CONTROL: Names = new Map([
  [0x53, "SND_UD"],
  [0x5b, "REQ_UD2"],
  [0x08, "RSP_UD"],
  [0x40, "SND_NKE"],
]);

const HEAD: readonly SpecRow[] = [
  ["start", "Start", 1, "hex"],
  ["len", "Length", 1],
  ["len2", "Length (copy)", 1],
  ["start2", "Start", 1, "hex"],
  ["c", "C Field", 1, "hex", { map: CONTROL }],
  ["a", "A Field (address)", 1],
  ["ci", "CI Field", 1, "hex"],
];

function byteSum(f: Uint8Array, from: number, to: number): number {
  let sum = 0;
  for (let at = from; at < to; at++) {
    sum += f[at] ?? 0;
  }
  return sum & 0xff;
}

/** Whether a frame stands there whose sum is at `sum`: any text may start with its first letter. */
const isFrame = (f: Uint8Array, at: number, sum: number) =>
  f[at + 1] === f[at + 2] && f[at + 3] === LONG_FRAME && f[sum + 1] === STOP;

function checksum(f: Uint8Array, at: number, sum: number, end: number): FrameNode {
  if (sum >= end) {
    return field("cs", "Checksum", hex(0, 2), sum, 1);
  }
  const from = at + COUNTED_FROM;
  const text = sumText(f[sum] ?? 0, byteSum(f, from, sum), 2);
  const made = field("cs", "Checksum", text, sum, 1);
  if (sum + 1 < end && isFrame(f, at, sum)) {
    made.fix = { at: sum, size: 1, compute: (frame) => byteSum(frame, from, sum) };
  }
  return made;
}

const mbus: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const made = push(ctx, layer("mbus", "M-Bus (Meter-Bus), long frame", at, end - at));
  if (f[at] !== LONG_FRAME) {
    made.children.push(field("start", "Start", hex(f[at] ?? 0, 2), at, 1));
    return;
  }
  const from = at + COUNTED_FROM;
  const sum = from + (f[at + 1] ?? 0);
  readSpec(f, made, at, Math.min(Math.max(sum, from), end), HEAD);
  if (at + DATA_FROM < Math.min(sum, end)) {
    made.children.push(data(f, at + DATA_FROM, Math.min(sum, end), "User data"));
  }
  const stop = sum + 1;
  made.children.push(
    checksum(f, at, sum, end),
    field("stop", "Stop", hex(stop < end ? (f[stop] ?? 0) : 0, 2), stop, 1),
  );
};

export const mbusFamily: Family = {
  tcp: { 10001: mbus },
  short: { mbus: "M-Bus" },
};
