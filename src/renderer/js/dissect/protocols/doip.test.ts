/*
 * Checks the DoIP layer on a sample frame that has a VIN and entity ID, then the UDS layer on
 * diagnostic messages given as hex.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { nodeAt, valueAt } from "../testing/look.ts";
import { diagnostic, samples } from "../testing/samples/doip.ts";

describe("DoIP", () => {
  it("has a VIN of a fixed size and IDs typed as addresses", () => {
    const layers = dissect(samples.samples[0]?.frame as Uint8Array);
    // The VIN fills exactly 17 bytes and the fields after it stand at fixed distances, hence text
    // of a fixed size.
    expect(nodeAt(layers, "/doip/vin")).toMatchObject({ len: 17, ed: { t: "text", fixed: true } });
    expect(nodeAt(layers, "/doip/eid")).toMatchObject({
      value: "02:00:00:00:00:01",
      ed: { t: "mac" },
    });
  });

  // Each row gives the UDS bytes, the expected title, and one field with its value. 10 83 comes
  // twice because its second byte holds two fields: the top bit is set, and the rest, 0x03, is the
  // session. 85 stands for a service without a name.
  it.each([
    ["22 f190", "Read Data By Identifier", "did", "VIN (0xf190)"],
    ["62 f190 31", "Read Data By Identifier (reply)", "sid", "Read Data By Identifier (0x62)"],
    ["7f 22 31", "Negative Response", "sid", "Negative Response (0x7f)"],
    ["10 83", "Diagnostic Session Control", "spr", "Set"],
    ["10 83", "Diagnostic Session Control", "session", "Extended Diagnostic Session (3)"],
    ["85 02", "0x85", "sid", "unknown (0x85)"],
  ])("reads the diagnostic message %s: %s, %s", (text, title, key, value) => {
    const layers = dissect(diagnostic(text));
    expect(layers.at(-1)?.name).toBe(`Unified Diagnostic Services, ${title}`);
    expect(valueAt(layers, `/uds/${key}`)).toBe(value);
  });
});
