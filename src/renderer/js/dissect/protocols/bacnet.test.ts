/*
 * Feeds hand-written BACnet/IP packets, wrapped in UDP to port 47808, through the whole dissector
 * and checks the resulting layers and fields. The cases cover tag decoding, where it stops, and
 * which BVLC functions lead on to an NPDU.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";

const bacnet = (text: string) => dissect(udp(47808, fromHex(text)));

/** A confirmed request of a service with its parameters. */
const request = (service: string, text: string) => {
  const apdu = `00 05 01 ${service} ${text}`;
  // Six bytes stand before the APDU: four of BVLC and two of NPDU. The first request below has 11
  // bytes of APDU, so its length is 17, written as 11 in hex.
  const length = 6 + fromHex(apdu).length;
  return bacnet(`81 0a 00${length.toString(16).padStart(2, "0")} 01 04 ${apdu}`);
};

describe("BACnet", () => {
  it("reads an object and a property", () => {
    const layers = request("0c", "0c00000001 1955");
    expect(valueAt(layers, "/bacapp/tag0")).toBe("analog-input, instance 1");
    expect(valueAt(layers, "/bacapp/tag1")).toBe("85 (present-value)");
    // The value alone is typed, not the tag before it.
    expect(nodeAt(layers, "/bacapp/tag1")).toMatchObject({ len: 2, ed: { shift: 0, width: 8 } });
  });

  it("takes no other service's parameters for an object", () => {
    // Skips the four nodes before the tags: type, sizes, invoke ID and service.
    const [tag] = request("05", "0912").at(-1)?.children.slice(4) ?? [];
    expect(tag).toMatchObject({ name: "Context tag 0", value: "18" });
  });

  it("ends the tags where something else stands, and after eight", () => {
    const restOf = (text: string) => request("0f", text).at(-1)?.children.at(-1);
    // 3e has size bits of 6, more than a value may have, so the tag and what follows stay raw.
    expect(restOf("1955 3e 4400000000 3f")).toMatchObject({ key: "data", len: 7 });
    // Tag number 15 announces an extended number, which ends the list too.
    expect(restOf("1955 fa 10 01 01")).toMatchObject({ key: "data", len: 4 });
    expect(restOf("1955".repeat(9))).toMatchObject({ key: "data", len: 2 });
  });

  it("carries an NPDU in four functions, behind the sender in a forwarded one", () => {
    const npdu = "01 00 10 08";
    for (const fn of ["09", "0a", "0b"]) {
      expect(keysOf(bacnet(`81 ${fn} 0008 ${npdu}`))).toBe("eth ip udp bvlc bacnet bacapp");
    }
    const forwarded = bacnet(`81 04 000e 0a010005 bac0 ${npdu}`);
    expect(keysOf(forwarded)).toBe("eth ip udp bvlc bacnet bacapp");
    expect(valueAt(forwarded, "/bvlc/fwdip")).toBe("10.1.0.5");
    // Function 0 carries a result code, not an NPDU.
    expect(keysOf(bacnet("81 00 0006 0000"))).toBe("eth ip udp bvlc data");
    // Control 0x80 marks a network message, so no APDU layer follows.
    expect(keysOf(bacnet("81 0b 0008 01 80 00 05"))).toBe("eth ip udp bvlc bacnet");
  });
});
