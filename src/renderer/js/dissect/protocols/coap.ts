import { be16, hex, type Names, named, nameOf } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, tfield } from "./fields.ts";

// Constrained Application Protocol: RFC 7252.
//
//  Message  version 2 bits, type 2, token length 4 | code 1 | message ID 2 | token … | options … |
//           0xff | payload …
//  Option   delta 4 bits, length 4 | value …

const HEADER = 4;
const MARKER = 0xff;
const MOST_OPTIONS = 16;
/** Above this a delta or length goes on in further bytes. */
const LONGEST_SHORT = 12;

const COAP_TYPE: Names = ["Confirmable", "Non-Confirmable", "Acknowledgement", "Reset"];

const COAP_CODE: Names = new Map([
  [1, "GET"],
  [2, "POST"],
  [3, "PUT"],
  [4, "DELETE"],
  [65, "2.01 Created"],
  [69, "2.05 Content"],
  [132, "4.04 Not Found"],
]);

const COAP_OPT: Names = new Map([
  [3, "Uri-Host"],
  [7, "Uri-Port"],
  [11, "Uri-Path"],
  [12, "Content-Format"],
  [15, "Uri-Query"],
  [17, "Accept"],
]);
const TEXTS = new Set([3, 11, 15]);

const typeText = (type: number) => named(COAP_TYPE, type);

/** Adds the options from `at` on, and answers where they end. */
function addOptions(fields: FrameNode[], f: Uint8Array, at: number, end: number): number {
  let number = 0;
  let o = at;
  for (let i = 0; i < MOST_OPTIONS && o < end && f[o] !== MARKER; i++) {
    const delta = (f[o] as number) >> 4;
    const length = (f[o] as number) & 0x0f;
    if (delta > LONGEST_SHORT || length > LONGEST_SHORT) {
      fields.push(data(f, o, end, "Options"));
      return end;
    }
    number += delta;
    const name = `Opt Name: #${i + 1}: ${nameOf(COAP_OPT, number) ?? number}`;
    const from = o + 1;
    const to = Math.min(from + length, end);
    const value = TEXTS.has(number) ? tfield : bytesField;
    const option = value(`opt${i}`, name, f, from, to);
    fields.push(lenOf(option, "lo4", from, from + length, { at: o }));
    o = from + length;
  }
  return o;
}

const coap: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const first = f[at] as number;
  const code = f[at + 1] as number;
  const type = nameOf(COAP_TYPE, (first >> 4) & 3);
  const title = `Constrained Application Protocol, ${type}, ${nameOf(COAP_CODE, code) ?? code}`;
  const { children } = push(ctx, layer("coap", title, at, end - at));
  const header = field("hdr", "Header", hex(first, 2), at, 1);
  header.children.push(
    bits(f, "ver", "Version", at, 1, 6, 2),
    bits(f, "type", "Type", at, 1, 4, 2, { show: typeText }),
    bits(f, "tkl", "Token Length", at, 1, 0, 4),
  );
  const token = at + HEADER;
  const tokenEnd = Math.min(token + (first & 0x0f), end);
  children.push(
    header,
    field("code", "Code", named(COAP_CODE, code), at + 1, 1),
    field("mid", "Message ID", be16(f, at + 2), at + 2, 2),
    bytesField("token", "Token", f, token, tokenEnd),
  );
  const o = addOptions(children, f, tokenEnd, end);
  if (o < end && f[o] === MARKER) {
    children.push(field("marker", "Payload marker", "0xff", o, 1), data(f, o + 1, end, "Payload"));
  }
};

export const coapFamily: Family = {
  udp: { 5683: coap },
  short: { coap: "CoAP" },
};
