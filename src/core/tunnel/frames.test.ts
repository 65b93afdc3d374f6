/*
 * Builds frames with shared helpers and checks how they are classified, matched and answered,
 * along with the address functions beneath. Most tests look at one step alone. The last one chains
 * them over damaged frames: what classify returns gives matchRules its tag count and icmpEchoReply
 * the place of the IPv4 header.
 */
import { describe, expect, it } from "vitest";
import { internetChecksum } from "../shared/frame/checksum.ts";
import { macPlus, macToString, parseIp, parseMac } from "./addresses.ts";
import { classify, matchRules, type TunnelPacket } from "./classify.ts";
import { gratuitousArp, icmpEchoReply } from "./frames.ts";
import { arp, ENDPOINT_IP, ethernet, HOST_MAC, ipBytes, ping, TUNNELS } from "./testing.ts";

const IP = ipBytes(ENDPOINT_IP);
const OTHER_IP = ipBytes("10.0.0.6");

describe("addresses", () => {
  it("counts a MAC on as one number", () => {
    const next = (mac: string) => macToString(macPlus(parseMac(mac) as Uint8Array, 1));
    expect(next("00:11:22:33:44:ff")).toBe("00:11:22:33:45:00");
    // Separators and letter case may be mixed, and the highest address runs over to zero.
    expect(next("FF-FF-ff:ff:ff:ff")).toBe("00:00:00:00:00:00");
    expect(parseMac("00:11:22:33:44:5")).toBeNull();
    expect(parseMac(" 00:11:22:33:44:55")).toBeNull();
  });

  it("reads an IPv4 address with or without its prefix", () => {
    // A leading zero does not make a group octal: 010 is read as 10.
    expect(parseIp(" 10.0.0.010 ")).toEqual({ ip: Uint8Array.of(10, 0, 0, 10), prefix: 24 });
    expect(parseIp("10.0.0.5/32")?.prefix).toBe(32);
    for (const text of ["10.0.0.5/0", "10.0.0.5/33", "256.1.1.1", "10.0.0", "10.0.0.5/", ""]) {
      expect(parseIp(text), text).toBeNull();
    }
  });
});

it("an announcement under a tag keeps its padding", () => {
  const mac = parseMac("00:00:5e:00:53:10") as Uint8Array;
  // 60 bytes is the shortest Ethernet frame without its checksum. The tag's four bytes come on
  // top, so the frame is still long enough once a switch strips the tag.
  expect(gratuitousArp(mac, IP)).toHaveLength(60);
  const tagged = Buffer.from(gratuitousArp(mac, IP, 0x123));
  expect(tagged).toHaveLength(64);
  expect(tagged.subarray(0, 18).toString("hex")).toBe("ffffffffffff00005e00531081000123" + "0806");
});

describe("icmpEchoReply", () => {
  it("answers in the tags of the request, without what follows the packet", () => {
    // One tag moves the IPv4 header to 18, which puts the TTL at 26, the addresses at 30 and 34
    // and the ICMP type at 38. The nine bytes added behind the packet must not come back.
    const request = ping(3, [100]);
    const reply = icmpEchoReply(Buffer.concat([request, Buffer.alloc(9, 1)]), 18);
    expect(reply).toHaveLength(request.length);
    const bytes = Buffer.from(reply ?? []);
    expect(bytes.subarray(0, 6)).toEqual(request.subarray(6, 12));
    expect(bytes.subarray(6, 12)).toEqual(request.subarray(0, 6));
    expect(bytes.subarray(30, 34)).toEqual(request.subarray(34, 38));
    expect(bytes.subarray(34, 38)).toEqual(request.subarray(30, 34));
    expect(bytes.readUInt16BE(14)).toBe(100);
    expect([bytes[26], bytes[38]]).toEqual([64, 0]);
    // A checksum taken over a range that already holds its correct checksum comes to 0.
    expect(internetChecksum(bytes, 18, 38)).toBe(0);
    expect(internetChecksum(bytes, 38, bytes.length)).toBe(0);
  });

  // Offset 16 is the IPv4 total length: 27 leaves 7 bytes after a 20-byte header, one too few for
  // the ICMP echo header. Offset 20 holds the flags and fragment offset: 0x2000 means more
  // fragments follow, so even a first fragment gets no answer.
  it.each([
    ["a length without room for the ping", 16, 27],
    ["a length past the frame's end", 16, 1400],
    ["a fragment", 20, 0x2000],
  ])("leaves %s without an answer", (_, at, value) => {
    const request = ping(1);
    request.writeUInt16BE(value, at);
    expect(icmpEchoReply(request, 14)).toBeNull();
  });
});

