/*
 * Checks protocols that keep some state or structure beyond a fixed header: QUIC, IPsec in UDP,
 * RADIUS attributes and Telnet. Frames are built from hex, dissected, and looked up by the path of
 * their keys. The cases dwell on lengths of varying size, on chains and streams that are cut, and
 * on edits that must change the lengths around them.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import type { FrameNode } from "../nodes.ts";
import { fromHex, join, tcp, udp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";

describe("QUIC", () => {
  it("passes a token and edits a number without the bits that tell its size", () => {
    // The top two bits of a number tell its size: 80000002 takes four bytes and is 2, 4040 takes
    // two and is 64. That leaves 14 bits for an edit of the latter.
    const initial = "c3 00000001 01 aa 00 80000002 bbbb 4040 cccc";
    const layers = dissect(udp(443, fromHex(initial)));
    expect(valueAt(layers, "/quic/ver")).toBe("0x00000001 (1)");
    expect(valueAt(layers, "/quic/toklen")).toBe("2");
    expect(valueAt(layers, "/quic/len")).toBe("64");
    expect(nodeAt(layers, "/quic/len")?.ed).toMatchObject({ width: 14 });
    expect(valueAt(layers, "/quic/data")).toBe("2 bytes");
  });

  it("reads no lengths in a list of versions", () => {
    // Version 0 marks a version negotiation, where a list of versions follows the two connection
    // IDs instead of a token.
    const versions = "c0 00000000 01 aa 01 bb 00000001 6b3343cf";
    const keys = dissect(udp(443, fromHex(versions)))
      .at(-1)
      ?.children.map(({ key }) => key);
    expect(keys).toEqual(["hdr", "ver", "dcil", "dcid", "scil", "scid", "data"]);
    const other = dissect(udp(443, fromHex("ea 00000000 00 00 00000001"))).at(-1);
    expect(other?.name).toBe("QUIC IETF, Version Negotiation");
    expect(nodeAt([other as FrameNode], "/quic/hdr")?.children.map(({ key }) => key)).toEqual([
      "form",
    ]);
  });
});

describe("IPsec in UDP", () => {
  it("ends a chain of payloads at one that is too short", () => {
    const spis = "0102030405060708 0000000000000000";
    // Four zero bytes come before the IKE header and move its start from 42 to 46. The first
    // payload gives its length as 2, less than its own 4-byte header, so the one behind it is not
    // reached.
    const ike = fromHex(`00000000 ${spis} 21 20 22 08 00000000 00000028 22 00 0002 28 00 0008`);
    const layers = dissect(udp(4500, ike));
    expect(keysOf(layers)).toBe("eth ip udp isakmp");
    expect(layers.at(-1)?.start).toBe(46);
    expect(nodeAt(layers, "/isakmp/pl0")?.name).toBe("Payload: Security Association");
    expect(nodeAt(layers, "/isakmp/pl1")).toBeUndefined();
  });

  it("tells a keepalive from what is protected", () => {
    // A single 0xff is the keepalive; any other single byte is not.
    expect(keysOf(dissect(udp(4500, [0xff])))).toBe("eth ip udp natt");
    expect(keysOf(dissect(udp(4500, [0xfe])))).toBe("eth ip udp esp");
  });
});

describe("attributes", () => {
  it("keep the lengths around them right when a text grows", () => {
    const request = join(fromHex(`01 07 0019 ${"a5".repeat(16)} 01 05`), "bob");
    // Two more letters take the attribute from 5 to 7 bytes and the packet from 25 to 27.
    const radius = append(udp(1812, request), "/radius/avp0/value", "by");
    expect(valueAt(radius, "/radius/len")).toBe("27");
    expect(valueAt(radius, "/radius/avp0/len")).toBe("7");
  });
});

describe("Telnet", () => {
  it("moves past every command, also one that is cut", () => {
    // The last three bytes are a command 255 and a lone 0xff with no command behind it.
    const stream = join(fromHex("fffd03"), "login: ", fromHex("ffff ff"));
    const items = dissect(tcp(23, stream)).at(-1)?.children ?? [];
    expect(items.map(({ key, name, value, len }) => [key, name, value, len])).toEqual([
      ["c0", "Do Suppress Go Ahead", "0xfd 3", 3],
      ["d1", "Data", "login: ", 7],
      ["c2", "Command 255", "0xff", 2],
      ["c3", "Command", "", 1],
    ]);
    // Of forty commands, 32 are shown.
    expect(dissect(tcp(23, fromHex("ffee".repeat(40)))).at(-1)?.children).toHaveLength(32);
  });
});
