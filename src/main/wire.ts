/** Byte buffers between the application process and the device host. */

import { readBytes, spellBytes } from "../core/shared/bytesrecord.ts";

export const ser = (value: unknown): unknown =>
  spellBytes(value, ({ buffer, byteOffset, byteLength }) =>
    Buffer.from(buffer, byteOffset, byteLength).toString("base64"),
  );

export const deser = (value: unknown): unknown =>
  readBytes(value, (text) => Buffer.from(text, "base64"));
