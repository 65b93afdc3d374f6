/**
 * Byte buffers between the application process and the device host. Their channel carries plain
 * data only, so a buffer crosses as a record whose one field holds its bytes in base64.
 */

const FIELD = "__b64";

/** The value with every byte buffer in it, at any depth, spelt out. */
export function ser(value: unknown): unknown {
  if (value instanceof Uint8Array) {
    const bytes = Buffer.from(value.buffer, value.byteOffset, value.byteLength);
    return { [FIELD]: bytes.toString("base64") };
  }
  return mapEach(value, ser);
}

/** The value with every spelt-out buffer in it turned back into bytes. */
export function deser(value: unknown): unknown {
  const text = bufferText(value);
  return text === null ? mapEach(value, deser) : Buffer.from(text, "base64");
}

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
