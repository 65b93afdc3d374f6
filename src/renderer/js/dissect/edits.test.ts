/*
 * Tests what keeps a frame consistent after an edit: its checksums, its length fields and its size
 * as a whole. Results are often read back through `dissect`, so such a case holds only when the
 * writing side and the reading side agree. Small hand-made frames pin exact numbers, while the
 * loops over all samples look for protocols in which a text or a size doesn't survive a change.
 * Offsets count from the start of the Ethernet header, or from the preamble where a frame is raw.
 */
import { describe, expect, it } from "vitest";
import { crc32, dissect, fixChecksums, growLengths, MAX_FRAME, resizeFrame } from "../dissect.ts";
import { lenRead, lenWrite } from "./lengths.ts";
import { type FrameNode, field, type LengthEncoding, type LengthSite } from "./nodes.ts";
import { CARRIERS } from "./testing/carriers.ts";
import { ether, fromHex, ipv6, join, le, tcp, udp } from "./testing/frames.ts";
import { nodeAt, valueAt } from "./testing/look.ts";
import { retype } from "./testing/retype.ts";
import { allSamples, samplesOf } from "./testing/samples.ts";

const PREAMBLE = fromHex("55555555555555d5");

/**
 * `resizeFrame` gives either data or an error. The cast skips that check, so a refusal gives
 * undefined here and makes the test fail at its next step.
 */
function dataOf(result: object): Uint8Array {
  return (result as { data: Uint8Array }).data;
}

describe("fixChecksums", () => {
  const inner = tcp(9000, fromHex("0102"));
  // A raw frame: the preamble, VXLAN on UDP port 4789 around a whole TCP frame, and four zero
  // bytes where the CRC goes.
  const tunnel = join(PREAMBLE, udp(4789, join(fromHex("08000000 00006400"), inner)), [0, 0, 0, 0]);
  const right = fixChecksums(tunnel, { raw: true });

  // Each payload resembles something that carries a checksum, and one wrong guess would overwrite
  // two of its bytes. In the first case the MPLS label is followed by a MAC address whose first
  // nibble is 4, just like the version of an IPv4 header. The Modbus/TCP requests have no CRC at
  // their end, as Modbus RTU would.
  it.each([
    [
      "a pseudowire's frame whose address starts with 4",
      ether(
        0x8847,
        join(fromHex("00064b40 4c5e0c112233"), udp(9000, new Uint8Array(40)).subarray(6)),
      ),
    ],
    ["Modbus/TCP on the port of Modbus RTU", tcp(1502, fromHex("0001 0000 0006 01 03 0000 000a"))],
    [
      "two of them in one segment",
      tcp(1502, fromHex("0001 0000 0006 01 03 0000 000a 0002 0000 0006 01 03 0010 000a")),
    ],
    ["a text on that port", tcp(1502, join("\x01\x03 and so on"))],
    ["a text on the port of M-Bus", tcp(10001, join("h\x05ello, and so on"))],
    [
      "a text that starts like an M-Bus frame",
      tcp(10001, join("h  h", "the burner stops. ".repeat(4))),
    ],
    [
      "another organization's packet with CDP's number",
      ether(19, fromHex("aaaa03 00e052 2000 01 b4 1234 0005 0007 8182e3")),
    ],
  ])("leaves %s alone", (_, frame) => {
    expect(fixChecksums(frame)).toEqual(frame);
  });

  it("makes what is inside right before what covers it", () => {
    const broken = right.slice();
    // The places come from the intact frame, so damage to one sum can't hide the next one from the
    // search.
    for (const { fix } of dissect(right, { raw: true }).flatMap(({ children }) => children)) {
      if (fix) {
        broken.fill(0x11, fix.at, fix.at + fix.size);
      }
    }
    // The CRC covers the inner sums. Had it been computed before they were written, it would be
    // wrong here.
    expect(fixChecksums(broken, { raw: true })).toEqual(right);
    // The CRC starts behind the eight preamble bytes, stops before its own four, and is stored
    // with its low byte first.
    expect(lenRead(right, right.length - 4, "le32")).toBe(crc32(right, 8, right.length - 4));
    expect(valueAt(dissect(right, { raw: true }), "/tcp/checksum")).toMatch(/ \[correct\]$/);
  });

  it("keeps a checksum of which a byte was typed", () => {
    const at = nodeAt(dissect(right, { raw: true }), "/ip/checksum")?.start as number;
    const typed = right.slice();
    typed.set([1, 2], at);
    // Only the second byte is named, yet both must stay: one kept byte holds back the whole
    // checksum.
    const kept = fixChecksums(typed, { raw: true, keep: [at + 1] });
    expect([...kept.subarray(at, at + 2)]).toEqual([1, 2]);
    // The CRC isn't kept, so it must follow the two typed bytes.
    expect(kept.subarray(-4)).not.toEqual(right.subarray(-4));
  });
});

