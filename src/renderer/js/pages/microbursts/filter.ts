/** The filter over the senders: words, and conditions such as "flat>1ms". */

import { DECIMAL } from "../../locale.ts";
import type { Metrics } from "./figures.ts";

type Field = "flat" | "bytes" | "load";

export interface Predicate {
  readonly field: Field;
  readonly more: boolean;
  readonly value: number;
}

/** The first ending that fits counts; flat times are in µs. */
const ENDINGS: Record<Field, readonly (readonly [ending: string, factor: number])[]> = {
  flat: [
    ["ns", 1e-3],
    ["us", 1],
    // the micro sign of keyboards and of this page, and the Greek letter that looks like it
    ["\u00b5s", 1],
    ["\u03bcs", 1],
    ["ms", 1e3],
    ["s", 1e6],
  ],
  bytes: [
    ["k", 1e3],
    ["m", 1e6],
    ["g", 1e9],
  ],
  load: [["%", 1]],
};

const PREDICATE = /^(flat|bytes|load)([<>])(.+)$/;

/** Null for a piece that is a word. */
export function parsePred(piece: string): Predicate | null {
  const [, name, sign, text] = PREDICATE.exec(piece.toLowerCase()) ?? [];
  if (!name || !text) return null;
  const field = name as Field;
  const amount = field === "bytes" ? text.replace(/b$/, "") : text;
  const [ending, factor] = ENDINGS[field].find(([end]) => amount.endsWith(end)) ?? ["", 1];
  const figure = amount.slice(0, amount.length - ending.length).replace(DECIMAL, ".");
  const value = Number.parseFloat(figure) * factor;
  return Number.isFinite(value) ? { field, more: sign === ">", value } : null;
}

export const predsMatch = (predicates: readonly Predicate[], metrics: Metrics): boolean =>
  predicates.every(({ field, more, value }) =>
    more ? metrics[field] > value : metrics[field] < value,
  );

export interface SenderFilter {
  /** The whole of it, when it may be part of a second's time. */
  readonly time: string | null;
  /** In lower case. */
  readonly words: readonly string[];
  readonly predicates: readonly Predicate[];
}

export function parseFilter(typed: string): SenderFilter {
  const text = typed.trim().toLowerCase();
  const pieces = text.split(/\s+/).filter(Boolean);
  const parsed = pieces.map(parsePred);
  return {
    time: /^[\d/: ]+$/.test(text) ? text : null,
    words: pieces.filter((_, place) => !parsed[place]),
    predicates: parsed.filter((predicate) => predicate !== null),
  };
}
