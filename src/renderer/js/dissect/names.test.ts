/*
 * Checks the texts made for display: IPv6 addresses, layer headings, short layer names and the
 * chain of protocols. Most cases build whole frames with the helpers and run them through the
 * dissectors, so a change in a layer's keys or names shows up here too.
 */
import { describe, expect, it } from "vitest";
import { abbrOf, chainText, dissect, headingOf } from "../dissect.ts";
import { ip6 } from "./bytes.ts";
import { layer } from "./nodes.ts";
import { ether, fromHex, ipv4, join, udp } from "./testing/frames.ts";

describe("addresses", () => {
  it.each([
    ["00".repeat(16), "::"],
    ["20010db8000000000000000000000001", "2001:db8::1"],
    ["20010000000300040005000600070008", "2001:0:3:4:5:6:7:8"],
    ["00010000000000020000000000030004", "1::2:0:0:3:4"],
    ["00000000000300040005000600070008", "::3:4:5:6:7:8"],
    ["00010002000300040005000600000000", "1:2:3:4:5:6::"],
  ])("write %s as %s", (hex, text) => {
    expect(ip6(fromHex(hex), 0)).toBe(text);
  });
});

describe("headings", () => {
  it("repeat the values that the layer has", () => {
    const [eth, ip, udpLayer] = dissect(udp(69, [0, 4, 0, 1]));
    expect(eth && headingOf(eth)).toBe(
      "Ethernet II, Src: 02:00:00:00:00:01, Dst: 02:00:00:00:00:02",
    );
    expect(udpLayer && headingOf(udpLayer, ({ value }) => `<${value}>`)).toBe(
      "User Datagram Protocol, Src Port: <49152>, Dst Port: <69 (TFTP)>",
    );
    // No child has the key "none", so headingOf passes over it and the bare name is left.
    expect(ip && headingOf({ ...ip, sum: ["none"] })).toBe("Internet Protocol Version 4");
  });

  it("are short by key, else by name without its bracket", () => {
    expect(abbrOf(layer("ip#2", "Any", 0, 1))).toBe("IPv4");
    // This name doesn't end in a bracket, so abbrOf would keep it whole; the short form has to
    // come from an ABBR entry for the key.
    expect(abbrOf(layer("afdx", "AFDX (ARINC 664 part 7), VL 7", 0, 1))).toBe("AFDX");
    expect(abbrOf(layer("unheardof", "Unheard Of (X)", 0, 1))).toBe("Unheard Of");
  });
});

describe("the chain", () => {
  it("names the protocols, and a segment's flags", () => {
    // In 5012 the 5 is a header of five words, and 0x12 is SYN (0x02) with ACK (0x10).
    const syn = fromHex("c000 2328 00000001 00000000 5012 ffff 0000 0000");
    const tunnel = udp(4789, join(fromHex("08000000 00006400"), ipv4(6, syn)));
    expect(chainText(tunnel)).toBe(
      "Ethernet › IPv4 › UDP › VXLAN › Ethernet › IPv4 › TCP [SYN, ACK]",
    );
    expect(chainText(ether(0x1234, [0]))).toBe("Ethernet");
    expect(chainText(new Uint8Array(3))).toBe("—");
  });

  it("is made anew for another preamble", () => {
    const frame = join(fromHex("55555555555555d5"), udp(9000, [1]), [0, 0, 0, 0]);
    // Read from byte 0, the type field falls on the end of the destination address, 0x0002. That
    // is below FIRST_TYPE, so it counts as a length.
    expect(chainText(frame)).toBe("Ethernet › LLC");
    expect(chainText(frame, 8)).toBe("Ethernet › IPv4 › UDP (raw)");
    // Repeats the first call, so that a chain kept from the call with a preamble would be noticed.
    expect(chainText(frame)).toBe("Ethernet › LLC");
  });
});
