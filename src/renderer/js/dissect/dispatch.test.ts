/*
 * Holds a list of EtherTypes, IP protocols and ports against the registered dissectors in both
 * directions: a listed number has to lead to its layer, and a registered number has to be listed.
 * The payloads are cut from the sample frames before the tests run, so a row whose layer is in no
 * sample fails. The other tests keep samples and short names in step, and try frames whose number
 * or address suggests the wrong protocol.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { abbrOf, dissect } from "../dissect.ts";
import { ABBR, baseKey } from "./names.ts";
import { sets } from "./sets.ts";
import { type Bytes, ether, fromHex, ipv4, join, tcp, udp } from "./testing/frames.ts";
import { keysOf } from "./testing/look.ts";
import { allSamples } from "./testing/samples.ts";

/**
 * The same words are the keys of `sets.protocols`, where the test for unlisted numbers looks them
 * up.
 */
type Table = "etype" | "ipproto" | "udp" | "tcp";

/** Which layer each number leads to, and its short name. */
const ROWS: readonly (readonly [Table, readonly number[], key: string, short: string])[] = [
  ["etype", [0x8892], "pn_dcp", "PN-DCP"],
  ["etype", [0x88a4], "ecat", "EtherCAT"],
  ["etype", [0x88ab], "epl", "POWERLINK"],
  ["etype", [0x88b8], "goose", "GOOSE"],
  ["etype", [0x88ba], "sv", "SV"],
  ["etype", [0x88cc], "lldp", "LLDP"],
  ["etype", [0x22f0], "avtp", "AVTP"],
  ["etype", [0x88e5], "macsec", "MACsec"],
  ["etype", [0x888e], "eapol", "EAPoL"],
  ["etype", [0x8863, 0x8864], "pppoe", "PPPoE"],
  ["etype", [0x8809], "lacp", "LACP"],
  ["etype", [0x9000], "loop", "LOOP"],
  ["etype", [0x0842], "wol", "WoL"],
  ["etype", [0x88e1], "homeplug", "HomePlug AV"],
  ["etype", [0x88cd], "sercosiii", "SERCOS III"],
  ["etype", [0x890f], "cclink_ie", "CC-Link IE"],
  ["etype", [0x892f], "hsr", "HSR"],
  ["etype", [0x88e3], "mrp", "MRP"],
  ["etype", [0x80e1], "dlr", "DLR"],
  ["etype", [0x891d], "tte_pcf", "TTE PCF"],
  ["etype", [0xb62c], "uadp", "OPC UA UADP"],
  ["ipproto", [2], "igmp", "IGMP"],
  ["ipproto", [88], "eigrp", "EIGRP"],
  ["ipproto", [89], "ospf", "OSPF"],
  ["ipproto", [103], "pim", "PIM"],
  ["ipproto", [112], "vrrp", "VRRP"],
  ["ipproto", [115], "l2tp", "L2TPv3"],
  ["ipproto", [50], "esp", "ESP"],
  ["udp", [53, 5353, 5355], "dns", "DNS"],
  ["udp", [67, 68], "dhcp", "DHCP"],
  ["udp", [69], "tftp", "TFTP"],
  ["udp", [123], "ntp", "NTP"],
  ["udp", [161, 162], "snmp", "SNMP"],
  ["udp", [514], "syslog", "Syslog"],
  ["udp", [2222], "enip_io", "CIP I/O"],
  ["udp", [5004], "rtp", "RTP"],
  ["udp", [5060], "sip", "SIP"],
  ["udp", [5094], "hart_ip", "HART-IP"],
  ["udp", [5555], "xcp", "XCP"],
  ["udp", [5683], "coap", "CoAP"],
  ["udp", [9600], "omron", "FINS"],
  ["udp", [13400], "doip", "DoIP"],
  ["udp", [20000], "cannelloni", "cannelloni"],
  ["udp", [30490, 30501], "someip", "SOME/IP"],
  ["udp", [34964], "dcerpc", "DCE/RPC"],
  ["udp", [47808], "bvlc", "BVLC"],
  ["udp", [3784, 4784], "bfd", "BFD"],
  ["udp", [546, 547], "dhcpv6", "DHCPv6"],
  ["udp", [137], "nbns", "NBNS"],
  ["udp", [520], "rip", "RIP"],
  ["udp", [521], "ripng", "RIPng"],
  ["udp", [1985], "hsrp", "HSRP"],
  ["udp", [3222], "glbp", "GLBP"],
  ["udp", [443], "quic", "QUIC"],
  ["udp", [4433], "dtls", "DTLS"],
  ["udp", [4500], "natt", "NAT-T"],
  ["udp", [500], "isakmp", "ISAKMP"],
  ["udp", [1812, 1813], "radius", "RADIUS"],
  ["udp", [3478], "stun", "STUN"],
  ["udp", [502], "mbtcp", "Modbus/TCP"],
  ["udp", [17185], "adp", "AVDECC ADP"],
  ["udp", [1900], "ssdp", "SSDP"],
  ["udp", [2055, 4739, 9995], "cflow", "NetFlow"],
  ["udp", [646], "ldp", "LDP"],
  ["udp", [623], "rmcp", "RMCP"],
  ["udp", [1967], "ipsla", "IP SLA"],
  ["udp", [5351], "pcp", "PCP"],
  ["udp", [5246], "capwap", "CAPWAP"],
  ["udp", [7], "echo", "Echo"],
  ["udp", [9], "discard", "Discard"],
  ["udp", [13], "daytime", "Daytime"],
  ["udp", [19], "chargen", "Chargen"],
  ["udp", [37], "time", "Time"],
  ["udp", [3702], "wsd", "WS-Discovery"],
  ["udp", [4840], "uadp", "OPC UA UADP"],
  ["udp", [1883], "mqttsn", "MQTT-SN"],
  ["udp", [7400, 7401, 7410], "rtps", "RTPS"],
  ["udp", [4713], "synphasor", "C37.118"],
  ["udp", [102], "rgoose", "R-GOOSE/R-SV"],
  ["udp", [3671], "knxip", "KNXnet/IP"],
  ["udp", [1628, 1629], "cnip", "CN/IP"],
  ["udp", [5007], "slmp", "SLMP"],
  ["udp", [1089, 1090, 1091], "ff", "FF HSE"],
  ["udp", [5540], "matter", "Matter"],
  ["udp", [4317], "arinc429", "ARINC 429"],
  ["udp", [4318], "arinc825", "ARINC 825"],
  ["udp", [50003], "ch10udp", "Ch10 UDP"],
  ["udp", [3000], "dis", "DIS"],
  ["udp", [52001], "ccsds", "CCSDS"],
  ["udp", [4586], "stanag4586", "STANAG 4586"],
  ["udp", [60000], "autosar_pdu", "AUTOSAR PDU"],
  ["tcp", [80, 8080], "http", "HTTP"],
  ["tcp", [102, 3389, 20001], "tpkt", "TPKT"],
  ["tcp", [443], "tls", "TLS"],
  ["tcp", [502], "mbtcp", "Modbus/TCP"],
  ["tcp", [1883], "mqtt", "MQTT"],
  ["tcp", [2404], "iec104", "IEC 104"],
  ["tcp", [4840], "opcua", "OPC UA"],
  ["tcp", [5060], "sip", "SIP"],
  ["tcp", [5094], "hart_ip", "HART-IP"],
  ["tcp", [13400], "doip", "DoIP"],
  ["tcp", [20000], "dnp3", "DNP3"],
  ["tcp", [30501], "someip", "SOME/IP"],
  ["tcp", [44818], "enip", "EtherNet/IP"],
  ["tcp", [179], "bgp", "BGP"],
  ["tcp", [49], "tacplus", "TACACS+"],
  ["tcp", [23], "telnet", "Telnet"],
  ["tcp", [21], "ftp", "FTP"],
  ["tcp", [25], "smtp", "SMTP"],
  ["tcp", [110], "pop", "POP"],
  ["tcp", [143], "imap", "IMAP"],
  ["tcp", [515], "lpd", "LPD"],
  ["tcp", [22], "ssh", "SSH"],
  ["tcp", [139, 445], "nbss", "NBSS"],
  ["tcp", [10050, 10051], "zabbix", "Zabbix"],
  ["tcp", [7], "echo", "Echo"],
  ["tcp", [13], "daytime", "Daytime"],
  ["tcp", [19], "chargen", "Chargen"],
  ["tcp", [43], "whois", "WHOIS"],
  ["tcp", [9100], "raw_print", "Raw print"],
  ["tcp", [4712], "synphasor", "C37.118"],
  ["tcp", [18245], "srtp", "SRTP"],
  ["tcp", [4059], "dlms", "DLMS"],
  ["tcp", [5007], "slmp", "SLMP"],
  ["tcp", [10001], "mbus", "M-Bus"],
  ["tcp", [1502], "mbrtu", "Modbus RTU"],
  ["tcp", [6000], "websocket", "WebSocket"],
];

