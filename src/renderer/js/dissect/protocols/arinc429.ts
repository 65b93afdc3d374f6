/*
 * Shows a UDP payload as a row of four-byte ARINC 429 words under one layer. Each word becomes a
 * field whose text sums up its parts and whose children show the same bits singly. Both readings
 * take the least significant byte first, so the label is the first byte of the word in the frame.
 */
import { hex, le32 } from "../bytes.ts";
import {
  bits,
  type Dissector,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";

// Words of ARINC 429, least significant byte first.
//
//  parity 1 bit, status 2, data 19, source 2, label 8 (its first bit the lowest)

const WORD = 4;
const MOST_WORDS = 64;
const WORD_EDIT: EditDescriptor = { t: "num", hex: true, le: true };

/** Labels are sent the other way round than all else, and written in octal. */
function labelOf(byte: number): string {
  // The lowest bit is taken first and ends up highest: 0b11000001 becomes 0b10000011, which is 203
  // in octal.
  let label = 0;
  for (let bit = 0; bit < 8; bit++) {
    label = (label << 1) | ((byte >> bit) & 1);
  }
  return label.toString(8).padStart(3, "0");
}

/**
 * Each round clears the lowest bit set, so `odd` flips once per one bit; a word of zero counts as
 * even.
 */
function isOdd(word: number): boolean {
  let odd = false;
  for (let rest = word; rest !== 0; rest &= rest - 1) {
    odd = !odd;
  }
  return odd;
}

const LE = { le: true };
const LABEL = { le: true, show: (byte: number) => `${labelOf(byte)} (octal)` };
const DATA = { le: true, hex: true, show: (value: number) => hex(value, 5) };

function word(f: Uint8Array, at: number, index: number): FrameNode {
  const value = le32(f, at);
  const text = [
    `label ${labelOf(value & 0xff)}`,
    `SDI ${(value >>> 8) & 3}`,
    `data ${hex((value >>> 10) & 0x7ffff, 5)}`,
    `SSM ${(value >>> 29) & 3}`,
    `parity ${isOdd(value) ? "odd [correct]" : "even [incorrect]"}`,
  ].join(", ");
  const made = field(`w${index}`, "Word", text, at, WORD);
  // The whole word can be typed as one hexadecimal number, besides its parts.
  made.ed = WORD_EDIT;
  made.children.push(
    bits(f, "label", "Label (bit-reversed)", at, WORD, 0, 8, LABEL),
    bits(f, "sdi", "SDI", at, WORD, 8, 2, LE),
    bits(f, "data", "Data", at, WORD, 10, 19, DATA),
    bits(f, "ssm", "SSM", at, WORD, 29, 2, LE),
    bits(f, "parity", "Parity", at, WORD, 31, 1, LE),
  );
  return made;
}

export const a429: Dissector = (ctx, at, end) => {
  // One to three bytes left over get no child, though the layer's length includes them.
  const words = Math.floor((end - at) / WORD);
  const made = push(ctx, layer("arinc429", `ARINC 429 words (${words})`, at, end - at));
  for (let i = 0; i < Math.min(words, MOST_WORDS); i++) {
    made.children.push(word(ctx.f, at + WORD * i, i));
  }
};

export const a429Family: Family = {
  udp: { 4317: a429 },
  short: { arinc429: "ARINC 429" },
};
