/*
 * Turns an IEEE 1722 frame into one layer whose fields depend on the subtype in its first byte.
 * The dissector hands ADP over to another protocol, checks that the fixed header is there, and
 * only then calls the field builders, which read at set offsets from the start and make no length
 * check of their own. Audio, video and clock frames keep their data inside the layer. The two ACF
 * carriers, NTSCF and TSCF, are cut back to their header, and the messages behind it are dissected
 * separately.
 */
import { be16, be32, hex, hexOf, type Names, named, nameOf } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { type Family, sets } from "../sets.ts";
import { acfMessages } from "./acf.ts";
import { bytesField } from "./fields.ts";

// Audio, video and control streams: IEEE 1722.
//
//  NTSCF   subtype 1 | valid 1 bit, version 3, reserved 1, length 11 | sequence 1 | stream 8 | …
//  Stream  subtype 1 | flags 1 | sequence 1 | flags 1 | stream 8 | timestamp 4 | format 4 |
//          length 2 | format 2 | …
//  CRF     subtype 1 | flags 1 | sequence 1 | type 1 | stream 8 | pull 3 bits, frequency 29 |
//          length 2 | interval 2 | timestamps …

const NTSCF_HEADER = 12;
/**
 * Also the least size avtp accepts for subtypes other than NTSCF, including CRF and control ones,
 * whose own headers are shorter. That lets payloadFields read the length at offset 20 before it
 * looks at the subtype.
 */
const STREAM_HEADER = 24;
const CONTROL_HEADER = 12;
const CRF_HEADER = 20;
/**
 * Bounds the loop in clock: one frame lists at most 16 timestamps, 128 bytes, however long it
 * claims to be.
 */
const MOST_TIMESTAMPS = 16;

const AAF = 0x02;
const CVF = 0x03;
const CRF = 0x04;
const TSCF = 0x05;
const NTSCF = 0x82;
const ADP = 0xfa;
/** Subtypes from here on share no more than the stream ID with the streams. */
const CONTROL = 0x80;
const H264 = 1;

const AVTP_SUB: Names = new Map([
  [0x00, "IEC 61883/IIDC"],
  [AAF, "AAF (AVTP Audio Format)"],
  [CVF, "CVF (Compressed Video Format)"],
  [CRF, "CRF (Clock Reference Format)"],
  [TSCF, "TSCF (Time-Synchronous Control Format)"],
  [NTSCF, "NTSCF (Non-Time-Synchronous Control Format)"],
  [ADP, "ADP"],
  [0xfb, "AECP"],
  [0xfc, "ACMP"],
  [0xfe, "MAAP"],
]);

/**
 * The position in the list is the code on the wire, so entries can't be reordered or left out.
 * Tables with gaps in their codes are maps instead.
 */
const AAF_FMT: Names = [
  "User specified",
  "FLOAT_32BIT",
  "INT_32BIT",
  "INT_24BIT",
  "INT_16BIT",
  "AES3_32BIT",
];

const NSR: Names = [
  "user specified",
  "8 kHz",
  "16 kHz",
  "32 kHz",
  "44.1 kHz",
  "48 kHz",
  "88.2 kHz",
  "96 kHz",
  "176.4 kHz",
  "192 kHz",
  "24 kHz",
];

const CRF_TYPE: Names = [
  "User Specified",
  "Audio Sample",
  "Video Frame",
  "Video Line",
  "Machine Cycle",
];

const VIDEO_FORMAT: Names = new Map([[2, "RFC payload type (2)"]]);
const VIDEO_SUBTYPE: Names = ["MJPEG (0)", "H.264 (1)"];
/**
 * The texts start with a space because nalUnit appends them directly to the type number.
 */
const SLICE: Names = new Map([
  [1, " (non-IDR slice)"],
  [5, " (IDR slice)"],
]);

/**
 * The rate has four bits but the table ends at 10, so codes 11 to 15 read as reserved: 5 gives "48
 * kHz (5)", 12 gives "reserved (12)".
 */
const rateText = (rate: number) => `${nameOf(NSR, rate) ?? "reserved"} (${rate})`;
const frequencyText = (frequency: number) => `${frequency} Hz`;

const valid = (f: Uint8Array, at: number) => [
  bits(f, "sv", "Stream ID valid", at + 1, 1, 7, 1),
  bits(f, "ver", "AVTP Version", at + 1, 1, 4, 3),
];

const restart = (f: Uint8Array, at: number) =>
  bits(f, "mr", "Media clock restart", at + 1, 1, 3, 1);

const sequence = (f: Uint8Array, at: number) => field("seq", "Sequence number", f[at], at, 1);

