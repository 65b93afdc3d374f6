/*
 * Checks the SOME/IP dissector on service discovery: the text of entries and options, the two ways
 * an entry can end, and the limits on how many are shown. The first two tests share one sample
 * frame, the last builds its own.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";
import { samples } from "../testing/samples/someip.ts";

describe("SOME/IP service discovery", () => {
  const layers = dissect(samples.samples[2]?.frame as Uint8Array);

  it("shows what is offered, and where", () => {
    expect(nodeAt(layers, "/someipsd/e0")).toMatchObject({
      name: "Entry 0: OfferService",
      value: "Service 0x1234, Instance 0x0001, TTL 3",
    });
    expect(nodeAt(layers, "/someipsd/o0")).toMatchObject({
      name: "Option 0: IPv4 Endpoint",
      value: "192.168.0.10:30501 (UDP)",
    });
  });

  it("ends a subscription in a counter and an eventgroup", () => {
    expect(valueAt(layers, "/someipsd/e1/counter")).toBe("5");
    expect(valueAt(layers, "/someipsd/e1/group")).toBe("0x0010");
    expect(valueAt(layers, "/someipsd/e1/minor")).toBeUndefined();
  });

  // Seventeen entries of 16 bytes make 272, the 0x110 in the frame, and seventeen options of 4
  // bytes make 68, or 0x44. The digit in the patterns keeps the length fields elen and olen out of
  // the count.
  it("keeps to the arrays and to sixteen of each", () => {
    const entries = "00".repeat(16 * 17);
    const options = "0001 01 00".repeat(17);
    const found = dissect(
      udp(
        30490,
        fromHex(`ffff 8100 00000168 0000 0001 01 01 02 00 c0 000000 00000110 ${entries}
                 00000044 ${options}`),
      ),
    ).at(-1)?.children;
    expect(found?.filter(({ key }) => /^e\d/.test(key))).toHaveLength(16);
    expect(found?.filter(({ key }) => /^o\d/.test(key))).toHaveLength(16);
  });
});
