/*
 * Checks edits of a frame's headers byte by byte: adding, inserting, removing, taking a frame out
 * of a tunnel, and what the menus offer. Frames are built by the testing helpers, edited, and then
 * either dissected again, to see that lengths and type fields followed, or compared as hex. An
 * edit yields new data or an error word, and both outcomes are tested. Most cases start from the
 * same small TCP segment.
 */
import { describe, expect, it } from "vitest";
import { wrapFrame } from "../../../main/protoframes/tunnels.ts";
import { be, ether, fromHex, ipv4, ipv6, join, tcp, udp } from "../dissect/testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../dissect/testing/look.ts";
import { crc32, dissect, fixChecksums } from "../dissect.ts";
import type { LayerEdit } from "../frameedit/splice.ts";
import {
  addHeader,
  headerChoices,
  insertHeader,
  removeHeader,
  removeTcpOption,
  stripTunnel,
} from "../headers.ts";

/**
 * A refusal where data was expected fails the test with the edit's own error word.
 */
function dataOf(edit: LayerEdit): Uint8Array {
  if ("error" in edit) throw new Error(edit.error);
  return edit.data;
}

const inTunnel = (kind: string, frame: Uint8Array) =>
  Uint8Array.from(wrapFrame(kind, Buffer.from(frame)) ?? []);

const hexOf = (frame: Uint8Array, from: number, to: number) =>
  Buffer.from(frame.subarray(from, to)).toString("hex");

/**
 * 14 bytes of Ethernet, 20 of IPv4, 20 of TCP and 10 of data: 64 in all. Hence TCP starts at 34
 * and its options, where there are any, at 54.
 */
const segment = tcp(9000, new Uint8Array(10));
/** A TCP segment with options, which fill whole words. */
const withOptions = (options: string) => {
  const bytes = fromHex(options);
  const head = fromHex("c000 2328 00000001 00000000 0002 ffff 0000 0000");
  // The upper four bits hold the header's length in words: 8 bytes of options give (5 + 2) * 16 =
  // 0x70.
  head[12] = (5 + bytes.length / 4) * 16;
  return ipv4(6, join(head, bytes, new Uint8Array(10)));
};
/**
 * No-operations are reduced to "nop", so that lists can be compared by kind.
 */
const optionsOf = (frame: Uint8Array) =>
  nodeAt(dissect(frame), "/tcp/options")?.children.map(({ key }) => key.replace(/nop.*/, "nop"));

describe("addHeader", () => {
  it.each([
    ["vlan", "eth", segment, "/vlan/vid", "100"],
    ["qinq", "eth", segment, "/vlan/vid", "200"],
    ["ip4ra", "ip", segment, "/ip/options", "4 bytes"],
    ["tcpmss", "tcp", segment, "/tcp/options/opt2", "MSS 1460"],
    ["ip6hbh", "ipv6", ipv6(6, segment.subarray(34)), "/ext/nxt", "6 (TCP)"],
  ] as const)("%s on %s", (kind, key, given, path, value) => {
    const added = fixChecksums(dataOf(addHeader(given, kind, key)));
    const layers = dissect(added);
    expect(valueAt(layers, path)).toBe(value);
    // Every length followed: the segment still ends with the frame, its checksum over all of it.
    expect(valueAt(layers, "/tcp/checksum")).toMatch(/ \[correct\]$/);
    // The 10 bytes of data must still be the last layer and touch the frame's end, whatever went
    // in ahead of them.
    expect(layers.at(-1)).toMatchObject({ key: "data", len: 10, start: added.length - 10 });
  });

  it("puts an option ahead of the end of the list", () => {
    // What follows an end of list is not read as options, so the new one has to go between "opt4"
    // and "eol".
    const added = dataOf(addHeader(withOptions("0402 0000"), "tcpmss", "tcp"));
    expect(optionsOf(added)).toEqual(["opt4", "opt2", "eol"]);
  });

  it("refuses a header that doesn't go there, and one option too many", () => {
    expect(addHeader(segment, "vlan", "ip")).toEqual({ error: "none" });
    expect(addHeader(segment, "vlan", "eth#2")).toEqual({ error: "none" });
    // The payload's 40 bytes are turned into options by 0x4f, which says 15 words, or 60 bytes.
    // Four bits can't name more, so no option fits.
    const full = ipv4(253, new Uint8Array(40));
    full[14] = 0x4f;
    expect(addHeader(full, "ip4ra", "ip")).toEqual({ error: "full" });
    // 32 bytes of options and the 12 of "tcpts" make 44, and a TCP header has room for 40.
    expect(addHeader(withOptions("01".repeat(32)), "tcpts", "tcp")).toEqual({ error: "full" });
    expect(addHeader(ether(0x1234, be(2, 0)), "tcpmss", "tcp")).toEqual({ error: "none" });
    // ARP follows Ethernet here, and a label needs IP behind it. This refusal has a word of its
    // own.
    expect(addHeader(ether(0x0806, new Uint8Array(28)), "mpls", "eth")).toEqual({ error: "mpls" });
  });
});

