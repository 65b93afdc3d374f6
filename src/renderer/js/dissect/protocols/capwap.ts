import { be16, be32, hex } from "../bytes.ts";
import {
  bits,
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";

// Control of wireless access points: RFC 5415.
//
//  Plain      version 4 bits, type 4 | length in words 5 bits, radio, binding and flags 19 |
//             fragment 2 | offset 13 bits, reserved 3 | options …
//  Encrypted  version 4 bits, type 4 | reserved 3

const HEADER = 8;
const ENCRYPTED_HEADER = 4;
const ENCRYPTED = 1;
const FLAGS = 0x7ffff;

const FLAGS_EDIT: EditDescriptor = { t: "num", width: 19, hex: true };
const OFFSET_EDIT: EditDescriptor = { t: "num", shift: 3, width: 13 };

function flags(f: Uint8Array, at: number): FrameNode {
  const value = be32(f, at) & FLAGS;
  const made = field("rid_wbid", "Radio ID / WBID / Flags", hex(value, 7), at + 1, 3);
  made.ed = FLAGS_EDIT;
  return made;
}

function offset(f: Uint8Array, at: number): FrameNode {
  const made = field("fragoff", "Fragment Offset", be16(f, at + 6) >> 3, at + 6, 2);
  made.ed = OFFSET_EDIT;
  return made;
}

const capwap: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const preamble = f[at] ?? 0;
  const encrypted = (preamble & 0x0f) === ENCRYPTED;
  const size = encrypted ? ENCRYPTED_HEADER : 4 * ((f[at + 1] ?? 0) >> 3);
  const stop = Math.min(at + size, end);
  const title = "Control And Provisioning of Wireless Access Points";
  const { children } = push(ctx, layer("capwap", title, at, stop - at));
  children.push(field("pre", "Preamble", hex(preamble, 2), at, 1));
  if (!encrypted && end - at >= HEADER) {
    children.push(
      bits(f, "hlen", "Header Length (quadlets)", at + 1, 1, 3, 5),
      flags(f, at),
      field("frag", "Fragment ID", be16(f, at + 4), at + 4, 2),
      offset(f, at),
    );
  }
  if (stop < end) {
    push(ctx, data(f, stop, end, "Control header and message elements"));
  }
};

export const capwapFamily: Family = {
  udp: { 5246: capwap },
  short: { capwap: "CAPWAP" },
};
