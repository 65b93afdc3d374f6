import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, tcp } from "../testing/frames.ts";

const pdu = (hex: string) =>
  dissect(tcp(502, fromHex(hex)))
    .at(-1)
    ?.children.map(({ name, value }) => `${name}: ${value}`);

describe("Modbus", () => {
  it.each([
    ["a write", "0001 0000 0006 11 05 00ac ff00", ["Address: 172", "Value: 65280"]],
    ["a list of registers", "0001 0000 0006 11 10 00010002", ["Data: 4 bytes"]],
    ["a response shorter than its request", "0001 0000 0004 11 01 01 05", ["Data: 2 bytes"]],
    ["a second message behind it", "0001 0000 0002 11 07 0002 0000 0002 11 07", []],
    ["a length that counts nothing", "0001 0000 0000 11 07 05", []],
  ])("%s", (_what, hex, fields) => {
    expect(pdu(hex)?.slice(1)).toEqual(fields);
  });

  it("names an exception by the function that failed", () => {
    expect(pdu("0001 0000 0003 11 83 02")).toEqual([
      "Function code: Read holding registers (exception) (131)",
      "Data: 1 byte",
    ]);
  });
});
