/*
 * Wraps DNP3 frames in TCP segments of port 20000, one spelled out in hex and the others made by
 * dnp3Frame, and checks the layers that dissect returns. Some cases pick a layer by position:
 * index 3 is the link layer and index 5 the application layer, behind eth, ip, tcp and dnp3_tr.
 * Two cases edit or cut a finished frame to see how its CRCs are repaired or reported.
 */
import { describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../../dissect.ts";
import { fromHex, join, tcp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { dnp3Frame } from "../testing/samples/dnp3.ts";

describe("DNP3", () => {
  it("judges the CRC by its least significant byte first", () => {
    const crcOf = (crc: string) =>
      valueAt(dissect(tcp(20000, fromHex(`0564 05 c0 0100 0004 ${crc}`))), "/dnp3/crc");
    expect(crcOf("e921")).toBe("0x21e9 [correct]");
    expect(crcOf("21e9")).toBe("0xe921 [incorrect, should be 0x21e9]");
  });

  it("holds the most user data in sixteen blocks, each with its CRC", () => {
    // A length byte of 255 less the 5 header bytes that it counts leaves 250: fifteen blocks of 16
    // and a last one of 10, which is 12 long with its CRC.
    const user = new Uint8Array(250).fill(0xc1);
    const frame = tcp(20000, dnp3Frame(0xc4, user));
    const link = dissect(frame)[3];
    expect(link?.children.at(-1)).toMatchObject({ key: "blk15", value: "10 bytes", len: 12 });

    const edited = frame.slice();
    edited[300] = 0;
    const layers = dissect(fixChecksums(edited));
    const sums = layers.flatMap(({ children }) =>
      children.flatMap((each) => [each, ...each.children]),
    );
    // Sixteen block CRCs and the one of the link header make 17; the other two sites lie in the
    // layers below DNP3.
    expect(sums.filter(({ fix }) => fix)).toHaveLength(19);
    expect(sums.filter(({ fix, value }) => fix && !value?.endsWith("[correct]"))).toEqual([]);
  });

  it("gives no site to a CRC of which the frame has only a part", () => {
    const whole = dnp3Frame(0xc4, fromHex("c1 c2 01 3c0206"));
    // The block has 6 bytes of data and 2 of CRC, so the cuts leave half a CRC, no CRC, and 3
    // bytes of data.
    for (const cut of [1, 2, 5]) {
      const layers = dissect(tcp(20000, whole.subarray(0, whole.length - cut)));
      expect(nodeAt(layers, "/dnp3/blk0/crc")?.fix).toBeUndefined();
    }
  });

  it("names the codes of the secondary station by their own table", () => {
    const codeOf = (control: number) =>
      valueAt(dissect(tcp(20000, dnp3Frame(control, []))), "/dnp3/ctl/lfc");
    // Bit 0x40 picks the table, so code 0 has one name in 0x40 and another in 0x00.
    expect([0x40, 0x00, 0x0b, 0x0f, 0x49].map(codeOf)).toEqual([
      "RESET_LINK_STATES (0)",
      "ACK (0)",
      "LINK_STATUS (11)",
      "NOT_SUPPORTED (15)",
      "REQUEST_LINK_STATUS (9)",
    ]);
  });

  it("reads objects up to the first that something follows", () => {
    // Qualifier 00 of the second object means that something follows it, so 0005 and the header
    // behind it both end up in data.
    const user = fromHex("c1 c2 01 3c0206 1e0100 0005 3c0306");
    const application = dissect(tcp(20000, dnp3Frame(0xc4, user)))[5];
    expect(application?.children.map(({ key }) => key)).toEqual([
      "actl",
      "fc",
      "obj0",
      "obj1",
      "data",
    ]);
  });

  it("passes the indications of every kind of answer", () => {
    for (const code of ["81", "82", "83"]) {
      const application = dissect(tcp(20000, dnp3Frame(0x44, fromHex(`c1 c2 ${code} 9000`))))[5];
      expect(application?.children.at(-1)).toMatchObject({ key: "iin", value: "0x9000" });
    }
  });

  it("finds no message header where a message only goes on", () => {
    // 0x82 has the final bit set and the first bit clear. The extra byte 1 stands behind the block
    // and becomes the last layer.
    const layers = dissect(tcp(20000, join(dnp3Frame(0xc4, fromHex("82 0102030405")), [1])));
    expect(keysOf(layers)).toBe("eth ip tcp dnp3 dnp3_tr data");
  });
});
