import type { Family, MoreEntries } from "../sets.ts";
import { loopFamily } from "./loop.ts";

/** The families of the second protocol set. */
export const families: readonly Family[] = [
  loopFamily, //
];

/** Its dissectors that others call by name. */
export const entries: Partial<MoreEntries> = {};