describe("insertHeader", () => {
  it("opens what is set first in a new tag, wherever it went", () => {
    const tagged = dataOf(insertHeader(segment, "vlan", { key: "eth" }));
    const inner = insertHeader(tagged, "vlan9100", { key: "ip", where: "before" });
    // The new tag is the second one, so the focus has to name "vlan#2". In the next case the new
    // tag goes in front, takes over the key "vlan" and pushes the old one back.
    expect(inner).toMatchObject({ focus: "/vlan#2/vid" });
    expect(hexOf(dataOf(inner), 12, 22)).toBe("81000064 9100012c 0800".replaceAll(" ", ""));
    const outer = insertHeader(tagged, "qinq", { key: "vlan", where: "before" });
    expect(outer).toMatchObject({ focus: "/vlan/vid" });
    expect(hexOf(dataOf(outer), 12, 18)).toBe("88a800c88100");
  });

  it("moves the end of a label stack", () => {
    const one = insertHeader(segment, "mpls", { key: "eth" });
    expect(one).toMatchObject({ focus: "/mpls/label0" });
    // Starting from one label, a second goes in before it and a third after. Only the last entry
    // may carry the bottom bit, the lowest of its third byte: two read 003e80 and the last 003e81.
    const three = ["before", "after"].reduce(
      (frame, where) =>
        dataOf(insertHeader(frame, "mpls", { key: "mpls", where: where as "before" | "after" })),
      dataOf(one),
    );
    expect(hexOf(three, 12, 27)).toBe("8847 003e8040 003e8040 003e8140 45".replaceAll(" ", ""));
  });
});

describe("removeHeader", () => {
  it("names what the header carried where the header was named", () => {
    const labelled = dataOf(
      insertHeader(ipv6(17, segment.subarray(34)), "mpls", { key: "ipv6", where: "before" }),
    );
    // Bytes 12 and 13 must name IPv6 again, 86dd, and the 60 behind them is the start of its
    // header.
    expect(hexOf(dataOf(removeHeader(labelled, "mpls")), 12, 15)).toBe("86dd60");
    // Two extension headers: the first names 2c (44, fragment) as the next, the second names 11
    // (17, UDP). When the second goes, its 17 must move into the first, and the payload shrinks to
    // 8 bytes plus the segment.
    const fragment = ipv6(0, join(fromHex("2c00 0104 00000000 1100 0000 00000001"), segment));
    const whole = dissect(dataOf(removeHeader(fragment, "ext#2")));
    expect(valueAt(whole, "/ext/nxt")).toBe("17 (UDP)");
    expect(valueAt(whole, "/ipv6/plen")).toBe(String(8 + segment.length));
  });

  it("fills a frame that has become too short, but not a raw one", () => {
    // 12 bytes of addresses, 4 of tag, 2 of type and 42 of zeros are just 60. Without the tag 56
    // are left, which are filled up to 60 again. The raw frame, with its preamble and FCS, simply
    // loses the 4.
    const tagged = join(fromHex("020000000002 020000000001 8100 0064 1234"), new Uint8Array(42));
    expect(dataOf(removeHeader(tagged, "vlan"))).toHaveLength(60);
    const raw = join(fromHex("55555555555555d5"), tagged, [0, 0, 0, 0]);
    expect(dataOf(removeHeader(raw, "vlan", { raw: 8 }))).toHaveLength(raw.length - 4);
  });

  it("leaves frames alone that have nothing to lose", () => {
    expect(removeHeader(segment, "eth")).toEqual({ error: "only" });
    expect(removeHeader(segment, "vlan")).toEqual({ error: "none" });
    expect(removeHeader(segment, "ip", { what: "options" })).toEqual({ error: "none" });
    const routed = dataOf(addHeader(segment, "ip4ra", "ip"));
    // No checksum is repaired in between, so the round trip itself has to restore every byte.
    expect(dataOf(removeHeader(routed, "ip", { what: "options" }))).toEqual(segment);
  });
});

