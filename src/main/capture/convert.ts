/** Conversions between the library's plain C values and ours, shared by the wrappers. */

import type { RecordOf } from "./records.ts";

export function flag(on: boolean): number {
  return on ? 1 : 0;
}

/** The first bytes given, filled up with zeros. */
export function padded(bytes: ArrayLike<number> | null | undefined, length: number): Buffer {
  const result = Buffer.alloc(length);
  result.set(Array.from(bytes ?? []).slice(0, length));
  return result;
}

export function versionText({ v }: RecordOf<"KelvaneApiSWVersion">): string {
  return v.join(".");
}

export function macText(mac: ArrayLike<number>): string {
  return Array.from(mac, (byte) => byte.toString(16).padStart(2, "0")).join(":");
}

/** An address from its 16-byte field, where an IPv4 address takes the last four bytes. */
export function ipText(ip: ArrayLike<number>, isIpv4: boolean): string {
  const bytes = Buffer.from(Array.from(ip));
  if (isIpv4) {
    return bytes.subarray(12, 16).join(".");
  }
  const groups = Array.from({ length: 8 }, (_, group) => bytes.readUInt16BE(2 * group));
  return groups.map((value) => value.toString(16)).join(":");
}
