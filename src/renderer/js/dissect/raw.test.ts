/*
 * Tests how whole raw frames, with preamble and trailer, and the fragments of preempted frames are
 * dissected, checked and given new trailers. raw builds such bytes: the trailer is a CRC over what
 * the frame has carried so far, and flipping its low 16 bits turns a final FCS into the mCRC of an
 * unfinished frame. The second suite keeps a table in which one frame's fragments are interleaved
 * with unrelated rows, and expects the right predecessors to be found.
 */
import { describe, expect, it } from "vitest";
import {
  chainText,
  crc32,
  dissect,
  formOf,
  priorFor,
  trailerFinal,
  withTrailers,
} from "../dissect.ts";
import { fromHex, join, le, udp } from "./testing/frames.ts";
import { keysOf, valueAt } from "./testing/look.ts";

const FRAME = udp(9000, fromHex("0102"));
const START = "555555555555 55";

/** A raw frame: preamble, delimiter and trailer around some bytes. */
function raw(
  delimiter: string,
  carried: Uint8Array,
  flip = 0,
  before: Uint8Array = new Uint8Array(),
) {
  // before enters the sum but not the result: a fragment's trailer covers the earlier fragments
  // too, while they travel on their own.
  const crc = crc32(join(before, carried), 0, before.length + carried.length);
  // XOR gives a signed 32-bit number; the shift by 0 makes it unsigned again.
  return join(fromHex(START + delimiter), carried, le(4, (crc ^ flip) >>> 0));
}

describe("raw frames", () => {
  it("show an express frame between its preamble and its FCS", () => {
    const frame = raw("d5", FRAME);
    const layers = dissect(frame, { raw: true });
    expect(keysOf(layers)).toBe("preamble eth ip udp data fcs");
    expect(valueAt(layers, "/preamble/preamble")).toBe("55 55 55 55 55 55 55");
    expect(valueAt(layers, "/preamble/sfd")).toBe("0xd5 (SFD / SMD-E)");
    expect(valueAt(layers, "/fcs/fcs")).toMatch(/ \[correct\]$/);
    expect(layers.at(-1)?.final).toBe(true);
    // A number for raw states the preamble's length, here seven bytes of 55 and the delimiter.
    const odd = dissect(raw("5d", FRAME), { raw: 8 });
    expect(valueAt(odd, "/preamble/sfd")).toBe("0x5d (unknown)");
    expect(odd.at(-1)?.final).toBe(true);
    // Too short to be raw: read as it stands.
    expect(dissect(frame.subarray(0, 12), { raw: true })[0]?.name).toBe("Truncated frame");
  });

  it("leave the trailer out of what a datagram covers", () => {
    const longer = FRAME.slice();
    // Byte 17 is the low byte of the IPv4 total length, after 14 Ethernet bytes and three of IP.
    // Four more make the datagram claim the trailer as well.
    longer[17] = (longer[17] as number) + 4;
    const layers = dissect(raw("d5", longer), { raw: true });
    expect(valueAt(layers, "/udp/checksum")).toMatch(/unverified/);
  });

  it("tell a start fragment by its trailer, unless the caller knows better", () => {
    const start = raw("e6", FRAME, 0xffff);
    const layers = dissect(start, { raw: true });
    expect(valueAt(layers, "/fcs/place")).toBe("start fragment");
    expect(layers.at(-1)).toMatchObject({ final: false, children: [{}, { name: "mCRC" }] });
    expect(trailerFinal(start, { raw: true })).toBe(false);
    // With final given, the trailer is judged as a plain FCS, and the mCRC does not fit.
    const whole = dissect(start, { raw: true, final: true });
    expect(valueAt(whole, "/fcs/place")).toBe("the whole frame, not preempted");
    expect(valueAt(whole, "/fcs/fcs")).toMatch(/incorrect/);
  });

  it("show verify and respond mPackets as data that ends on an mCRC", () => {
    for (const delimiter of ["07", "19"]) {
      const layers = dissect(raw(delimiter, new Uint8Array(60), 0xffff), { raw: true });
      expect(layers[1]?.name).toBe("mData");
      expect(valueAt(layers, "/fcs/fcs")).toMatch(/ \[correct\]$/);
    }
  });
});

