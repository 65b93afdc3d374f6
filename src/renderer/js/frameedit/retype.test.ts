import { describe, expect, it } from "vitest";
import type { FrameNode } from "../dissect/nodes.ts";
import { ether, fromHex, ipv4, join, tcp, udp } from "../dissect/testing/frames.ts";
import { nodeAt, valueAt } from "../dissect/testing/look.ts";
import { samplesOf } from "../dissect/testing/samples.ts";
import { crc32, dissect, fixChecksums, type Raw } from "../dissect.ts";
import { afterEdit, retype } from "../frameedit.ts";

/** The frame after a field was typed and the checksums were written, or the refusal. */
function type(frame: Uint8Array, path: string, text: string, raw: Raw = 0): Uint8Array | object {
  const layers = dissect(frame, { raw });
  const result = retype(frame, layers, nodeAt(layers, path) as FrameNode, text, { raw });
  return "error" in result ? result : fixChecksums(result.data, { raw, ...result });
}

describe("a name in a compressed DNS answer", async () => {
  const [, response] = (await samplesOf("dns")).samples;
  const frame = response?.frame ?? new Uint8Array();
  const names = (renamed: Uint8Array) =>
    ["/dns/qname", "/dns/ans0/name", "/dns/ans1/name"].map((path) =>
      valueAt(dissect(renamed), path),
    );

  it("takes the pointers to what lies behind it along", () => {
    expect(names(type(frame, "/dns/qname", "mail.lab.example.com") as Uint8Array)).toEqual([
      "mail.lab.example.com",
      "mail.lab.example.com",
      "web.example.com",
    ]);
  });

  it("must go on ending in what other names end in, too", () => {
    expect(type(frame, "/dns/qname", "www.example.org")).toMatchObject({ w: "example.com" });
  });
});

describe("the body of a text message", () => {
  it("is counted in as many digits as it takes, and these by all that carries them", () => {
    const invite = "INVITE sip:a@example.com SIP/2.0\r\nl: 9\r\nCall-ID: 1\r\n\r\n";
    const frame = udp(
      4789,
      join(fromHex("08000000 00006400"), udp(5060, join(invite, "a=b\r\nc=d\r"))),
    );
    const counted = (edited: Uint8Array) =>
      ["/sip/h1", "/udp#2/len", "/ip/len"].map((path) => valueAt(dissect(edited), path));
    const longer = type(frame, "/sip/body", "a=b\r\nc=d\r\n") as Uint8Array;
    expect(counted(longer)).toEqual(["l: 10", "73", "143"]);
    const empty = type(longer, "/sip/body", "") as Uint8Array;
    expect(counted(empty)).toEqual(["l: 0", "62", "132"]);
    expect(type(empty, "/sip/body", "a=b\r\nc=d\r")).toEqual(frame);
  });

  it("is not counted by a header of another name, nor below nothing", () => {
    const typed = (header: string, body: string) => {
      const frame = tcp(80, join(`POST / HTTP/1.1\r\n${header}\r\n\r\nabc`));
      return valueAt(dissect(type(frame, "/http/body", body) as Uint8Array), "/http/h1");
    };
    expect(typed("L: 3", "a")).toBe("L: 3");
    expect(typed("content-length:1", "")).toBe("content-length:0");
  });
});

describe("retype", () => {
  it("leaves a checksum typed where there was none", () => {
    const unchecked = udp(9000, [1, 2]);
    unchecked.fill(0, 40, 42);
    const typed = type(unchecked, "/udp/checksum", "0x1234") as Uint8Array;
    expect([...typed.subarray(40, 42)]).toEqual([0x12, 0x34]);
  });

  it("leaves the payload alone when it is to be read otherwise", () => {
    const frame = ipv4(253, new Uint8Array(40).fill(7));
    const typed = type(frame, "/ip/proto", "6") as Uint8Array;
    expect(dissect(typed)[2]?.key).toBe("tcp");
    expect(typed.subarray(34)).toEqual(frame.subarray(34));
  });

  it("writes no checksum over what has moved into its place", () => {
    const frame = udp(9000, new Uint8Array(30));
    for (const [from, end] of [
      [24, 25],
      [25, 26],
      [24, 26],
    ] as const) {
      const cut = join(frame.subarray(0, from), frame.subarray(end));
      const after = afterEdit(dissect(frame), cut, { end, delta: from - end, typed: [] }, {});
      expect(fixChecksums(after.data, after)).toEqual(cut);
    }
  });

  it("keeps a right checksum right in a fragment, which holds a part of what it covers", () => {
    const whole = udp(9000, new Uint8Array(80));
    const first = (frame: Uint8Array) => {
      const fragment = frame.slice(0, 80);
      fragment.set([0, 66, 0, 1, 0x20], 16);
      return fixChecksums(fragment);
    };
    for (const [path, text] of [
      ["/ip/dst", "10.9.8.7"],
      ["/udp/sport", "1234"],
      ["/udp/checksum", "0x1234"],
    ] as const) {
      expect(type(first(whole), path, text)).toEqual(first(type(whole, path, text) as Uint8Array));
    }
  });

  it("does not let a length grow into a type", () => {
    const packet = udp(514, join("<1>a")).subarray(14);
    const snap = ether(8 + packet.length, join(fromHex("aaaa03 000000 0800"), packet));
    expect(type(snap, "/syslog/msg", "a".repeat(1600))).toMatchObject({ name: "Length" });
    expect(type(snap, "/syslog/msg", "a".repeat(1400))).toHaveLength(14 + 8 + 31 + 1400);
  });

  it("fills an empty text, and a frame that has become too short", () => {
    const message = udp(514, join("<1>", "a".repeat(20)));
    const emptied = type(message, "/syslog/msg", "") as Uint8Array;
    expect(emptied).toHaveLength(60);
    expect(valueAt(dissect(emptied), "/udp/len")).toBe("11");
    const filled = type(emptied, "/syslog/msg", "b") as Uint8Array;
    expect(["/syslog/msg", "/udp/len"].map((path) => valueAt(dissect(filled), path))).toEqual([
      "b",
      "12",
    ]);
  });

  it("neither fills a raw frame nor lets it grow past the longest", () => {
    const raw = join(fromHex("55555555555555d5"), udp(514, join("<1>ab")), [0, 0, 0, 0]);
    const typed = type(raw, "/syslog/msg", "a", 8) as Uint8Array;
    expect(typed).toHaveLength(raw.length - 1);
    expect(Buffer.from(typed).readUInt32LE(typed.length - 4)).toBe(
      crc32(typed, 8, typed.length - 4),
    );
    expect(type(raw, "/syslog/msg", "a".repeat(10_236), 8)).toMatchObject({ n: 10_236 });
  });
});
