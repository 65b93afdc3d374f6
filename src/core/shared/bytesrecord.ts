/**
 * How byte buffers cross a channel that carries plain data only: each as a record whose one field holds
 * its bytes in base64. Every end of such a channel brings its own way to write and read that text.
 */

const FIELD = "__b64";

/** The value with every byte buffer in it, at any depth, spelt out. */
export function spellBytes(value: unknown, write: (bytes: Uint8Array) => string): unknown {
  if (value instanceof Uint8Array) return { [FIELD]: write(value) };
  return mapEach(value, (part) => spellBytes(part, write));
}

/** The value with every spelt-out buffer in it turned back into bytes. */
export function readBytes(value: unknown, read: (text: string) => Uint8Array): unknown {
  const text = bufferText(value);
  return text === null ? mapEach(value, (part) => readBytes(part, read)) : read(text);
}

/** Whether it is worth looking for buffers in what the text says. */
export const mayHoldBytes = (json: string): boolean => json.includes(`"${FIELD}"`);

function bufferText(value: unknown): string | null {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return null;
  const fields = Object.entries(value);
  const [name, text] = fields[0] ?? [];
  return fields.length === 1 && name === FIELD && typeof text === "string" ? text : null;
}

function mapEach(value: unknown, change: (part: unknown) => unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(change);
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, change(part)]));
}
