/*
 * IEEE 802.3 frames with an LLC header, sorted by what they carry: spanning tree, discovery and
 * trunk protocols, IS-IS, IPv4 and a bare acknowledgement. Small helpers put the LLC or SNAP
 * header before the payload and hand both to `lengthFrame`, which writes the length and pads. The
 * padding decides the expected layers: a body under 46 bytes gets a trailing data layer, a longer
 * one doesn't. The tagged frame is built by hand, since its length stands behind the VLAN tag.
 */
import { type Bytes, ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/** An IEEE 802.3 frame, padded to the smallest that there is. */
function lengthFrame(dst: string, header: string, payload: Bytes): Uint8Array {
  // The LLC header counts towards the length, so it is joined with the payload before anything is
  // measured.
  const body = join(fromHex(header), payload);
  // The length goes where an ethertype would stand and leaves the padding out, which is how a
  // dissector can tell the two apart. The topology change has 3 + 4 = 7 bytes, so the field holds
  // 7 and 39 zeros follow. Without Math.max, a body over 46 bytes would ask for an array of
  // negative size, which throws a RangeError.
  return ether(body.length, join(body, new Uint8Array(Math.max(0, 46 - body.length))), dst);
}

/**
 * SNAP header with a fixed organisation code; only the protocol ID varies, such as 2000 for CDP or
 * 2003 for VTP. The BPDU of one VLAN goes to another address, so it calls `lengthFrame` itself.
 */
const cisco = (pid: string, payload: Bytes) =>
  lengthFrame("01000ccccccc", `aaaa03 00000c ${pid}`, payload);
/**
 * Plain spanning tree uses the LLC header 42 42 03 without SNAP.
 */
const bpdu = (payload: Bytes) => lengthFrame("0180c2000000", "424203", payload);

/**
 * The 30 bytes from the root's ID to the forward delay, shared by four BPDUs. The last four values
 * are in units of 1/256 second: 1400 is 20 seconds, 0200 is 2 and 0f00 is 15. The tagged BPDU
 * spells them out, as its priority 800a carries VLAN 10.
 */
const BRIDGES = "8001 001b213a4f5e 00000004 8001 001b213a4f5f 8002 0100 1400 0200 0f00";

const PDU_LAYER = "tshark has a layer of its own for each kind of PDU";

/**
 * Lengths inside the payloads must be kept in step with the bytes. The two CDP messages have 38
 * and 39 bytes because the checksum runs over 16-bit words and an odd length leaves one byte over;
 * a change to either needs a new checksum. Blocks are counted from 0, so /cdp/tlv2 is the third,
 * of type 0004. In the SNAP sample, the first data layer is the datagram's two bytes and data#2
 * the padding.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Rapid PVST+ BPDU of a tagged VLAN",
      frame: ether(
        0x8100,
        fromHex(`e00a 0032 aaaa03 00000c 010b 0000 02 02 3c 800a001b213a4f5e 00000004
          800a001b213a4f5f 8002 0000 1400 0200 0f00 00 0000 0002 000a`),
      ),
      layers: ["llc", "stp"],
    },
    {
      name: "Configuration BPDU",
      frame: bpdu(fromHex(`0000 00 00 01 ${BRIDGES}`)),
      layers: ["llc", "stp", "data"],
    },
    {
      name: "Topology change",
      frame: bpdu(fromHex("0000 00 80")),
      layers: ["llc", "stp", "data"],
    },
    {
      name: "Rapid Spanning Tree BPDU",
      frame: bpdu(fromHex(`0000 02 02 3c ${BRIDGES} 00`)),
      layers: ["llc", "stp", "data"],
    },
    {
      name: "Multiple Spanning Tree BPDU",
      frame: bpdu(
        join(
          fromHex(`0000 03 02 7c ${BRIDGES} 00 0040 00`),
          "region",
          new Uint8Array(26),
          fromHex("0003 ac36177f50283cd4b83821d8ab26de62 00000010 8000 001b213a4f5f 14"),
        ),
      ),
      layers: ["llc", "stp"],
    },
    {
      name: "BPDU of one VLAN",
      frame: lengthFrame(
        "01000ccccccd",
        "aaaa03 00000c 010b",
        fromHex(`0000 00 00 01 ${BRIDGES} 00 0000 0002 0001`),
      ),
      layers: ["llc", "stp"],
    },
    {
      name: "CDP announcement of even length",
      frame: cisco(
        "2000",
        join(
          fromHex("02 b4 5e53 0001 0007"),
          "sw1",
          fromHex("0003 0008"),
          "Gi01",
          fromHex("0004 0008 00000028 000a 0006 0001 000b 0005 01"),
        ),
      ),
      layers: ["llc", "cdp"],
      except: { "/cdp/tlv2/value": "shown as bytes, not as a number" },
    },
    {
      name: "CDP announcement of odd length",
      frame: cisco(
        "2000",
        join(
          fromHex("02 b4 a89e 0001 0008"),
          "swi1",
          fromHex("0003 0008"),
          "Gi01",
          fromHex("0004 0008 00000028 000a 0006 0001 000b 0005 01"),
        ),
      ),
      layers: ["llc", "cdp"],
      except: { "/cdp/tlv2/value": "shown as bytes, not as a number" },
    },
    {
      name: "Trunk negotiation",
      frame: cisco(
        "2004",
        join(
          fromHex("01 0001 0008"),
          "lab\0",
          fromHex("0002 0005 81 0003 0005 a5 0004 000a 001b213a4f5e"),
        ),
      ),
      layers: ["llc", "dtp", "data"],
    },
    {
      name: "VTP summary",
      frame: cisco(
        "2003",
        join(
          fromHex("02 01 00 03"),
          "lab",
          new Uint8Array(29),
          fromHex("00000007 0a000001"),
          "930301001500",
          fromHex("00112233445566778899aabbccddeeff"),
        ),
      ),
      layers: ["llc", "vtp"],
    },
    {
      name: "VTP subset",
      frame: cisco(
        "2003",
        join(
          fromHex("02 02 01 03"),
          "lab",
          new Uint8Array(29),
          fromHex("00000007 14 00 01 07 0001 05dc 000186a1"),
          "default\0",
        ),
      ),
      layers: ["llc", "vtp"],
    },
    {
      name: "VTP request",
      frame: cisco("2003", join(fromHex("02 03 00 03"), "lab", new Uint8Array(29), [0, 0])),
      layers: ["llc", "vtp"],
    },
    {
      name: "UDLD probe",
      frame: cisco(
        "0111",
        join(
          fromHex("21 00 0369 0001 0007"),
          "sw1",
          fromHex("0002 0007"),
          "Gi1",
          fromHex("0003 0008 00000000 0004 0005 07 0005 0005 05 0006 0007"),
          "sw1",
          fromHex("0007 0008 00000001"),
        ),
      ),
      layers: ["llc", "udld"],
    },
    {
      name: "IS-IS hello of a LAN",
      frame: lengthFrame(
        "0180c2000014",
        "fefe03",
        fromHex(`83 1b 01 00 0f 01 00 00
          01 000000000001 001e 002e 40 00000000000102
          8101cc 010403490001 84040a000001 08020000`),
      ),
      layers: ["llc", "isis"],
      except: { "isis.hello": PDU_LAYER, "/isis/tlv3/value": "tshark leaves padding out" },
    },
    {
      name: "IS-IS link state",
      frame: lengthFrame(
        "0180c2000014",
        "fefe03",
        fromHex("83 1b 01 00 12 01 00 00 001b 04b0 0000000000010000 00000001 0000 03"),
      ),
      layers: ["llc", "isis", "data"],
      except: { "isis.lsp": PDU_LAYER },
    },
    {
      name: "IPv4 in SNAP",
      frame: lengthFrame(
        "020000000002",
        "aaaa03 000000 0800",
        fromHex("4500 0016 0001 0000 40 fd 65e7 0a000001 0a010002 abcd"),
      ),
      layers: ["llc", "data", "data#2"],
    },
    {
      name: "NetBIOS acknowledgement",
      frame: lengthFrame("020000000002", "f0f1 0105", []),
      layers: ["llc", "data"],
    },
  ],
};
