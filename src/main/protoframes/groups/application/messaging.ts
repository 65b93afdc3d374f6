import {
  ascii,
  type Bytes,
  CLIENT,
  cat,
  counted,
  fill,
  hex,
  ip4b,
  layout,
  le16,
  le32,
  listeners,
  MAC,
  NOW,
  overTcp,
  overUdp,
  type Template,
  u16,
  udpFrame,
} from "../../prim.ts";

const TOPIC = ascii("lab/tap/temperature");
const READING = ascii("23.5");

const MQTT = 1883;
const CLEAN_SESSION = 2;

const connect = (): Buffer =>
  cat(
    [0x10],
    counted(
      1,
      counted(2, ascii("MQTT")),
      [4, CLEAN_SESSION],
      u16(60),
      counted(2, ascii("generator")),
    ),
  );

const publish = (): Buffer => cat([0x30], counted(1, counted(2, TOPIC), READING));

/** Two letters name a topic that both sides know. */
const sensorPublish = (): Buffer =>
  layout({
    length: 7 + READING.length,
    publish: 0x0c,
    shortTopic: 0x02,
    topic: ascii("te"),
    message: u16(0),
    reading: READING,
  });

/** A confirmable GET; options count on from the one before. */
const coap = (): Buffer =>
  layout({
    header: hex("42 01 0001"),
    token: hex("4B56"),
    path: cat([0xbb], ascii(".well-known")),
    path2: cat([0x04], ascii("core")),
  });

const webSocket = (text: string): Buffer => {
  const key = hex("4B56C0DE");
  const masked = ascii(text).map((byte, i) => byte ^ (key[i % 4] ?? 0));
  return cat([0x81, 0x80 | text.length], key, masked);
};

/** A message within a secure session. */
const matter = (): Buffer =>
  layout({
    flags: 0,
    session: le16(1),
    security: 0,
    counter: le32(1),
    encrypted: fill(48, 0x3a77e4),
  });

/** Parameters of DDS, least significant byte first and in whole words. */
const parameter = (id: number, value: Bytes): Buffer => cat(le16(id), le16(value.length), value);

/** None that the standard lists. */
const VENDOR = u16(0);
const PREFIX = cat(VENDOR, MAC.client, hex("00000001"));
const PARTICIPANT = hex("000001C1");

/** Where it listens: a UDP port of an IPv4 address. */
const locator = (port: number): Buffer =>
  cat(le32(1), le32(port), Buffer.alloc(12), ip4b(CLIENT.ip));

const announcement = (): Buffer =>
  cat(
    hex("0003 0000"),
    parameter(0x15, hex("0203 0000")),
    parameter(0x16, cat(VENDOR, [0, 0])),
    parameter(0x50, cat(PREFIX, PARTICIPANT)),
    parameter(0x32, locator(7410)),
    parameter(0x31, locator(7411)),
    // It is to be forgotten after 100 seconds, and can announce and find readers and writers.
    parameter(0x02, cat(le32(100), le32(0))),
    parameter(0x58, le32(0x3f)),
    parameter(0x01, []),
  );

const submessage = (id: number, flags: number, body: Bytes): Buffer =>
  cat([id, flags], le16(body.length), body);

const rtps = (): Buffer =>
  cat(
    ascii("RTPS"),
    hex("0203"),
    VENDOR,
    PREFIX,
    submessage(0x09, 1, cat(le32(NOW), le32(0))),
    submessage(
      0x15,
      5,
      layout({
        flags: le16(0),
        toData: le16(16),
        reader: hex("000100C7"),
        writer: hex("000100C2"),
        number: cat(le32(0), le32(1)),
        announcement: announcement(),
      }),
    ),
  );

export const MESSAGING: readonly Template[] = [
  { id: "mqtt", name: "MQTT connect", build: () => overTcp(MQTT, connect()) },
  {
    id: "mqtt-publish",
    name: "MQTT publish",
    build: () => overTcp(MQTT, publish(), 49153),
  },
  { id: "mqttsn", name: "MQTT-SN publish", build: () => overUdp(MQTT, sensorPublish()) },
  { id: "coap", name: "CoAP GET of the resources", build: () => overUdp(5683, coap()) },
  {
    id: "websocket",
    name: "WebSocket text",
    build: () => overTcp(6000, webSocket("Prepared frames")),
  },
  { id: "matter", name: "Matter message", build: () => overUdp(5540, matter(), 5540) },
  {
    id: "rtps",
    name: "DDS participant announcement (RTPS)",
    build: () => udpFrame(CLIENT, listeners("239.255.0.1"), 49152, 7400, rtps()),
  },
];
