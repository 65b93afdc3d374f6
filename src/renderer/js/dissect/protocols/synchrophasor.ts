/*
 * Shows a synchrophasor frame: a head of fixed fields, a command or undivided data, and a CRC over
 * all that comes before it. Payloads that do not start with the sync byte go to asData. The size
 * in the head sets where the frame ends, and whether that end was captured decides if there is a
 * CRC to check.
 */
import { crcCcitt } from "../../../../core/shared/frame/crc16.ts";
import { be16, type Names, named, nameOf } from "../bytes.ts";
import { type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { crcField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Synchrophasors: IEEE C37.118.2.
//
//  0xaa | reserved 1 bit, type 3, version 4 | size 2, all of it | ID 2 | seconds 4 | fraction 4 |
//  data … | CRC 2

const SYNC = 0xaa;
const HEADER = 14;
const CRC = 2;
const COMMAND = 4;
/**
 * The 14 bytes of the head, a command of 2 and the CRC of 2.
 */
const COMMAND_FRAME = 18;

const C37_TYPE: Names = [
  "Data Frame",
  "Header Frame",
  "Configuration Frame 1",
  "Configuration Frame 2",
  "Command Frame",
  "Configuration Frame 3",
];

/**
 * Commands count from 1, hence the empty first place.
 */
const C37_COMMAND: Names = [
  undefined,
  "Turn off transmission",
  "Turn on transmission",
  "Send HDR frame",
  "Send CFG-1 frame",
  "Send CFG-2 frame",
];

const typeText = (type: number) => named(C37_TYPE, type);

/**
 * The second sync byte holds the type in bits 4 to 6 and the version in the lower four: 0xaa41 is
 * type 4, a command frame, in version 1. The size counts the whole frame and stands at offset 2,
 * so its range begins two bytes before it.
 */
const HEAD: readonly SpecRow[] = [
  [
    "sync",
    "Synchronization word",
    2,
    "hex",
    {
      bits: [
        ["type", "Frame Type", 4, 3, typeText],
        ["ver", "Version", 0, 4],
      ],
    },
  ],
  ["size", "Framesize", 2, "u", { len: (at, _f, n) => [at - 2, at - 2 + n] }],
  ["idcode", "PMU/DC ID number", 2],
  ["soc", "SOC time stamp", 4],
  ["fracsec", "FRACSEC", 4, "hex"],
];

const c37: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (f[at] !== SYNC) {
    asData(ctx, at, end);
    return;
  }
  const type = ((f[at + 1] ?? 0) >> 4) & 7;
  const size = be16(f, at + 2);
  const stop = Math.min(at + size, end);
  const title = `IEEE C37.118 Synchrophasor Protocol, ${nameOf(C37_TYPE, type) ?? "type"}`;
  const made = push(ctx, layer("synphasor", title, at, stop - at));
  const from = readSpec(f, made, at, end, HEAD);
  // The size must also have room for head and CRC; with less than 16, the last two bytes would
  // belong to the head.
  const whole = at + size <= end && size >= HEADER + CRC;
  // The end of a frame that is cut short is not its CRC.
  const to = whole ? stop - CRC : stop;
  // A command frame cut below 18 bytes falls through and is shown as frame data.
  if (type === COMMAND && stop - at >= COMMAND_FRAME) {
    const command = be16(f, from);
    made.children.push(field("cmd", "Command", nameOf(C37_COMMAND, command) ?? command, from, 2));
  } else if (from < to) {
    const name = type === 0 ? "Data (STAT, phasors, FREQ, DFREQ, analog, digital)" : "Frame data";
    made.children.push(data(f, from, to, name));
  }
  if (whole) {
    // The CRC stands at to and is taken over the bytes from at up to there. In a frame of 18 bytes
    // it covers the first 16.
    made.children.push(crcField("crc", "CRC-CCITT", f, to, at, to, crcCcitt, false));
  }
};

export const synchrophasorFamily: Family = {
  udp: { 4713: c37 },
  tcp: { 4712: c37 },
  short: { synphasor: "C37.118" },
};
