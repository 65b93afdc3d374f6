import { describe, expect, it } from "vitest";
import { fromHex, join, tcp, udp } from "../dissect/testing/frames.ts";
import { allSamples } from "../dissect/testing/samples.ts";
import { dissect } from "../dissect.ts";
import { resolvePath } from "../fieldcols.ts";
import { dissected, imageOf, noteOf } from "./frames.ts";
import { type MergedNode, mergeLayers } from "./merge.ts";
import { nodeOf, shown } from "./testing.ts";

const withBytes = (frame: Uint8Array, place: number, ...bytes: readonly number[]) => {
  const copy = frame.slice();
  copy.set(bytes, place);
  return copy;
};
const tagged = (frame: Uint8Array) =>
  join(frame.subarray(0, 12), fromHex("8100 0064"), frame.subarray(12));

describe("frames read as one", () => {
  const segment = tcp(9000, new Uint8Array(10));

  it("say once what they share, and have no value where they differ", () => {
    const frames = shown([segment, withBytes(segment, 47, 0x12)]); // SYN, ACK for PSH, ACK
    expect(nodeOf(frames, "ip/dst")).toMatchObject({ value: "10.1.0.2", varies: null, start: 30 });
    expect(nodeOf(frames, "tcp/flags")).toMatchObject({
      value: null,
      varies: ["0x018 (PSH, ACK)", "0x012 (SYN, ACK)"],
    });
    expect(nodeOf(frames, "tcp/flags/syn").mask).toBe(".... .... ..?.");
    expect(nodeOf(frames, "tcp/flags/fin")).toMatchObject({
      value: "Not set",
      mask: ".... .... ...0",
    });
  });

  it("tell how many have a field, and light no bytes for one that moves", () => {
    const options = (hex: string) =>
      join(segment.subarray(0, 46), [0x70, 0x18], segment.subarray(48, 54), fromHex(hex));
    const frames = shown([options("0204 05b4 0101 0101"), options("0101 0101 0204 05b4")]);
    expect(nodeOf(frames, "tcp/options/opt2")).toMatchObject({ start: null, present: 2, total: 2 });
    expect(nodeOf(frames, "tcp/options/nop54")).toMatchObject({ start: 54, present: 1, total: 2 });
  });

  it("have a line for each field, of which one frame never varies", async () => {
    const nodes = (found: readonly MergedNode[]): readonly MergedNode[] =>
      found.flatMap((node) => [node, ...nodes(node.children)]);
    for (const { frame } of await allSamples()) {
      const layers = dissect(frame);
      for (const { path, members } of nodes(mergeLayers([layers]))) {
        expect(members).toEqual([{ place: 0, node: resolvePath(layers, path) }]);
      }
    }
    const options = join(segment.subarray(0, 46), [0x70, 0x18], segment.subarray(48, 54));
    const twice = shown([join(options, fromHex("0204 05b4 0204 0200"))]);
    expect(nodeOf(twice, "tcp/options/opt2#2")).toMatchObject({ start: 58, len: 4 });
  });

  it("part where their layers do", () => {
    const rests = (...frames: readonly Uint8Array[]) => {
      const [, ...nodes] = mergeLayers(shown(frames).map(dissected));
      return nodes.at(-1)?.children.map(({ name, value }) => `${name}: ${value}`);
    };
    expect(rests(segment, tagged(segment), tagged(segment))).toEqual([
      "1 of 3 frames: IPv4 › TCP › Data",
      "2 of 3 frames: VLAN › IPv4 › TCP › Data",
    ]);
    expect(rests(udp(9000, [1]), udp(9000, []))).toEqual([
      "1 of 2 frames: Data",
      "1 of 2 frames: nothing more",
    ]);
  });
});

it("the note counts frames, lengths and bytes that differ", () => {
  const frame = udp(9000, new Uint8Array(18));
  const noted = (frames: readonly Uint8Array[], given = frames.length) =>
    noteOf(shown(frames), imageOf(shown(frames)), given);
  expect(noted([frame])).toBe("1 frame, 60 bytes");
  expect(noted([frame, withBytes(frame, 29, 7)])).toBe("2 frames, 60 bytes · 1 bytes differ");
  expect(noted([frame, join(frame, [1])], 3)).toBe(
    "2 frames, lengths 60-61 bytes: the first 60 shown · 0 bytes differ · the first 2 of 3 selected frames",
  );
});
