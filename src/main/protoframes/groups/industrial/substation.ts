import {
  type Bytes,
  ber,
  berInt,
  berText,
  CLIENT,
  cat,
  eth,
  hex,
  layout,
  listeners,
  MAC,
  measured,
  NOW,
  pad60,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

/** Before most others, and in no VLAN. */
const FIRST = [{ vid: 0, pcp: 4 }];

/** Seconds, parts of one, and how good the clock is: known to a millisecond. */
const EVENT_TIME = cat(u32(NOW), hex("000000 0A"));

const BOOLEAN = 0x83;
const BITS = 0x84;
const GOOD = hex("03 0000");

/** A breaker that has not moved for long: its position, and the quality of that. */
const goosePdu = (): Buffer =>
  ber(
    0x61,
    layout({
      controlBlock: berText("IED1CTRL/LLN0$GO$gcb1", 0x80),
      timeToLive: berInt(2000, 0x81),
      dataSet: berText("IED1CTRL/LLN0$Breaker", 0x82),
      id: berText("gcb1", 0x83),
      time: ber(0x84, EVENT_TIME),
      state: berInt(1, 0x85),
      sequence: berInt(7, 0x86),
      simulated: ber(0x87, [0]),
      revision: berInt(1, 0x88),
      needsCommissioning: ber(0x89, [0]),
      entries: berInt(2, 0x8a),
      data: ber(0xab, ber(BOOLEAN, [1]), ber(BITS, GOOD)),
    }),
  );

/** Behind the link's header and type. */
const application = (id: number, pdu: Buffer): Buffer =>
  measured((length) => cat(u16(id), u16(length), u32(0), pdu));

const GOOSE_TYPE = 0x88b8;
const GOOSE_GROUP = hex("01 0C CD 01 00 01");
const goose = (): Buffer => application(1, goosePdu());

const PER_PHASE = Math.PI * (2 / 3);
const NEUTRAL = 0;

/** Amperes in thousandths and volts in hundredths, each with a good quality. */
const sampled = (value: number): Buffer => cat(u32(Math.round(value)), u32(0));

const phases = (peak: number): Buffer =>
  cat(...[0, 1, 2].map((phase) => sampled(peak * Math.cos(phase * PER_PHASE))), sampled(NEUTRAL));

const SEQUENCE = 0x30;

/** One sample of the currents and voltages of three phases and their neutral. */
const sampledValues = (): Buffer =>
  ber(
    0x60,
    berInt(1, 0x80),
    ber(
      0xa2,
      ber(
        SEQUENCE,
        layout({
          id: berText("IED1MU01", 0x80),
          count: ber(0x82, u16(0)),
          revision: ber(0x83, u32(1)),
          globallySynchronized: ber(0x85, [2]),
          samples: ber(0x87, phases(100_000), phases(1_000_000)),
        }),
      ),
    ),
  );

/** The same message for another substation, in a session of its own. */
function routedGoose(): Buffer {
  const pdu = goosePdu();
  const message = cat(hex("81 00 0001"), u16(2 + pdu.length), pdu);
  const key = layout({
    since: u32(NOW),
    minutesLeft: u16(60),
    key: u32(1),
    vector: 0,
  });
  return layout({
    unitData: hex("01 40"),
    goose: 0xa1,
    length: 24,
    common: hex("80 16"),
    size: u32(6 + key.length + 4 + message.length),
    number: u32(1),
    version: u16(1),
    key,
    payloadLength: u32(message.length),
    message,
  });
}

const frame = (dst: Bytes, type: number, payload: Buffer): Buffer =>
  pad60(cat(eth(dst, MAC.client, type, FIRST), payload));

const HSR = 0x892f;

/** The first of two ways around the ring, and the size of what follows with this tag. */
function hsr(): Buffer {
  const payload = goose();
  return cat(
    eth(GOOSE_GROUP, MAC.client, HSR),
    u16(payload.length + 6),
    u16(1),
    u16(GOOSE_TYPE),
    payload,
  );
}

/** Sent over LAN A, with a trailer by which the receiver drops the copy from LAN B. */
function prp(): Buffer {
  const payload = goose();
  return cat(
    eth(GOOSE_GROUP, MAC.client, GOOSE_TYPE),
    payload,
    u16(1),
    u16(0xa000 | (payload.length + 6)),
    hex("88FB"),
  );
}

export const SUBSTATION: readonly Template[] = [
  { id: "goose", name: "GOOSE (IEC 61850)", build: () => frame(GOOSE_GROUP, GOOSE_TYPE, goose()) },
  {
    id: "sv",
    name: "Sampled Values (IEC 61850-9-2)",
    build: () => frame(hex("01 0C CD 04 00 01"), 0x88ba, application(0x4000, sampledValues())),
  },
  {
    id: "rgoose",
    name: "R-GOOSE (IEC 61850-90-5)",
    build: () => udpFrame(CLIENT, listeners("239.192.0.1"), 49152, 102, routedGoose()),
  },
  { id: "hsr", name: "HSR + GOOSE", build: hsr },
  { id: "prp", name: "GOOSE + PRP trailer", build: prp },
];
