/*
 * Builds pcapng blocks by hand and feeds them to the block reader in chunks, comparing the frames
 * that each chunk yields. The cases cover streams cut at any byte, packet fields, false captured
 * lengths and recovery after a broken block length.
 */
import { describe, expect, it } from "vitest";
import { blockReader } from "./blockreader.ts";

function packet(text: string, captured = text.length): Buffer {
  const total = 32 + Math.ceil(text.length / 4) * 4;
  const block = Buffer.alloc(total);
  const fields = [6, total, 1, 7, 9, captured, captured];
  fields.forEach((value, index) => {
    block.writeUInt32LE(value, index * 4);
  });
  block.write(text, 28, "latin1");
  block.writeUInt32LE(total, total - 4);
  return block;
}

/**
 * The closing length stays zero, since a reader in step goes by the leading one alone.
 */
function other(type: number, total: number): Buffer {
  const block = Buffer.alloc(Math.max(total, 12));
  block.writeUInt32LE(type, 0);
  block.writeUInt32LE(total, 4);
  return block;
}

function framesOf(chunks: readonly Buffer[]): string[][] {
  const read = blockReader();
  return chunks.map((chunk) => {
    const frames: string[] = [];
    // The frame is copied because its bytes are good during the call only.
    read(chunk, (frame) => frames.push(Buffer.from(frame).toString("latin1")));
    return frames;
  });
}

describe("blockReader", () => {
  it("hands over each frame once, wherever the stream is cut", () => {
    const stream = Buffer.concat([packet("first"), other(5, 20), packet("second"), packet("")]);
    for (let cut = 0; cut <= stream.length; cut++) {
      const frames = framesOf([stream.subarray(0, cut), stream.subarray(cut)]);
      expect(frames.flat()).toEqual(["first", "second", ""]);
    }
  });

  it("tells the interface and both words of the time", () => {
    const seen: number[][] = [];
    blockReader()(packet("x"), (_frame, ...rest) => seen.push(rest));
    expect(seen).toEqual([[1, 7, 9]]);
  });

  it("skips a packet block that claims more than it holds", () => {
    // "bad" is padded to 4 bytes, so a claim of 5 exceeds the block's room; a claim of 4 would
    // pass.
    expect(framesOf([Buffer.concat([packet("bad", 5), packet("good")])])).toEqual([["good"]]);
  });

  // 0 and 8 are too short, 13 is no multiple of 4, and 0xfffffffc exceeds the largest length.
  it.each([0, 8, 13, 0xfffffffc])(
    "finds back into the stream after a block of %d bytes",
    (total) => {
      const broken = Buffer.alloc(16);
      broken.writeUInt32LE(total, 4);
      // "lost" goes with the rest of its chunk; the search resumes in the next one.
      const frames = framesOf([
        Buffer.concat([packet("a"), broken, packet("lost")]),
        Buffer.concat([packet("cut off").subarray(9), packet("b")]),
        packet("c"),
      ]);
      expect(frames).toEqual([["a"], ["b"], ["c"]]);
    },
  );
});
