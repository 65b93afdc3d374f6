/** Rows for the page's tests. */

import type { GeneratorRow } from "./records.ts";
import { rowFrom } from "./saved.ts";

/** A row of so many bytes, which mean nothing. */
export const row = (size: number, more: Partial<GeneratorRow> = {}): GeneratorRow => ({
  ...(rowFrom({ data: btoa("x".repeat(size)) }) as GeneratorRow),
  ...more,
});