describe("classify", () => {
  const tunnelOf = (name: keyof typeof TUNNELS, vids: number[] = []) => {
    const frame = ethernet(0x0800, TUNNELS[name], vids);
    return classify(frame, [null, IP]) as TunnelPacket;
  };

  // Untagged, the IPv4 payload begins at 34. VXLAN adds 8 bytes of UDP and 8 of its own, giving
  // 50. ERSPAN type III adds 4 of GRE, 4 of sequence number, 12 of its header and 8 of the
  // platform's, giving 62.
  it.each([
    ["VXLAN", 50, "ethernet", 0x1234],
    ["ERSPAN type I", 38, "ethernet", null],
    ["ERSPAN type II", 50, "ethernet", 0x42],
    ["ERSPAN type III", 62, "ethernet", 0x42],
    ["GRE (Ethernet)", 42, "ethernet", 7],
    ["GRE (IP)", 46, "ip", 0x10007],
    ["GRE (IPv6)", 38, "ip", null],
    ["GRE (0x8100)", 38, "ip", null],
    ["IP in IP", 34, "ip", null],
    ["IPv6 in IP", 34, "ip", null],
  ] as const)("knows %s, and where its inner frame begins", (encap, offset, inner, id) => {
    const innerEtype = encap.includes("IPv6") ? 0x86dd : encap.includes("0x") ? 0x8100 : 0x0800;
    const found = { kind: "tunnel", port: 1, encap, offset, inner, id, innerEtype };
    expect(tunnelOf(encap)).toMatchObject({ ...found, vlan: 0, vid: 0, srcMac: HOST_MAC });
    // Two tags move the inner frame on by 8 bytes, and the outer tag gives the VLAN.
    const tagged = { ...found, offset: offset + 8, vlan: 2, vid: 100 };
    expect(tunnelOf(encap, [100, 200])).toMatchObject(tagged);
  });

  it("takes requests to the address of a port, and port A's before B's", () => {
    expect(classify(arp(1), [null, IP])).toMatchObject({ kind: "arp-request", port: 1 });
    expect(classify(ping(1, [7]), [IP, IP])).toMatchObject({ port: 0, vid: 7, l3: 18 });
    for (const frame of [arp(1), ping(1)]) expect(classify(frame, [OTHER_IP, null])).toBeNull();
    // Operation 2 is an ARP reply, which classify does not take for a request.
    expect(classify(arp(2), [IP, null])).toBeNull();
    expect(classify(ping(1).subarray(0, 41), [IP, null])).toBeNull();
  });

  it("takes a later fragment for no tunnel, and has the first one's filter keep it out", () => {
    const first = ethernet(0x0800, TUNNELS["IP in IP"]);
    first.writeUInt16BE(0x2000, 20);
    const later = Buffer.from(first);
    // 185 counts units of 8 bytes, so this fragment starts at byte 1480. The rule on byte 21, the
    // offset's low byte, wants 0 and finds 185.
    later.writeUInt16BE(185, 20);
    expect(classify(later, [IP, null])).toEqual({ kind: "other", port: 0 });
    const passes = (frame: Buffer) =>
      matchRules(first, { vlan: 0 }).every(({ offset, value }) => frame[offset] === value);
    expect([first, later].map(passes)).toEqual([true, false]);
  });
});

describe("matchRules", () => {
  const offsets = (name: keyof typeof TUNNELS, vids: number[]) => {
    const frame = ethernet(0x0800, TUNNELS[name], vids);
    return matchRules(frame, { vlan: vids.length }).map(({ offset }) => offset);
  };

  it("tells a tunnel by its types, address and port", () => {
    // In order: Ethertype, protocol, destination address, UDP destination port, and last the byte
    // with the IPv4 version and header length.
    expect(offsets("VXLAN", [])).toEqual([12, 13, 23, 30, 31, 32, 33, 36, 37, 14]);
    expect(offsets("GRE (IP)", [])).toHaveLength(11);
  });

  it("leaves out the least telling bytes where the table is full", () => {
    // Three tags would make 20 rules. The nine for types, address and GRE protocol come first,
    // which leaves seven for the tags. Bytes 14 and 18 are skipped because they hold a tag's
    // priority.
    const tagged = offsets("GRE (IP)", [1, 2, 3]);
    expect(tagged).toHaveLength(16);
    expect(tagged.slice(9)).toEqual([12, 13, 15, 16, 17, 19, 20]);
  });
});

it("10,000 damaged frames bring no fault, and no reply but a whole one", () => {
  const tunnels = Object.values(TUNNELS).map((packet) => ethernet(0x0800, packet));
  const sound = [arp(1), ping(1), ping(2, [5]), ...tunnels];
  // A fixed seed gives the same frames on each run, so a failure can be repeated.
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48_271) % 0x7fffffff;
    return seed % below;
  };
  const kinds = new Set<string | undefined>();
  for (let round = 0; round < 10_000; round++) {
    const whole = Buffer.from(sound[random(sound.length)] as Buffer);
    // One to six hits fall on bytes 12 to 61, which spares the MAC addresses. The copy keeps the
    // sound frame intact for later rounds.
    for (let hit = random(6); hit >= 0; hit--) whole[12 + random(50)] = random(0x100);
    // About half the frames keep their full length; the others lose up to 59 bytes.
    const frame = whole.subarray(0, whole.length - (random(2) && random(60)));
    const found = classify(frame, [IP, OTHER_IP]);
    kinds.add(found?.kind);
    if (found?.kind === "tunnel") expect(matchRules(frame, found).length).toBeLessThan(17);
    if (found?.kind !== "icmp-echo") continue;
    const reply = Buffer.from(icmpEchoReply(frame, found.l3) ?? []);
    if (reply.length === 0) continue;
    const icmp = found.l3 + ((reply[found.l3] ?? 0) & 15) * 4;
    const end = found.l3 + reply.readUInt16BE(found.l3 + 2);
    expect(end).toBeLessThanOrEqual(frame.length);
    expect(internetChecksum(reply, found.l3, icmp)).toBe(0);
    expect(internetChecksum(reply, icmp, end)).toBe(0);
  }
  // Shows that the damage led to each outcome, so no branch above went untried. Undefined stands
  // for the frames that classify answered with null.
  expect(kinds).toEqual(new Set([undefined, "arp-request", "icmp-echo", "tunnel", "other"]));
});
