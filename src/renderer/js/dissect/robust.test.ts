/*
 * Puts the dissector through damaged and valid sample frames. For the damaged ones, faultOf
 * dissects a frame twice among different neighbouring bytes and returns a text for the first fault
 * it meets, or undefined. The cutting and random-change tests feed it every shortened sample and a
 * repeatable stream of altered ones. The valid-frame tests check that checksums written again
 * change nothing, and that a frame gives the same tree wherever it stands. The samples are loaded
 * once before the tests, which therefore work on copies.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../dissect.ts";
import { baseKey } from "./names.ts";
import type { FrameNode } from "./nodes.ts";
import { fromHex, join, udp } from "./testing/frames.ts";
import { allSamples, type Sample } from "./testing/samples.ts";

let samples: readonly Sample[];
beforeAll(async () => {
  samples = await allSamples();
});

/** A frame with other bytes around it, which no dissection may see. */
function among(frame: Uint8Array, neighbour: number): Uint8Array {
  // The frame stands 64 bytes into a larger buffer and is returned as a view of it, so a read that
  // goes through the underlying buffer with a wrong offset meets neighbour bytes instead of
  // failing.
  const room = new Uint8Array(frame.length + 128).fill(neighbour);
  room.set(frame, 64);
  return room.subarray(64, 64 + frame.length);
}

function differs(a: readonly FrameNode[], b: readonly FrameNode[]): boolean {
  return (
    a.length !== b.length ||
    a.some((node, i) => {
      const other = b[i] as FrameNode;
      return (
        node.key !== other.key ||
        node.name !== other.name ||
        node.value !== other.value ||
        node.start !== other.start ||
        node.len !== other.len ||
        differs(node.children, other.children)
      );
    })
  );
}

/**
 * The negated form also catches NaN and undefined, for which both comparisons are false.
 */
const misplaced = (nodes: readonly FrameNode[]): boolean =>
  nodes.some(({ start, len, children }) => !(start >= 0 && len >= 0) || misplaced(children));

/** Whether a checksum would be written outside the frame, or as something that is no number. */
const miswritten = (nodes: readonly FrameNode[], frame: Uint8Array): boolean =>
  nodes.some(
    ({ fix, children }) =>
      (fix && !(fix.at + fix.size <= frame.length && fix.compute(frame) >= 0)) ||
      miswritten(children, frame),
  );

/** What is wrong with the dissection of a damaged frame, if anything. */
function faultOf(frame: Uint8Array, raw = 0): string | undefined {
  const held = among(frame, 0);
  try {
    const layers = dissect(held, { raw });
    if (misplaced(layers)) {
      return "a start or length that is none";
    }
    // The first run had zeros around the frame and this one has 0xff, so any value taken from
    // outside the frame makes the two trees differ.
    if (differs(layers, dissect(among(frame, 0xff), { raw }))) {
      return "another tree the second time";
    }
    if (miswritten(layers, held)) {
      return "a checksum that cannot be written";
    }
  } catch (error) {
    return String(error);
  }
  return held.some((byte, i) => byte !== frame[i]) ? "the frame was changed" : undefined;
}

/** The same numbers on every run, so that a fault can be looked into. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // Math.imul keeps the low 32 bits of the product and >>> 0 makes the state unsigned, so the
    // result runs from 0 to below - 1. Seed 1 gives the state 1015568748, about 0.236 of 2 ** 32:
    // 0 for random(4), 60 for random(256).
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const hexText = (frame: Uint8Array) => Buffer.from(frame).toString("hex");

describe("damaged frames", () => {
  it("take no harm when cut at any length", () => {
    for (const { name, frame } of samples) {
      for (let length = 0; length < frame.length; length++) {
        const fault = faultOf(frame.slice(0, length));
        expect(fault && `${name}, ${length} bytes: ${fault}`).toBeUndefined();
      }
    }
  });

  it("take no harm from 200,000 random changes", { timeout: 300_000 }, () => {
    const random = randomFrom(1);
    for (let i = 0; i < 200_000; i++) {
      const frame = (samples[i % samples.length] as Sample).frame.slice();
      // One to four bytes change, possibly the same one twice. About a third of the writes are
      // 0xff, which drives lengths and counts to their largest value.
      for (let n = 1 + random(4); n > 0; n--) {
        frame[random(frame.length)] = random(3) === 0 ? 0xff : random(256);
      }
      // Every sixteenth frame is read as raw, its first 8 bytes taken for a preamble.
      const fault = faultOf(frame, i % 16 === 0 ? 8 : 0);
      if (fault) {
        expect.fail(`${hexText(frame)}: ${fault}`);
      }
    }
  });
});

describe("valid frames", () => {
  it("come back unchanged when their checksums are written again", () => {
    for (const { name, frame } of samples) {
      expect(`${name}: ${hexText(fixChecksums(frame))}`).toBe(`${name}: ${hexText(frame)}`);
    }
  });

  it("are taken apart alike in a tunnel and with their preamble", () => {
    /** The nodes as they were, had the frame started `by` bytes earlier. */
    const moved = (nodes: readonly FrameNode[], by: number): unknown[] =>
      nodes.map(({ key, name, value, start, len, fix, lenOf, children }) => [
        baseKey(key).replace(/^nop\d+/, "nop"),
        [name, value, start - by, len, fix && fix.at - by],
        lenOf && [lenOf.at - by, lenOf.from - by, lenOf.to - by],
        moved(children, by),
      ]);
    for (const { name, frame } of samples) {
      const own = moved(dissect(frame), 0);
      const tunnel = dissect(udp(4789, join(fromHex("08000000 00006400"), frame)));
      // The four layers dropped are Ethernet, IPv4, UDP and VXLAN, whose headers take 14 + 20 + 8
      // + 8 = 50 bytes; moving every offset back by 50 makes the trees comparable.
      expect(moved(tunnel.slice(4), 50), `${name} in VXLAN`).toEqual(own);
      const held = dissect(join(fromHex("55555555555555d5"), frame, [0, 0, 0, 0]), { raw: 8 });
      // The slice drops the preamble and trailer layers, so the four zero bytes need not be a
      // valid FCS.
      expect(moved(held.slice(1, -1), 8), `${name} with its preamble`).toEqual(own);
    }
  });

  it("keep what is left of them when they are cut", () => {
    for (const { name, frame } of samples) {
      for (let length = 0; length < frame.length; length++) {
        const cut = frame.slice(0, length);
        // A cut frame no longer holds all that its checksums cover, so none may be rewritten.
        expect(`${name}: ${hexText(fixChecksums(cut))}`).toBe(`${name}: ${hexText(cut)}`);
      }
    }
  });
});
