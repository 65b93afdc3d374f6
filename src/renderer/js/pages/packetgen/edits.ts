/**
 * What is typed and chosen for the cells of several rows at once. Every row of an edit takes it, or
 * none does: then the answer is a text that says why, ready to be shown.
 */

import {
  type FrameNode,
  fixChecksums,
  formOf,
  type Refusal,
  resizeFrame,
  withTrailers,
} from "../../dissect.ts";
import { layersOf, resolvePath } from "../../fieldcols.ts";
import { editable, editFrame, parseUint, retype, typedAs } from "../../frameedit.ts";
import { t } from "../../i18n.ts";
import { CAPTURE_DELTAS, type GeneratorRow, type PacketGenState } from "./records.ts";
import { type Changes, overflowOf, setRows } from "./rows.ts";
import { frameBytes, isGap, parseUs, usToWords } from "./timing.ts";

/** The row as the edit leaves it; null for one that the edit has nothing to do with. */
type RowEdit = (row: GeneratorRow, place: number) => GeneratorRow | Refusal | null;

function editRows(
  frames: readonly GeneratorRow[],
  places: readonly number[],
  edit: RowEdit,
  fix = true,
): { readonly frames: readonly GeneratorRow[] } | string {
  const edited = [...frames];
  for (const place of places) {
    const row = frames[place];
    const result = row && edit(row, place);
    if (!result) continue;
    if ("error" in result) {
      const why = t(result.error, { ...result });
      return places.length > 1 ? t("Row {n}: {why}", { n: place + 1, why }) : why;
    }
    edited[place] = result;
  }
  return { frames: fix ? withTrailers(frames, edited) : edited };
}

const withData = (row: GeneratorRow, edited: { readonly data: Uint8Array } | Refusal) =>
  "error" in edited ? edited : { ...row, data: edited.data };

/** Whether a cell of that column can be typed into. */
export const takes = ({ data, preamble }: GeneratorRow, column: string) =>
  preamble === 0 && editable(data, column);

/** An address, port, IP-ID or sequence number; every checksum over it follows. */
export const typeCells = (
  { frames }: PacketGenState,
  places: readonly number[],
  column: string,
  text: string,
): Changes | string =>
  editRows(frames, places, (row) =>
    takes(row, column) ? withData(row, editFrame(row.data, column, text)) : null,
  );

/** Numbers below a limit, no two of them the same. */
function differentNumbers(count: number, limit: number): readonly number[] {
  const drawn = new Set<number>();
  while (drawn.size < count) {
    for (const word of crypto.getRandomValues(new Uint32Array(count - drawn.size)))
      drawn.add(word % limit);
  }
  return [...drawn];
}

/** Another random number for each row; one that cannot take its own keeps what it has. */
export function randomCells(
  { frames }: PacketGenState,
  places: readonly number[],
  column: "ipid" | "seq",
): Changes | string {
  const numbers = differentNumbers(frames.length, column === "ipid" ? 0x1_0000 : 2 ** 32);
  return editRows(frames, places, (row, place) => {
    const edited = takes(row, column) && editFrame(row.data, column, String(numbers[place]));
    return edited && "data" in edited ? withData(row, edited) : null;
  });
}

const MODIFIERS_OFF = { srcMode: 0, dstMode: 0, sportMode: 0, dportMode: 0, badFcs: false };
const BOUNDS = {
  short: "A frame cannot be shorter than {n} bytes",
  long: "A frame cannot be longer than {n} bytes",
};

/** A row too short for the unit to frame it becomes a raw one, in which nothing is modified. */
export function resizeCells(
  { frames }: PacketGenState,
  places: readonly number[],
  text: string,
  fix: boolean,
): Changes | string {
  const size = parseUint(text, 1_000_000);
  if (size === null) return t("Type a size in bytes");
  const resize: RowEdit = (row, place) => {
    const result = resizeFrame(row.data, size, { ...formOf(frames, place), fix });
    if ("error" in result) return { error: BOUNDS[result.error], n: result.n };
    const { data, preamble } = result;
    return preamble ? { ...row, data, preamble, ...MODIFIERS_OFF } : { ...row, data };
  };
  const resized = editRows(frames, places, resize, fix);
  // a list that is too long already may always be made smaller
  if (typeof resized === "string" || frameBytes(resized.frames) <= frameBytes(frames)) {
    return resized;
  }
  return overflowOf(resized.frames) ?? resized;
}

/**
 * Any dissected field, by its path; rows without it stay as they are. `shown` is the one that was seen
 * where the text was typed.
 */
export function typeField(
  { frames }: PacketGenState,
  places: readonly number[],
  path: string,
  text: string,
  fix: boolean,
  shown?: FrameNode,
): Changes | string {
  const type: RowEdit = (row, place) => {
    const form = formOf(frames, place);
    const layers = layersOf(row.data, form.raw, form);
    const node = resolvePath(layers, path);
    if (!node?.ed) return null;
    const typed = retype(row.data, layers, typedAs(node, shown ?? node), text, form);
    if ("error" in typed || !fix) return withData(row, typed);
    return { ...row, data: fixChecksums(typed.data, { ...form, ...typed }) };
  };
  return editRows(frames, places, type, fix);
}

/** A gap of a row's own takes the list out of its fixed gap. */
export function typeGaps(
  now: PacketGenState,
  places: readonly number[],
  column: "gap" | "gapmax",
  text: string,
): Changes {
  if (!isGap(text)) return {};
  const us = parseUs(text);
  const words = usToWords(us);
  if (column === "gapmax") return setRows(now, places, () => ({ gapMaxWords: words }));
  if (us === 0) return {};
  const gapWords = Math.max(1, words);
  return { ...setRows(now, places, () => ({ gapWords })), gapMode: CAPTURE_DELTAS };
}
