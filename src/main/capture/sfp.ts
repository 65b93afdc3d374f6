/** The EEPROM of SFP modules: page 0 is the identity (A0h), page 1 the diagnostics (A2h). */

import { padded } from "./convert.ts";
import { api } from "./library.ts";

const WRITABLE = ["unknown", "writable", "protected", "read-only"] as const;

/** Whether a module takes writes; "protected" by a password or a pin. */
export type SfpWritable = (typeof WRITABLE)[number];

const PASSWORD_LENGTH = 4;

export function sfpEepromRead(
  id: number,
  port: number,
  page: number,
  offset: number,
  length: number,
): Buffer | null {
  const data = Buffer.alloc(length);
  const code = api()?.sfpEepromRead(id, port >>> 0, page >>> 0, offset >>> 0, data, length);
  return code === 0 ? data : null;
}

export function sfpEepromWrite(
  id: number,
  port: number,
  page: number,
  offset: number,
  bytes: Uint8Array,
): boolean {
  if (bytes.length === 0) {
    return false;
  }
  const data = Buffer.from(bytes);
  return api()?.sfpEepromWrite(id, port >>> 0, page >>> 0, offset >>> 0, data, data.length) === 0;
}

export function sfpEepromProbe(id: number, port: number): SfpWritable | null {
  const answer: [number] = [0];
  if (api()?.sfpProbe?.(id, port >>> 0, answer) !== 0) {
    return null;
  }
  return WRITABLE[answer[0]] ?? "unknown";
}

/** Unlocks a protected module; a short password is filled up with zeros. */
export function sfpEepromPassword(id: number, port: number, password: Uint8Array): boolean {
  return api()?.sfpPassword?.(id, port >>> 0, padded(password, PASSWORD_LENGTH)) === 0;
}
