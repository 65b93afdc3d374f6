import { expect, it } from "vitest";
import { timed } from "./set.ts";

it("refuses a set in which a frame has no gap", () => {
  const set = {
    id: "two",
    name: "",
    why: "",
    gaps: [1],
    build: () => [Buffer.alloc(60), Buffer.alloc(60)],
  };
  expect(() => timed(set)).toThrow("protoframes: set two has 2 frames and 1 gaps");
});