/**
 * Wraps a payload so that the number under test is what leads to it; one test body can then serve
 * the rows of all four tables.
 */
const CARRY: Readonly<Record<Table, (number: number, payload: Bytes) => Uint8Array>> = {
  etype: ether,
  ipproto: ipv4,
  udp,
  tcp,
};

/** A payload of each protocol, by its layer key, from the first sample that has one. */
const payloads = new Map<string, Uint8Array>();

// The rows become tests before this has run, so the payloads can be read only inside a test's
// body.
beforeAll(async () => {
  for (const { frame } of await allSamples()) {
    for (const { key, start } of dissect(frame)) {
      if (!payloads.has(baseKey(key))) {
        // The view runs to the end of the frame and not of the layer, so the payload brings along
        // whatever the sample holds behind it.
        payloads.set(baseKey(key), frame.subarray(start));
      }
    }
  }
});

describe("dispatch tables", () => {
  it.each(ROWS)("%s %j: %s", (table, numbers, key, short) => {
    const payload = payloads.get(key);
    expect(payload, "a sample with this layer").toBeDefined();
    for (const number of numbers) {
      // The empty payload is there for the type alone: without a sample, the expectation above has
      // already ended the test.
      const layers = dissect(CARRY[table](number, payload ?? []));
      const found = layers.find((layer) => layer.key === key);
      // When the layer is missing, the value is undefined, so a number that leads elsewhere fails
      // here just like a wrong short name.
      expect(found && abbrOf(found), `${table} ${number}`).toBe(short);
    }
  });

  it.each(["etype", "ipproto", "udp", "tcp"] as const)("%s has no other rows", (table) => {
    // Duplicates are kept on purpose of the comparison: a number listed twice for one table makes
    // this list longer than the registered one, which can hold it only once.
    const known = ROWS.flatMap(([each, numbers]) => (each === table ? numbers : []));
    const registered = Object.keys(sets.protocols[table]).map(Number);
    // Both are sorted by value; without the comparison function, 102 would come before 13.
    expect(registered.toSorted((a, b) => a - b)).toEqual(known.toSorted((a, b) => a - b));
  });
});

