/*
 * Builds DNS messages over UDP port 53 from a few hex pieces and checks how names, pointers and
 * records are read and edited. The pieces fit together by offset: the header takes 12 bytes, so
 * the first question's name stands at 0x0c, where the pointer in ANSWER leads. Putting anything
 * before QUESTION would break that pointer. The remaining cases set limits: a ring of pointers,
 * and more questions or answers than are read.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { be, fromHex, join, udp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { retype } from "../testing/retype.ts";

const NAME = join([1], "a", [2], "bc", [0]);
const QUESTION = join(NAME, fromHex("0001 0001"));
const ANSWER = fromHex("c00c 0001 0001 0000003c 0004 c0000201");

/**
 * The counts are given apart from the parts, so a test can claim numbers that its records must
 * match by itself. Authority and additional counts stay 0.
 */
function message(questions: number, answers: number, ...parts: Uint8Array[]) {
  const head = join(fromHex("1234 8180"), be(2, questions), be(2, answers), [0, 0, 0, 0]);
  return dissect(udp(49152, join(head, ...parts), 53));
}

const repeat = (n: number, part: Uint8Array) => Array.from({ length: n }, () => part);
const listed = (layers: ReturnType<typeof dissect>, stem: RegExp) =>
  layers.at(-1)?.children.filter(({ key }) => stem.test(key)).length;

describe("DNS", () => {
  it("follows a pointer, and types back only names that are spelled out", () => {
    const layers = message(1, 1, QUESTION, ANSWER);
    expect(keysOf(layers.at(-1)?.children ?? [])).toBe("id flags qd an ns ar qname query ans0");
    expect(nodeAt(layers, "/dns/query/qname")?.ed).toEqual({ t: "dnsname" });
    expect(nodeAt(layers, "/dns/ans0/name")).toMatchObject({
      value: "a.bc",
      len: 2,
    });
    expect(valueAt(layers, "/dns/ans0")).toBe("a.bc: type A, 192.0.2.1");
  });

  it.each([
    ["NSEC", "002f", "c016 0003 800000", "c017 0003 800000"],
    ["RP", "0011", "c016 0178c016", "c017 0178c017"],
  ])(
    "has the pointers in a record's data follow a longer name before it: %s",
    (_, type, data, after) => {
      // The question ends at 12 + 10 = 22, so c016 points at the record's own name "x". Typing
      // "bcd" for "bc" moves that name by one byte, and each pointer to it has to become c017.
      const rdata = fromHex(data);
      const record = join(fromHex(`0178 00 ${type} 0001 00000078`), be(2, rdata.length), rdata);
      const head = fromHex("1234 8400 0001 0001 0000 0000");
      const frame = udp(49152, join(head, QUESTION, record), 53);
      const longer = retype(frame, "/dns/query/qname", join([1], "a", [3], "bcd", [0]));
      expect(longer.slice(-rdata.length)).toEqual(fromHex(after));
    },
  );

  it("types names as bytes that their text does not stand for", () => {
    // The first is a single label "a.b" whose dot would read as a separator; the second has the
    // byte ff, which isn't valid text.
    for (const name of ["03 612e62 00", "02 61ff 00"]) {
      const question = join(fromHex(name), fromHex("0001 0001"));
      expect(nodeAt(message(1, 0, question), "/dns/qname")?.ed).toEqual({ t: "bytes" });
    }
  });

  it("has its records edited by their fields, not as a whole", () => {
    // Sixteen bytes and a colon look like an IPv6 address.
    const record = nodeAt(message(1, 1, QUESTION, ANSWER), "/dns/ans0");
    expect([record?.len, record?.ed]).toEqual([16, undefined]);
  });

  it("ends a name whose pointers form a ring", () => {
    // The pointer c00c leads back to the label "a" at offset 12, before it. The name still takes
    // only 4 bytes where it stands, so the type behind it is found.
    const layers = message(1, 0, fromHex("0161 c00c 0001 0001"));
    expect(valueAt(layers, "/dns/qname")).toMatch(/^a(\.a)+$/);
    expect(valueAt(layers, "/dns/query/qtype")).toBe("A (1)");
  });

  it("reads eight questions and sixteen answers, and no answer where a question stands", () => {
    expect(listed(message(1, 20, QUESTION, ...repeat(20, ANSWER)), /^ans/)).toBe(16);
    // With nine questions claimed and eight read, the place where the answers begin is unknown, so
    // none is listed.
    const many = message(9, 1, ...repeat(9, QUESTION), ANSWER);
    expect([listed(many, /^(query|q\d+)$/), listed(many, /^ans/)]).toEqual([8, 0]);
  });
});
