/*
 * Sends segments to TCP port 2404 through the whole dissector, so the IEC 104 layers come behind
 * Ethernet, IP and TCP.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, tcp } from "../testing/frames.ts";
import { keysOf, valueAt } from "../testing/look.ts";

const iec104 = (text: string) => dissect(tcp(2404, fromHex(text)));

describe("IEC 104", () => {
  it("counts in steps of two, and names an interrogation", () => {
    // The field keeps the raw word, 2 for 0200, while the title halves it to Tx 1.
    const layers = iec104("68 0e 0200 0400 64 01 06 00 0100 000000 14");
    expect(layers.slice(3).map(({ name }) => name)).toEqual([
      "IEC 60870-5-104 APCI, I (Tx 1, Rx 2)",
      "IEC 60870-5-101/104 ASDU, C_IC_NA_1",
    ]);
    expect(valueAt(layers, "/iec104/tx")).toBe("2");
    expect(valueAt(layers, "/iec104_asdu/cot")).toBe("act (6)");
    expect(valueAt(layers, "/iec104_asdu/qoi")).toBe("20 (station interrogation)");
  });

  it("takes eight units of a segment apart", () => {
    // Nine units of 6 bytes: the ninth is over the limit and stays data.
    const layers = iec104("680443000000".repeat(9));
    expect(layers.at(-2)?.key).toBe("iec104#8");
    expect(layers.at(-1)).toMatchObject({ key: "data", len: 6 });
  });

  it("reads no object address in the unit that follows", () => {
    // Length 10 ends the first unit after 12 bytes, right behind its ASDU header, so the 68 04 43
    // that comes next is no object address.
    const layers = iec104("68 0a 0000 0000 64 00 06 00 0100 6804 43000000");
    expect(keysOf(layers)).toBe("eth ip tcp iec104 iec104_asdu iec104#2");
    expect(valueAt(layers, "/iec104_asdu/ioa")).toBeUndefined();
  });
});