const stream = (f: Uint8Array, at: number) =>
  field("stream", "Stream ID", hexOf(f, at + 4, at + 12), at + 4, 8);

const streamHeader = (f: Uint8Array, at: number): FrameNode[] => [
  ...valid(f, at),
  restart(f, at),
  bits(f, "tv", "AVTP timestamp valid", at + 1, 1, 0, 1),
  sequence(f, at + 2),
  bits(f, "tu", "Timestamp uncertain", at + 3, 1, 0, 1),
  stream(f, at),
  field("ts", "AVTP timestamp", be32(f, at + 12), at + 12, 4),
];

/**
 * The range handed to lenOf starts behind the 24-byte header and isn't cut to the frame: with the
 * header at 14 and a length of 48 it is 38 to 86. Callers that read the data use a stop already
 * limited to the end.
 */
function streamLength(f: Uint8Array, at: number): FrameNode {
  const length = be16(f, at + 20);
  const from = at + STREAM_HEADER;
  const counted = field("sdl", "Stream data length", length, at + 20, 2);
  return lenOf(counted, "be16", from, from + length);
}

/**
 * Sample rate and channel count share the two bytes at offset 17, the rate in the top four bits
 * and the channels in the low ten: 0x5002 is 48 kHz and 2 channels.
 */
const audio = (f: Uint8Array, at: number, stop: number): FrameNode[] => [
  field("format", "Format", named(AAF_FMT, f[at + 16] as number), at + 16, 1),
  bits(f, "nsr", "Nominal Sample Rate", at + 17, 2, 12, 4, { show: rateText }),
  bits(f, "cpf", "Channels per frame", at + 17, 2, 0, 10),
  field("depth", "Bit depth", f[at + 19], at + 19, 1),
  streamLength(f, at),
  bits(f, "sp", "Sparse timestamp mode", at + 22, 1, 4, 1),
  bits(f, "evt", "Event", at + 22, 1, 0, 4),
  bytesField("samples", "Sample data", f, at + STREAM_HEADER, stop),
];

/**
 * Needs at least one byte at the given offset, which video ensures. The low five bits are the type
 * and the two above the top one's neighbour are the reference idc: 0x65 gives type 5, an IDR
 * slice, with idc 3.
 */
function nalUnit(f: Uint8Array, at: number, stop: number): FrameNode {
  const type = (f[at] as number) & 0x1f;
  const text = `type ${type}${nameOf(SLICE, type) ?? ""}`;
  const unit = field("nal", "H.264 NAL unit", text, at, stop - at);
  unit.children.push(
    bits(f, "fz", "Forbidden zero bit", at, 1, 7, 1),
    bits(f, "nri", "Nal ref idc", at, 1, 5, 2),
    bits(f, "nt", "Type", at, 1, 0, 5),
  );
  return unit;
}

/**
 * H.264 data opens with a 4-byte timestamp, and the NAL unit follows it. With four bytes or fewer
 * no unit could follow, so they are shown as plain payload, as is any other subtype.
 */
function video(f: Uint8Array, at: number, stop: number): FrameNode[] {
  const format = f[at + 16] as number;
  const subtype = f[at + 17] as number;
  const from = at + STREAM_HEADER;
  return [
    field("format", "Format", nameOf(VIDEO_FORMAT, format) ?? format, at + 16, 1),
    field("fsub", "Format Subtype", nameOf(VIDEO_SUBTYPE, subtype) ?? subtype, at + 17, 1),
    streamLength(f, at),
    bits(f, "ptv", "H264 timestamp valid", at + 22, 1, 5, 1),
    bits(f, "m", "M", at + 22, 1, 4, 1),
    bits(f, "evt", "Event", at + 22, 1, 0, 4),
    ...(subtype === H264 && stop - from > 4
      ? [field("h264ts", "H264 Timestamp", be32(f, from), from, 4), nalUnit(f, from + 4, stop)]
      : [bytesField("payload", "Payload", f, from, stop)]),
  ];
}

/**
 * Lays out the CRF header, which differs from the stream header: the type stands at offset 3, and
 * the length at 16 instead of 20. Pull and frequency share the word at offset 12, so 0x0000bb80 is
 * pull 0 and 48000 Hz.
 */
