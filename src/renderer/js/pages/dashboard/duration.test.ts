import { expect, it } from "vitest";
import { duration } from "./duration.ts";

it.each([
  [undefined, "0s"],
  [0, "0s"],
  [9_500, "9.5s"],
  [42_000, "42s"],
  [59_700, "1m 0s"],
  [119_700, "2m 0s"],
  [125_000, "2m 5s"],
  [3_599_600, "1h 0m"],
  [62 * 60_000, "1h 2m"],
])("writes %s ms as %s", (ms, text) => {
  expect(duration(ms)).toBe(text);
});
