/*
 * Checks two values of an NTP message that depend on more than their own bytes: a timestamp, whose
 * era follows from its highest bit, and the reference, whose form follows from the stratum.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, udp } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";

/**
 * 0x24 is leap 0, version 4, mode 4. The zero bytes put the reference at offset 12 and the
 * transmit timestamp at 40, which completes the 48 bytes.
 */
const message = (stratum: number, reference: string, transmitted: string) =>
  dissect(
    udp(
      123,
      join(
        [0x24, stratum],
        new Uint8Array(10),
        reference,
        new Uint8Array(24),
        fromHex(transmitted),
      ),
    ),
  );

describe("NTP", () => {
  it("shows a timestamp as a date", () => {
    expect(valueAt(message(2, "abcd", "00000000 00000000"), "/ntp/xmt")).toBe("0 (not set)");
    // The fraction 0x80000000 is half of 2 ** 32, so 500 ms.
    expect(valueAt(message(2, "abcd", "ed000000 80000000"), "/ntp/xmt")).toBe(
      "2025-12-31 20:03:12.500 UTC (0xed000000.80000000)",
    );
    // With the highest bit clear, this is one second after the count started anew.
    expect(valueAt(message(2, "abcd", "00000001 00000000"), "/ntp/xmt")).toBe(
      "2036-02-07 06:28:17.000 UTC (0x00000001.00000000)",
    );
  });

  // The zero byte in the second case makes the reference unprintable, so it is shown as a number;
  // at stratum 2 even letters are.
  it.each([
    [1, "PPSX", "PPSX"],
    [1, "GPS\0", "0x47505300"],
    [2, "PPSX", "0x50505358"],
  ])("shows the reference of stratum %i: %j", (stratum, reference, text) => {
    expect(valueAt(message(stratum, reference, "00".repeat(8)), "/ntp/refid")).toBe(text);
  });
});
