import { letter } from "./args.ts";
import { labelOf, type Vocabulary, wordFor } from "./labels.ts";
import { fixed, num } from "./output.ts";

type Fields = object;

/** A record's fields as lines, one each, in the record's own order. */
export function render(vocabulary: Vocabulary, record: Fields, indent = "\t"): string[] {
  return Object.entries(record).flatMap(([field, value]: [string, unknown]) => {
    const heading = `${indent}${labelOf(vocabulary, field)} :`;
    const deeper = `${indent}\t`;
    if (isRecord(value)) return [heading, ...render(vocabulary, value, deeper)];
    // The one kind of list that holds records: port A's, then port B's.
    if (Array.isArray(value) && value.every(isRecord)) {
      const blocks = value.flatMap((entry, port) => [
        `${deeper}Port ${letter(port)} :`,
        ...render(vocabulary, entry, `${deeper}\t`),
      ]);
      return [heading, ...blocks];
    }
    return `${heading} ${wordFor(vocabulary, field, value) ?? show(value)}`;
  });
}

function isRecord(value: unknown): value is Fields {
  const plain = !Array.isArray(value) && !(value instanceof Uint8Array);
  return typeof value === "object" && value !== null && plain;
}

export function show(value: unknown): string {
  if (typeof value === "boolean") return value ? "yes" : "no";
  if (typeof value === "number") return Number.isInteger(value) ? num(value) : fixed(value, 3);
  if (value instanceof Uint8Array) return `${value.length} bytes`;
  return Array.isArray(value) ? value.join(", ") : String(value);
}
