import { describe, expect, it } from "vitest";
import { CARRIERS, type Carrier, isCounted } from "../dissect/testing/carriers.ts";
import { ether, fromHex, ipv4, ipv6, join, tcp, udp } from "../dissect/testing/frames.ts";
import { keysOf, valueAt } from "../dissect/testing/look.ts";
import { dissect, fixChecksums } from "../dissect.ts";
import type { LayerEdit } from "../frameedit/splice.ts";
import { payloadOf, setNetwork, setPayload, setTransport } from "../payloadlayers.ts";

function dataOf(edit: LayerEdit): Uint8Array {
  if ("error" in edit) throw new Error(edit.error);
  return edit.data;
}

/** The layers of a frame, and the values at some of its paths. */
const look = (edit: LayerEdit, ...paths: readonly string[]) => {
  const layers = dissect(fixChecksums(dataOf(edit)));
  return [keysOf(layers), ...paths.map((path) => valueAt(layers, path))];
};

const padded = (frame: Uint8Array) => join(frame, new Uint8Array(60 - frame.length));
const bytes = (count: number) => new Uint8Array(count).fill(7);

describe("payloadOf", () => {
  it("reads the outermost transport, else IP, else Ethernet", () => {
    expect(payloadOf(padded(udp(9000, [1, 2])))).toMatchObject({
      ...{ kind: "udp", bytes: Uint8Array.of(1, 2), sport: 49152, dport: 9000 },
    });
    expect(payloadOf(ipv4(253, [3]))).toMatchObject({
      kind: "ip",
      bytes: Uint8Array.of(3),
      proto: 253,
    });
    expect(payloadOf(ipv6(253, [4]))).toMatchObject({ kind: "ip6", bytes: Uint8Array.of(4) });
    expect(payloadOf(ether(0x88b5, [5]))).toMatchObject({ kind: "eth", etype: 0x88b5 });
  });

  it("finds none in an empty datagram, nor behind a length", () => {
    expect(payloadOf(padded(udp(9000, [])))).toBeNull();
    expect(payloadOf(ether(3, [0xaa, 0xaa, 3]))).toBeNull();
  });
});

describe("setPayload", () => {
  const frame = padded(udp(9000, bytes(4)));

  it("exchanges the payload with its ports, and leaves the padding behind it", () => {
    const payload = { kind: "udp", bytes: bytes(100), sport: 1, dport: 2 } as const;
    const edit = setPayload(frame, "udp", payload);
    expect(edit).toMatchObject({ open: "/data" });
    expect(dataOf(edit)).toHaveLength(156);
    const values = ["/ip/len", "/udp/len", "/udp/dport"];
    expect(look(edit, ...values)).toEqual(["eth ip udp data data#2", "128", "108", "2"]);
  });

  it("takes a payload out", () => {
    const edit = setPayload(frame, "udp", null);
    expect(dataOf(edit)).toHaveLength(60);
    expect(look(edit, "/ip/len", "/udp/len")).toEqual(["eth ip udp data", "28", "8"]);
  });

  it("leaves an IEEE 802.3 header that counts nothing", () => {
    const counted = padded(ether(3, [0x42, 0x42, 3]));
    expect(dataOf(setPayload(counted, "eth", null)).subarray(12)).toEqual(new Uint8Array(48));
  });

  it("ends a fragment where its packet does", () => {
    const fragment = udp(9000, bytes(60));
    fragment.set([8, 0], 38);
    const trailed = (CARRIERS["in a PRP network"] as Carrier).wrap(fragment);
    expect(look(setPayload(trailed, "udp", null), "/ip/len")).toEqual([
      "eth ip udp data prp",
      "28",
    ]);
  });

  it("refuses what does not go there", () => {
    const payload = { kind: "eth", bytes: bytes(4), etype: 0x88b5 } as const;
    expect(setPayload(frame, "udp", payload)).toEqual({ error: "kind" });
    expect(setPayload(frame, "arp", payload)).toEqual({ error: "none" });
  });
});

