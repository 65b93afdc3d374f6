/** How the distribution charts sort the frames. */

import type { Counts } from "../../traffic.ts";

export interface Category {
  readonly key: Exclude<keyof Counts, "bytes">;
  readonly name: string;
  readonly what: "sizes" | "valid";
  /** Its place among the theme's series colours. */
  readonly colour: number;
}

export const CATEGORIES: readonly Category[] = [
  { key: "lt64", name: "< 64", what: "sizes", colour: 1 },
  { key: "mid", name: "64 - 1518", what: "sizes", colour: 3 },
  { key: "gt1518", name: "> 1518", what: "sizes", colour: 2 },
  { key: "valid", name: "Valid", what: "valid", colour: 2 },
  { key: "invalid", name: "Invalid", what: "valid", colour: 4 },
];
