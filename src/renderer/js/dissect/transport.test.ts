import { describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../dissect.ts";
import { ether, fromHex, ipv4, ipv6, join, tcp, udp, withSum } from "./testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "./testing/look.ts";

/** A TCP header of a size in words, its flags and options given. */
const segment = (words: number, flags: number, options: string) =>
  ipv4(
    6,
    join(
      fromHex("c000 2328 00000001 00000002"),
      [words << 4, flags],
      fromHex("ffff 0000 0000"),
      fromHex(options),
    ),
  );

describe("TCP", () => {
  it("names its flags and lists every option", () => {
    const options = "020405b4 01 030307 01 01 080a0000000100000002 0402 00";
    const layers = dissect(segment(11, 0x12, `${options}00`));
    expect(valueAt(layers, "/tcp/flags")).toBe("0x012 (SYN, ACK)");
    expect(valueAt(layers, "/tcp/flags/ackf")).toBe("Set");
    expect(nodeAt(layers, "/tcp/flags/syn")?.mask).toBe(".... .... ..1.");
    expect(
      nodeAt(layers, "/tcp/options")?.children.map(({ key, value }) => `${key} ${value}`),
    ).toEqual([
      "opt2 MSS 1460",
      "nop58 ",
      "opt3 Window scale 7",
      "nop62 ",
      "nop63 ",
      "opt8 Timestamps 1 / 2",
      "opt4 SACK permitted",
      "eol ",
    ]);
  });

  it("moves on past an option without a length", () => {
    const { children } = nodeAt(dissect(segment(6, 0, "fd00 fd00")), "/tcp/options") ?? {};
    expect(children?.map(({ len }) => len)).toEqual([2, 2]);
  });

  it("never takes a header for shorter than it can be", () => {
    const layers = dissect(segment(2, 0, "0102"));
    expect(layers.slice(2)).toMatchObject([
      { key: "tcp", len: 20 },
      { start: 54, len: 2 },
    ]);
    expect(valueAt(layers, "/tcp/flags")).toBe("0x000 (none)");
  });
});

describe("a segment that starts inside a message", () => {
  it.each([
    ["TLS", 443, "15 9c04 0002 0100"],
    ["BGP", 179, `40 0101 00 5002 ${"00".repeat(40)}`],
    ["SMB", 445, "7b 22a1c0 00010203"],
    ["OPC UA", 4840, "0a0b0c46 10000000 00"],
    ["Zabbix", 10051, "7b2276616c7565223a2231227d"],
  ])("is data, and no %s", (_, port, hex) => {
    expect(keysOf(dissect(tcp(port, fromHex(hex))))).toBe("eth ip tcp data");
  });

  it("of SSH is encrypted data", () => {
    const [, , , ssh] = dissect(tcp(22, fromHex("a91c0b7e 57ad 0102")));
    expect(ssh).toMatchObject({ key: "ssh", children: [{ name: "Encrypted data", len: 8 }] });
  });
});

describe("UDP", () => {
  it("may go without a checksum over IPv4 alone", () => {
    const datagram = fromHex("c000 2328 0009 0000 01");
    const over4 = dissect(ipv4(17, datagram));
    expect(nodeAt(over4, "/udp/checksum")).toMatchObject({
      value: "0x0000 [none]",
      fix: undefined,
    });
    expect(valueAt(dissect(ipv6(17, datagram)), "/udp/checksum")).toMatch(/incorrect/);
  });

  it("sums up what its own length counts", () => {
    const shorter = withSum(ipv4(17, fromHex("c000 2328 0009 0000 01")), 6);
    const longer = join(shorter, fromHex("ffff"));
    longer[17] = 31;
    expect(fixChecksums(longer).subarray(40, 42)).toEqual(shorter.subarray(40, 42));
    const beyond = shorter.slice();
    beyond[39] = 10;
    expect(nodeAt(dissect(beyond), "/udp/checksum")?.fix).toBeUndefined();
  });

  it("finds a dissector by the destination's port before the source's", () => {
    expect(keysOf(dissect(udp(4789, new Uint8Array(22))))).toBe("eth ip udp vxlan eth#2");
    expect(keysOf(dissect(udp(9000, new Uint8Array(22), 4789)))).toBe("eth ip udp vxlan");
    expect(keysOf(dissect(udp(9000, new Uint8Array(34), 320)))).toBe("eth ip udp ptp");
    expect(keysOf(dissect(udp(9000, [0, 4, 0, 1], 69)))).toBe("eth ip udp tftp");
    // Port 60000 is AUTOSAR's, but a client may have it, too.
    expect(keysOf(dissect(udp(60000, new Uint8Array(12), 53)))).toBe("eth ip udp dns");
    expect(keysOf(dissect(udp(60000, new Uint8Array(12), 2000)))).toBe("eth ip udp autosar_pdu");
    expect(dissect(tcp(53, [1])).at(-1)).toMatchObject({ key: "dns", name: "DNS" });
    expect(dissect(udp(9000, []))).toHaveLength(3);
  });
});

describe("tunnels", () => {
  it("shows a GRE checksum without judging it", () => {
    const layers = dissect(ipv4(47, fromHex("a000 1234 abcd0000 00000007 01")));
    expect(layers[2]).toMatchObject({ key: "gre", len: 12 });
    expect(valueAt(layers, "/gre/flags")).toBe("0xa000, checksum, key");
    expect(valueAt(layers, "/gre/checksum")).toBe("0xabcd");
    expect(valueAt(layers, "/gre/key")).toBe("0x00000007 (7)");
  });

  it("reads the acknowledgment of GRE version 1", () => {
    const layers = dissect(ipv4(47, fromHex("3081 880b 0001 0005 00000006 00000007 01")));
    expect(layers[2]).toMatchObject({ key: "gre", len: 16 });
    expect(valueAt(layers, "/gre/ack")).toBe("7");
    const unread = dissect(ipv4(47, fromHex("0080 1234 01")));
    expect(unread[2]).toMatchObject({ key: "gre", len: 4 });
  });

  it("starts the mirrored frame after ERSPAN's subheader", () => {
    const inner = ether(0x1234, [1]);
    const header = fromHex("0000 22eb 2064 0005 00000009 0000 0001 0000000000000000");
    const layers = dissect(ipv4(47, join(header, inner)));
    expect(nodeAt(layers, "/erspan")?.len).toBe(20);
    expect(nodeAt(layers, "/eth#2")?.start).toBe(34 + 24);
  });
});
