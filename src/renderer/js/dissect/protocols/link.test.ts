/*
 * Checks the link layer protocols from the outside: each test builds a frame from hex, dissects it
 * and looks up nodes by their path. The first group sends IEEE 802.3 frames through LLC and SNAP,
 * the second uses EtherTypes. Some tests also edit a frame or repair its checksum and then dissect
 * the result again.
 */
import { describe, expect, it } from "vitest";
import { abbrOf, dissect, fixChecksums } from "../../dissect.ts";
import { ether, fromHex, join } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";

/** An IEEE 802.3 frame without padding. */
function llc(hex: string) {
  const body = fromHex(hex);
  // In an IEEE 802.3 frame the length stands where the EtherType would be.
  return ether(body.length, body);
}

describe("IEEE 802.3 frames", () => {
  it("sum a Cisco packet of odd length as its senders do", () => {
    // The last byte counts as a signed number: 0x81 as 0xff80.
    const cdp = llc("aaaa03 00000c 2000 02 b4 0000 000b 0005 81");
    // 0x02b4 + 0x000b + 0x0005 + 0xff80 is 0x10244; with the carry added back it is 0x0245, whose
    // complement is 0xfdba.
    expect(valueAt(dissect(cdp), "/cdp/checksum")).toContain("should be 0xfdba");
    const udld = llc("aaaa03 00000c 0111 21 00 0000 0004 0005 81");
    expect(valueAt(dissect(udld), "/udld/checksum")).toContain("should be 0xdf75");
    expect(valueAt(dissect(fixChecksums(cdp)), "/cdp/checksum")).toBe("0xfdba [correct]");
  });

  it("leave the checksum of a packet alone that is cut short", () => {
    const cdp = llc("aaaa03 00000c 2000 02 b4 0000 000b 0005 01").subarray(0, -1);
    // The 802.3 length still counts the byte cut off above, so the packet is known to be
    // incomplete, and a sum over the rest would be wrong.
    expect(nodeAt(dissect(cdp), "/cdp/checksum")?.fix).toBeUndefined();
  });

  it("hand a SNAP protocol without organization to the EtherTypes", () => {
    const layers = dissect(llc("aaaa03 000000 9000 0000 0100 0700"));
    expect(keysOf(layers)).toBe("eth llc loop");
    expect(valueAt(layers, "/llc/pid")).toBe("LOOP (0x9000)");
    // The same SNAP header with Cisco's number and a protocol without a dissector: the
    // organization is still named.
    expect(valueAt(dissect(llc("aaaa03 00000c 1234 00")), "/llc/oui")).toBe("0x00000c (Cisco)");
  });

  it("show a BPDU's timers only when all of them are there", () => {
    const bpdu = `0000 00 00 3c 8001001b213a4f5e 00000004 8001001b213a4f5f 8002
      0180 1400 0200 0f00`;
    const layers = dissect(llc(`424203 ${bpdu}`));
    expect(layers.at(-1)?.name).toBe("Spanning Tree Protocol (STP, Configuration)");
    // The first two bytes, 0x8001, hold both the priority 32768 and the system number 1.
    expect(valueAt(layers, "/stp/root")).toBe("32768 / 1 / 00:1b:21:3a:4f:5e");
    // Times count in 1/256 s: 0x0180 is 384, which makes 1.5 s.
    expect(valueAt(layers, "/stp/age")).toBe("1.5 s");
    expect(valueAt(layers, "/stp/flags/role")).toBe("Designated (3)");
    // Two hex digits less cut the last timer in half, and then none of the timers may appear.
    expect(dissect(llc(`424203 ${bpdu}`.slice(0, -2))).at(-1)?.children).toHaveLength(3);
  });

  it("have an IS-IS type typed as the number that it shows, beside reserved bits", () => {
    // 0xef has the three reserved bits set; its lower five give 15.
    const type = nodeAt(dissect(llc("fefe03 831b0100 ef 010000")), "/isis/type");
    expect(type).toMatchObject({ value: "L1 HELLO (15)", ed: { t: "num", width: 5 } });
  });

  it("show a VTP domain as long as the byte before it says", () => {
    const domain = `${"61".repeat(5)}${"62".repeat(27)}`;
    const value = (length: string) =>
      valueAt(dissect(llc(`aaaa03 00000c 2003 02 01 00 ${length} ${domain}`)), "/vtp/domain");
    // Five letters a and 27 letters b fill the 32 bytes, so a wrong length would let a b through.
    // A length of zero shows the whole field.
    expect(value("05")).toBe("aaaaa");
    expect(value("00")).toHaveLength(32);
  });
});

describe("protocols with an EtherType", () => {
  it("end a short MACsec frame's check value where it says", () => {
    const secured = (sl: string, rest: string) =>
      keysOf(dissect(ether(0x88e5, fromHex(`2c ${sl} 00000007 001b213a4f5e0001 ${rest}`))));
    expect(secured("00", "11".repeat(40))).toBe("eth macsec data macsec_icv");
    expect(secured("00", "11".repeat(16))).toBe("eth macsec macsec_icv");
    // A short length of 4 leaves 4 bytes of data and 16 of check value; the other 10 of the 30
    // come after it as data.
    expect(secured("04", "11".repeat(30))).toBe("eth macsec data macsec_icv data#2");
  });

  it("keep every length right when a text grows", () => {
    const eap = ether(0x888e, join(fromHex("01 00 000a 02 07 000a 01"), "alice", [0, 0]));
    const longer = append(eap, "/eapol/eid", "@lab");
    expect(valueAt(longer, "/eapol/eid")).toBe("alice@lab");
    expect(valueAt(longer, "/eapol/len")).toBe("14");
    expect(valueAt(longer, "/eapol/elen")).toBe("14");

    const padi = ether(0x8863, join(fromHex("11 09 0000 0007 0101 0003"), "isp"));
    const renamed = append(padi, "/pppoe/tag0/value", "-2");
    // The outer length counts the tag's four header bytes as well, so 7 becomes 9 while the tag's
    // own 3 becomes 5.
    expect(valueAt(renamed, "/pppoe/len")).toBe("9");
    expect(valueAt(renamed, "/pppoe/tag0/len")).toBe("5");
  });

  it("carry PPP's protocols in a session", () => {
    const ipcp = "11 00 0011 000c 8021 01 01 000a 0306 0a000001";
    const layers = dissect(ether(0x8864, fromHex(ipcp)));
    // 0x8021 is IPCP, which is shown with the same layer as LCP.
    expect(layers.map(abbrOf).join(" › ")).toBe("Ethernet › PPPoE › PPP › LCP");
    expect(valueAt(layers, "/lcp/opt0")).toBe("10.0.0.1");
  });

  it("compare the sixteen copies of a magic packet", () => {
    const packet = ether(0x0842, fromHex(`ffffffffffff ${"001b213a4f5e".repeat(16)}`));
    expect(valueAt(dissect(packet), "/wol/mac")).toBe("00:1b:21:3a:4f:5e, 16 times");
    // Changes the last byte of the sixteenth copy alone, so a check that stops early would miss
    // it.
    packet[packet.length - 1] = 0;
    expect(valueAt(dissect(packet), "/wol/mac")).toContain("[the 16 copies differ]");
  });
});
