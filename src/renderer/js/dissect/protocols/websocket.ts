/*
 * Reads the WebSocket frame at the start of a TCP payload on port 6000, or hands the range to HTTP
 * if it opens like a request or an answer. The header has no fixed size: payloadLength returns a
 * node whose own length tells where the key or payload begins, and a key moves that on by four.
 * payload then decodes a copy for display and attaches the means to edit it.
 */
import { be16, be64, hexOf, type Names, named, nameOf, txt } from "../bytes.ts";
import {
  BYTES,
  bits,
  type Dissector,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
  textEdit,
} from "../nodes.ts";
import { type Family, sets } from "../sets.ts";
import { bytesField } from "./fields.ts";

// WebSocket: RFC 6455.
//
//  final 1 bit, reserved 3, opcode 4 | masked 1 bit, length 7 | of 126: length 2, of 127:
//  length 8 | if masked: key 4 | payload …, each byte combined with one of the key's

const TEXT = 1;
const MASKED = 0x80;
const KEY = 4;

const OPCODE: Names = new Map([
  [0, "Continuation"],
  [TEXT, "Text"],
  [2, "Binary"],
  [8, "Connection Close"],
  [9, "Ping"],
  [10, "Pong"],
]);

const SHORT_LENGTH: EditDescriptor = { t: "num", width: 7 };
const LONG_LENGTH: EditDescriptor = { t: "num", width: 16 };

const opcodeText = (opcode: number) => named(OPCODE, opcode);

function payloadLength(f: Uint8Array, at: number): FrameNode {
  // The top bit is the mask flag. Values up to 125 are the length itself; 126 and 127 announce two
  // or eight further bytes, so the node spans 1, 3 or 9.
  const short = (f[at] ?? 0) & ~MASKED;
  const name = "Payload length";
  if (short === 127) {
    return field("plen", name, be64(f, at + 1), at, 9);
  }
  const made =
    short === 126 ? field("plen", name, be16(f, at + 1), at, 3) : field("plen", name, short, at, 1);
  made.ed = short === 126 ? LONG_LENGTH : SHORT_LENGTH;
  return made;
}

function payload(
  f: Uint8Array,
  at: number,
  to: number,
  key: Uint8Array | undefined,
  text: boolean,
) {
  // slice copies, so unmasking does not touch the frame's own bytes.
  const plain = f.slice(at, to);
  if (key) {
    for (let i = 0; i < plain.length; i++) {
      plain[i] = (plain[i] as number) ^ (key[i % KEY] ?? 0);
    }
  }
  const shown = text ? txt(plain, 0, plain.length) : hexOf(plain, 0, 32);
  const made = field("payload", key ? "Payload (unmasked)" : "Payload", shown, at, to - at);
  // No length follows a change here, and masked bytes are typed as they are sent.
  made.ed = text && !key ? textEdit(shown, true) : BYTES;
  return made;
}

const websocket: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const opcode = (f[at] ?? 0) & 0x0f;
  const title = `WebSocket, ${nameOf(OPCODE, opcode) ?? opcode}`;
  const { children } = push(ctx, layer("websocket", title, at, end - at));
  const length = payloadLength(f, at + 1);
  children.push(
    bits(f, "fin", "Fin", at, 1, 7, 1),
    bits(f, "op", "Opcode", at, 1, 0, 4, { show: opcodeText }),
    bits(f, "mask", "Mask", at + 1, 1, 7, 1),
    length,
  );
  let o = at + 1 + length.len;
  let key: Uint8Array | undefined;
  if ((f[at + 1] ?? 0) & MASKED) {
    key = f.subarray(o, o + KEY);
    children.push(bytesField("key", "Masking-Key", f, o, o + KEY));
    o += KEY;
  }
  if (o < end) {
    // A payload that goes on in a later segment is shown as far as this range reaches.
    const to = Math.min(o + Number(length.value), end);
    children.push(payload(f, o, to, key, opcode === TEXT));
  }
};

/** Charging stations open a WebSocket on their port by a request in HTTP. */
const ocpp: Dissector = (ctx, at, end) => {
  // As the first byte of a frame, G (0x47) and H (0x48) would mean a reserved bit set and no final
  // bit, so ordinary frames do not look like these texts.
  const start = txt(ctx.f, at, Math.min(at + 4, end));
  (start === "GET " || start === "HTTP" ? sets.protocols.http : websocket)(ctx, at, end);
};

export const websocketFamily: Family = {
  tcp: { 6000: ocpp },
  short: { websocket: "WebSocket" },
};
