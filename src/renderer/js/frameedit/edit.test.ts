import { describe, expect, it } from "vitest";
import { ether, fromHex, ipv4, ipv6, join, tcp, udp, withSum } from "../dissect/testing/frames.ts";
import { allSamples } from "../dissect/testing/samples.ts";
import { fixChecksums } from "../dissect.ts";
import {
  editable,
  editFrame,
  frameFields,
  ipIdText,
  layout,
  parseIpv6,
  parseMac,
  parseUint,
  tcpSeqText,
} from "../frameedit.ts";

const hexText = (bytes: Uint8Array | null) => bytes && Buffer.from(bytes).toString("hex");

function typed(frame: Uint8Array, column: string, text: string): Uint8Array {
  const result = editFrame(frame, column, text);
  if ("error" in result) {
    throw new Error(result.error);
  }
  return result.data;
}

/** A copy with other bytes at an offset. */
function withBytes(frame: Uint8Array, at: number, hex: string): Uint8Array {
  const copy = frame.slice();
  copy.set(fromHex(hex), at);
  return copy;
}

const tags = (n: number, frame: Uint8Array) =>
  join(frame.subarray(0, 12), ...new Array(n).fill([0x81, 0, 0, 1]), frame.subarray(12));

const segment = tcp(80, [1, 2, 3]);
const datagram = udp(53, [1, 2, 3]);
const noSum = withBytes(datagram, 40, "0000");
const udp6 = withSum(ipv6(17, fromHex("c000 2382 000a 0000 0102")), 6);
const tcp6 = withSum(ipv6(6, segment.subarray(34)), 16);
const ping6 = withSum(ipv6(58, fromHex("8000 0000 0001 0002")), 2);
/** The second fragment of a datagram: what stands where ports would be is payload. */
const later = withBytes(datagram, 20, "0001");
/** On its way to 10.3.0.9 by a loose source route; its next stop stands in the header. */
const routed = fixChecksums(
  withBytes(
    join(segment.subarray(0, 34), fromHex("01 830b04 0a020001 0a030009"), segment.subarray(34)),
    14,
    "48000037",
  ),
);

describe("editFrame", () => {
  it.each<[string, Uint8Array, string, string, number, string]>([
    ["an IPv4 source", segment, "src", " 1.2.3.4 ", 26, "01020304"],
    ["an IPv4 destination over UDP", datagram, "dst", "1.2.3.4", 30, "01020304"],
    ["an IPv6 source", udp6, "src", "2001:db8::1", 22, "20010db8000000000000000000000001"],
    ["an IPv6 destination over ICMPv6", ping6, "dst", "::1.2.3.4", 38, `${"0".repeat(24)}01020304`],
    ["a source port", datagram, "sport", "0x1f90", 34, "1f90"],
    ["a destination port", tcp6, "dport", "443", 56, "01bb"],
    ["an Identification", segment, "ipid", "65_535", 18, "ffff"],
    ["a sequence number", segment, "seq", "4294967295", 38, "ffffffff"],
    ["the source of a routed packet", routed, "src", "1.2.3.4", 26, "01020304"],
    ["the next stop of a routed packet", routed, "dst", "1.2.3.4", 30, "01020304"],
    ["a port behind two tags", tags(2, datagram), "dport", "53", 44, "0035"],
  ])("%s is written with the checksums over it", (_, frame, column, text, at, bytes) => {
    const before = hexText(frame);
    const out = typed(frame, column, text);
    expect(hexText(out.subarray(at, at + bytes.length / 2))).toBe(bytes);
    expect(out).toEqual(fixChecksums(withBytes(frame, at, bytes)));
    expect(hexText(frame)).toBe(before);
    expect(editable(frame, column)).toBe(true);
  });

  it("leaves every checksum of every sample right", async () => {
    const wrong = (await allSamples()).flatMap(({ name, frame }) =>
      ["src", "dst", "sport", "dport", "ipid", "seq"].flatMap((column) => {
        const text = /port|id|seq/.test(column)
          ? "7"
          : frame[12] === 0x86
            ? "2001:db8::7"
            : "9.8.7.6";
        const out = editable(frame, column) ? typed(frame, column, text) : frame;
        return Buffer.compare(fixChecksums(out), out) === 0 ? [] : [`${name}: ${column}`];
      }),
    );
    expect(wrong).toEqual([]);
  });

  it("leaves a UDP datagram over IPv4 without its checksum", () => {
    for (const [column, text] of [
      ["src", "1.2.3.4"],
      ["dport", "7"],
    ] as const) {
      expect(hexText(typed(noSum, column, text).subarray(40, 42))).toBe("0000");
    }
  });

  it("makes a wrong checksum right when it covers what is there, else keeps it as it was", () => {
    const wrong = withBytes(segment, 50, "1234");
    expect(typed(wrong, "sport", "9")).toEqual(typed(segment, "sport", "9"));
    // Cut short by the capture: what was right stays right, over the bytes that are gone.
    const cut = segment.subarray(0, -1);
    expect(typed(cut, "sport", "9")).toEqual(typed(segment, "sport", "9").subarray(0, -1));
    expect(typed(cut, "dst", "9.8.7.6")).toEqual(typed(segment, "dst", "9.8.7.6").subarray(0, -1));
  });

  it.each<[string, Uint8Array, string, string, string]>([
    ["three tags", tags(3, segment), "src", "1.2.3.4", "This frame is not IPv4 or IPv6"],
    ["a short header", withBytes(segment, 14, "44"), "src", "1.2.3.4", "This frame is not IPv4"],
    ["a later fragment", later, "dport", "9", "This frame has no TCP or UDP port"],
    ["an extension header", ipv6(0, new Uint8Array(8)), "src", "::", "The checksum that covers"],
    ["DCCP", ipv4(33, new Uint8Array(20)), "dst", "1.2.3.4", "The checksum that covers"],
    ["AH", ipv4(51, new Uint8Array(44)), "src", "1.2.3.4", "The checksum that covers"],
    ["IPv6", udp6, "ipid", "1", "An IPv6 packet has no Identification field"],
    ["UDP", datagram, "seq", "1", "This frame is not TCP"],
    ["another column", datagram, "gap", "1", "This column cannot be edited"],
    ["no IPv4 address", datagram, "src", "1.2.3.256", "Not an IPv4 address"],
    ["no IPv6 address", udp6, "src", "1.2.3.4", "Not an IPv6 address"],
    ["no port", datagram, "sport", "65536", "A port is a whole number"],
  ])("refuses %s", (_, frame, column, text, error) => {
    expect(editFrame(frame, column, text)).toEqual({ error: expect.stringContaining(error) });
  });
});