describe("fragments", () => {
  const pieces = [FRAME.subarray(0, 16), FRAME.subarray(16, 30), FRAME.subarray(30)] as const;
  // Rows 0, 2 and 5 carry one frame. Row 1 is an express frame, row 3 has no preamble, and row 4
  // uses the same start delimiter on another port, so none of them may break the chain.
  const rows = [
    { data: raw("4c", pieces[0], 0xffff), preamble: 8 },
    { data: raw("d5", FRAME), preamble: 8 },
    { data: raw("52e6", pieces[1], 0xffff, pieces[0]), preamble: 9 },
    { data: FRAME, preamble: 0 },
    { data: raw("4c", FRAME, 0xffff), preamble: 8, port: 1 },
    { data: raw("527f", pieces[2], 0, join(pieces[0], pieces[1])), preamble: 9 },
  ];
  const last = rows[5] as (typeof rows)[number];

  it("are checked with those before them in the table", () => {
    const prior = priorFor(rows, 5);
    // These are 16 bytes from row 0 and 14 from row 2, without their preambles and trailers.
    expect(prior).toEqual(FRAME.subarray(0, 30));
    const layers = dissect(last.data, { raw: 9, prior });
    expect(layers[1]?.name).toBe("Fragment of preempted frame 1");
    expect(valueAt(layers, "/preamble/fragcount")).toBe("0x7f (2)");
    expect(valueAt(layers, "/fcs/place")).toBe("final fragment");
    expect(valueAt(layers, "/fcs/fcs")).toMatch(/ \[correct\]$/);
    const middle = dissect(rows[2]?.data ?? [], { raw: 9, prior: priorFor(rows, 2) });
    expect(valueAt(middle, "/fcs/place")).toBe("continuation fragment");
  });

  it("are left unchecked when one before them is missing", () => {
    const other = { data: raw("7f", pieces[0], 0xffff), preamble: 8 };
    // A start with delimiter 7f does not belong to a continuation with 52.
    expect(priorFor([other, last], 1)).toBeNull();
    expect(priorFor([{ data: FRAME }, last], 1)).toBeNull();
    expect(priorFor(rows, 0)).toBeNull();
    const layers = dissect(last.data, { raw: 9 });
    expect(valueAt(layers, "/fcs/fcs")).toMatch(/\[not checked:/);
    expect(layers.at(-1)).toMatchObject({ final: true, children: [{}, { fix: undefined }] });
  });

  it("end in right trailers after an edit of an earlier one, and stay what they were", () => {
    const first = rows[0] as (typeof rows)[number];
    // Offset 20 is byte 12 of the frame, behind eight preamble bytes, so the trailers of rows 2
    // and 5 become stale. with returns a copy, which leaves rows as it was.
    const typed = first.data.with(20, 0x77);
    const edited = rows.with(0, { ...first, data: typed });
    const followed = withTrailers(rows, edited);
    const places = (list: typeof rows) => list.map((_, k) => formOf(list, k).final);
    const finals = [false, true, false, undefined, false, true];
    expect(places(rows)).toEqual(finals);
    // the stale ones tell nothing any more, and the list does
    expect(places(edited)).toEqual(finals);
    // Rows that need no new trailer must come back as the same objects.
    expect(followed.flatMap((row, k) => (row === edited[k] ? [] : [k]))).toEqual([2, 5]);
    for (const k of [2, 5]) {
      const { data } = followed[k] as (typeof rows)[number];
      const { raw, prior, final } = formOf(followed, k);
      expect(valueAt(dissect(data, { raw, prior, final }), "/fcs/fcs")).toMatch(/ \[correct\]$/);
      expect(data.subarray(0, -4)).toEqual(rows[k]?.data.subarray(0, -4));
    }
  });

  it("say in the chain which they are", () => {
    expect(chainText(last.data, 9)).toBe("Fragment (raw, SMD-C1 fragment 2)");
    expect(chainText(rows[0]?.data ?? FRAME, 8)).toMatch(/ \(raw, SMD-S1\)$/);
    expect(chainText(rows[1]?.data ?? FRAME, 8)).toBe("Ethernet › IPv4 › UDP (raw)");
  });
});
