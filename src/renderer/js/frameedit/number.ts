import type { EditDescriptor, EditResult, Refusal } from "../dissect/nodes.ts";
import { digitsOf } from "./parse.ts";

// Number fields may be of 64 bits and more: they are read and written as big integers.

export type NumberEdit = Extract<EditDescriptor, { t: "num" }>;

function readWord(frame: Uint8Array, at: number, len: number, le = false): bigint {
  let word = 0n;
  for (let i = 0; i < len; i++) {
    word = (word << 8n) | BigInt(frame[le ? at + len - 1 - i : at + i] ?? 0);
  }
  return word;
}

function writeWord(frame: Uint8Array, at: number, len: number, word: bigint, le = false): void {
  for (let i = 0; i < len; i++) {
    frame[le ? at + i : at + len - 1 - i] = Number((word >> BigInt(8 * i)) & 0xffn);
  }
}

const widthOf = ({ width }: NumberEdit, len: number): number => width || len * 8;

const maxOf = (width: number): bigint => (1n << BigInt(width)) - 1n;

function textOf(value: bigint, width: number, hex = false): string {
  return hex ? `0x${value.toString(16).padStart(Math.ceil(width / 4), "0")}` : String(value);
}

export function numberText(frame: Uint8Array, ed: NumberEdit, at: number, len: number): string {
  const { shift = 0, scale = 1, le, hex } = ed;
  const width = widthOf(ed, len);
  const value = (readWord(frame, at, len, le) >> BigInt(shift)) & maxOf(width);
  return textOf(value * BigInt(scale), width, hex);
}

/** The value of a list of flag names, or its first word that is none. */
function flagsOf({ names = [] }: NumberEdit, text: string): bigint | { readonly w: string } {
  let flags = 0;
  for (const word of text.split(/[\s,|+]+/).filter((each) => each !== "")) {
    const named = names.find(([, name]) => name.toLowerCase() === word.toLowerCase());
    if (!named) {
      return { w: word };
    }
    flags |= named[0];
  }
  return BigInt(flags);
}

/** Whether the text is a list of the field's flag names and nothing else. */
export function isFlagNames(ed: EditDescriptor, text: string): boolean {
  const named = ed.t === "num" && ed.names !== undefined && text.trim() !== "";
  return named && typeof flagsOf(ed, text) === "bigint";
}

/** The number typed, written in the other base; null while the text is no number yet. */
export function rebase(ed: EditDescriptor, len: number, text: string, hex: boolean): string | null {
  if (ed.t !== "num") {
    return null;
  }
  const digits = digitsOf(text);
  const value = digits ? BigInt(digits) : isFlagNames(ed, text) && flagsOf(ed, text);
  return typeof value === "bigint" ? textOf(value, widthOf(ed, len), hex) : null;
}

function numberOf(ed: NumberEdit, len: number, text: string): bigint | Refusal {
  if (ed.names && /[a-z]/i.test(text) && !/^0x[0-9a-f]+$/i.test(text)) {
    const flags = flagsOf(ed, text);
    return typeof flags === "bigint"
      ? flags
      : { error: 'Unknown flag "{w}": type a number or the flag names', ...flags };
  }
  const digits = digitsOf(text);
  if (digits === undefined) {
    return { error: "Type a whole number, decimal or 0x hexadecimal" };
  }
  const { scale: k = 1 } = ed;
  const scale = BigInt(k);
  const value = BigInt(digits);
  if (value % scale !== 0n) {
    return { error: "This field counts in steps of {k}: type a multiple of {k}", k };
  }
  const most = maxOf(widthOf(ed, len)) * scale;
  return value > most
    ? { error: "Too large for this field: {max} at most", max: String(most) }
    : value / scale;
}

/** Writes a typed number; the other bits of the field's bytes stay. */
export function writeNumber(
  frame: Uint8Array,
  ed: NumberEdit,
  at: number,
  len: number,
  text: string,
): EditResult {
  const value = numberOf(ed, len, text);
  if (typeof value !== "bigint") {
    return value;
  }
  const { le, shift = 0 } = ed;
  const own = maxOf(widthOf(ed, len)) << BigInt(shift);
  const data = frame.slice();
  writeWord(data, at, len, (readWord(frame, at, len, le) & ~own) | (value << BigInt(shift)), le);
  return { data };
}