it("a TCP option goes with what aligned it, and the header still ends on a whole word", () => {
  const without = (options: string, key: string) => {
    const frame = withOptions(options);
    const { start = 0, len = 0 } = nodeAt(dissect(frame), `/tcp/options/${key}`) ?? {};
    return dataOf(removeTcpOption(frame, start, len));
  };
  const remove = (options: string, key: string) => {
    const layers = dissect(without(options, key));
    return [valueAt(layers, "/tcp/hl"), valueAt(layers, "/ip/len")];
  };
  // Both no-operations ahead of the timestamp go with it, which leaves no options: 20 bytes of
  // header, and 20 + 20 + 10 = 50 for IP.
  expect(remove("0101 080a 00000001 00000000", "opt8")).toEqual(["20 bytes (5)", "50"]);
  // One byte, the end of the list, is left over and is filled to a word, hence 24 bytes.
  expect(remove("0303 07 00", "opt3")).toEqual(["24 bytes (6)", "54"]);
  // The no-operations behind "opt2" belong to the option after them and stay: 4 bytes remain.
  expect(remove("0204 05b4 0101 0402", "opt2")).toEqual(["24 bytes (6)", "54"]);
  expect(removeTcpOption(segment, 20, 4)).toEqual({ error: "none" });
  // the last byte of another option is no no-operation, and one cut short gets no bytes more
  const timestamps = "080a1122334400000001";
  // The timestamp's value ends in 01, which looks like a no-operation just ahead of "opt3". All 10
  // of its bytes must stay, followed by two zeros up to 12.
  expect(hexOf(without(`${timestamps} 030307 000000`, "opt3"), 54, 66)).toBe(`${timestamps}0000`);
  // The second option claims 0x33 = 51 bytes, more than there are. Anything appended would be read
  // as part of it, so the two bytes that fill the word go in front.
  expect(hexOf(without("0402 0533 11223344", "opt4"), 54, 62)).toBe("0101053311223344");
});

describe("stripTunnel", () => {
  // 18 bytes of data behind 42 of headers make 60, so the frame needs no filling that could upset
  // the comparison.
  const frame = udp(9000, new Uint8Array(18));

  it.each(["vxlan", "geneve", "gre", "erspan2", "erspan3", "ipip", "greip"])(
    "takes a frame out of %s",
    (kind) => {
      const carried = inTunnel(kind, frame);
      expect(dataOf(stripTunnel(carried))).toEqual(frame);
      // only the outermost of two
      const twice = inTunnel("vxlan", carried);
      expect(dataOf(stripTunnel(twice))).toEqual(carried);
    },
  );

  it("gives a raw frame its preamble and an FCS", () => {
    const carried = inTunnel("ipip", frame);
    const preamble = fromHex("555555d5");
    // The four bytes at the end stand where the carried frame's FCS was. They can't fit the inner
    // frame, so a new one is expected, reckoned over the frame without its preamble and stored
    // with the low byte first.
    const raw = dataOf(stripTunnel(join(preamble, carried, [1, 2, 3, 4]), { raw: 4 }));
    expect(raw.subarray(0, -4)).toEqual(join(preamble, frame));
    expect(Buffer.from(raw).readUInt32LE(raw.length - 4)).toBe(crc32(frame, 0, frame.length));
  });

  it("tells a frame in no tunnel", () => {
    expect(stripTunnel(frame)).toEqual({ error: "notunnel" });
  });
});

// One VXLAN frame shows both sides of the tunnel mark: the outer "ip", "vxlan" and "eth#2" have
// it, while the outer "eth", "udp" and the inner "tcp" don't. "arp" isn't in the frame at all, and
// gets an empty menu instead of an error.
it("a layer's menu offers what goes there", () => {
  const carried = dissect(inTunnel("vxlan", segment));
  expect(keysOf(carried)).toBe("eth ip udp vxlan eth#2 ip#2 tcp data");
  const offered = (key: string) => {
    const { before, after, remove, tunnel } = headerChoices(carried, key);
    return [before.join(" "), after.join(" "), remove, tunnel];
  };
  const tags = "vlan qinq vlan9100 rtag";
  expect(offered("eth")).toEqual(["", `${tags} mpls`, null, false]);
  expect(offered("ip")).toEqual([`${tags} mpls`, "ip4ra", null, true]);
  expect(offered("udp")).toEqual(["", "", null, false]);
  expect(offered("vxlan")).toEqual(["", "", null, true]);
  expect(offered("eth#2")).toEqual(["", `${tags} mpls`, null, true]);
  expect(offered("tcp")).toEqual(["", "tcpmss tcpsack tcpts tcpws", null, false]);
  expect(offered("arp")).toEqual(["", "", null, false]);
});
