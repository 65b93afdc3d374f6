/*
 * Checks the OPC UA reader on whole frames: how an edit of the URL carries into the lengths around
 * it, how a missing item differs from an empty one, and where reading stops when a certificate
 * runs past the segment.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { type Bytes, fromHex, join, le, tcp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";
import { samples } from "../testing/samples/opcua.ts";

/**
 * `type` holds four characters, the message type and the chunk letter. With the four bytes of size
 * they make the 8 that are added to the body.
 */
const opcua = (type: string, ...parts: readonly Bytes[]) => {
  const body = join(...parts);
  return dissect(tcp(4840, join(type, le(4, 8 + body.length), body)));
};

/**
 * A length of all ones says that there is no item, while 0 says that it is empty.
 */
const NONE = fromHex("ffffffff");

describe("OPC UA", () => {
  it("counts a longer URL in its own length, the message's and the datagram's", () => {
    // The frame is dissected before and after the edit, so the test compares growth and needs no
    // absolute lengths.
    const frame = samples.samples[0]?.frame as Uint8Array;
    const before = dissect(frame);
    const after = append(frame, "/opcua/url", "/ua");
    expect(valueAt(after, "/opcua/url")).toBe("opc.tcp://plc.lab:4840/ua");
    for (const path of ["/opcua/urllen", "/opcua/size", "/ip/len"]) {
      expect(Number(valueAt(after, path)) - Number(valueAt(before, path))).toBe(3);
    }
    // The chunk letter is still editable as text after the edit, but only at its fixed size.
    expect(nodeAt(after, "/opcua/chunk")?.ed).toEqual({ t: "text", fixed: true });
  });

  it("tells a missing text and certificate from an empty one", () => {
    // Twenty zero bytes fill the five numbers of a Hello, which puts the URL's length at offset
    // 28.
    const hello = opcua("HELF", new Uint8Array(20), NONE);
    expect(valueAt(hello, "/opcua/url")).toBe("[OpcUa Null String]");
    expect(valueAt(hello, "/opcua/urllen")).toBeUndefined();
    // The channel is followed by no policy, no certificate and a thumbprint of length 0.
    const open = opcua("OPNF", le(4, 7), NONE, NONE, new Uint8Array(4));
    expect(valueAt(open, "/opcua/cert")).toBe("[OpcUa Null ByteString]");
    expect(valueAt(open, "/opcua/thumb")).toBe("0 bytes");
  });

  it("reads nothing behind a certificate that goes on in the next segment", () => {
    // The certificate announces 0x3e8 = 1000 bytes and only 100 are there, so the next item would
    // stand beyond the segment.
    const layers = opcua("OPNF", new Uint8Array(4), NONE, fromHex("e8030000"), new Uint8Array(100));
    expect(valueAt(layers, "/opcua/cert")).toBe("1000 bytes");
    // The certificate is the last node: no thumbprint, sequence or body was made from its bytes.
    expect(layers.at(-1)?.children.at(-1)?.key).toBe("cert");
    expect(keysOf(layers)).toBe("eth ip tcp opcua");
  });
});