describe("texts", () => {
  it("show unsigned numbers, and nothing where there is none", () => {
    const high = withBytes(withBytes(segment, 18, "ffff"), 38, "fffffffe");
    expect([ipIdText(high), tcpSeqText(high)]).toEqual(["65535", "4294967294"]);
    expect([ipIdText(udp6), tcpSeqText(datagram), ipIdText(ether(0x0806, []))]).toEqual([
      "",
      "",
      "",
    ]);
    expect(ipIdText(join(new Uint8Array(8), segment), 8)).toBe("1");
  });

  it.each([
    ["::", "00000000000000000000000000000000"],
    ["1::", "00010000000000000000000000000000"],
    ["1:2:3:4:5:6:7::", "00010002000300040005000600070000"],
    ["::ffff:192.0.2.1", "00000000000000000000ffffc0000201"],
    ["1::2::3", null],
    [":1:2:3:4:5:6:7", null],
    ["1:2:3:4:5:6:7", null],
    ["1:2:3:4:5:6:7::8", null],
    [":::", null],
    ["fe80::1%eth0", null],
    ["192.0.2.1", null],
    ["::1.2.3", null],
  ])("IPv6 address %s", (text, bytes) => {
    expect(hexText(parseIpv6(text))).toBe(bytes);
  });

  it("numbers and MAC addresses", () => {
    expect(
      ["0x_FF", "1 000", "0X10", "-1", "1e3", "65536", ""].map((text) => parseUint(text, 65535)),
    ).toEqual([255, 1000, 16, null, null, null, null]);
    expect(
      ["02-00:00-0000:0A", "020000000001", "02:00:00:00:00"].map((text) => hexText(parseMac(text))),
    ).toEqual(["02000000000a", "020000000001", null]);
  });
});

describe("layout", () => {
  const none = { ck2Offset: 0, sportOffset: 0, dportOffset: 0 };
  it.each<[string, Uint8Array, object]>([
    [
      "UDP",
      datagram,
      { srcOffset: 26, dstOffset: 30, ck1Offset: 24, ck2Offset: 40, sportOffset: 34 },
    ],
    [
      "TCP over IPv6",
      tcp6,
      { srcOffset: 34, dstOffset: 50, ck1Offset: 0, ck2Offset: 70, dportOffset: 56 },
    ],
    ["ICMPv6", ping6, { ...none, srcOffset: 34, ck2Offset: 56, ipv6: true }],
    ["an extension header", ipv6(0, new Uint8Array(8)), { ...none, srcOffset: 0, dstOffset: 0 }],
    ["a header length below the shortest", withBytes(ipv4(1, [0, 0]), 14, "44"), { srcOffset: 26 }],
    ["a later fragment", later, { ...none, srcOffset: 26, ck1Offset: 24 }],
    ["a routed packet", routed, { srcOffset: 26, dstOffset: 0, ck1Offset: 24, ck2Offset: 62 }],
    ["no IP", ether(0x0806, new Uint8Array(28)), { ...none, srcOffset: 0, ipv6: false }],
  ])("of %s", (_, frame, offsets) => {
    expect(layout(frame)).toMatchObject(offsets);
  });

  it("starts behind the preamble", () => {
    const raw = join(new Uint8Array(8), datagram);
    expect(layout(raw, 8).srcOffset).toBe(34);
    expect(frameFields(raw, 8)).toMatchObject({ ip: 22, sport: 42, whole: true });
  });
});
