import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { ether, fromHex, join } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";

const CHASSIS = fromHex("0207 04 020000000001 0405 05");
const FRAME = ether(0x88cc, join(CHASSIS, "port", fromHex("0602 0078 0a03"), "tap", [0, 0, 9]));

describe("LLDP", () => {
  it("shows a TLV by what its value is, up to the end of the list", () => {
    const tlvs = dissect(FRAME)
      .at(-1)
      ?.children.map(({ name, value }) => `${name}: ${value}`);
    expect(tlvs).toEqual([
      "Chassis Id: 04020000000001",
      "Port Id: port",
      "Time To Live: 120 s",
      "System Name: tap",
      "End of LLDPDU: ",
      "Padding: 1 byte",
    ]);
  });

  it("keeps the type beside the length that follows an edit", () => {
    const longer = append(FRAME, "/lldp/tlv3/val", "x".repeat(300));
    expect(valueAt(longer, "/lldp/tlv3/len")).toBe("303");
    expect(valueAt(longer, "/lldp/tlv3/type")).toBe("System Name (5)");
    expect(() => append(FRAME, "/lldp/tlv3/val", "x".repeat(509))).toThrow("TLV Length");
  });
});
