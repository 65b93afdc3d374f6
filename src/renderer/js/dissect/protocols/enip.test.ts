/*
 * Runs whole frames through the dissector to check how EtherNet/IP shows its sender context, an
 * unknown command and a long list of I/O items.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, tcp, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";

describe("EtherNet/IP", () => {
  it("shows a context as text when it is one, at its fixed size", () => {
    const contextOf = (context: string) =>
      nodeAt(
        dissect(tcp(44818, join(fromHex("9900 0000 00000000 00000000"), context, [0, 0, 0, 0]))),
        "/enip/ctx",
      );
    expect(contextOf("request1")).toMatchObject({ value: "request1", ed: { fixed: true } });
    // Eight NUL bytes are not printable, so the same field falls back to raw bytes.
    expect(contextOf("\0".repeat(8))).toMatchObject({ value: "00".repeat(8), ed: { t: "bytes" } });
  });

  it("names an unknown command by its number", () => {
    const layers = dissect(tcp(44818, join(fromHex("9900"), new Uint8Array(22))));
    expect(layers[3]?.name).toBe("EtherNet/IP (Industrial Protocol), 0x0099");
    expect(valueAt(layers, "/enip/cmd")).toBe("unknown (0x0099)");
  });

  // The count says 20, but only 8 items become nodes. Of the 2 + 20 * 4 = 82 bytes, 2 + 8 * 4 = 34
  // are used, which leaves 48 as data.
  it("takes eight items of a datagram apart", () => {
    const layers = dissect(udp(2222, fromHex(`1400 ${"0000 0000".repeat(20)}`)));
    expect(layers[3]?.children).toHaveLength(1 + 8 + 1);
    expect(layers[3]?.children.at(-1)).toMatchObject({ key: "data", len: 48 });
  });
});
