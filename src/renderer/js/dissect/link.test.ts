/*
 * Feeds handmade frames to `dissect` and checks the layers that come back, by their keys, values
 * and places in the frame. The first group covers the Ethernet header, tags, label stacks and
 * payload types, the second AFDX addresses and sequence numbers, the last the padding behind a
 * datagram. Many cases sit right at a limit, such as the fifth tag or the ninth label, so changing
 * a limit in the dissectors means changing the bytes and the expected keys here.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../dissect.ts";
import { ether, fromHex, ipv4, join, udp } from "./testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "./testing/look.ts";

const ADDRESSES = "020000000002 020000000001";

describe("Ethernet", () => {
  // One byte short of the 14 that the header takes. An empty frame still answers one layer.
  it("shows a frame without a whole header by its bytes", () => {
    expect(dissect(fromHex("0102030405060708090a0b0c08"))).toMatchObject([
      { name: "Truncated frame", value: "13 bytes", start: 0, len: 13 },
    ]);
    expect(dissect([])).toHaveLength(1);
  });

  it("reads four tags, each with the type that follows it", () => {
    // Five tags, one more than are taken apart, so the last shows up under its name alone.
    const tags = "88a8 0001 8100 0002 9100 0003 8100 0004 8100 0005 0800 01";
    const layers = dissect(fromHex(ADDRESSES + tags));
    expect(keysOf(layers)).toBe("eth vlan vlan#2 vlan#3 vlan#4 8021qvlan");
    expect(valueAt(layers, "/eth/type")).toBe("0x88a8 (802.1ad VLAN)");
    expect(layers[1]).toMatchObject({ name: "802.1ad VLAN", start: 14, len: 4 });
    expect(valueAt(layers, "/vlan/type")).toBe("0x8100 (802.1Q VLAN)");
    expect(valueAt(layers, "/vlan#2/vid")).toBe("2");
    // Only three bytes follow the tag's type where four are needed, so it isn't read as a tag.
    expect(keysOf(dissect(fromHex(`${ADDRESSES} 8100 000108`)))).toBe("eth 8021qvlan");
  });

  it("reads on behind every kind of tag, and counts them together", () => {
    const tag = { vlan: "8100 0001", rtag: "f1c1 0000 0007", hsr: "892f 1021 0007" };
    // Without the 12 address bytes the datagram starts with its type field, which is what each tag
    // has to end in.
    const datagram = udp(9000, []).subarray(12);
    const keys = (...tags: readonly string[]) =>
      keysOf(dissect(join(fromHex(ADDRESSES), ...tags.map(fromHex), datagram)));
    expect(keys(tag.rtag, tag.vlan)).toBe("eth rtag vlan ip udp");
    expect(keys(tag.hsr, tag.vlan, tag.rtag)).toBe("eth hsr vlan rtag ip udp");
    // The limit of four holds for the mixture, not for each kind: the fifth tag is the second
    // R-TAG, and it stays unread.
    expect(keys(tag.vlan, tag.rtag, tag.vlan, tag.vlan, tag.rtag)).toBe(
      "eth vlan rtag vlan#2 vlan#3 8021cbrtag",
    );
    // The 0003 behind the tag is a length: it covers e0e003 and leaves the last byte over as data.
    const counted = join(fromHex(ADDRESSES), fromHex(tag.hsr), fromHex("0003 e0e003 00"));
    expect(keysOf(dissect(counted))).toBe("eth hsr llc data");
  });

  it("calls a type that it takes apart by a name", () => {
    const names = [0x88b8, 0x88ba, 0x8892, 0x1234].map((type) =>
      valueAt(dissect(ether(type, new Uint8Array(46))), "/eth/type"),
    );
    expect(names).toEqual([
      "0x88b8 (GOOSE)",
      "0x88ba (SV)",
      "0x8892 (PROFINET RT)",
      "0x1234 (unknown)",
    ]);
    expect(valueAt(dissect(ipv4(88, new Uint8Array(20))), "/ip/proto")).toBe("88 (EIGRP)");
  });

  it("takes a small type for a length, and what it doesn't count for padding", () => {
    // Header 14 and three counted bytes put the padding at 17.
    const [eth, , padding] = dissect(ether(3, fromHex("e0e003 0000")));
    expect(eth).toMatchObject({ name: "IEEE 802.3 Ethernet", len: 14 });
    expect(padding).toMatchObject({ name: "Padding", start: 17, len: 2 });
    // A length beyond the frame leaves no padding, yet its region keeps the declared end, 14 + 100
    // = 114.
    const long = dissect(ether(100, fromHex("e0e003 0000")));
    expect(long.some(({ name }) => name === "Padding")).toBe(false);
    expect(nodeAt(long, "/eth/length")?.lenOf).toMatchObject({
      at: 12,
      enc: "be16",
      from: 14,
      to: 114,
    });
  });

  it("stops a label stack without an end after eight labels", () => {
    // Zero bytes never set the bottom-of-stack bit, so only the limit ends the stack: 8 labels of
    // 4 bytes. 0x99 then opens neither an IPv4 nor an IPv6 header.
    const layers = dissect(ether(0x8847, join(new Uint8Array(32), fromHex("99 01"))));
    expect(layers[1]).toMatchObject({ key: "mpls", len: 32 });
    expect(layers[1]?.children).toHaveLength(8);
    expect(valueAt(layers, "/mpls/label0")).toBe("0 (reserved)");
    expect(layers[2]).toMatchObject({ key: "data", value: "2 bytes" });
  });

  it("finds the datagram behind a label, even one whose source reads as a type", () => {
    // 34.235 is ERSPAN's number; the checksum is wrong, and padding follows.
    const datagram = udp(9000, [1]).subarray(14);
    datagram.set([0x22, 0xeb, 1, 2], 12);
    // 00064b40 is label 100 with the bottom bit set and a TTL of 64. The 20 bytes of padding keep
    // the datagram's length from matching the rest of the frame, so its first byte has to settle
    // the matter.
    const layers = dissect(ether(0x8847, join(fromHex("00064b40"), datagram, new Uint8Array(20))));
    expect(keysOf(layers)).toBe("eth mpls ip udp data data#2");
  });

  it("names a payload it knows by name alone", () => {
    expect(dissect(ether(0x8906, [1]))[1]).toMatchObject({ key: "fcoe", name: "FCoE", len: 1 });
    expect(dissect(ether(0x1234, [1]))[1]).toMatchObject({ key: "data", name: "Data" });
    // An empty payload adds no layer, not even a named one.
    expect(dissect(ether(0x8906, []))).toHaveLength(1);
  });

  it("takes a pile of headers apart until one was entered 32 times again", () => {
    // Each repeat is a whole 14-byte Ethernet header whose type announces another. The 33 inner
    // ones that are read leave 467 * 14 = 6538 bytes.
    const layers = dissect(ether(0x6558, fromHex(`${ADDRESSES} 6558`.repeat(500))));
    expect(layers).toHaveLength(1 + 33 + 1);
    expect(layers.at(-1)).toMatchObject({ key: "data", value: `${(500 - 33) * 14} bytes` });
  });
});

describe("AFDX", () => {
  // A UDP header from port 49152 to 9000, of length 9 and without a checksum, and one byte of
  // payload.
  const datagram = (destination: string) =>
    ipv4(17, fromHex("c000 2328 0009 0000 01"), destination);
  // Swaps the 12 address bytes for an AFDX destination with VL 7 and the given source, and appends
  // what follows the datagram.
  const withLink = (frame: Uint8Array, source: string, after: string) =>
    join(fromHex("030000000007"), fromHex(source), frame.subarray(12), fromHex(after));

  it("checks the addresses and finds the sequence number behind the padding", () => {
    const layers = dissect(withLink(datagram("e0e00007"), "020000010240", "0000 05"));
    expect(keysOf(layers)).toBe("eth afdx ip udp data data#2 afdx_sn");
    expect(layers[1]?.name).toBe("AFDX (ARINC 664 part 7), VL 7, network B");
    expect(valueAt(layers, "/afdx/vlip")).toBe("224.224.0.7 (224.224 and the VL)");
    expect(nodeAt(layers, "/afdx/bad")).toBeUndefined();
    expect(layers.at(-1)).toMatchObject({ name: "AFDX sequence number: 5", len: 1 });
  });

  it("says what is wrong with the addresses", () => {
    // The destination lacks 224.224 and the source ends in 0xe0, whose top three bits are all set
    // and name no network.
    const layers = dissect(withLink(datagram("0a000001"), "02000101 02e0", "00"));
    expect(layers[1]?.name).toMatch(/network \? \(7\)$/);
    expect(valueAt(layers, "/afdx/bad")).toMatch(/\[not an AFDX address/);
    expect(valueAt(layers, "/afdx/iface")).toBe("unknown (111)");
    expect(valueAt(layers, "/afdx/vlip")).toBe("10.0.0.1 [does not carry the VL ID]");
    expect(valueAt(layers, "/afdx_sn/sn")).toBe("0 (after a reset)");
  });

  it("leaves a tunnelled datagram's padding alone", () => {
    // The outer length counts these two zeros, so they are the inner datagram's padding, and only
    // the 09 behind both is the sequence number.
    const inner = join(datagram("0a000001").subarray(14), [0, 0]);
    const layers = dissect(withLink(ipv4(4, inner, "e0e00007"), "020000010220", "09"));
    expect(keysOf(layers)).toBe("eth afdx ip ip#2 udp data data#2 afdx_sn");
    expect(layers.at(-1)?.name).toBe("AFDX sequence number: 9");
    expect(valueAt(layers, "/afdx/vlip")).toMatch(/and the VL/);
  });
});

describe("a datagram in a frame", () => {
  it("ends where its length says", () => {
    // 14 + 20 + 8 + 1 bytes make 43, and 17 more fill the frame to 60.
    const padded = join(udp(9000, [1]), new Uint8Array(17));
    expect(dissect(padded).at(-1)).toMatchObject({ name: "Padding", start: 43, len: 17 });
  });
});
