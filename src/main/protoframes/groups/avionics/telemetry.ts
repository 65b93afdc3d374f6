import { cat, layout, le16, le32, NOW, overUdp, type Template, u16, u32 } from "../../prim.ts";

/** A counter of 10 MHz, since the recorder was switched on. */
const COUNTER = Buffer.of(0x80, 0x96, 0x98, 0, 0, 0);
const HEADER = 24;

/** The sum of the words before it. */
function withSum(header: Buffer): Buffer {
  let sum = 0;
  for (let at = 0; at < header.length; at += 2) sum += header.readUInt16LE(at);
  return cat(header, le16(sum));
}

const chapter10 = (type: number, body: Buffer): Buffer => {
  const header = layout({
    sync: le16(0xeb25),
    channel: le16(type),
    length: le32(HEADER + body.length),
    dataLength: le32(body.length),
    version: 6,
    sequence: 1,
    flags: 0,
    type,
    counter: COUNTER,
  });
  // A whole packet in one datagram, which is the first.
  return cat([1, 0, 0, 0], withSum(header), body);
};

const TERMINAL = 5;
const COMMAND = le16((TERMINAL << 11) | (1 << 5) | 2);
const STATUS = le16(TERMINAL << 11);

/** Terminal 5 gets two words, and says that it has them. */
const mil1553 = (): Buffer => {
  const words = cat(COMMAND, le16(0x1234), le16(0x5678), STATUS);
  return layout({
    messages: le32(1),
    time: cat(COUNTER, [0, 0]),
    block: le16(0),
    gap: le16(4),
    length: le16(words.length),
    words,
  });
};

/** Housekeeping of application 100, with its time in front, in one piece. */
const spacePacket = (): Buffer => {
  const content = cat(u32(NOW), u16(0), Buffer.alloc(26));
  return cat(u16(0x0800 | 100), u16(0xc000 | 1), u16(content.length - 1), content);
};

export const TELEMETRY: readonly Template[] = [
  {
    id: "ch10",
    name: "IRIG 106 Chapter 10 with a MIL-STD-1553 message",
    build: () => overUdp(50003, chapter10(0x19, mil1553())),
  },
  { id: "ccsds", name: "CCSDS telemetry packet", build: () => overUdp(52001, spacePacket()) },
];