describe("length fields", () => {
  // The columns are the encoding, the bytes before, the value read from them, the value to write
  // and the bytes after. Undefined means that the write is refused and the bytes stay as they
  // were. A write never changes how many bytes a length takes: BER 820105 becomes 820002 for 2,
  // and the varint 8001 (128) can become ac02 (44 + 2 * 128 = 300) but not 127, which would take
  // one byte. `lo4` leaves the high nibble alone and refuses 13, although four bits could hold it.
  it.each<[LengthEncoding, string, number, number, string | undefined]>([
    ["u8", "05", 5, 255, "ff"],
    ["u8", "05", 5, 256, undefined],
    ["le16", "0501", 0x105, 0x201, "0102"],
    ["be24", "000105", 0x105, 0x1000000, undefined],
    ["le32", "ffffffff", 0xffffffff, 1, "01000000"],
    ["lo4", "a5", 5, 12, "ac"],
    ["lo4", "a5", 5, 13, undefined],
    ["ber", "05", 5, 0x80, undefined],
    ["ber", "8105", 5, 0x80, "8180"],
    ["ber", "820105", 0x105, 2, "820002"],
    ["varint", "7f", 127, 128, undefined],
    ["varint", "8001", 128, 300, "ac02"],
    ["varint", "8001", 128, 127, undefined],
  ])("%s %s", (enc, hex, value, next, written) => {
    const frame = fromHex(hex);
    expect(lenRead(frame, 0, enc)).toBe(value);
    expect(lenWrite(frame, 0, enc, next)).toBe(written !== undefined);
    expect(Buffer.from(frame).toString("hex")).toBe(written ?? hex);
  });
});

describe("growLengths", () => {
  /** Edits a frame of eight bytes, the first of them counting [from, to). */
  function grow(site: Partial<LengthSite>, p: number, d: number, options = {}, first = 4) {
    const counted = field("len", "Length", first, 0, 1);
    counted.lenOf = { at: 0, enc: "u8", from: 2, to: 6, ...site };
    const out = new Uint8Array(8 + d);
    // `out` stands for the frame after the edit, so a length field at or behind `p` has already
    // moved by `d`: with `at` 3, `p` 2 and `d` 2 it is at 5.
    out[counted.lenOf.at + (counted.lenOf.at >= p ? d : 0)] = first;
    const result = growLengths([counted], out, p, d, options);
    // All other bytes are zero, so the first that isn't is the count, wherever it has moved.
    return "ok" in result ? out.find((byte) => byte !== 0) : result;
  }

  // The region is [2, 6) and its count 4 unless a case says otherwise. Bytes put in at 6 lie
  // outside it, unless `inside` names a byte of the region that they belong to. The change is
  // added to the stored count, which isn't worked out anew from the region: with unit 2, two more
  // bytes make 4 + 1 = 5. Under the mask 0x0c a stored 4 means 1, and 1 + 2 = 3 is written back as
  // 12.
  it.each<[string, Partial<LengthSite>, number, number, object, number]>([
    ["inside a region", {}, 4, 2, {}, 6],
    ["at its start, behind the length field", {}, 2, 2, {}, 6],
    ["at its start, before the length field", { at: 3 }, 2, 2, {}, 4],
    ["at its end", {}, 6, 2, {}, 4],
    ["at its end, with the bytes before them", {}, 6, 2, { inside: 5 }, 6],
    ["into an empty region, to fill it", { to: 2 }, 2, 2, { fills: true }, 6],
    ["behind an empty region", { to: 2 }, 2, 2, {}, 4],
    ["out of a region", {}, 3, -2, { del: 2 }, 2],
    ["out across its end", {}, 5, -2, { del: 2 }, 4],
    ["in the place of all of it", {}, 2, -1, { del: 4 }, 3],
    ["with its unit", { unit: 2 }, 4, 2, {}, 5],
    ["in some bits of a word", { mask: 0x0c }, 4, 2, {}, 12],
  ])("%s", (_name, site, p, d, options, count) => {
    expect(grow(site, p, d, options)).toBe(count);
  });

  it("refuses what a field cannot count", () => {
    const full = { error: "The {name} cannot hold the new length", name: "Length" };
    // 255 + 1 doesn't fit in a byte, and under the mask 1 + 3 = 4 doesn't fit in two bits. In the
    // last case, two bytes are only half a step of four.
    expect(grow({}, 4, 1, {}, 255)).toEqual(full);
    expect(grow({ mask: 0x0c }, 4, 3)).toEqual(full);
    expect(grow({ unit: 4 }, 4, 2)).toEqual({
      error: "The {name} counts in steps of {k} bytes",
      name: "Length",
      k: 4,
    });
  });

  it("counts a transport put in front of what an IP header carries", () => {
    for (const [frame, length, before] of [
      [ipv6(17, udp(9000, [1, 2]).subarray(34)), "/ipv6/plen", 54],
      [udp(9000, [1, 2]), "/ip/len", 34],
    ] as const) {
      // The nodes come from the frame before the edit, while the bytes of `out` are already in
      // their new places. `inside` names the last byte of the IP header, which ties the eight new
      // bytes to what IP carries.
      const out = join(frame.subarray(0, before), new Uint8Array(8), frame.subarray(before));
      growLengths(dissect(frame), out, before, 8, { inside: before - 1 });
      const count = (of: Uint8Array) => Number(valueAt(dissect(of), length));
      expect(count(out)).toBe(count(frame) + 8);
    }
  });

  it("pushes a header on without counting the bytes before it as its own", () => {
    const frame = udp(9000, [1, 2]);
    const out = join(frame.subarray(0, 34), [0, 0, 0, 0], frame.subarray(34));
    expect(growLengths(dissect(frame), out, 34, 4)).toEqual({ ok: true });
    // Byte 17 is the low byte of the IPv4 total length: 20 + 8 + 2 = 30 grows to 34. The low byte
    // of the UDP length has moved from 39 to 43 and must still say 10.
    expect([out[17], out[43]]).toEqual([34, 10]);
  });
});

