import { be16, hex, type Names, named, nameOf, printable } from "../bytes.ts";
import {
  BYTES,
  bits,
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";
import { tfield } from "./fields.ts";

// MQTT: ISO/IEC 20922.
//
//  Packet   type 4 bits, flags 4 | remaining length 1 to 4 | …
//  Connect  protocol: length 2, text … | version 1 | flags 1 | keep alive 2 |
//           client ID: length 2, text … | will, user …
//  Publish  topic: length 2, text … | with a QoS: message ID 2 | message …

const CONNECT = 1;
const PUBLISH = 3;
const MOST_LENGTH_BYTES = 4;
/** From this version on, properties of any kind stand before the client ID. */
const WITH_PROPERTIES = 5;

const MQTT_TYPE: Names = [
  "Reserved",
  "Connect Command",
  "Connect Ack",
  "Publish Message",
  "Publish Ack",
  "Publish Received",
  "Publish Release",
  "Publish Complete",
  "Subscribe Request",
  "Subscribe Ack",
  "Unsubscribe Request",
  "Unsubscribe Ack",
  "Ping Request",
  "Ping Response",
  "Disconnect Req",
  "Auth",
];

/** Only a length of one byte can be typed as a number: longer ones are no plain integers. */
const SHORT_LENGTH: EditDescriptor = { t: "num", width: 7 };

const typeText = (type: number) => named(MQTT_TYPE, type);

/** The remaining length, its least significant seven bits first, and the bytes that it takes. */
function remaining(f: Uint8Array, at: number): { readonly len: number; readonly size: number } {
  let len = 0;
  let size = 0;
  let byte = 0x80;
  while (byte & 0x80 && size < MOST_LENGTH_BYTES) {
    byte = f[at + size] ?? 0;
    len += (byte & 0x7f) * 128 ** size;
    size++;
  }
  return { len, size };
}

/** Adds a text behind its length, and answers where the next field starts. */
function addText(
  fields: FrameNode[],
  key: string,
  name: string,
  f: Uint8Array,
  at: number,
): number {
  const length = be16(f, at);
  const from = at + 2;
  const next = from + length;
  const counted = field(`${key}len`, `${name} length`, length, at, 2);
  fields.push(
    lenOf(counted, "be16", from, next),
    tfield(key, name, f, Math.min(from, f.length), Math.min(next, f.length)),
  );
  return next;
}

function connect(f: Uint8Array, at: number): FrameNode[] {
  const fields: FrameNode[] = [];
  const o = addText(fields, "proto", "Protocol name", f, at);
  const flags = f[o + 1];
  const cflags = field(
    "cflags",
    "Connect flags",
    flags === undefined ? "" : hex(flags, 2),
    o + 1,
    1,
  );
  cflags.children.push(
    bits(f, "user", "User name flag", o + 1, 1, 7, 1),
    bits(f, "pass", "Password flag", o + 1, 1, 6, 1),
    bits(f, "wretain", "Will retain", o + 1, 1, 5, 1),
    bits(f, "wqos", "QoS level", o + 1, 1, 3, 2),
    bits(f, "will", "Will flag", o + 1, 1, 2, 1),
    bits(f, "clean", "Clean session flag", o + 1, 1, 1, 1),
  );
  fields.push(
    field("ver", "Version", f[o], o, 1),
    cflags,
    field("keep", "Keep alive", be16(f, o + 2), o + 2, 2),
  );
  const properties = (f[o] ?? 0) >= WITH_PROPERTIES;
  const rest = properties ? o + 4 : addText(fields, "client", "Client ID", f, o + 4);
  if (rest < f.length) {
    fields.push(data(f, rest, f.length));
  }
  return fields;
}

function publish(f: Uint8Array, at: number, qos: number): FrameNode[] {
  const fields: FrameNode[] = [];
  let o = addText(fields, "topic", "Topic", f, at);
  if (qos > 0) {
    fields.push(field("msgid", "Message identifier", be16(f, o), o, 2));
    o += 2;
  }
  if (o < f.length) {
    const text = printable(f, o, f.length);
    fields.push(text ? tfield("msg", "Message", f, o, f.length) : data(f, o, f.length, "Message"));
  }
  return fields;
}

const mqtt: Dissector = (ctx, at, end) => {
  const first = ctx.f[at] ?? 0;
  const type = first >> 4;
  const { len, size } = remaining(ctx.f.subarray(0, end), at + 1);
  const from = at + 1 + size;
  const stop = Math.min(from + len, end);
  // The packet's strings must not run into what follows it.
  const f = ctx.f.subarray(0, stop);

  const title = `MQ Telemetry Transport Protocol, ${nameOf(MQTT_TYPE, type)}`;
  const { children } = push(ctx, layer("mqtt", title, at, stop - at));
  const header = field("hdr", "Header flags", hex(first, 2), at, 1);
  header.children.push(
    bits(f, "type", "Message type", at, 1, 4, 4, { show: typeText }),
    bits(f, "flags", "Flags", at, 1, 0, 4),
  );
  const counted = field("rlen", "Msg len", len, at + 1, size);
  counted.ed = size === 1 ? SHORT_LENGTH : BYTES;
  children.push(header, lenOf(counted, "varint", from, from + len));
  if (type === CONNECT) {
    children.push(...connect(f, from));
  } else if (type === PUBLISH) {
    children.push(...publish(f, from, (first >> 1) & 3));
  } else if (from < stop) {
    children.push(data(f, from, stop));
  }
};

export const mqttFamily: Family = {
  tcp: { 1883: mqtt },
  short: { mqtt: "MQTT" },
};
