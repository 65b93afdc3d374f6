import { expect, it } from "vitest";
import { ether, fromHex, ipv4, join } from "./dissect/testing/frames.ts";
import {
  cellValue,
  columnsFrom,
  DEFAULT_COLUMNS,
  labelOf,
  layersOf,
  placeColumn,
  resolvePath,
} from "./fieldcols.ts";

const tagged = (...ids: number[]) => {
  const tags = ids.flatMap((id) => [0, id, 0x81, 0]).slice(0, -2);
  return ether(0x8100, join(tags, [0x08, 0x00], ipv4(17, new Uint8Array(20)).subarray(14)));
};

it("a path names one place, which a frame has or has not", () => {
  const [one, two] = [tagged(5), tagged(5, 6)];
  expect([one, two].map((frame) => cellValue(frame, 0, "/vlan#2/vid"))).toEqual(["", "6"]);
  expect([cellValue(two, 0, "/vlan/vid"), cellValue(two, 0, "/ip")]).toEqual(["5", ""]);
  expect(resolvePath(layersOf(one), "/vlan#2/vid")).toBeNull();
  expect(
    ["/vlan#2/vid", "/vlan#2/gone", "/tcp/flags"].map((path) => labelOf(layersOf(two), path)),
  ).toEqual(["VLAN [2] › ID", "VLAN [2]", "/tcp/flags"]);
});

it("takes a frame apart once, and again for another preamble", () => {
  const frame = join(fromHex("55555555555555d5"), tagged(5), [0, 0, 0, 0]);
  expect(layersOf(frame, 8)).toBe(layersOf(frame, 8));
  expect(cellValue(frame, 0, "/vlan/vid")).toBe("");
  expect(cellValue(frame, 8, "/vlan/vid")).toBe("5");
});

it("takes what names a column from a saved list, once", () => {
  const saved = ["on", "type", "on", "gap", "f:/ip/ttl", "f:ip/ttl", 7];
  expect(columnsFrom(saved)).toEqual(["on", "type", "f:/ip/ttl"]);
  for (const none of [undefined, [], ["gap", "?"]]) expect(columnsFrom(none)).toBe(DEFAULT_COLUMNS);
});

it("a column goes to just before a place of the old list", () => {
  const list = ["a", "b", "c", "d"];
  const placed = (key: string, before: number) => placeColumn(list, key, before).join("");
  expect([placed("a", 3), placed("d", 0), placed("b", 1), placed("e", 100)]).toEqual([
    ...["bcad", "dabc", "abcd", "abcde"],
  ]);
});
