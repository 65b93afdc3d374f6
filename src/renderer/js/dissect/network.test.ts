/*
 * Runs whole frames through dissect and fixChecksums, and checks how IP headers, options,
 * extension headers, fragments and trailing bytes come out. Many cases patch a well-formed frame
 * by absolute offset: the Ethernet header takes 14 bytes, so an IPv4 payload without options
 * starts at 34 and an IPv6 payload at 54. Where a checksum depends on an address outside the fixed
 * header, the expected value comes from a second frame that has to give the same sum.
 */
import { describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../dissect.ts";
import { be, ether, fromHex, ipv4, ipv6, join, udp, withSum } from "./testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "./testing/look.ts";

const UNVERIFIED = /\[unverified: not all of it is in the frame\]$/;

/** A copy with some bytes changed. */
function changed(frame: Uint8Array, at: number, ...bytes: number[]): Uint8Array {
  // slice copies the bytes, where subarray would share them; the cases reuse one datagram, so a
  // write into it would leak into the others.
  const copy = frame.slice();
  copy.set(bytes, at);
  return copy;
}

describe("IPv4", () => {
  // The frame is 44 bytes long: 14 of Ethernet, 20 of IPv4, 8 of UDP and 2 of data. The total
  // length field says 30.
  const datagram = udp(9000, fromHex("0102"));

  it("judges no checksum of a fragment", () => {
    // Byte 20 starts the word of flags and fragment offset. A first fragment still shows its UDP
    // header, but the checksum covers data that is in later fragments.
    const first = dissect(changed(datagram, 20, 0x20, 0));
    expect(valueAt(first, "/ip/flags")).toBe("0x1, More fragments");
    expect(nodeAt(first, "/udp/checksum")).toMatchObject({
      value: expect.stringMatching(UNVERIFIED),
      fix: undefined,
    });
    // The offset field counts units of 8 bytes, so 10 means byte 80 of the payload, where no UDP
    // header can be expected.
    const later = dissect(changed(datagram, 20, 0, 10));
    expect(keysOf(later)).toBe("eth ip data");
    expect(later[2]?.name).toBe("Fragment (offset 80)");
  });

  it("judges no checksum over bytes that are cut off", () => {
    // The frame ends one byte before the datagram does. The IPv4 header is still complete, so its
    // own checksum can be judged.
    const cut = dissect(datagram.subarray(0, -1));
    expect(valueAt(cut, "/udp/checksum")).toMatch(UNVERIFIED);
    expect(valueAt(cut, "/ip/checksum")).toMatch(/\[correct\]$/);
  });

  it("shows options, and covers them with the header checksum", () => {
    const frame = join(datagram.subarray(0, 34), fromHex("94040000"), datagram.subarray(34));
    // 0x46 makes the header six words, 24 bytes, and 34 is that plus the 10 bytes of UDP.
    const fixed = fixChecksums(changed(frame, 14, 0x46, 0, 0, 34));
    const layers = dissect(fixed);
    expect(valueAt(layers, "/ip/options")).toBe("4 bytes");
    expect(layers[1]?.len).toBe(24);
    expect(valueAt(layers, "/ip/checksum")).toMatch(/\[correct\]$/);
    expect(fixed.subarray(24, 26)).not.toEqual(datagram.subarray(24, 26));
  });

  it("sums up the final destination of a source-routed datagram on its way", () => {
    // One byte of padding and a loose source route of 11 bytes fill 12 bytes, hence eight header
    // words (0x48) and a total of 42. The pointer `next` is 04 or 08 while an address is still
    // ahead, and 0c, past the length, on arrival.
    const sum = (next: string, routed = "0a030009") => {
      const options = fromHex(`01 83 0b ${next} 0a020001 ${routed}`);
      const frame = join(datagram.subarray(0, 34), options, datagram.subarray(34));
      return valueAt(dissect(fixChecksums(changed(frame, 14, 0x48, 0, 0, 42))), "/udp/checksum");
    };
    expect(sum("04", "0a010002")).toBe(sum("0c"));
    // The pointer's place on the way makes no difference, since the last address of the route is
    // summed in both cases.
    expect(sum("08")).toBe(sum("04"));
    expect(sum("08")).not.toBe(sum("0c"));
  });

  it("never takes a header for shorter than it can be", () => {
    // A length of one word is shown as it stands, yet the layer keeps 20 bytes and UDP starts
    // behind them.
    const layers = dissect(changed(datagram, 14, 0x41));
    expect(valueAt(layers, "/ip/ihl")).toBe("4 bytes (1)");
    expect(layers.slice(1, 3)).toMatchObject([
      { key: "ip", len: 20 },
      { key: "udp", start: 34 },
    ]);
    // A total length of 4 is less than the header, so UDP gets an empty region instead of one that
    // ends before it starts.
    const empty = dissect(changed(datagram, 16, 0, 4));
    expect(empty[2]).toMatchObject({ name: "Truncated UDP", len: 0 });
  });

  it("finds a PRP trailer only where one fits", () => {
    // Two bytes of padding stand before the six of the trailer.
    const long = dissect(join(datagram, fromHex("0000 0001 a00c 88fb")));
    expect(long.find(({ name }) => name === "Padding")).toMatchObject({ start: 44, len: 2 });
    // The suffix matches, but four bytes can't hold a trailer, so all of them are padding.
    const short = dissect(join(datagram, fromHex("0001 88fb")));
    expect(short.at(-1)).toMatchObject({ name: "Padding", len: 4 });
  });

  it("names protocols without a dissector", () => {
    expect(dissect(ipv4(132, [1]))[2]).toMatchObject({ key: "sctp", name: "SCTP" });
    expect(dissect(ipv4(253, [1]))[2]).toMatchObject({ key: "data" });
  });
});

describe("IPv6", () => {
  // A UDP datagram of 10 bytes whose checksum is still zero. Despite its name, `next` is the first
  // of the two data bytes and has no part in choosing a header.
  const head = (next: number, dst = 9000) => [...be(2, 49152), ...be(2, dst), 0, 10, 0, 0, next, 1];

  it("walks the extension headers, and sums up what follows them", () => {
    const options = fromHex("11 00 010400000000");
    const frame = ipv6(0, join(options, head(1)));
    const layers = dissect(fixChecksums(frame));
    expect(keysOf(layers)).toBe("eth ipv6 ext udp data");
    expect(layers[2]?.name).toBe("IPv6 Hop-by-Hop header");
    // The checksum made over the same datagram without the header before it.
    const plain = withSum(
      join(frame.subarray(0, 18), [0, 10, 17], frame.subarray(21, 54), head(1)),
      6,
    );
    // Without the extension header UDP starts at 54, so its checksum is at bytes 60 and 61.
    expect(valueAt(layers, "/udp/checksum")).toBe(
      `0x${Buffer.from(plain.subarray(60, 62)).toString("hex")} [correct]`,
    );
  });

  it("judges no checksum of a fragment, and shows no transport in a later one", () => {
    const first = dissect(ipv6(44, join(fromHex("11 00 0001 00000001"), head(1))));
    expect(valueAt(first, "/ext/m")).toBe("yes");
    expect(valueAt(first, "/udp/checksum")).toMatch(UNVERIFIED);
    // The word 0x0008 is offset 8 with no more fragments; 0x0001 above is offset 0 with more to
    // come.
    const later = dissect(ipv6(44, join(fromHex("11 00 0008 00000001"), head(1))));
    expect(valueAt(later, "/ext/offset")).toBe("8");
    expect(later.at(-1)).toMatchObject({ name: "Fragment", value: "10 bytes" });
  });

  it("sums up the final destination of a packet on its way", () => {
    const final = fromHex("fd00000000000000 0000000000000099");
    const frame = ipv6(43, join([17, 2, 0, 1, 0, 0, 0, 0], final, head(1)));
    // Bytes 56 and 57 are the routing type and the segments left, the third and fourth bytes of
    // the extension header.
    const routed = (type: number, left: number) => fixChecksums(changed(frame, 56, type, left));
    // The same datagram at its destination.
    const arrived = changed(changed(routed(0, 1), 38, ...final), 57, 0);
    // Nothing is left to correct: the sum made on the way is the one that holds once the final
    // address is in the header and no segments are left.
    expect(fixChecksums(arrived)).toEqual(arrived);
    // With a single segment, the first and the last place in the list are the same, so types 4 and
    // 0 agree. The last four bytes are the UDP checksum and the data.
    expect(routed(4, 1).subarray(-4)).toEqual(routed(0, 1).subarray(-4));
    expect(routed(0, 0).subarray(-4)).not.toEqual(routed(0, 1).subarray(-4));
    // Where type 3 keeps its final destination isn't known here, so the checksum is left unjudged.
    expect(valueAt(dissect(routed(3, 1)), "/udp/checksum")).toMatch(UNVERIFIED);
  });

  it("sums up the home address of a mobile sender", () => {
    const home = fromHex("fd00000000000000 0000000000000077");
    // Padding of one byte and of two stands before the option.
    const options = join(fromHex("11 02 00 0100 00 c9 10"), home);
    const frame = fixChecksums(ipv6(60, join(options, head(1))));
    // This header has the same size, but holds one padding option of 20 bytes and no home address.
    const sent = fixChecksums(ipv6(60, join(fromHex("11 02 01 14"), new Uint8Array(20), head(1))));
    const fromHome = fixChecksums(changed(sent, 22, ...home));
    expect(frame.subarray(-4)).toEqual(fromHome.subarray(-4));
  });
});

describe("a version that doesn't fit its type", () => {
  it("is no header", () => {
    // Forty zero bytes are long enough for either header, so it is the version of 0 that rules
    // them out.
    expect(dissect(ether(0x0800, new Uint8Array(40)))[1]?.name).toBe("Not an IPv4 header");
    expect(dissect(ether(0x86dd, new Uint8Array(40)))[1]?.name).toBe("Not an IPv6 header");
  });
});
