import {
  type Bytes,
  cat,
  eth,
  hex,
  layout,
  MAC,
  pad60,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

/** The VLAN and priority of streams that must not wait for more than two milliseconds. */
const CLASS_A = [{ vid: 2, pcp: 3 }];
const STREAM_GROUP = hex("91 E0 F0 00 FE 01");
const STREAM = cat(MAC.client, u16(1));
/** When it is to be heard or seen. */
const PRESENTED = u32(0x00112233);

const avtp = (...parts: readonly Bytes[]): Buffer =>
  pad60(cat(eth(STREAM_GROUP, MAC.client, 0x22f0, CLASS_A), ...parts));

/** Six samples of two channels, of 32 bits at 48 kHz. */
const audio = (): Buffer =>
  layout({
    type: 0x02,
    streamAndTime: 0x81,
    sequence: 0,
    uncertain: 0,
    stream: STREAM,
    presented: PRESENTED,
    samples: 0x02,
    rateAndChannels: u16(0x5002),
    bits: 32,
    length: u16(48),
    events: u16(0),
    sound: Buffer.alloc(48),
  });

/** How all pictures that follow are coded: small ones, in the simplest way. */
const video = (): Buffer => {
  const unit = cat(PRESENTED, hex("67 42 00 0A 96 53 05 89 88"));
  return layout({
    type: 0x03,
    streamAndTime: 0x81,
    sequence: 0,
    uncertain: 0,
    stream: STREAM,
    presented: PRESENTED,
    h264: hex("02 01 0000"),
    length: u16(unit.length),
    lastPart: hex("30 00"),
    unit,
  });
};

/** The time of each 96th sample, by which listeners run their own clock. */
const clock = (): Buffer =>
  layout({
    type: 0x04,
    stream: 0x80,
    sequence: 0,
    audio: 1,
    id: STREAM,
    frequency: u32(48_000),
    length: u16(8),
    interval: u16(96),
    time: cat(u32(0), u32(2_000_000)),
  });

const entity = (): Buffer =>
  layout({
    type: 0xfa,
    available: 0,
    validAndLength: u16((31 << 11) | 56),
    entity: cat(MAC.client, u16(1)),
    model: cat(MAC.client, u16(2)),
    capabilities: u32(0x8588),
    talker: hex("0001 4801"),
    listener: hex("0001 4801"),
    controller: u32(0),
    index: u32(1),
    grandmaster: hex("024B56FFFE000001"),
    domain: 0,
    reserved: [0, 0, 0],
    identify: u16(0),
    interface: u16(0),
    association: Buffer.alloc(8),
    reserved2: u32(0),
  });

export const AVB: readonly Template[] = [
  { id: "avtp", name: "AVTP audio stream", build: () => avtp(audio()) },
  { id: "avtp-video", name: "AVTP H.264 video stream", build: () => avtp(video()) },
  { id: "avtp-clock", name: "AVTP clock reference", build: () => avtp(clock()) },
  {
    id: "adp",
    name: "AVDECC entity available (ADP)",
    build: () => pad60(cat(eth(hex("91 E0 F0 01 00 00"), MAC.client, 0x22f0), entity())),
  },
];
