/** Addresses and byte patterns: as they are typed, and as a unit compares them. */

import { FIELD_FLAGS } from "../../../../core/shared/filters.ts";
import type {
  FieldFilterRecord,
  PatternFilterRecord,
} from "../../../../core/shared/unitrecords.ts";
import { b64, unb64 } from "../../base64.ts";
import { hexOf } from "../../dissect/bytes.ts";
import { parseMac as macBytes, parseIpv4, parseIpv6 } from "../../frameedit.ts";

export const MAC_LENGTH = 6;
export const IP_LENGTH = 16;
export const PATTERN_LENGTH = 16;

/** A byte whose zero was left out counts, too. The last one lies first in the unit. */
export function parseMac(text: string): number[] | null {
  const bytes = macBytes(text.replace(/\b[0-9a-f]\b/gi, "0$&"));
  return bytes && [...bytes].reverse();
}

export const macText = (mac: readonly number[]): string =>
  hexOf(Uint8Array.from(mac).reverse(), 0, MAC_LENGTH, ":");

export function parseIp(text: string, v6: boolean): number[] | null {
  const bytes = v6 ? parseIpv6(text.trim()) : parseIpv4(text.trim());
  if (!bytes) return null;
  return v6 ? swapped([...bytes]) : [...bytes.reverse(), ...new Array(IP_LENGTH - 4).fill(0)];
}

/** All eight groups are written out. */
export function ipText(ip: readonly number[], v6: boolean): string {
  if (!v6) return ip.slice(0, 4).reverse().join(".");
  const groups = ip.flatMap((low, at) => (at % 2 ? [] : [low | ((ip[at + 1] ?? 0) << 8)]));
  return groups.map((group) => group.toString(16)).join(":");
}

/** The groups of an IPv6 address stay in their order, but each has its low byte first. */
const swapped = (bytes: readonly number[]) => bytes.map((_, at) => bytes[at ^ 1] ?? 0);

/** Bytes of one or two digits, or longer runs of pairs. */
export function parsePattern(text: string): Uint8Array | null {
  const words = text.split(/[\s:-]+/).filter(Boolean);
  if (!words.every((word) => /^([0-9a-f]|([0-9a-f]{2})+)$/i.test(word))) return null;
  const bytes = words.flatMap((word) => word.match(/..?/g) ?? []);
  return Uint8Array.from(bytes, (digits) => Number.parseInt(digits, 16)).slice(0, PATTERN_LENGTH);
}

export const patternText = (bytes: Uint8Array): string => hexOf(bytes, 0, PATTERN_LENGTH, " ");

/** What is not compared is blank, whatever a unit still holds there. */
export function normField(filter: FieldFilterRecord): FieldFilterRecord {
  const { enabled, flags, mode } = filter;
  const ip = (bytes: readonly number[]) => bytes.slice(0, flags & FIELD_FLAGS.IPV6 ? IP_LENGTH : 4);
  const number = (flag: number, value: number) => (flags & flag ? value : 0);
  const address = (flag: number, bytes: readonly number[], length: number) =>
    Array.from({ length }, (_, at) => number(flag, bytes[at] ?? 0));
  return {
    enabled,
    flags,
    mode,
    dstMac: address(FIELD_FLAGS.DST_MAC, filter.dstMac, MAC_LENGTH),
    srcMac: address(FIELD_FLAGS.SRC_MAC, filter.srcMac, MAC_LENGTH),
    dstIp: address(FIELD_FLAGS.DST_IP, ip(filter.dstIp), IP_LENGTH),
    srcIp: address(FIELD_FLAGS.SRC_IP, ip(filter.srcIp), IP_LENGTH),
    dstPort: number(FIELD_FLAGS.DST_PORT, filter.dstPort),
    srcPort: number(FIELD_FLAGS.SRC_PORT, filter.srcPort),
    vlanId: number(FIELD_FLAGS.VLAN_ID, filter.vlanId),
  };
}

const DATA_LENGTH = 32;

export function dpiOf(pattern: Uint8Array, enabled: boolean): PatternFilterRecord {
  const data = new Uint8Array(DATA_LENGTH);
  data.set(pattern);
  return { data: b64(data), mask: 2 ** pattern.length - 1, enabled };
}

/** Zeros at the end are part of a pattern as far as the mask goes. */
export function patternOf({ data, mask }: PatternFilterRecord): Uint8Array {
  const length = Math.min(32 - Math.clz32(mask), PATTERN_LENGTH);
  return (unb64(data) ?? new Uint8Array()).slice(0, length);
}

/** What is not compared is blank here, too. */
export function normDpi({ data, mask, enabled }: PatternFilterRecord): PatternFilterRecord {
  const bytes = unb64(data) ?? new Uint8Array(DATA_LENGTH);
  return { data: b64(bytes.map((byte, at) => ((mask >>> at) & 1 ? byte : 0))), mask, enabled };
}
