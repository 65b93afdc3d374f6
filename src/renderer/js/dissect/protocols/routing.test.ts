/*
 * Checks dissectors of routing, gateway and naming protocols through whole frames. The frame
 * builders wrap a payload in its lower layers, `dissect` turns the frame into layers, and the
 * tests look fields up by paths such as `/ospf/checksum`. Checksums are tested by what
 * `fixChecksums` writes, so the payloads may carry zeros in their place.
 */
import { describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../../dissect.ts";
import { be, fromHex, ipv4, ipv6, join, tcp, udp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";

/**
 * Where the payload of IP begins: 14 bytes of Ethernet and 20 of IPv4, or 40 of IPv6 in the next
 * constant.
 */
const L4 = 34;
const L4_V6 = 54;

/** The checksum that is written at an offset when the frame's checksums are put right. */
const written = (frame: Uint8Array, at: number) =>
  Buffer.from(fixChecksums(frame).subarray(at, at + 2)).toString("hex");

describe("checksums of protocols over IP", () => {
  it("leave OSPFv2's password out, and a packet with a digest alone", () => {
    const packet = (type: string, auth: string) =>
      ipv4(89, fromHex(`02 05 0018 0a000001 00000000 0000 ${type} ${auth}`));
    // The OSPF checksum stands at offset 12 of its header. The two packets differ in their
    // password alone, so an equal result shows that the password is not summed.
    const open = written(packet("0001", "0000000000000000"), L4 + 12);
    expect(written(packet("0001", "7365637265740000"), L4 + 12)).toBe(open);
    expect(open).not.toBe("0000");

    // Authentication type 2 carries a digest, and the checksum field stays zero: it is shown as
    // none, and the frame must come back unchanged.
    const digest = packet("0002", "0000011000000007");
    expect(valueAt(dissect(digest), "/ospf/checksum")).toBe("0x0000 [none]");
    expect(fixChecksums(digest)).toEqual(digest);
  });

  it("cover a PIM Register's first eight bytes, over IPv6 with the addresses", () => {
    const register = (inner: string) => fromHex(`21 00 0000 40000000 ${inner}`);
    // The words 0x2100 and 0x4000 add up to 0x6100, whose complement is 0x9eff. The inner bytes
    // differ between the two packets and must not change it.
    expect(written(ipv4(103, register("45000014")), L4 + 2)).toBe("9eff");
    expect(written(ipv4(103, register("ffff")), L4 + 2)).toBe("9eff");
    const first = ipv6(103, register("60000000"));
    const other = first.slice();
    // Overwrites everything after the Register's first eight bytes, which must leave the checksum
    // as it was.
    other.fill(0xff, L4_V6 + 8);
    expect(written(first, L4_V6 + 2)).toBe(written(other, L4_V6 + 2));
    // The Register is the same as over IPv4, so the difference can come only from the IPv6
    // addresses and what is summed with them.
    expect(written(first, L4_V6 + 2)).not.toBe("9eff");
  });

  it.each([
    ["igmp", 2, "11 64 0000 ef010101"],
    ["eigrp", 88, "02 05 0000 00000000 00000000 00000000 0000 0064"],
    ["pim", 103, "20 00 0000 0001 0002 0069"],
    ["vrrp", 112, "21 05 64 01 00 01 0000 0a000064"],
    ["vrrp", 112, "31 05 64 01 0064 0000 0a000064"],
    ["ospf", 89, "02 05 0018 0a000001 00000000 0000 0000 0000000000000000"],
  ])("of %s are left alone when the frame is cut short", (key, proto, hex) => {
    // The whole frame must offer a fix first; otherwise its absence from the cut frame would prove
    // nothing.
    const whole = ipv4(proto, fromHex(hex));
    expect(nodeAt(dissect(whole), `/${key}/checksum`)?.fix).toBeDefined();
    const cut = whole.subarray(0, whole.length - 1);
    const checksum = nodeAt(dissect(cut), `/${key}/checksum`);
    expect(checksum?.value).toContain("unverified");
    expect(checksum?.fix).toBeUndefined();
  });
});

describe("IGMP", () => {
  it("passes a record's sources and auxiliary data", () => {
    // The first record has 8 bytes of its own, three sources of 4 bytes and one word of auxiliary
    // data: 8 + 12 + 4 = 24. The second starts right after it and has neither, so it takes 8.
    const report = `22 00 0000 0000 0002
      02 01 0003 ef010101 0a000001 0a000002 0a000003 01020304  04 00 0000 ef010102`;
    const [first, second] = (dissect(ipv4(2, fromHex(report))).at(-1)?.children ?? []).slice(-2);
    expect(first).toMatchObject({ key: "rec0", value: "239.1.1.1 Mode Is Exclude", len: 24 });
    expect(second).toMatchObject({ key: "rec1", start: (first?.start ?? 0) + 24, len: 8 });
  });
});

describe("BGP", () => {
  const message = (length: number, type: number) =>
    join(new Uint8Array(16).fill(0xff), be(2, length), [type]);

  it("reads one message after the other, and leaves a part of one as data", () => {
    const keepalive = message(19, 4);
    // Two messages of 19 bytes are followed by 10 bytes of a third, too few for a header.
    const layers = dissect(tcp(179, join(keepalive, keepalive, keepalive.subarray(0, 10))));
    expect(keysOf(layers)).toBe("eth ip tcp bgp bgp#2 data");
    expect(layers.at(-1)).toMatchObject({ value: "10 bytes" });
  });

  it("passes a message whose length leaves out its own header", () => {
    // A length of 0 is less than the 19 bytes of the header. The reader must still move on to the
    // second message, while the field shows the 0 that was sent.
    const layers = dissect(tcp(179, join(message(0, 4), message(19, 4))));
    expect(keysOf(layers)).toBe("eth ip tcp bgp bgp#2");
    expect(valueAt(layers, "/bgp/len")).toBe("0");
  });
});

describe("naming and gateway services", () => {
  it("decode a NetBIOS name and its type", () => {
    // Each pair of letters holds one byte, a half in each, counted from A: FH is 5 and 7, 0x57, a
    // W. Spaces (CA) fill the name up to 15 characters, and the last pair, BN, is the type 0x1d.
    const query = join(
      fromHex("1234 0110 0001 0000 0000 0000 20"),
      "FHEPFCELEHFCEPFFFACACACACACACABN",
      fromHex("00 0020 0001"),
    );
    const layers = dissect(udp(137, query));
    expect(layers.at(-1)?.name).toBe("NetBIOS Name Service, Name query request");
    expect(valueAt(layers, "/nbns/name")).toBe("WORKGROUP<1d>");
    expect(valueAt(layers, "/nbns/qtype")).toBe("NB (32)");
  });

  it("name a RIP request for everything, and read 25 entries at most", () => {
    const all = fromHex("01 02 0000 0000 0000 00000000 00000000 00000000 00000010");
    expect(nodeAt(dissect(udp(520, all)), "/rip/r0")?.name).toBe("Whole routing table request");
    // The zeros make 26 entries, one more than is read, so the last key is r24.
    const many = dissect(udp(520, join(fromHex("02020000"), new Uint8Array(26 * 20))));
    expect(many.at(-1)?.children.at(-1)?.key).toBe("r24");
  });

  it("are found by the destination's port first", () => {
    const none = new Uint8Array(12);
    // The last argument is the source port. Ports 520 and 521 both have a dissector, and the
    // destination's must win.
    expect(keysOf(dissect(udp(521, none, 520)))).toBe("eth ip udp ripng");
    expect(keysOf(dissect(udp(4500, none, 500)))).toBe("eth ip udp isakmp");
    expect(keysOf(dissect(udp(443, none)))).toBe("eth ip udp quic");
  });
});
