import { be16, txt } from "../bytes.ts";
import type { LengthSite } from "../nodes.ts";

// Names in DNS and their compression: RFC 1035, 4.1.4.
//
//  Name     length 1 | text … | … | 0
//  Pointer  3 2 bits, offset from the message's start 14: the name goes on there

/** Labels and pointers of one name: pointers may form a ring. */
const MOST_STEPS = 64;
const POINTER = 0xc0;
const OFFSET = 0x3fff;

export interface Name {
  readonly text: string;
  /** The bytes that it takes where it stands. */
  readonly size: number;
  readonly pointer: boolean;
  /** Its text stands for its bytes: no label holds a dot or something else than text. */
  readonly plain: boolean;
}

/** The name at `at` of the message that starts at `base`. */
export function dnsName(f: Uint8Array, at: number, end: number, base: number): Name {
  const labels: string[] = [];
  let size = 0;
  let pointer = false;
  let o = at;
  for (let step = 0; step < MOST_STEPS && o < end; step++) {
    const length = f[o] as number;
    if (length === 0) {
      size ||= o + 1 - at;
      break;
    }
    if (length >= POINTER) {
      size ||= o + 2 - at;
      pointer = true;
      o = base + (be16(f, o) & OFFSET);
    } else {
      labels.push(txt(f, o + 1, Math.min(o + 1 + length, end)));
      o += 1 + length;
    }
  }
  const plain = !labels.some((label) => /[.\ufffd]/.test(label));
  return { text: labels.join(".") || "<root>", size: size || 1, pointer, plain };
}

const HEADER = 12;
const QUESTION_TAIL = 4;
const RECORD_TAIL = 10;

/**
 * The records whose data has names in it that may be pointers (RFC 1035; RFC 6762, 18.14): the bytes
 * before the first, and how many there are.
 */
const NAMES_IN = new Map<number, readonly [before: number, names: number]>([
  [2, [0, 1]],
  [5, [0, 1]],
  [6, [0, 2]],
  [12, [0, 1]],
  [15, [2, 1]],
  [17, [0, 2]],
  [18, [2, 1]],
  [21, [2, 1]],
  [26, [2, 2]],
  [33, [6, 1]],
  [36, [2, 1]],
  [39, [0, 1]],
  [47, [0, 1]],
]);

/**
 * Every pointer of the message [base, end). It counts the bytes from the message's start to the
 * name that it leads to, so it follows an edit as a length does.
 */
export function dnsPointers(f: Uint8Array, base: number, end: number): LengthSite[] {
  const found: LengthSite[] = [];
  /** Notes the pointer of the name at `from`, if it has one, and answers where the name ends. */
  const pass = (from: number): number => {
    let at = from;
    while (at < end && f[at] !== 0 && (f[at] as number) < POINTER) {
      at += 1 + (f[at] as number);
    }
    if (at + 2 > end || f[at] === 0) {
      return at + 1;
    }
    const to = base + (be16(f, at) & OFFSET);
    found.push({ at, enc: "be16", mask: OFFSET, from: base, to });
    return at + 2;
  };
  let o = base + HEADER;
  for (let questions = be16(f, base + 4); questions > 0 && o < end; questions--) {
    o = pass(o) + QUESTION_TAIL;
  }
  const records = be16(f, base + 6) + be16(f, base + 8) + be16(f, base + 10);
  for (let i = 0; i < records && o < end; i++) {
    const type = pass(o);
    const data = type + RECORD_TAIL;
    const next = data + be16(f, type + 8);
    const [before, names] = NAMES_IN.get(be16(f, type)) ?? [0, 0];
    for (let n = 0, at = data + before; n < names && at < next; n++) {
      at = pass(at);
    }
    o = next;
  }
  return found;
}