describe("texts of every protocol", () => {
  function textsOf(nodes: readonly FrameNode[], above = ""): string[] {
    return nodes.flatMap(({ key, ed, children }) => {
      const path = `${above}/${key}`;
      return [...(ed?.t === "text" && !ed.fixed ? [path] : []), ...textsOf(children, path)];
    });
  }

  /** What goes wrong when another text is typed over a field's own, and then its own again. */
  function faultOf(frame: Uint8Array, path: string, text: Uint8Array, other: Uint8Array) {
    // An exception becomes a fault like the others, so one bad field doesn't end the search
    // through the remaining samples.
    try {
      const changed = retype(frame, path, other);
      if (!nodeAt(dissect(changed), path)) {
        // Some protocols show no field in the place of an empty text.
        return other.length === 0 ? undefined : "the field is gone";
      }
      // A length that didn't follow would leave some of the other text behind.
      const same = Buffer.compare(retype(changed, path, text), frame) === 0;
      return same ? undefined : "typed back, the frame is another";
    } catch (error) {
      return String(error);
    }
  }

  it("grow and shrink with all that counts them", async () => {
    const wrong: string[] = [];
    for (const { name, frame } of await allSamples()) {
      for (const path of textsOf(dissect(frame))) {
        const { start, len } = nodeAt(dissect(frame), path) as FrameNode;
        const text = frame.subarray(start, start + len);
        // One text is a byte longer than the field's own and the other is empty, so the lengths
        // around it must follow in both directions.
        for (const other of [join(text, "1"), join()]) {
          const fault = faultOf(frame, path, text, other);
          if (fault) {
            wrong.push(`${name}: ${path}, ${other.length} bytes: ${fault}`);
          }
        }
      }
    }
    expect(wrong).toEqual([]);
  });
});

