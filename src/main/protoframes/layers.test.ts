import { describe, expect, it } from "vitest";
import { cat, fill, hex, u16 } from "./bytes.ts";
import { eth, gre, ip4, tcp, udp } from "./layers.ts";
import { ip6b, MAC } from "./plan.ts";

const FROM = "10.0.0.1";
const TO = "10.0.0.2";

/** The two bytes of a payload for which the checksum in this place comes to nothing. */
function cancelling(build: (payload: Buffer) => Buffer, at: number): Buffer {
  return u16(build(u16(0)).readUInt16BE(at));
}

describe("headers", () => {
  it("write tags with all their bits, outermost first", () => {
    const header = eth(MAC.server, MAC.client, 0x0800, [
      { tpid: 0x88a8, vid: 200 },
      { vid: 4094, pcp: 7, dei: 1 },
    ]);
    expect(header.subarray(12)).toEqual(hex("88A8 00C8 8100 FFFE 0800"));
  });

  it("place a fragment", () => {
    const place = (df: boolean) =>
      ip4(FROM, TO, 17, [], { df, mf: true, offset: 1480 }).readUInt16BE(6);
    expect([place(true), place(false)]).toEqual([0x60b9, 0x20b9]);
  });

  it("say that there is a UDP checksum even where it comes to nothing", () => {
    const datagram = (payload: Buffer) => udp(FROM, TO, 1, 2, payload);
    expect(datagram(cancelling(datagram, 6)).readUInt16BE(6)).toBe(0xffff);
    const segment = (payload: Buffer) => tcp(FROM, TO, 1, 2, 3, { payload });
    expect(segment(cancelling(segment, 16)).readUInt16BE(16)).toBe(0);
  });

  it("fill TCP options up to whole words", () => {
    const segment = tcp(FROM, TO, 1, 2, 3, { flags: "PA", options: hex("03 03 07"), payload: [9] });
    expect(segment[12]).toBe(0x60);
    expect(segment.subarray(20)).toEqual(hex("03 03 07 00 09"));
  });

  it("move the body of GRE by what goes before it", () => {
    expect(gre(0x88be, [9], { sequence: 1 })).toEqual(hex("1000 88BE 00000001 09"));
    expect(gre(0x6558, [9], { key: 5, sequence: 1 })).toEqual(
      hex("3000 6558 00000005 00000001 09"),
    );
  });
});

it("reads every form of an IPv6 address", () => {
  expect(ip6b("2001:db8:51::10")).toEqual(hex("20010DB80051 0000000000000000 0010"));
  expect(ip6b("ff02::1:ff00:20")).toEqual(hex("FF02 0000000000000000 0001 FF00 0020"));
  expect(ip6b("::")).toEqual(Buffer.alloc(16));
  expect(ip6b("1:2:3:4:5:6:7:8")).toEqual(cat(...[1, 2, 3, 4, 5, 6, 7, 8].map(u16)));
});

it("fills alike each time, with or without a seed", () => {
  expect(fill(40, 0)).toEqual(fill(40, 1));
  // One step of the generator: 1103515245 + 12345 is 0x41C67EA6.
  expect(fill(1, 1)).toEqual(hex("C6"));
  expect(fill(0, 7)).toHaveLength(0);
});
