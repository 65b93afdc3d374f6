/**
 * The three hardware filters: by packet type, by header field, by pattern. Each has a copy saved
 * for the unit's next boot, which firmware before 0.2.5.5 cannot tell.
 */

import { flag, padded } from "./convert.ts";
import { api } from "./library.ts";
import { blank } from "./records.ts";

export interface FieldFilter {
  enabled: boolean;
  /** The unit's own record of 64 bytes. */
  rec: Buffer;
}

export interface DpiFilter {
  /** The pattern, 32 bytes. */
  data: Buffer;
  /** One bit per byte of the pattern. */
  mask: number;
  enabled: boolean;
}

const FIELD_RECORD_LENGTH = 64;
const PATTERN_LENGTH = 32;

/** One bit per packet type; all ones lets everything through. */
export function typeFilterGet(id: number): bigint | null {
  return readTypeMask(id, "ptfMaskGet");
}

export function typeFilterSet(id: number, mask: number | bigint): boolean {
  // BigInt widens a plain number, so callers may pass either kind, but it throws on a fraction
  // such as 1.5 instead of answering false.
  return api()?.ptfMaskSet(id, BigInt(mask)) === 0;
}

export function typeFilterSave(id: number): boolean {
  return api()?.ptfSave(id) === 0;
}

export function savedTypeFilterGet(id: number): bigint | null {
  return readTypeMask(id, "ptfMaskGetSaved");
}

/**
 * Serves the current and the saved mask, which differ only in the function called. The library
 * writes its answer into the one-element array. With no library the code is undefined, not 0, so
 * that case gives null just as a failure code does. A mask of 0 is a valid answer and comes back
 * as 0n, so compare with null instead of testing for truth.
 */
function readTypeMask(id: number, key: "ptfMaskGet" | "ptfMaskGetSaved"): bigint | null {
  const mask: [number | bigint] = [0];
  return api()?.[key](id, mask) === 0 ? BigInt(mask[0]) : null;
}

export function fieldFilterGet(id: number): FieldFilter | null {
  return readFieldFilter(id, "pfRecGet");
}

export function fieldFilterSet(id: number, rec: Uint8Array | null, enabled: boolean): boolean {
  // The record goes out as 64 bytes whatever is given: 10 bytes are followed by 54 zeros, bytes
  // beyond the 64th are dropped, and null sends zeros alone.
  const record = padded(rec, FIELD_RECORD_LENGTH);
  return api()?.pfRecSet(id, record, record.length, flag(enabled)) === 0;
}

export function fieldFilterSave(id: number): boolean {
  return api()?.pfSave(id) === 0;
}

export function savedFieldFilterGet(id: number): FieldFilter | null {
  return readFieldFilter(id, "pfRecGetSaved");
}

function readFieldFilter(id: number, key: "pfRecGet" | "pfRecGetSaved"): FieldFilter | null {
  const rec = Buffer.alloc(FIELD_RECORD_LENGTH);
  const enabled: [number] = [0];
  const code = api()?.[key](id, rec, rec.length, enabled);
  return code === 0 ? { enabled: enabled[0] === 1, rec } : null;
}

export function dpiGet(id: number): DpiFilter | null {
  return readPattern(id, "dpiGet");
}

export function dpiSet(
  id: number,
  pattern: Uint8Array | null,
  mask: number,
  enabled: boolean,
): boolean {
  // The pattern is filled up or cut to 32 bytes. A mask built with bit operators can be negative:
  // `1 << 31` is -2147483648, which `>>> 0` turns into 2147483648, the same bits read as unsigned.
  const filter = {
    Enabled: flag(enabled),
    Data: [...padded(pattern, PATTERN_LENGTH)],
    Mask: mask >>> 0,
  };
  return api()?.dpiSet(id, filter) === 0;
}

export function dpiSave(id: number): boolean {
  return api()?.dpiSave(id) === 0;
}

export function savedDpiGet(id: number): DpiFilter | null {
  return readPattern(id, "dpiGetSaved");
}

function readPattern(id: number, key: "dpiGet" | "dpiGetSaved"): DpiFilter | null {
  const filter = blank<"KelvaneApiDpiFilter">();
  if (api()?.[key](id, filter) !== 0) {
    return null;
  }
  return { data: Buffer.from(filter.Data), mask: filter.Mask, enabled: filter.Enabled === 1 };
}