describe("resizeFrame", async () => {
  const samples = await allSamples();
  // 42 bytes of headers without payload, and 18 bytes of padding that no length counts, make 60.
  const short = join(udp(9000, []), new Uint8Array(18));
  const lengths = (frame: Uint8Array) =>
    ["/ip/len", "/udp/len"].map((path) => Number(valueAt(dissect(frame), path)));

  it("makes padding payload when it grows, and never raises a length when it cuts", () => {
    const grown = dataOf(resizeFrame(short, 100));
    // 100 - 14 = 86 for IP and 86 - 20 = 66 for UDP: the old padding is now counted too.
    expect(lengths(grown)).toEqual([86, 66]);
    expect(lengths(dataOf(resizeFrame(grown, 60)))).toEqual([46, 26]);
    // At an unchanged 60 bytes the lengths stay 28 and 8, so the padding remains padding.
    expect(lengths(dataOf(resizeFrame(short, 60)))).toEqual([28, 8]);
    expect(fixChecksums(grown)).toEqual(grown);
    expect(
      valueAt(dissect(dataOf(resizeFrame(ipv6(59, new Uint8Array(90)), 60))), "/ipv6/plen"),
    ).toBe("6");
  });

  it("keeps to the bounds", () => {
    expect(resizeFrame(short, 9)).toEqual({ error: "short", n: 10 });
    expect(resizeFrame(short, MAX_FRAME + 1)).toEqual({ error: "long", n: MAX_FRAME });
    // In a raw frame the size includes 8 bytes of preamble and 4 of trailer: 10 + 8 + 4 = 22.
    expect(resizeFrame(short, 21, { raw: 8 })).toEqual({ error: "short", n: 22 });
  });

  it("sends a frame that is too short as a raw one", () => {
    const result = resizeFrame(join(short, [0, 0, 0, 0]), 59, { fix: false });
    expect(result).toMatchObject({ preamble: 8 });
    // 59 + 8 + 4 = 71: the preamble and the FCS come on top of the size asked for. The FCS must be
    // right even though `fix` is false.
    expect(dataOf(result)).toHaveLength(71);
    expect(valueAt(dissect(dataOf(result), { raw: 8 }), "/fcs/fcs")).toMatch(/ \[correct\]$/);
  });

  it("takes the sizes in HSR tags and PRP trailers along", async () => {
    for (const { name, frame } of (await samplesOf("hsrprp")).samples) {
      const path = name.startsWith("HSR") ? "/hsr/lsdu" : "/prp/lsdu";
      // The size field leaves out the first 14 bytes of the frame, so a frame of 200 bytes must
      // say 186.
      const sizeOf = (size: number) =>
        Number(valueAt(dissect(dataOf(resizeFrame(frame, size))), path)) + 14;
      expect([sizeOf(200), sizeOf(62)], name).toEqual([200, 62]);
    }
  });

  it("changes nothing in a frame that keeps its size, however it travels", async () => {
    const changed = Object.entries(CARRIERS).flatMap(([carrier, { wrap }]) =>
      samples.flatMap(({ name, frame }) => {
        const carried = wrap(frame);
        const same = Buffer.compare(dataOf(resizeFrame(carried, carried.length)), carried) === 0;
        // Frames under 60 bytes don't count, since `resizeFrame` turns those into raw ones.
        return same || carried.length < 60 ? [] : [`${name} ${carrier}`];
      }),
    );
    expect(changed).toEqual([]);
  });

  it("counts an IP packet in all that carries it, and no more of a fragment than there is", () => {
    const packet = udp(9000, new Uint8Array(60)).subarray(14);
    const snap = ether(8 + packet.length, join(fromHex("aaaa03 000000 0800"), packet));
    const pppoe = ether(0x8864, join([0x11, 0, 0, 1, 0, 2 + packet.length, 0, 0x21], packet));
    const sizeIn = (frame: Uint8Array, path: string) =>
      Number(valueAt(dissect(dataOf(resizeFrame(frame, 200))), path));
    // 200 - 14 = 186 for the 802.3 length, less 8 bytes of LLC and SNAP for IP. PPPoE has 6 bytes
    // of header before what it counts, hence 180, and 2 bytes of protocol number before IP.
    expect([sizeIn(snap, "/eth/length"), sizeIn(snap, "/ip/len")]).toEqual([186, 178]);
    expect([sizeIn(pppoe, "/pppoe/len"), sizeIn(pppoe, "/ip/len")]).toEqual([180, 178]);

    const fragment = udp(9000, new Uint8Array(60));
    // Sets "more fragments" at offset 0, and below it a UDP length of 0x0800 = 2048. That is the
    // size of the whole datagram, which this fragment doesn't hold, so resizing must leave it
    // alone.
    fragment.set([0x20, 0], 20);
    fragment.set([8, 0], 38);
    expect([sizeIn(fragment, "/ip/len"), sizeIn(fragment, "/udp/len")]).toEqual([186, 2048]);
  });

  it("keeps what must stand last", () => {
    const start = join(fromHex("55555555555555e6"), short);
    // Inverting the low 16 bits turns the CRC into the mCRC of a fragment that more will follow.
    // The XOR gives a signed number, hence the `>>> 0` where it is written. Resizing must put an
    // mCRC back, not an FCS.
    const crc = crc32(start, 8, start.length) ^ 0xffff;
    const resized = dataOf(resizeFrame(join(start, le(4, crc >>> 0)), 90, { raw: 8 }));
    expect(dissect(resized, { raw: 8 }).at(-1)?.final).toBe(false);

    // The last byte, 77, is the sequence number. New bytes must go in before it, or it would be
    // read as payload.
    const afdx = join(fromHex("030000000007 020000010220"), udp(9000, [1]).subarray(12), [77]);
    const longer = dataOf(resizeFrame(afdx, 80));
    expect(dissect(longer).at(-1)?.name).toBe("AFDX sequence number: 77");
  });
});
