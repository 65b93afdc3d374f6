/*
 * Shows an MQTT-SN datagram as one layer: a title that names the message type, then the length,
 * the type and the body. The dissector first settles which of the two length forms is in use,
 * because that decides where the type stands. The type row then passes its end on to the rows that
 * BODY holds for that type; a type without an entry there gets no body rows.
 */
import { be16, type Names, nameOf } from "../bytes.ts";
import { type Dissector, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// MQTT for Sensor Networks, version 1.2.
//
//  length 1, all of it, or 1 and length 2 | type 1 | …

const LONG = 1;
const CONNECT = 0x04;
const PUBLISH = 0x0c;

const MQTTSN_T: Names = new Map([
  [CONNECT, "CONNECT"],
  [0x05, "CONNACK"],
  [0x0a, "REGISTER"],
  [PUBLISH, "PUBLISH"],
  [0x12, "SUBSCRIBE"],
  [0x16, "PINGREQ"],
]);

const TYPE: readonly SpecRow[] = [["type", "Message Type", 1, "hex", { map: MQTTSN_T }]];

const BODY = new Map<number, readonly SpecRow[]>([
  [
    PUBLISH,
    [
      ["flags", "Flags", 1, "hex"],
      ["topic", "Topic ID", 2],
      ["mid", "Message ID", 2],
      ["msg", "Message", -1, "text"],
    ],
  ],
  [
    CONNECT,
    [
      ["flags", "Flags", 1, "hex"],
      ["proto", "Protocol ID", 1],
      ["keep", "Keep Alive", 2],
      ["client", "Client ID", -1, "text"],
    ],
  ],
]);

const mqttsn: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // A first byte of 1 marks the long form: 01 01 2c is a length of 300 with the type in the fourth
  // byte. A first byte of 07 is the length itself, and the type follows at once.
  const long = f[at] === LONG;
  const [lengthAt, typeAt] = long ? [at + 1, at + 3] : [at, at + 1];
  const length = long ? be16(f, lengthAt) : (f[at] ?? 0);
  const type = f[typeAt] ?? 0;
  const kind = nameOf(MQTTSN_T, type) ?? type;
  const title = `MQ Telemetry Transport Protocol for Sensor Networks, ${kind}`;
  const made = push(ctx, layer("mqttsn", title, at, end - at));
  const counted = field("len", "Message Length", length, lengthAt, typeAt - lengthAt);
  made.children.push(lenOf(counted, long ? "be16" : "u8", at, at + length));
  const from = readSpec(f, made, typeAt, end, TYPE);
  // The length counts from the message's first byte, so the body ends at `at + length`, or at
  // `end` when the length claims more than is there.
  readSpec(f, made, from, Math.min(at + length, end), BODY.get(type) ?? []);
};

export const mqttsnFamily: Family = {
  udp: { 1883: mqttsn },
  short: { mqttsn: "MQTT-SN" },
};
