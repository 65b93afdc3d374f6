/** Rows as they are put in, taken out, and on the clipboard. */

import { expect, it } from "vitest";
import { copyText, framesFromText } from "./clipboard.ts";
import { CAPTURE_DELTAS, FIXED_GAP, type GeneratorRow } from "./records.ts";
import { type Changes, deleteSelected, insertRows, moveRow } from "./rows.ts";
import { pageOf, row } from "./testing.ts";

const stamps = ({ frames }: Changes) => frames?.map(({ tsNs }) => Number(tsNs));
const sizes = (frames: readonly GeneratorRow[] | null | undefined) =>
  frames?.map(({ data }) => data.length);

it("rows go in behind the selected ones, with the spacing that they had", () => {
  const rows = [row(60, { tsNs: 1000n, gapWords: 9 }), row(60, { tsNs: 3000n })];
  const list = [row(60, { tsNs: 50_000n }), row(60, { tsNs: 70_000n })];
  const inserted = insertRows(pageOf(list, [0]), rows) as Changes;
  expect(stamps(inserted)).toEqual([50_000, 50_000, 52_000, 70_000]);
  expect(inserted).toMatchObject({ sel: new Set([1, 2]), anchor: 1, cursor: 2 });
  expect(stamps(insertRows(pageOf([]), rows.toReversed()) as Changes)).toEqual([0, 0]);

  const deltas = pageOf([], [], { gapMode: CAPTURE_DELTAS });
  expect(insertRows(deltas, rows)).toMatchObject({ frames: [{ gapWords: 9 }, {}] });
  // a fixed gap would not show it
  expect(insertRows(pageOf([]), rows)).toMatchObject({
    frames: [{ gapWords: 9 }, {}],
    gapMode: CAPTURE_DELTAS,
  });
  expect(insertRows(pageOf([]), rows.slice(1))).toMatchObject({ gapMode: FIXED_GAP });
});

it("no more rows go in than the generator holds", () => {
  const full = pageOf(Array.from({ length: 255 }, () => row(64)));
  expect(insertRows(full, [row(60)])).toBe("The table holds 255 frames at most");
  const big = pageOf([row(16_000), row(9000, { enabled: false })]);
  expect(insertRows(big, [row(385)])).toBe(
    "The table would take 16392 bytes of the 16384 the generator holds",
  );
  expect(sizes((insertRows(big, [row(384)]) as Changes).frames)).toEqual([16_000, 9000, 384]);
});

it("Delete goes on down the list", () => {
  const list = [60, 61, 62, 63].map((size) => row(size));
  const after = (...places: number[]) => {
    const { frames, cursor, sel } = { ...pageOf(list), ...deleteSelected(pageOf(list, places)) };
    return [sizes(frames), cursor, [...sel]];
  };
  expect([after(1), after(2, 3)]).toEqual([
    [[60, 62, 63], 1, [1]],
    [[60, 61], 1, [1]],
  ]);
  expect(deleteSelected(pageOf(list, [0, 1, 2, 3]))).toMatchObject({ frames: [], cursor: -1 });
  expect(sizes(moveRow(pageOf(list), 1, 4).frames)).toEqual([60, 62, 63, 61]);
});

it("copied rows come back whole, in the order of the list", () => {
  const raw = row(72, { preamble: 8, port: 1, sfd: true, gapWords: 7, tsNs: 5n });
  const list = [row(64, { srcMode: 3, badFcs: true, enabled: false }), row(60), raw];
  expect(framesFromText(copyText(pageOf(list, [2, 0])) ?? "")).toEqual([list[0], raw]);
  expect(copyText(pageOf(list))).toBeNull();
});

it("reads typed bytes, and nothing of a text that is not all frames", () => {
  const ten = "01:02:03:04:05:06:07:08:09:0a";
  expect(sizes(framesFromText(`0x${ten}0b\r\n\n ${"ff ".repeat(70)}`))).toEqual([60, 70]);
  const others = [
    "",
    ten.slice(3),
    `${ten}\n123`,
    ten.replaceAll(":", " 0x"),
    "{",
    '{"frames":[]}',
  ];
  const list = JSON.parse(copyText(pageOf([row(60)], [0])) ?? "");
  others.push(JSON.stringify({ ...list, format: "another" }));
  others.push(JSON.stringify({ ...list, frames: [...list.frames, { data: "?" }] }));
  expect(others.map(framesFromText)).toEqual(others.map(() => null));
});
