/** NMEA 0183 sentences: `$`, fields parted by commas, `*` and a checksum. */

/** The sentence's fields, the first of which names it; null for a damaged line. */
export function fieldsOf(line: string): string[] | null {
  const end = line.lastIndexOf("*");
  if (!line.startsWith("$") || end < 0) return null;
  const body = line.slice(1, end);
  let sum = 0;
  for (let at = 0; at < body.length; at++) sum ^= body.charCodeAt(at);
  return Number.parseInt(line.slice(end + 1, end + 3), 16) === sum ? body.split(",") : null;
}

/** An empty field counts as 0; null for one that is missing or no number. */
export function count(field: string | undefined): number | null {
  const value = Number(field);
  return Number.isFinite(value) ? value : null;
}

/** Null for an empty field too. */
export const amount = (field: string | undefined) => (field ? count(field) : null);

/** Degrees of a field whose minutes follow `digits` digits of whole degrees. */
export function degrees(
  field: string | undefined,
  digits: number,
  negative: boolean,
): number | null {
  if (!field) return null;
  const value = Number(field.slice(0, digits)) + Number(field.slice(digits)) / 60;
  if (!Number.isFinite(value)) return null;
  return negative ? -value : value;
}