describe("setTransport", () => {
  it("keeps ports and data", () => {
    const edit = setTransport(tcp(80, bytes(10), 1234), "ip", "udp");
    const paths = ["/udp/sport", "/udp/dport", "/udp/len", "/ip/len", "/ip/proto"];
    expect(look(edit, ...paths)).toEqual([
      ...["eth ip udp http data", "1234", "80 (HTTP)", "18", "38", "17 (UDP)"],
    ]);
    expect(edit).toMatchObject({ open: "/udp" });
    expect(dataOf(edit).subarray(42)).toEqual(join(bytes(10), new Uint8Array(8)));
  });

  it("pings over both kinds of IP", () => {
    const ping = (frame: Uint8Array, key: string) => look(setTransport(frame, key, "icmp")).at(0);
    expect(ping(ipv4(253, bytes(30)), "ip")).toBe("eth ip icmp");
    expect(ping(ipv6(253, bytes(30)), "ipv6")).toBe("eth ipv6 icmpv6");
  });

  it("acknowledges, and pushes what there is", () => {
    const flags = (size: number) =>
      look(setTransport(ipv4(253, bytes(size)), "ip", "tcp"), "/tcp/flags").at(1);
    expect([flags(0), flags(9)]).toEqual(["0x010 (ACK)", "0x018 (PSH, ACK)"]);
  });

  it("goes in front of IPv6 extension headers", () => {
    const extended = ipv6(0, join(fromHex("3b00 0104 00000000"), bytes(20)));
    expect(look(setTransport(extended, "ipv6", "udp"), "/ipv6/nxt", "/ipv6/plen")).toEqual([
      ...["eth ipv6 udp discard", "17 (UDP)", "36"],
    ]);
  });
});

it("a network header goes behind the last tag, around all that follows", () => {
  const tagged = ether(0x88a8, join(fromHex("00c8 8100 0064 1234"), bytes(60)));
  const v4 = setNetwork(tagged, "eth", "ip");
  expect(v4).toMatchObject({ open: "/ip" });
  expect(look(v4, "/vlan#2/type", "/ip/len", "/ip/checksum")).toEqual([
    ...["eth vlan vlan#2 ip data", "0x0800 (IPv4)", "80", expect.stringContaining("[correct]")],
  ]);
  expect(look(setNetwork(tagged, "vlan#2", "ipv6"), "/ipv6/plen").at(1)).toBe("60");
  expect(setNetwork(tagged, "data", "ip")).toEqual({ error: "none" });
});

describe("in a PRP network", () => {
  const carrier = CARRIERS["in a PRP network"] as Carrier;
  const carried = carrier.wrap(ether(0x88b5, bytes(60)));
  const other = { kind: "eth", bytes: bytes(80), etype: 0x88b6 } as const;

  it.each<[string, LayerEdit, number]>([
    ["an IPv4 header", setNetwork(carried, "eth", "ip"), 80],
    ["an IPv6 header", setNetwork(carried, "eth", "ipv6"), 100],
    ["another payload", setPayload(carried, "eth", other), 80],
    ["no payload", setPayload(carried, "eth", null), 40],
    ["a payload with a trailer", setPayload(carried, "eth", payloadOf(carried)), 60],
  ])("%s goes ahead of the trailer, which counts it", (_, edit, size) => {
    expect(dataOf(edit)).toHaveLength(14 + size + 6);
    expect(isCounted(carrier, dataOf(edit))).toBe(true);
  });
});

it("a raw frame keeps its trailer at the end", () => {
  const raw = join(fromHex("55555555555555d5"), udp(9000, bytes(4)), [1, 2, 3, 4]);
  const emptied = dataOf(setPayload(raw, "eth", null, { raw: 8 }));
  expect(emptied).toEqual(join(raw.subarray(0, 22), [1, 2, 3, 4]));
});
