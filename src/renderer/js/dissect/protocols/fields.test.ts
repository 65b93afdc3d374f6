/*
 * Checks that the checksum fields give the right verdict on stored values, and that the CRC field
 * can compute the value to write.
 */
import { describe, expect, it } from "vitest";
import { internetChecksum } from "../../../../core/shared/frame/checksum.ts";
import { crcCcitt, crcModbus } from "../../../../core/shared/frame/crc16.ts";
import { fromHex, join } from "../testing/frames.ts";
import { crcField, inetSum } from "./fields.ts";

describe("checksum fields", () => {
  it("know the CRCs and write them in their own byte order", () => {
    // The nine digits are the customary check input for CRCs; the two zeros behind them are the
    // place of the stored CRC.
    const digits = join("123456789", [0, 0]);
    expect(crcModbus(digits, 0, 9)).toBe(0x4b37);
    expect(crcCcitt(digits, 0, 9)).toBe(0x29b1);
    const field = crcField("crc", "CRC", digits, 9, 0, 9, crcModbus, true);
    expect(field.value).toBe("0x0000 [incorrect, should be 0x4b37]");
    expect(field.fix).toMatchObject({ at: 9, size: 2, le: true });
    expect(field.fix?.compute(digits)).toBe(0x4b37);
  });

  it("count their own place as zero", () => {
    const frame = fromHex("11 64 0000 00000000");
    const sum = internetChecksum(frame, 0, 8);
    expect(inetSum(frame, 2, 0, 8).value).toBe(
      `0x0000 [incorrect, should be 0x${sum.toString(16)}]`,
    );
    // Once the sum is stored, high byte first, it only verifies if those two bytes are left out of
    // the calculation.
    frame.set([sum >> 8, sum & 255], 2);
    expect(inetSum(frame, 2, 0, 8).value).toBe(`0x${sum.toString(16)} [correct]`);
  });
});
