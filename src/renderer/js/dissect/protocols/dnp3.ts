/*
 * Dissects a DNP3 link frame and, out of its first block, the transport byte and the application
 * header. The dissector checks the start bytes, reads the fixed header, then walks the user data
 * block by block, each followed by its own CRC. The blocks become children of the link layer,
 * while transport and application are pushed as layers of their own over the same bytes as block
 * 0. Offsets are positions in the whole frame, and every end is exclusive. Bytes that are too few
 * or don't start with 0x0564 are handed on as plain data.
 */
import { crcDnp } from "../../../../core/shared/frame/crc16.ts";
import { be16, hex, type Names, named, nameOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, crcField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Distributed Network Protocol 3: IEEE 1815.
//
//  Link       0x0564 | length 1 | control 1 | destination 2 | source 2 | CRC 2 | blocks …
//  Block      user data, 16 at most … | CRC 2
//  User data  transport 1 | application control 1 | function 1 | of a response: indications 2 |
//             objects …
//
// The length counts from the control byte on, without any CRC.

const HEADER = 10;
const START = 0x0564;
/**
 * Control 1, destination 2 and source 2: what the length byte counts before any user data.
 */
const COUNTED_HEADER = 5;
const BLOCK = 16;
/**
 * Enough for the longest frame: 255 - 5 = 250 bytes of user data fill 15 blocks and 10 bytes of a
 * sixteenth.
 */
const MOST_BLOCKS = 16;
const OBJECT = 3;
const MOST_OBJECTS = 8;
const CLASS_OBJECTS = 60;
/** The qualifier of an object header that neither a range nor data follows. */
const ALL_POINTS = 0x06;
const RESPONSE = 129;
const UNSOLICITED = 130;
const AUTHENTICATION = 131;
/**
 * Only these functions carry the two bytes of indications between the function code and the
 * objects.
 */
const ANSWERS = new Set([RESPONSE, UNSOLICITED, AUTHENTICATION]);

const DNP_LFC: Names = new Map([
  [0, "RESET_LINK_STATES"],
  [2, "TEST_LINK_STATES"],
  [3, "CONFIRMED_USER_DATA"],
  [4, "UNCONFIRMED_USER_DATA"],
  [9, "REQUEST_LINK_STATUS"],
]);

/** What the same codes say in a frame of the secondary station. */
const DNP_SECONDARY: Names = new Map([
  [0, "ACK"],
  [1, "NACK"],
  [11, "LINK_STATUS"],
  [15, "NOT_SUPPORTED"],
]);

const DNP_FC: Names = new Map([
  [0, "Confirm"],
  [1, "Read"],
  [2, "Write"],
  [3, "Select"],
  [4, "Operate"],
  [5, "Direct Operate"],
  [13, "Cold Restart"],
  [20, "Enable Spontaneous Messages"],
  [RESPONSE, "Response"],
  [UNSOLICITED, "Unsolicited Response"],
  [AUTHENTICATION, "Authentication Response"],
]);

const controlOf = (functions: Names): readonly SpecRow[] => [
  [
    "ctl",
    "Control",
    1,
    "hex",
    {
      bits: [
        ["dir", "Direction", 7, 1],
        ["prm", "Primary", 6, 1],
        ["fcb", "Frame Count Bit", 5, 1],
        ["fcv", "Frame Count Valid", 4, 1],
        ["lfc", "Control Function Code", 0, 4, (code) => named(functions, code)],
      ],
    },
  ],
  ["dst", "Destination", 2, "le"],
  ["src", "Source", 2, "le"],
];

/**
 * The two row sets differ only in the table that names the function code; which one applies
 * depends on the primary bit of the control byte.
 */
const PRIMARY = controlOf(DNP_LFC);
const SECONDARY = controlOf(DNP_SECONDARY);

const APPLICATION: readonly SpecRow[] = [
  [
    "actl",
    "Application Control",
    1,
    "hex",
    {
      bits: [
        ["afir", "First", 7, 1],
        ["afin", "Final", 6, 1],
        ["con", "Confirm", 5, 1],
        ["uns", "Unsolicited", 4, 1],
        ["aseq", "Sequence", 0, 4],
      ],
    },
  ],
  ["fc", "Function Code", 1, "u", { map: DNP_FC }],
];

const INDICATIONS: readonly SpecRow[] = [["iin", "Internal Indications", 2, "hex"]];

/** The CRC at `at` over [from, to), all of which is there. */
const dnpCrc = (f: Uint8Array, at: number, from: number, to: number): FrameNode =>
  crcField("crc", "CRC", f, at, from, to, crcDnp, true);

/** A block of `size` bytes of user data, of which the frame may hold fewer. */
function block(f: Uint8Array, at: number, end: number, size: number, index: number): FrameNode {
  const crcAt = at + size;
  // The node never reaches past the frame. With 6 bytes at 64 and an end of 71, crcAt is 70 and
  // stop is 71: the data is whole and one byte of the CRC is there.
  const stop = Math.min(crcAt + 2, end);
  const made = field(`blk${index}`, `Data Chunk ${index}`, `${size} bytes`, at, stop - at);
  made.children.push(bytesField("data", "Data", f, at, Math.min(crcAt, end)));
  // Only a CRC with both bytes present can be computed and compared. Half of one is shown without
  // a verdict, and with none of it there is no node.
  if (crcAt + 2 <= end) {
    made.children.push(dnpCrc(f, crcAt, at, crcAt));
  } else if (crcAt < end) {
    const unverified = "[unverified: not all of it is in the frame]";
    made.children.push(field("crc", "CRC", unverified, crcAt, end - crcAt));
  }
  return made;
}

/**
 * Needs three readable bytes at `at`. 3c 02 06 gives "group 60 variation 2 (Class 1 data),
 * qualifier 0x06": the class is one less than the variation.
 */
function object(f: Uint8Array, at: number, index: number): FrameNode {
  const group = f[at] as number;
  const variation = f[at + 1] as number;
  const kind = group === CLASS_OBJECTS ? ` (Class ${variation - 1} data)` : "";
  const qualifier = hex(f[at + 2] as number, 2);
  const text = `group ${group} variation ${variation}${kind}, qualifier ${qualifier}`;
  return field(`obj${index}`, "Object", text, at, OBJECT);
}

/** The transport byte and, where a message begins, its application header. */
function userData(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  // Made before the layer is pushed because its value also decides below whether an application
  // header follows.
  const first = bits(f, "fir", "First", at, 1, 6, 1);
  push(ctx, layer("dnp3_tr", "DNP 3.0 Transport", at, 1)).children.push(
    bits(f, "fin", "Final", at, 1, 7, 1),
    first,
    bits(f, "seq", "Sequence", at, 1, 0, 6),
  );
  // Transport, application control and function code take 3 bytes. In a segment that isn't the
  // first, the bytes after the transport byte continue a message, so reading them as a header
  // would give false fields.
  if (end - at < 3 || first.value !== "Set") {
    return;
  }
  const code = f[at + 2] as number;
  const title = `DNP 3.0 Application Layer, ${nameOf(DNP_FC, code) ?? code}`;
  const made = push(ctx, layer("dnp3_app", title, at + 1, end - at - 1));
  let o = readSpec(f, made, at + 1, end, APPLICATION);
  if (ANSWERS.has(code)) {
    o = readSpec(f, made, o, end, INDICATIONS);
  }
  // An object is listed even if its qualifier is not ALL_POINTS, but it is then the last one: the
  // size of what follows it isn't worked out here, so the next header can't be found. The
  // remainder becomes data.
  for (let i = 0, bare = true; i < MOST_OBJECTS && bare && o + OBJECT <= end; i++) {
    made.children.push(object(f, o, i));
    bare = f[o + 2] === ALL_POINTS;
    o += OBJECT;
  }
  if (o < end) {
    made.children.push(data(f, o, end));
  }
}

/** Whether a DNP3 frame starts at `at`. */
export const isDnp3 = (f: Uint8Array, at: number): boolean => be16(f, at) === START;

export const dnp3: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER || !isDnp3(f, at)) {
    asData(ctx, at, end);
    return;
  }
  const made = push(ctx, layer("dnp3", "Distributed Network Protocol 3.0", at, end - at));
  const length = f[at + 2] as number;
  // The same bit that the rows show as "prm". It has to be known before the control byte is read,
  // since it selects the names.
  const primary = ((f[at + 3] as number) & 0x40) !== 0;
  made.children.push(
    field("start", "Start Bytes", hex(START, 4), at, 2),
    field("len", "Length", length, at + 2, 1),
  );
  readSpec(f, made, at + 3, end, primary ? PRIMARY : SECONDARY);
  // Covers the 8 bytes from the start bytes to the source address. The HEADER check above
  // guarantees that the CRC is there too.
  made.children.push(dnpCrc(f, at + 8, at, at + 8));

  // A length below 5 makes this zero or negative, so no block is read. A length of 26 leaves 21: a
  // block of 16, then one of 5, with `o` moving on by 18 and 7.
  let left = length - COUNTED_HEADER;
  let o = at + HEADER;
  for (let i = 0; i < MOST_BLOCKS && left > 0 && o < end; i++) {
    const size = Math.min(BLOCK, left);
    made.children.push(block(f, o, end, size, i));
    // Only the first block is read further, and up to its data's end, so that CRC bytes are never
    // taken for application bytes.
    if (i === 0) {
      userData(ctx, o, Math.min(o + size, end));
    }
    left -= size;
    o += size + 2;
  }
  // When the last block is cut short, `o` lies past `end` and there is nothing to add.
  if (o < end) {
    push(ctx, data(f, o, end, "Padding"));
  }
};

export const dnp3Family: Family = {
  tcp: { 20000: dnp3 },
  short: { dnp3: "DNP3", dnp3_tr: "DNP3 transport", dnp3_app: "DNP3 app" },
};
