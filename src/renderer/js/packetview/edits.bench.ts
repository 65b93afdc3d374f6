/*
 * Times one typed digit from the edit through the checksums to the merged bytes and layers, for
 * 255 frames shown at once.
 */
import { bench, describe } from "vitest";
import { be, tcp } from "../dissect/testing/frames.ts";
import { fixChecksums } from "../dissect.ts";
import { setBytes } from "./edits.ts";
import { dissected, imageOf } from "./frames.ts";
import { mergeLayers } from "./merge.ts";
import { shown } from "./testing.ts";

// A digit typed into a full list of selected frames is to be seen within 50 ms, drawing included.
describe("255 TCP frames", () => {
  let frames = shown(Array.from({ length: 255 }, (_, i) => tcp(443, be(20, i))));
  let digit = 0;

  bench("a byte is typed, and all are read as one again", () => {
    // From the second round on, `digit` is one ahead of the byte that the last round left, so the
    // edit changes something.
    digit = (digit + 1) % 256;
    const edit = setBytes(frames, 60, [digit]);
    if (typeof edit === "string") throw new Error(edit);
    frames = edit.changes.map(({ place, data, ...known }) => {
      const frame = frames[place] as (typeof frames)[number];
      return { ...frame, bytes: fixChecksums(data, { ...frame, ...known }) };
    });
    imageOf(frames);
    mergeLayers(frames.map(dissected));
  });
});
