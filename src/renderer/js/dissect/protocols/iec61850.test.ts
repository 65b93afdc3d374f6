/*
 * Checks both IEC 61850 dissectors on sample frames: how values read, how lengths follow an edit
 * and where padding starts.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { join } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";
import { samples } from "../testing/samples/iec61850.ts";

const [GOOSE, SAMPLED] = samples.samples.map(({ frame }) => frame) as [Uint8Array, Uint8Array];

describe("IEC 61850", () => {
  it("shows counters unsigned, times as dates and samples signed", () => {
    const goose = dissect(GOOSE);
    expect(valueAt(goose, "/goose/b0/b0.4")).toBe("2024-10-04T14:47:28.500Z (quality 0x0a)");
    expect(valueAt(goose, "/goose/b0/b0.5")).toBe("241");
    expect(valueAt(goose, "/goose/b0/b0.11/b0.11.1")).toBe("-2");
    expect(valueAt(dissect(SAMPLED), "/sv/b0/b0.1/b0.1.0/b0.1.0.4")).toBe("-256, 256");
  });

  it("makes every length follow a longer name, as far as each can", () => {
    const longer = append(GOOSE, "/goose/b0/b0.3", "abc");
    expect(valueAt(longer, "/goose/b0/b0.3")).toBe("gcb1abc");
    expect(valueAt(longer, "/goose/b0")).toBe("90 bytes");
    // The 14 bytes taken off are the Ethernet header; the message's length counts the rest, now 3
    // letters longer.
    expect(valueAt(longer, "/goose/len")).toBe(String(GOOSE.length - 14 + 3));
    // From 87 bytes the PDU would grow to 147, more than the 127 that a BER length of one byte can
    // hold, so the edit throws and names the element.
    expect(() => append(GOOSE, "/goose/b0/b0.3", "x".repeat(60))).toThrow("goosePdu");
  });

  it("leaves the frame's padding out of the message", () => {
    // The two bytes joined on must form their own layer and leave the message's size as it was.
    const layers = dissect(join(GOOSE, [0, 0]));
    expect(layers.slice(-2).map(({ len }) => len)).toEqual([GOOSE.length - 14, 2]);
  });
});
