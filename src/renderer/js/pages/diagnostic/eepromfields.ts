/** The bytes of a board's EEPROM in words. */

interface Field {
  /**
   * Also the text of the row's first cell.
   */
  readonly name: string;
  readonly offset: number;
  readonly length: number;
  /** Between its bytes. */
  readonly joint?: string;
}

/**
 * Offsets and lengths are in bytes. The map leaves gaps, such as 0x04 to 0x07, which show in the
 * dump alone.
 */
const EEPROM_MAP: readonly Field[] = [
  { name: "version", offset: 0x00, length: 4 },
  { name: "setup 0", offset: 0x08, length: 4 },
  { name: "capture features", offset: 0x0c, length: 4 },
  { name: "extended features", offset: 0x10, length: 4 },
  { name: "timing features", offset: 0x14, length: 4 },
  { name: "timing features 2", offset: 0x18, length: 4 },
  { name: "device type record", offset: 0x7c, length: 4 },
  { name: "MAC address (protected)", offset: 0xfa, length: 6, joint: ":" },
];
const TYPE_RECORD = 0x7c;
const LINE = 16;

const hex = (value: number, digits = 2) => value.toString(16).padStart(digits, "0");
const hexBytes = (bytes: Uint8Array, joint = " ") =>
  Array.from(bytes, (each) => hex(each)).join(joint);

/** The unit's type stands there twice, once with every bit the other way round. */
function identifier(bytes: Uint8Array): string {
  // The zeros stand in for bytes a short read lacks. The check bytes get no such default:
  // undefined equals no number, so a cut record does not hold.
  const [low = 0, high = 0, ...check] = bytes.subarray(TYPE_RECORD, TYPE_RECORD + 4);
  const type = low | (high << 8);
  // The mask is needed because ~ works on 32 bits. For 34 12 cb ed, ~0x34 gives 0xcb and ~0x12
  // gives 0xed, so the type is 0x1234.
  const holds = check[0] === (~low & 0xff) && check[1] === (~high & 0xff);
  // 00 00 ff ff passes the complement check, yet type 0 counts as no record, and so does 0xffff.
  return holds && type !== 0 && type !== 0xffff ? `0x${hex(type, 4)}` : "no valid record";
}

export type EepromLine = readonly [name: string, offset: string, value: string];

export const eepromLines = (bytes: Uint8Array): EepromLine[] =>
  EEPROM_MAP.flatMap(({ name, offset, length, joint }): EepromLine[] => {
    // Past the end of a short read subarray gives fewer bytes or none, and does not throw.
    const value = hexBytes(bytes.subarray(offset, offset + length), joint);
    const line = [name, `0x${hex(offset)}`, value] as const;
    return offset === TYPE_RECORD ? [line, ["  → identifier", "", identifier(bytes)]] : [line];
  });

export function eepromDump(bytes: Uint8Array): string {
  const lines: string[] = [];
  // The last line may be shorter than 16 bytes.
  for (let at = 0; at < bytes.length; at += LINE) {
    lines.push(`${hex(at)}  ${hexBytes(bytes.subarray(at, at + LINE))}`);
  }
  return lines.join("\n");
}
