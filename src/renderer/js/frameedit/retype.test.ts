import { describe, expect, it } from "vitest";
import type { FrameNode } from "../dissect/nodes.ts";
import { fromHex, ipv4, join, udp } from "../dissect/testing/frames.ts";
import { nodeAt, valueAt } from "../dissect/testing/look.ts";
import { samplesOf } from "../dissect/testing/samples.ts";
import { crc32, dissect, fixChecksums, type Raw } from "../dissect.ts";
import { retype } from "../frameedit.ts";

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
