/*
 * Checks the layers made from cannelloni packets on UDP port 20000, and that adding bytes to a CAN
 * frame's data corrects the lengths around it.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";

const frame = (text: string) => udp(20000, fromHex(text));

describe("cannelloni", () => {
  it("shows classic, extended, FD and remote frames", () => {
    const layers = dissect(
      frame(`02 00 07 0004 00000123 02 1122 80001234 08 0102030405060708
             00000124 8c 01 0102030405060708090a0b0c 40000125 04`),
    );
    // The first three layers are Ethernet, IP and UDP.
    expect(layers.slice(3).map(({ name }) => name)).toEqual([
      "cannelloni, 4 CAN frames",
      "Controller Area Network, ID: 0x123, Length: 2",
      "Controller Area Network, ID: 0x00001234, Length: 8",
      "Controller Area Network, ID: 0x124, Length: 12",
      "Controller Area Network, ID: 0x125, Length: 4",
    ]);
    // In 8c the top bit marks an FD frame and the rest is the length, 12. The flags byte follows
    // before the data.
    expect(valueAt(layers, "/can#3/flags")).toBe("0x01");
    expect(valueAt(layers, "/can#3/payload")).toBe("0102030405060708090a0b0c");
    // A remote frame asks for four bytes and carries none.
    expect(nodeAt(layers, "/can#4/payload")).toMatchObject({ value: "(empty)", ed: undefined });
    expect(nodeAt(layers, "/can#4/len")?.lenOf).toBeUndefined();
  });

  it.each([
    ["02 1122", "5"],
    ["00", "3"],
    ["82 01 1122", "5"],
  ])("counts three more bytes of data behind %s", (text, length) => {
    const sent = frame(`02 00 07 0001 00000123 ${text}`);
    const layers = append(sent, "/can/payload", "abc");
    // The third row has 82 as its length byte, so the FD bit must not be counted in: 2 and 3 make
    // 5.
    expect(valueAt(layers, "/can/len")).toBe(length);
    const lengthOf = (nodes = layers) => Number(valueAt(nodes, "/udp/len"));
    // The UDP length has to grow by the same three bytes.
    expect(lengthOf() - lengthOf(dissect(sent))).toBe(3);
    expect(keysOf(layers)).toBe("eth ip udp cannelloni can");
  });
});
