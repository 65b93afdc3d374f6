/**
 * Rows on the system's clipboard: as JSON with all of their settings, for this list, another unit's
 * page or another Manager. Plain hexadecimal, one frame a line, is read as well.
 */

import { b64 } from "../../base64.ts";
import { fromHex } from "../../dissect/bytes.ts";
import { fillFrame, MIN_FRAME } from "../../dissect.ts";
import { t } from "../../i18n.ts";
import type { PacketGen } from "./parts.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";
import { insertRows, selectedPlaces } from "./rows.ts";
import { rowFrom, savedRow } from "./saved.ts";

const CLIP_FORMAT = "kelvane-generator-frames";

/** The selected rows in the order of the list; null without any. */
export function copyText({ frames, sel }: PacketGenState): string | null {
  if (sel.size === 0) return null;
  const rows = selectedPlaces({ sel }).flatMap((place) => frames[place] ?? []);
  return JSON.stringify({ format: CLIP_FORMAT, frames: rows.map(savedRow) });
}

function recordsFrom(json: string): readonly unknown[] {
  try {
    const { format, frames } = JSON.parse(json);
    return format === CLIP_FORMAT && Array.isArray(frames) ? frames : [];
  } catch {
    return [];
  }
}

/** A line of hexadecimal as the record of a frame; null for one that is too short or none. */
function typedFrame(line: string): unknown {
  const digits = line.replace(/^0x/i, "").replace(/[\s:.-]/g, "");
  const data = /^[0-9a-f]+$/i.test(digits) ? fromHex(digits) : undefined;
  return data && data.length >= MIN_FRAME ? { data: b64(fillFrame(data)) } : null;
}

/** Null for a text that holds no frames: one damaged frame is enough. */
export function framesFromText(text: string): readonly GeneratorRow[] | null {
  const lines = text.split("\n").map((line) => line.trim());
  const records = text.trimStart().startsWith("{")
    ? recordsFrom(text)
    : lines.filter((line) => line !== "").map(typedFrame);
  const rows = records.map(rowFrom).filter((row) => row !== null);
  return rows.length > 0 && rows.length === records.length ? rows : null;
}

/** Puts rows in behind the selected ones and says the message, or why they have no room. */
export function insertFrames(
  { state }: Pick<PacketGen, "state">,
  rows: readonly GeneratorRow[],
  message: string,
): boolean {
  const inserted = insertRows(state.now, rows);
  const refused = typeof inserted === "string";
  state.change(
    refused
      ? { message: inserted }
      : { ...inserted, message: t(message, { n: rows.length }), done: true },
  );
  return !refused;
}

/** The system's clipboard may refuse to be written and to be read. */
export async function copyToClipboard({ state }: Pick<PacketGen, "state">): Promise<void> {
  const text = copyText(state.now);
  if (text === null) return;
  const n = state.now.sel.size;
  const copied = await navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
  const message = copied ? t("{n} frame(s) copied", { n }) : t("could not copy");
  state.change({ message, done: copied });
}

export async function pasteFromClipboard(page: Pick<PacketGen, "state">): Promise<void> {
  const text = await navigator.clipboard.readText().catch(() => "");
  const rows = framesFromText(text);
  if (rows) insertFrames(page, rows, "{n} frame(s) pasted");
  else page.state.change({ message: t("The clipboard holds no frames.") });
}
