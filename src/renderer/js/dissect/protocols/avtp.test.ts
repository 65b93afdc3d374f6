/*
 * Tests IEEE 1722 frames from hexadecimal text to dissected layers. The first group retypes CAN
 * payloads and checks that padding, DLC and both enclosing lengths follow, or that the edit is
 * refused with its reason. The second covers how the dissector walks messages and treats control
 * formats.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import type { FrameNode } from "../nodes.ts";
import { ether, fromHex, join } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { typed } from "../testing/retype.ts";

const avtp = (text: string) => ether(0x22f0, fromHex(text));

/** One CAN Brief message of eight bytes, then one without payload. */
const MESSAGES = avtp(
  "82 80 18 01 0102030405060708 0404 00 01 00000123 1122334455667788 0402 02 01 00000124",
);

describe("a CAN payload in IEEE 1722", () => {
  // Columns after the typed text: payload shown, DLC, padding bits, message length in quadlets,
  // and the AVTP data length. In the first row 3 bytes behind an 8-byte header need 1 byte of
  // padding, which makes 12 bytes or 3 quadlets; with the other message's 8 bytes the data length
  // is 20.
  it.each([
    ["/acf_can_brief/payload", "11-22 33", "112233", "3 (3 bytes)", "01", "3", "20"],
    ["/acf_can_brief/payload", "", "(empty)", "0 (0 bytes)", "00", "2", "16"],
    ["/acf_can_brief#2/payload", "0x11, 0x22", "1122", "2 (2 bytes)", "10", "3", "28"],
    ["/acf_can_brief#2/payload", "00".repeat(12), "00".repeat(12), "9 (12 bytes)", "00", "5", "36"],
  ])("%s typed as '%s'", (path, text, payload, dlc, pad, quadlets, dlen) => {
    const layers = typed(MESSAGES, path, text) as FrameNode[];
    const layer = path.slice(0, path.lastIndexOf("/"));
    expect(valueAt(layers, path)).toBe(payload);
    expect(valueAt(layers, `${layer}/dlc`)).toBe(dlc);
    // The two padding bits are the highest of the flags byte, so they open its picture.
    expect(nodeAt(layers, `${layer}/flags/pad`)?.mask?.slice(0, 2)).toBe(pad);
    expect(valueAt(layers, `${layer}/len`)).toBe(quadlets);
    expect(valueAt(layers, "/avtp/dlen")).toBe(dlen);
    // A frame that is too short to be sent was filled behind them.
    expect(keysOf(layers)).toMatch(/^eth avtp acf_can_brief acf_can_brief#2( data)?$/);
  });

  // The first message has no flags set and is classic CAN, limited to 8 bytes; the second has the
  // FD flag, so 12 bytes pass there but 10 do not.
  it.each([
    ["/acf_can_brief", "12 3", "Type the payload in hexadecimal, two digits a byte"],
    ["/acf_can_brief", "-25", "Type the payload in hexadecimal, two digits a byte"],
    ["/acf_can_brief", "0x-25", "Type the payload in hexadecimal, two digits a byte"],
    ["/acf_can_brief", "00".repeat(12), "A classic CAN payload is 8 bytes at most"],
    [
      "/acf_can_brief#2",
      "00".repeat(10),
      "A CAN FD payload is 0-8, 12, 16, 20, 24, 32, 48 or 64 bytes",
    ],
    ["/acf_can_brief#2", "00".repeat(65), "A CAN payload is 64 bytes at most"],
  ])("%s refuses '%s'", (layer, text, refusal) => {
    expect(typed(MESSAGES, `${layer}/payload`, text)).toBe(refusal);
    // The DLC has no bytes of its own and follows from the payload, so typing it is refused in
    // every case.
    expect(typed(MESSAGES, `${layer}/dlc`, "12")).toMatch(/^This field cannot be edited here/);
  });

  it("says when its length is none of CAN, and how it is marked", () => {
    // Flags 0xca mean 3 bytes of padding, an extended identifier and CAN FD. Five quadlets are 20
    // bytes; less the 8 of the header and the padding, 9 remain, a size without a DLC.
    const fd = avtp("82 80 14 01 0102030405060708 0405 ca 01 00012345 112233445566778899 000000");
    const layers = dissect(fd);
    expect(layers[2]?.name).toBe("ACF CAN Brief: ID 0x00012345, 9 bytes, CAN FD");
    expect(valueAt(layers, "/acf_can_brief/id")).toBe("0x00012345 (29-bit)");
    expect(valueAt(layers, "/acf_can_brief/dlc")).toBe("[not a CAN FD length: 9 bytes]");
  });
});

describe("IEEE 1722", () => {
  it("takes 32 messages apart, and none after one without a length", () => {
    // Each message is one quadlet of type 8, so the 33rd is left over as 4 bytes of padding.
    const layers = dissect(avtp(`82 80 84 01 0102030405060708 ${"1001 0000".repeat(33)}`));
    expect(layers.filter(({ key }) => key.startsWith("acf"))).toHaveLength(32);
    expect(layers.at(-1)).toMatchObject({ name: "Padding", len: 4 });
    // The first message has length zero, so the valid one behind it is not taken apart either.
    const ended = dissect(avtp("82 80 08 01 0102030405060708 1000 0000 1001 0000"));
    expect(keysOf(ended)).toBe("eth avtp data");
  });

  it("reads no stream header where a control message has none", () => {
    const keys = dissect(avtp(`fe 01 0810 ${"00".repeat(24)}`))[1]?.children.map(({ key }) => key);
    expect(keys).toEqual(["subtype", "sv", "ver", "stream", "data"]);
    // The data starts at 26, after 14 bytes of Ethernet, 4 of AVTP header and 8 of stream ID, and
    // its 12 bytes are the 0x00c of the header.
    const aecp = dissect(avtp(`fb 00 000c ${"00".repeat(20)}`));
    expect(nodeAt(aecp, "/avtp/data")).toMatchObject({ start: 26, len: 12 });
  });

  it("hands discovery on without a layer of its own", () => {
    // The zeros give the discovery fields bytes to be read from; the layer behind Ethernet must
    // then have a key other than "avtp".
    expect(dissect(join(avtp("fa 02 f838"), new Uint8Array(64)))[1]?.key).not.toBe("avtp");
  });
});
