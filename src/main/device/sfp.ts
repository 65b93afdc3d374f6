import type { SfpDom, SfpModule } from "../../core/shared/unitrecords.ts";
import { insisting } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { Device } from "./device.ts";

/** The pages of a module's EEPROM: A0h says what it is, A2h how it fares. */
const PAGE_IDENTITY = 0;
const PAGE_DIAGNOSTICS = 1;

const IDENTITY_LENGTH = 128;
const IDENTITY_NEEDED = 96;
const DOM_OFFSET = 96;
const DOM_LENGTH = 10;

const MONITORING = 92;
/** The module gives raw values, and beside them what they are to be corrected by. */
const CALIBRATED_BY_READER = 0x10;
const CALIBRATION_OFFSET = 56;
const CALIBRATION_LENGTH = 36;

export function sfpRead(
  device: Device,
  port: number,
  page: number,
  offset: number,
  len: number,
): Uint8Array | null {
  return capture.sfpEepromRead(device.id, port, page, offset, len);
}

export function sfpWrite(
  device: Device,
  port: number,
  page: number,
  offset: number,
  data: Uint8Array,
): boolean {
  return capture.sfpEepromWrite(device.id, port, page, offset, data);
}

/** One refused read makes no cage empty. */
const told = insisting(sfpRead);

export function sfpModule(device: Device, port: number): SfpModule | null {
  const page = told(device, port, PAGE_IDENTITY, 0, IDENTITY_LENGTH);
  return page && decodeModule(page);
}

export function sfpDom(device: Device, port: number): SfpDom | null {
  const fields = told(device, port, PAGE_DIAGNOSTICS, DOM_OFFSET, DOM_LENGTH);
  if (!fields || isEmptyCage(fields)) return null;
  const monitoring = told(device, port, PAGE_IDENTITY, MONITORING, 1);
  if (!monitoring) return null;
  if (((monitoring[0] ?? 0) & CALIBRATED_BY_READER) === 0) return decodeDiagnostics(fields);
  const calibration = told(device, port, PAGE_DIAGNOSTICS, CALIBRATION_OFFSET, CALIBRATION_LENGTH);
  // Raw values would look like measured ones.
  return calibration && !isEmptyCage(calibration) ? decodeDiagnostics(fields, calibration) : null;
}

/** Decodes page A0h as SFF-8472 lays it out. */
export function decodeModule(page: Uint8Array): SfpModule | null {
  if (page.length < IDENTITY_NEEDED) return null;
  const bytes = Buffer.from(page);
  const checked = (from: number, to: number) => bytes[to] === checksum(bytes, from, to);
  return {
    present: !isEmptyCage(page),
    identifier: bytes.readUInt8(0),
    connector: bytes.readUInt8(2),
    vendor: text(bytes, 20, 36),
    partNumber: text(bytes, 40, 56),
    revision: text(bytes, 56, 60),
    serial: text(bytes, 68, 84),
    dateCode: text(bytes, 84, 92),
    wavelength: bytes.readUInt16BE(60),
    nominalRateMbps: bytes.readUInt8(12) * 100,
    diagnostics: (bytes.readUInt8(92) & 0x40) !== 0,
    ccBaseOk: checked(0, 63),
    ccExtOk: checked(64, 95),
    raw: bytes.toString("base64"),
  };
}

/** The sum that page A0h keeps behind the bytes it covers. */
export function checksum(page: Uint8Array, from: number, to: number): number {
  return page.subarray(from, to).reduce((sum, byte) => sum + byte, 0) & 0xff;
}

interface LiveValues {
  readonly temperature: number;
  readonly supply: number;
  readonly bias: number;
  readonly sent: number;
  readonly received: number;
}

/**
 * Decodes the ten bytes of live values in page A2h; null for an empty cage. They are raw where the
 * module leaves their calibration to its reader.
 */
export function decodeDiagnostics(fields: Uint8Array, calibration?: Uint8Array): SfpDom | null {
  // An empty cage would otherwise decode to a plausible power.
  if (fields.length < DOM_LENGTH || isEmptyCage(fields)) return null;
  const bytes = Buffer.from(fields);
  const read: LiveValues = {
    temperature: bytes.readInt16BE(0),
    supply: bytes.readUInt16BE(2),
    bias: bytes.readUInt16BE(4),
    sent: bytes.readUInt16BE(6),
    received: bytes.readUInt16BE(8),
  };
  const live = calibration ? calibrated(read, Buffer.from(calibration)) : read;
  const txuW = live.sent * 0.1;
  const rxuW = live.received * 0.1;
  return {
    tempC: round(live.temperature / 256, 1),
    vccV: round(live.supply * 0.0001, 3),
    biasmA: round(live.bias * 0.002, 2),
    txuW: round(txuW, 1),
    txdBm: decibels(txuW),
    rxuW: round(rxuW, 1),
    rxdBm: decibels(rxuW),
  };
}

/** By a slope and an offset for each value, and by a polynomial of degree 4 for the received power. */
function calibrated(raw: LiveValues, calibration: Buffer): LiveValues {
  const line = (value: number, at: number) =>
    (value * calibration.readUInt16BE(at)) / 256 + calibration.readInt16BE(at + 2);
  const received = [0, 4, 8, 12, 16].reduce(
    (sum, at) => sum * raw.received + calibration.readFloatBE(at),
    0,
  );
  return {
    temperature: line(raw.temperature, 28),
    supply: line(raw.supply, 32),
    // Without light or current, an offset can lead below nothing.
    bias: Math.max(0, line(raw.bias, 20)),
    sent: Math.max(0, line(raw.sent, 24)),
    received: Math.max(0, received),
  };
}

/** An empty cage reads 0x00 or 0xFF; 0xEE fills a read that nothing answered. */
export function isEmptyCage(bytes: Uint8Array): boolean {
  return bytes.every((byte) => byte === 0x00 || byte === 0xff || byte === 0xee);
}

function text(bytes: Buffer, from: number, to: number): string {
  return bytes
    .toString("latin1", from, to)
    .replace(/[^ -~]/g, ".")
    .replace(/^ +| +$/g, "");
}

function decibels(microwatts: number): number | null {
  return microwatts === 0 ? null : round(10 * Math.log10(microwatts / 1000), 2);
}

function round(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding 0 turns a negative zero into a plain one.
  return Math.round(value * scale) / scale + 0;
}
