import { FIELD_FLAGS, type PacketType, TYPE_BITS } from "../../core/shared/filters.ts";
import type { FieldFilterRecord, TypeSelection } from "../../core/shared/unitrecords.ts";
import type { Device } from "./device.ts";

const PACKET_TYPES = Object.keys(TYPE_BITS) as PacketType[];
/** Lets everything through. */
export const ALL_TYPES = 0xffff_ffff_ffff_ffffn;

/**
 * What the packed record holds; the enable travels beside it. Addresses lie least significant byte
 * first, those of IPv6 by groups of two bytes in their written order.
 */
export type FieldSettings = Omit<FieldFilterRecord, "enabled">;

/** Where the packed record holds what; numbers are little-endian. */
const FIELD = {
  DST_MAC: 0,
  SRC_MAC: 6,
  DST_IP: 12,
  SRC_IP: 28,
  DST_PORT: 44,
  SRC_PORT: 46,
  COMPARE: 48,
  MODE: 54,
  VLAN_ID: 56,
  VLAN_MASK: 58,
  FLAGS: 60,
  LENGTH: 64,
} as const;

const MAC_LENGTH = 6;
const IPV4_LENGTH = 4;
const IPV6_LENGTH = 16;
const PORT_LENGTH = 2;
/** One bit for each of the two bytes, as in the compare mask. */
const VLAN_BYTES = 0x0003;

export function selectionOf(mask: bigint): TypeSelection {
  const passes = (type: PacketType) => ((mask >> BigInt(TYPE_BITS[type])) & 1n) === 1n;
  return Object.fromEntries(PACKET_TYPES.map((type) => [type, passes(type)]));
}

/** Bits without a name stay set. */
export function maskOf(selection: TypeSelection): bigint {
  return PACKET_TYPES.filter((type) => !selection[type]).reduce(
    (mask, type) => mask & ~(1n << BigInt(TYPE_BITS[type])),
    ALL_TYPES,
  );
}

export function typeFilter(device: Device): TypeSelection | null {
  const mask = device.ctrl.typeFilterGet(device.id);
  return mask === null ? null : selectionOf(mask);
}

export function setTypeFilter(device: Device, selection: TypeSelection): boolean {
  return device.ctrl.typeFilterSet(device.id, maskOf(selection));
}

export function saveTypeFilter(device: Device): boolean {
  return device.ctrl.typeFilterSave(device.id);
}

/** The filter the unit applies at its next boot; null when its firmware cannot say. */
export function savedTypeFilter(device: Device): TypeSelection | null {
  const mask = device.ctrl.savedTypeFilterGet(device.id);
  return mask === null ? null : selectionOf(mask);
}

export function packFieldRec(settings: FieldSettings): Uint8Array {
  const rec = Buffer.alloc(FIELD.LENGTH);
  const { flags } = settings;
  const ipLength = flags & FIELD_FLAGS.IPV6 ? IPV6_LENGTH : IPV4_LENGTH;

  const compare = (flag: number, field: number, length: number) => {
    if (!(flags & flag)) return;
    for (let bit = field; bit < field + length; bit++) {
      const at = FIELD.COMPARE + (bit >> 3);
      rec.writeUInt8(rec.readUInt8(at) | (1 << (bit & 7)), at);
    }
  };
  const address = (bytes: number[] | undefined, field: number, length: number) =>
    rec.set((bytes ?? []).slice(0, length), field);

  address(settings.dstMac, FIELD.DST_MAC, MAC_LENGTH);
  address(settings.srcMac, FIELD.SRC_MAC, MAC_LENGTH);
  address(settings.dstIp, FIELD.DST_IP, IPV6_LENGTH);
  address(settings.srcIp, FIELD.SRC_IP, IPV6_LENGTH);
  rec.writeUInt16LE(settings.dstPort & 0xffff, FIELD.DST_PORT);
  rec.writeUInt16LE(settings.srcPort & 0xffff, FIELD.SRC_PORT);

  compare(FIELD_FLAGS.DST_MAC, FIELD.DST_MAC, MAC_LENGTH);
  compare(FIELD_FLAGS.SRC_MAC, FIELD.SRC_MAC, MAC_LENGTH);
  compare(FIELD_FLAGS.DST_IP, FIELD.DST_IP, ipLength);
  compare(FIELD_FLAGS.SRC_IP, FIELD.SRC_IP, ipLength);
  compare(FIELD_FLAGS.DST_PORT, FIELD.DST_PORT, PORT_LENGTH);
  compare(FIELD_FLAGS.SRC_PORT, FIELD.SRC_PORT, PORT_LENGTH);

  rec.writeUInt16LE(settings.mode & 0xffff, FIELD.MODE);
  rec.writeUInt16LE(settings.vlanId & 0xffff, FIELD.VLAN_ID);
  rec.writeUInt16LE(flags & FIELD_FLAGS.VLAN_ID ? VLAN_BYTES : 0, FIELD.VLAN_MASK);
  rec.writeUInt32LE(flags >>> 0, FIELD.FLAGS);
  return rec;
}

export function unpackFieldRec(packed: Uint8Array): FieldSettings {
  const rec = Buffer.from(packed);
  const address = (field: number, length: number) => [...rec.subarray(field, field + length)];
  return {
    dstMac: address(FIELD.DST_MAC, MAC_LENGTH),
    srcMac: address(FIELD.SRC_MAC, MAC_LENGTH),
    dstIp: address(FIELD.DST_IP, IPV6_LENGTH),
    srcIp: address(FIELD.SRC_IP, IPV6_LENGTH),
    dstPort: rec.readUInt16LE(FIELD.DST_PORT),
    srcPort: rec.readUInt16LE(FIELD.SRC_PORT),
    mode: rec.readUInt16LE(FIELD.MODE),
    vlanId: rec.readUInt16LE(FIELD.VLAN_ID),
    flags: rec.readUInt32LE(FIELD.FLAGS),
  };
}

export function fieldFilter(device: Device): FieldFilterRecord | null {
  const filter = device.ctrl.fieldFilterGet(device.id);
  return filter && { enabled: filter.enabled, ...unpackFieldRec(filter.rec) };
}

export function setFieldFilter(device: Device, settings: FieldFilterRecord): boolean {
  return device.ctrl.fieldFilterSet(device.id, packFieldRec(settings), settings.enabled);
}

export function saveFieldFilter(device: Device): boolean {
  return device.ctrl.fieldFilterSave(device.id);
}

export function savedFieldFilter(device: Device): FieldFilterRecord | null {
  const filter = device.ctrl.savedFieldFilterGet(device.id);
  return filter && { enabled: filter.enabled, ...unpackFieldRec(filter.rec) };
}

/** The byte-pattern filter: bit i of its mask compares byte i of its pattern. */
export function dpi(device: Device) {
  return device.ctrl.dpiGet(device.id);
}

export function setDpi(device: Device, data: Uint8Array, mask: number, enabled: boolean): boolean {
  return device.ctrl.dpiSet(device.id, data, mask, enabled);
}

export function saveDpi(device: Device): boolean {
  return device.ctrl.dpiSave(device.id);
}

export function savedDpi(device: Device) {
  return device.ctrl.savedDpiGet(device.id);
}
