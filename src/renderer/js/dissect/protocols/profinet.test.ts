/*
 * Checks the PROFINET dissector on small frames built by hand: station names typed into a DCP
 * block, the wording of service types, and the status that closes a cyclic frame. Nodes are looked
 * up by paths made of layer and field keys.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import type { FrameNode } from "../nodes.ts";
import { ether, fromHex, join } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";
import { typed } from "../testing/retype.ts";

/** An Identify request for a station and, behind its padding, an alias. */
const IDENTIFY = ether(
  0x8892,
  join(fromHex("fefe 05 00 01000001 0001 000e 0202 0003"), "one", fromHex("00 0203 0002"), "ab"),
);

describe("PROFINET DCP", () => {
  // Each row holds the name, its block length and the length of all blocks. The second block takes
  // 6 bytes; "three" makes the first 4 + 5 and one of padding, 16 in all, while "four" needs no
  // padding and gives 8 + 6.
  it.each([
    ["four", "4", "14"],
    ["three", "5", "16"],
    ["a", "1", "12"],
  ])("keeps the padding behind the name %s", (name, blen, dlen) => {
    const layers = typed(IDENTIFY, "/pn_dcp/blk0/val", name) as FrameNode[];
    expect(valueAt(layers, "/pn_dcp/blk0/val")).toBe(name);
    expect(valueAt(layers, "/pn_dcp/blk0/blen")).toBe(blen);
    expect(valueAt(layers, "/pn_dcp/dlen")).toBe(dlen);
    // The alias is found only if the padding before it was adjusted along with the name.
    expect(valueAt(layers, "/pn_dcp/blk1/val")).toBe("ab");
  });

  it("names the kinds of answer that there are", () => {
    // The eight zero bytes complete the header of twelve; a shorter frame would be shown as plain
    // data.
    const kindOf = (type: string) =>
      valueAt(
        dissect(ether(0x8892, fromHex(`fefd 04 ${type} ${"00".repeat(8)}`))),
        "/pn_dcp/svctype",
      );
    expect(["00", "01", "05", "07"].map(kindOf)).toEqual([
      "Request (0)",
      "Response Success (1)",
      "Response - Request not supported (5)",
      "7",
    ]);
  });
});

describe("PROFINET RT", () => {
  it("reads the status at the frame's end", () => {
    const layers = dissect(ether(0x8892, fromHex("8001 0102030405 0007 35 00")));
    expect(valueAt(layers, "/pn_rt/frameid")).toBe("0x8001 (RT_CLASS_1, cyclic)");
    expect(valueAt(layers, "/pn_rt/cyclic")).toBe("0102030405");
    expect(valueAt(layers, "/pn_rt/cycle")).toBe("7");
    expect(nodeAt(layers, "/pn_rt/ds")?.children.map(({ value }) => value)).toEqual([
      "Not set",
      "Normal operation",
      "Run",
      "Set",
      "Not set",
      "Primary",
    ]);
  });

  it("finds no status in a frame that is too short for it, or of no cyclic class", () => {
    // The first frame has three bytes behind its ID, one too few for a status; the second is long
    // enough, but its ID is above the cyclic ranges.
    for (const hex of ["8001 010203", "fe02 0102030405060708"]) {
      const keys = dissect(ether(0x8892, fromHex(hex)))
        .at(-1)
        ?.children.map(({ key }) => key);
      expect(keys).toEqual(["frameid", "data"]);
    }
  });
});