function clock(f: Uint8Array, at: number, end: number): FrameNode[] {
  const length = be16(f, at + 16);
  const from = at + CRF_HEADER;
  const counted = field("cdl", "CRF data length", length, at + 16, 2);
  const fields = [
    ...valid(f, at),
    restart(f, at),
    bits(f, "fs", "Frame sync", at + 1, 1, 1, 1),
    bits(f, "tu", "Timestamp uncertain", at + 1, 1, 0, 1),
    sequence(f, at + 2),
    field("type", "Type", named(CRF_TYPE, f[at + 3] as number), at + 3, 1),
    stream(f, at),
    bits(f, "pull", "Pull", at + 12, 4, 29, 3),
    bits(f, "freq", "Base frequency", at + 12, 4, 0, 29, { show: frequencyText }),
    lenOf(counted, "be16", from, from + length),
    field("interval", "Timestamp interval", be16(f, at + 18), at + 18, 2),
  ];
  // The claimed length may run past the frame, so the earlier of the two ends the list. Only whole
  // timestamps get a field: a length of 20 gives two.
  const stop = Math.min(from + length, end);
  for (let i = 0, o = from; i < MOST_TIMESTAMPS && o + 8 <= stop; i++, o += 8) {
    fields.push(field(`t${i}`, "CRF timestamp", hexOf(f, o, o + 8), o, 8));
  }
  return fields;
}

/**
 * The 11-bit length takes the low three bits of the byte that also holds the valid bit and the
 * version. Without the mask those would count as length: 0x8010 means 16 bytes.
 */
function ntscf(f: Uint8Array, at: number): FrameNode[] {
  const counted = bits(f, "dlen", "NTSCF data length", at + 1, 2, 0, 11);
  const from = at + NTSCF_HEADER;
  return [
    ...valid(f, at),
    lenOf(counted, "be16", from, from + (be16(f, at + 1) & 0x07ff), { mask: 0x07ff }),
    sequence(f, at + 3),
    stream(f, at),
  ];
}

function payloadFields(f: Uint8Array, subtype: number, at: number, end: number): FrameNode[] {
  // Used for audio and video only; clock works out its own end from another offset.
  const stop = Math.min(at + STREAM_HEADER + be16(f, at + 20), end);
  switch (subtype) {
    case AAF:
      return [...streamHeader(f, at), ...audio(f, at, stop)];
    case CVF:
      return [...streamHeader(f, at), ...video(f, at, stop)];
    case CRF:
      return clock(f, at, end);
    case TSCF:
      return [...streamHeader(f, at), streamLength(f, at)];
    default: {
      // Control subtypes have only the valid bits and the stream ID in common with streams, and
      // their data starts after 12 bytes. Unknown subtypes below 0x80 are read with the full
      // stream header.
      const control = subtype >= CONTROL;
      const head = control ? [...valid(f, at), stream(f, at)] : streamHeader(f, at);
      const from = at + (control ? CONTROL_HEADER : STREAM_HEADER);
      return from < end ? [...head, data(f, from, end)] : head;
    }
  }
}

const avtp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const subtype = f[at];
  // The buffer may go on behind this layer's end, so a byte being there isn't enough.
  if (subtype === undefined || at >= end) {
    return;
  }
  // Must come before the layer is pushed, or an ADP frame would get an avtp layer as well.
  if (subtype === ADP) {
    sets.protocols.adp(ctx, at, end);
    return;
  }
  const name = nameOf(AVTP_SUB, subtype) ?? hex(subtype, 2);
  const title = `IEEE 1722 Audio Video Transport Protocol, ${name}`;
  const made = push(ctx, layer("avtp", title, at, end - at));
  made.children.push(field("subtype", "AVTP Subtype", named(AVTP_SUB, subtype, 2), at, 1));
  const control = subtype === NTSCF;
  const header = control ? NTSCF_HEADER : STREAM_HEADER;
  // A frame cut inside its header still shows the subtype, with the rest as raw bytes. Past this
  // point the header offsets are known to exist.
  if (end - at < header) {
    if (at + 1 < end) {
      made.children.push(data(f, at + 1, end));
    }
    return;
  }
  made.children.push(...(control ? ntscf(f, at) : payloadFields(f, subtype, at, end)));
  if (control || subtype === TSCF) {
    const from = at + header;
    const length = control ? be16(f, at + 1) & 0x07ff : be16(f, at + 20);
    const stop = Math.min(from + length, end);
    // The layer was pushed with the full length. It shrinks to the header here because the ACF
    // messages cover the bytes after it.
    made.len = header;
    acfMessages(ctx, from, stop);
    // Short frames may be filled up behind the counted bytes: an NTSCF length of 16 in 46 bytes
    // ends at 28 and leaves 18 as padding.
    if (stop < end) {
      push(ctx, data(f, stop, end, "Padding"));
    }
  }
};

const ETYPE = 0x22f0;

export const avtpFamily: Family = {
  etype: { [ETYPE]: avtp },
  short: {
    avtp: "AVTP",
    acf_can: "ACF CAN",
    acf_can_brief: "ACF CAN Brief",
    acf_lin: "ACF LIN",
    acf: "ACF",
  },
};
