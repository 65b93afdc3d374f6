import { describe, expect, it } from "vitest";
import { dissect, headingOf } from "../../dissect.ts";
import { be, join, tcp } from "../testing/frames.ts";
import { keysOf, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";
import { samples } from "../testing/samples/tls.ts";

const HELLO = samples.samples[0]?.frame as Uint8Array;
const LENGTHS = [
  "len",
  "hs/hslen",
  "hs/extlen",
  "hs/ext0/len",
  "hs/ext0/listlen",
  "hs/ext0/namelen",
];

/** A Client Hello that offers a list of cipher suites of that size. */
function offering(size: number) {
  const body = join([3, 3], new Uint8Array(33), be(2, size), new Uint8Array(size), [1, 0]);
  const message = join([1], be(3, body.length), body);
  return dissect(tcp(443, join([22, 3, 1], be(2, message.length), message)));
}

describe("TLS", () => {
  it("makes every length follow a longer server name", () => {
    const lengths = (layers: ReturnType<typeof dissect>) =>
      LENGTHS.map((path) => Number(valueAt(layers, `/tls/${path}`)));
    const before = dissect(HELLO);
    const after = append(HELLO, "/tls/hs/ext0/sni", ".org");
    expect(valueAt(after, "/tls/hs/ext0")).toBe("server_name: www.example.com.org");
    expect(lengths(after)).toEqual(lengths(before).map((length) => length + 4));
    expect(Number(valueAt(after, "/ip/len"))).toBe(Number(valueAt(before, "/ip/len")) + 4);
    expect(valueAt(after, "/tcp/checksum")).toMatch(/ \[correct\]$/);
  });

  it.each([
    [80, "40 suites", 32],
    [3, "1.5 suites", 1],
  ])("a cipher suite list of %i bytes", (size, text, shown) => {
    const list = offering(size)
      .at(-1)
      ?.children.at(-1)
      ?.children.find(({ key }) => key === "cs");
    expect([list?.value, list?.children.length]).toEqual([text, shown]);
  });

  it("shows each record of a segment, and the middle of one as data", () => {
    const records = dissect(tcp(443, [20, 3, 3, 0, 1, 1, 23, 3, 3, 0, 9, 5, 5]));
    expect(keysOf(records.slice(-2))).toBe("tls tls#2");
    expect(records.at(-1) && headingOf(records.at(-1) as never)).toBe(
      "Transport Layer Security (Application data), Type: Application data (23)",
    );
    expect(keysOf(dissect(tcp(443, [1, 2, 3, 4, 5, 6])))).toBe("eth ip tcp data");
  });
});
