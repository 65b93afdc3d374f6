import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, udp } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";

const HEADER = fromHex("40 01 0001");
const coap = (...options: Uint8Array[]) => dissect(udp(5683, join(HEADER, ...options))).at(-1);

describe("CoAP options", () => {
  it("are numbered by their steps from one to the next", () => {
    const names = coap(fromHex("b161 0162 4163"))
      ?.children.slice(4)
      .map(({ name }) => name);
    expect(names).toEqual([
      "Opt Name: #1: Uri-Path",
      "Opt Name: #2: Uri-Path",
      "Opt Name: #3: Uri-Query",
    ]);
  });

  it("end at one of the longer forms, and after sixteen", () => {
    expect(coap(fromHex("b161 0d00 ff"))?.children.at(-1)?.name).toBe("Options");
    const many = Array.from({ length: 20 }, () => fromHex("1161"));
    expect(coap(...many)?.children).toHaveLength(4 + 16);
  });

  it("grow up to what four bits can count", () => {
    const frame = udp(5683, join(HEADER, fromHex("b161")));
    expect(valueAt(append(frame, "/coap/opt0", "bc"), "/coap/opt0")).toBe("abc");
    expect(() => append(frame, "/coap/opt0", "x".repeat(12))).toThrow("cannot hold");
  });
});
