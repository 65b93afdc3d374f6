/** Rows and pages for the page's tests. */

import {
  DEFAULT_SETTINGS,
  type GeneratorRow,
  NO_SELECTION,
  type PacketGenState,
  UNSEEN,
} from "./records.ts";
import { rowFrom } from "./saved.ts";

/** A row of so many bytes, which mean nothing. */
export const row = (size: number, more: Partial<GeneratorRow> = {}): GeneratorRow => ({
  ...(rowFrom({ data: btoa("x".repeat(size)) }) as GeneratorRow),
  ...more,
});

/** A page with these rows, of which some places may be selected. */
export const pageOf = (
  frames: readonly GeneratorRow[],
  selected: readonly number[] = [],
  more: Partial<PacketGenState> = {},
): PacketGenState => ({
  ...{ ...DEFAULT_SETTINGS, ...NO_SELECTION, ...UNSEEN, frames, sel: new Set(selected) },
  ...{ fileLabel: "", message: "", done: false, expert: false, typedShape: null },
  ...more,
});
