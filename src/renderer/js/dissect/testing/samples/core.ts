/*
 * Samples of the layers that other protocols rest on: tags, ARP, ICMP, IPv6 extensions, TCP,
 * tunnels, PTP and AFDX. The frame helpers work out the IP, UDP and TCP lengths and most
 * checksums, while the tunnel and PTP headers are written out by hand. A tunnel's inner layers
 * carry a number, such as `eth#2`, because the outer frame has already used the plain key.
 */
import { internetChecksum } from "../../../../../core/shared/frame/checksum.ts";
import { be, ether, fromHex, ipv4, ipv6, join, tcp, udp, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * A whole Ethernet frame of 14 + 20 + 8 + 5 = 47 bytes. Tunnels that carry Ethernet take it as it
 * is; MPLS and the R-TAG take it from byte 14, because the IP header follows them directly.
 */
const INNER = udp(9000, fromHex("0102030405"));

/** An ICMP message with its checksum, which covers no addresses. */
function icmp(hex: string): Uint8Array {
  const message = fromHex(hex);
  // The sum must be written before `ipv4` is called, which copies the message and derives the
  // sender's address from its bytes. ICMPv6 does cover the addresses, so its sample goes through
  // `withSum` instead.
  message.set(be(2, internetChecksum(message, 0, message.length, 2)), 2);
  return ipv4(1, message);
}

/** Tags between the addresses and the type of a frame. */
const tagged = (frame: Uint8Array, tags: string) =>
  join(frame.subarray(0, 12), fromHex(tags), frame.subarray(12));

/**
 * An announce message of 64 bytes, the 0040 in its header. The same bytes serve over Ethernet and
 * over UDP.
 */
const PTP = fromHex(`1b 12 0040 00 00 0008 0000000000000000 00000000
  0200 00ff fe00 0001 0001 0007 05 01 00000000 0000 0000 0000 0025 00 f8 fe fe ffff 80
  0200 00ff fe00 0001 0000 a0`);

/**
 * The text field is filled up with 11 zero bytes to 16; with the 88 at the end the message has 124
 * bytes.
 */
const PTP1 = fromHex(`0001 0001 5f44464c54 ${"00".repeat(11)} 01 01 020000000001 0001 0007 00 00
  0000 ${"00".repeat(88)}`);

export const samples: FamilySamples = {
  protos: { rtag: "ieee8021cb", icmpv6: "icmpv6" },
  samples: [
    {
      name: "Two VLAN tags",
      frame: tagged(INNER, "88a8 6064 8100 1065"),
      layers: ["vlan#2", "data"],
      except: {
        "/vlan": "tshark has a protocol of its own for the outer tag",
        ieee8021ad: "the outer tag",
      },
    },
    {
      name: "ARP request",
      frame: ether(
        0x0806,
        fromHex("0001 0800 06 04 0001 020000000001 0a000001 000000000000 0a000002"),
        "ffffffffffff",
      ),
      layers: ["arp"],
    },
    {
      name: "MPLS with two labels",
      frame: ether(0x8847, join(fromHex("00064a40 00065b3f"), INNER.subarray(14))),
      layers: ["mpls", "data"],
      except: { "/mpls": "tshark has a layer for each label" },
    },
    {
      name: "R-TAG",
      frame: ether(0xf1c1, join(fromHex("0000 1234 0800"), INNER.subarray(14))),
      layers: ["rtag", "data"],
      except: { "/rtag/rsv": "tshark leaves out the reserved bytes" },
    },
    { name: "ICMP echo", frame: icmp("08 00 0000 1234 0001 616263"), layers: ["icmp"] },
    {
      name: "ICMPv6 neighbour solicitation",
      frame: withSum(ipv6(58, fromHex("87 00 0000 00000000 fd000000000000000000000000000002")), 2),
      layers: ["icmpv6"],
    },
    {
      name: "IPv6 fragment header of a whole datagram",
      frame: ipv6(44, fromHex("3b 00 0000 12345678 01020304")),
      layers: ["ext", "nonextheader"],
      except: {
        "/ipv6": "tshark counts the extension headers",
        "/ext": "tshark has a protocol for each extension header",
        "/ext/m": "tshark lists the bit over the two bytes that hold it",
        "ipv6.fraghdr": "the extension header",
        "/nonextheader": "tshark shows what follows as data",
      },
    },
    {
      name: "TCP with options",
      frame: withSum(
        ipv4(
          6,
          fromHex(`c000 2328 00000001 00000000 a0 02 ffff 0000 0000
            020405b4 01 030307 0402 080a 00000001 00000000`),
        ),
        16,
      ),
      layers: [],
    },
    { name: "TCP segment", frame: tcp(9000, fromHex("0102")), layers: ["data"] },
    {
      name: "VXLAN",
      frame: udp(4789, join(fromHex("08000000 00006400"), INNER)),
      layers: ["vxlan", "eth#2", "ip#2", "udp#2", "data"],
    },
    {
      name: "Geneve with options",
      frame: udp(6081, join(fromHex("02 00 6558 00006400 0102 0001 00000007"), INNER)),
      layers: ["geneve", "eth#2", "ip#2", "udp#2", "data"],
    },
    {
      name: "GRE with key and sequence number",
      frame: ipv4(47, join(fromHex("3000 6558 00000005 00000006"), INNER)),
      layers: ["gre", "eth#2", "ip#2", "data"],
    },
    {
      name: "ERSPAN type I",
      frame: ipv4(47, join(fromHex("0000 88be"), INNER)),
      layers: ["gre", "eth#2", "ip#2", "data"],
      except: { erspan: "a layer of no bytes" },
    },
    {
      name: "ERSPAN type II",
      frame: ipv4(47, join(fromHex("1000 88be 00000006 1064 0005 00000003"), INNER)),
      layers: ["gre", "erspan", "eth#2", "ip#2", "data"],
      except: { "/erspan": "tshark counts the mirrored frame" },
    },
    {
      name: "ERSPAN type III",
      frame: ipv4(47, join(fromHex("1000 22eb 00000006 2064 0005 00000009 0000 0000"), INNER)),
      layers: ["gre", "erspan", "eth#2", "ip#2", "data"],
      except: {
        "/erspan": "tshark counts the mirrored frame",
        "/erspan/o": "tshark lists the bit over the two bytes that hold it",
      },
    },
    { name: "gPTP announce", frame: ether(0x88f7, PTP), layers: ["ptp"] },
    { name: "PTP version 1", frame: udp(319, PTP1, 319), layers: ["ptp"] },
    { name: "PTP over UDP", frame: udp(320, PTP), layers: ["ptp"] },
    {
      name: "AFDX",
      frame: join(
        ipv4(17, fromHex("c000 2328 000a 0000 0102"), "e0e0 0007").map((byte, i) =>
          i < 12 ? (fromHex("030000000007 020000010220")[i] as number) : byte,
        ),
        [0],
      ),
      layers: ["afdx", "data", "afdx_sn"],
      unjudged: "tshark knows AFDX only from its preferences",
    },
  ],
};
