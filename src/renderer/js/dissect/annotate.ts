import { be32 } from "./bytes.ts";
import { baseKey } from "./names.ts";
import { BYTES, CHECKSUM, type EditDescriptor, type FrameNode } from "./nodes.ts";
import { TCP_FLAGS } from "./tcp.ts";

type Edits = ReadonlyMap<string, EditDescriptor>;

/** Fields that their look alone would have typed back wrongly. */
const EDIT: ReadonlyMap<string, Edits> = new Map<string, Edits>([
  [
    "ip",
    new Map<string, EditDescriptor>([
      ["flags", { t: "num", shift: 13, width: 3, hex: true }],
      ["id", { t: "num", shift: 0, width: 16 }],
      ["dsfield", { t: "num", shift: 0, width: 8, hex: true }],
    ]),
  ],
  [
    "ext",
    new Map<string, EditDescriptor>([
      ["offset", { t: "num", shift: 3, width: 13, scale: 8 }],
      ["m", { t: "num", shift: 0, width: 1 }],
    ]),
  ],
  ["tcp", new Map([["flags", { t: "num", shift: 0, width: 9, hex: true, names: TCP_FLAGS }]])],
  [
    "geneve",
    new Map<string, EditDescriptor>([
      ["ver", { t: "num", shift: 6, width: 2 }],
      ["optlen", { t: "num", shift: 0, width: 6, scale: 4 }],
    ]),
  ],
  ["erspan", new Map([["o", { t: "num", shift: 0, width: 1 }]])],
  ["ptp", new Map([["ver", { t: "num", shift: 0, width: 4 }]])],
  ["preamble", new Map([["preamble", BYTES]])],
  ["fcs", new Map([["fcs", { t: "num", shift: 0, width: 32, le: true, hex: true }]])],
]);

/** Fields that stand for more than a value of their own. */
const NOT_EDITED = new Set(["data", "options", "qname", "line", "place"]);

const MAC: EditDescriptor = { t: "mac" };
const IP4: EditDescriptor = { t: "ip4" };
const IP6: EditDescriptor = { t: "ip6" };
const NUM: EditDescriptor = { t: "num" };
const NUM_HEX: EditDescriptor = { t: "num", hex: true };

const MAC_TEXT = /^[0-9a-f]{2}(:[0-9a-f]{2}){5}$/;
const IP4_TEXT = /^\d+\.\d+\.\d+\.\d+$/;

/** Whether a field stands for the fields inside it: its text is theirs, not what its bytes hold. */
const isGroup = ({ children }: FrameNode) => children.some(({ mask }) => mask === undefined);

const FIRST_NUMBER = /^(0x[0-9a-f]+|\d+)(?![.:-]?\w)/i;
const LAST_NUMBER = /\((0x[0-9a-f]+|\d+)\)$/i;
const TRUTH = /^(true|false)$/;

/**
 * How a number is typed back, if the text shows it: as what it begins with, or in brackets at its
 * end. A field that opened as another number than the one shown would be typed into wrong bits.
 */
function numberEdit(value: string, number: number): EditDescriptor | undefined {
  for (const place of [FIRST_NUMBER, LAST_NUMBER]) {
    const shown = place.exec(value)?.[1];
    if (shown !== undefined && Number(shown) === number) {
      return shown.startsWith("0x") ? NUM_HEX : NUM;
    }
  }
  return TRUTH.test(value) ? NUM : undefined;
}

/** What a field's size and text say about how it is typed back. */
function byLook(f: Uint8Array, field: FrameNode, value: string): EditDescriptor | undefined {
  const { start, len, fix } = field;
  if (isGroup(field)) {
    return undefined;
  }
  if (len === 6 && MAC_TEXT.test(value)) {
    return MAC;
  }
  if (len === 4 && IP4_TEXT.test(value)) {
    return IP4;
  }
  if (len === 16 && value.includes(":")) {
    return IP6;
  }
  if (len > 4) {
    return undefined;
  }
  const number = Math.floor(be32(f, start) / 256 ** (4 - len));
  return fix ? CHECKSUM : (numberEdit(value, number) ?? BYTES);
}

function annotateFields(
  fields: readonly FrameNode[],
  f: Uint8Array,
  edits: Edits | undefined,
): void {
  for (const each of fields) {
    const { key, value, len, fix, children } = each;
    if (each.ed === undefined && value !== null && len > 0 && !NOT_EDITED.has(key)) {
      each.ed = edits?.get(key) ?? byLook(f, each, value);
    }
    if (fix && each.ed && !each.ed.sum) {
      each.ed = { ...each.ed, sum: true, hex: true };
    }
    if (children.length > 0) {
      annotateFields(children, f, edits);
    }
  }
}

/** Gives every field of the layers the descriptor by which it is typed back. */
export function annotate(layers: readonly FrameNode[], f: Uint8Array): void {
  for (const { key, children } of layers) {
    annotateFields(children, f, EDIT.get(baseKey(key)));
  }
}