describe("samples", () => {
  it("hold every layer that has a name", () => {
    // The samples are dissected without a raw value, so these two layers are not expected among
    // them.
    const onlyRaw = ["preamble", "fcs"];
    const missing = [...ABBR.keys()].filter((key) => !payloads.has(key) && !onlyRaw.includes(key));
    expect(missing).toEqual([]);
  });

  it("hold no layer without a short name", () => {
    // What no dissector reads is called by the name of its number.
    const named = ["nonextheader"];
    // The comparison is exact: it fails for a new layer without a short name, and also when the
    // one named here gets a short name or leaves the samples.
    expect([...payloads.keys()].filter((key) => !ABBR.has(key))).toEqual(named);
  });
});

// The rows give ports 3478 and 443 to STUN and QUIC, so the two DTLS frames show that the content
// can overrule the port. The last frame has a destination like that of AFDX, but a length where
// AFDX has an EtherType.
it("shows no protocol that only shares a number with the frame's own", () => {
  // A whole record: type, version, epoch 1, sequence number 1, and a length of 2 with its two
  // bytes.
  const dtls = fromHex("16 fefd 0001 000000000001 0002 abcd");
  const mms = fromHex("0300000f 02f080 32 41 c2 03 04 05 06 07 08");
  const llc = (header: string, dst?: string) => {
    const body = fromHex(`${header} 0001 01 0102 ${"00".repeat(40)}`);
    // The body's length takes the place of the EtherType, which makes this an 802.3 frame: a
    // header of three bytes gives 3 + 45 = 48.
    return ether(body.length, body, dst);
  };
  const cases: [string, Uint8Array, string][] = [
    ["DTLS beside STUN", udp(3478, dtls), "dtls"],
    ["DTLS beside QUIC", udp(443, dtls), "dtls"],
    ["the rest of a long MMS message", tcp(102, mms), "tpkt cotp data"],
    ["GVRP", llc("424203"), "eth llc data"],
    ["CLNP", llc("fefe03 81"), "eth llc data"],
    ["ES-IS", llc("fefe03 82"), "eth llc data"],
    ["IPv6 behind LLC", llc("fefe03 8e"), "eth llc data"],
    ["an 802.3 frame to an address of AFDX", llc("424203", "03 00 00 00 00 01"), "eth llc data"],
  ];
  for (const [name, frame, keys] of cases) {
    // Only the layers that carry UDP or TCP are cut off; the LLC frames keep their "eth".
    expect(keysOf(dissect(frame)).replace(/^eth ip (udp|tcp) /, ""), name).toBe(keys);
  }
});

it("finds the Ethernet frame in L2TPv3 behind a cookie of any size", () => {
  // The packet doesn't tell the size of its cookie, so the inner frame has to be found by its
  // look. Three forms are tried: a plain EtherType, a VLAN tag, and an 802.3 length of 39, which
  // is 4 bytes of header and 35 zeros.
  const inner = [
    ether(0x0806, fromHex(`0001 0800 0604 0001 ${"00".repeat(38)}`)),
    ether(0x8100, fromHex(`0007 0800 ${"00".repeat(42)}`)),
    ether(39, fromHex(`fefe03 83 ${"00".repeat(35)}`)),
  ];
  // L2TPv3 knows cookies of 0, 4 and 8 bytes.
  for (const cookie of ["", "01020304", "0102030405060708"]) {
    for (const frame of inner) {
      const layers = dissect(ipv4(115, join(fromHex(`00000005 ${cookie}`), frame)));
      // In front of the cookie stand 14 bytes of Ethernet, 20 of IPv4 and 4 of session ID, 38 in
      // all. Two digits make a byte, so the cookie of eight digits moves the inner frame to 42.
      expect(layers.find(({ key }) => key === "eth#2")?.start).toBe(38 + cookie.length / 2);
    }
  }
});
