/**
 * The page's records as plain JSON: in the storage, in each step of the undo history, on the clipboard
 * and in configuration files. Texts are compared, so their members keep their order.
 */

import { ENDLESS, soundFrame } from "../../../../core/shared/generatorframe.ts";
import { b64, unb64 } from "../../base64.ts";
import { columnsFrom } from "../../fieldcols.ts";
import { t } from "../../i18n.ts";
import {
  type GeneratorRow,
  NO_SELECTION,
  NO_SHAPING,
  type PacketGenState,
  PPS_STARTS,
  type Settings,
  type Shaping,
} from "./records.ts";
import { soundShaping } from "./shapes.ts";

export type Json = Readonly<Record<string, unknown>>;

const objectOf = (value: unknown): Json =>
  typeof value === "object" && value !== null ? { ...value } : {};

/** Everything of a row that outlives the page. */
export const savedRow = (row: GeneratorRow) => ({
  data: b64(row.data),
  tsNs: String(row.tsNs),
  preamble: row.preamble,
  srcMode: row.srcMode,
  dstMode: row.dstMode,
  badFcs: row.badFcs,
  sportMode: row.sportMode,
  dportMode: row.dportMode,
  gapWords: row.gapWords,
  gapMaxWords: row.gapMaxWords,
  port: row.port,
  enabled: row.enabled,
  sfd: row.sfd,
});

/**
 * The row that a record from outside tells: one of the above, or a frame of a capture, a set or a
 * template, which says less. Null for what cannot be a frame.
 */
export function rowFrom(saved: unknown): GeneratorRow | null {
  const { data, enabled, sfd, ...told } = objectOf(saved);
  const bytes = typeof data === "string" ? unb64(data) : null;
  const frame = bytes && soundFrame(bytes, told);
  return frame && { ...frame, enabled: enabled !== false, sfd: Boolean(sfd) };
}

export const savedSettings = (now: Settings): Settings => ({
  gapMode: now.gapMode,
  gap: now.gap,
  speed: now.speed,
  count: now.count,
  route: now.route,
  pps: now.pps,
  ppsLead: now.ppsLead,
  columns: now.columns,
  shaping: now.shaping,
});

export const MAX_GAP_BOX = 0xffff_ffff;
/** The unit takes the next number for a run without end. */
export const MAX_COUNT = ENDLESS - 1;
export const MAX_SPEED = 100_000;
export const MAX_LEAD = 100_000;

const within = (value: unknown, least: number, most: number, none = least) =>
  Math.min(Math.max(Math.round(Number(value ?? none)) || 0, least), most);

const oneOf = <Choice>(choices: readonly Choice[], value: unknown, none: Choice): Choice =>
  choices.find((choice) => choice === value) ?? none;

function settingsFrom(saved: Json, now: Settings): Omit<Settings, "shaping"> {
  const speed = Number(saved.speed);
  return {
    gapMode: saved.gapMode ? 1 : 0,
    gap: within(saved.gap, 1, MAX_GAP_BOX),
    speed: speed > 0 ? Math.min(speed, MAX_SPEED) : 1,
    count: within(saved.count, 0, MAX_COUNT),
    route: oneOf([1, 2, 4], saved.route, 1),
    pps: oneOf(PPS_STARTS, saved.pps, now.pps),
    ppsLead: within(saved.ppsLead, -MAX_LEAD, MAX_LEAD, now.ppsLead),
    columns: columnsFrom(saved.columns),
  };
}

function shapingFrom(saved: Json): Shaping {
  const text = (name: keyof Shaping) => String(saved[name] ?? NO_SHAPING[name]);
  return soundShaping({
    mode: text("mode"),
    domain: text("domain"),
    min: text("min"),
    max: text("max"),
    step: text("step"),
    jitter: text("jitter"),
    runLo: text("runLo"),
    runHi: text("runHi"),
    swingLo: text("swingLo"),
    swingHi: text("swingHi"),
  });
}

/** Whether the card says anything that is worth keeping without frames. */
const isShaped = ({ mode, jitter, runHi, swingLo, swingHi }: Shaping) =>
  mode !== "off" || Number(jitter) > 0 || Number(runHi) > 1 || swingLo !== "" || swingHi !== "";

/** The list with its settings as text; null when there is nothing to keep. */
export function savedText(now: PacketGenState): string | null {
  if (now.frames.length === 0 && !isShaped(now.shaping)) return null;
  return JSON.stringify({ ...savedSettings(now), frames: now.frames.map(savedRow) });
}

/**
 * What a saved record changes on the page. One without frames empties the table and brings back the
 * traffic shaping alone. A row that is no frame is left out. A shape brings its card along: nobody
 * would else see why the load is what it is.
 */
export function changesFrom(
  saved: unknown,
  now: PacketGenState,
): Partial<PacketGenState> & Pick<PacketGenState, "shaping"> {
  const record = objectOf(saved);
  const rows = Array.isArray(record.frames) ? record.frames : [];
  const frames = rows.map(rowFrom).filter((row) => row !== null);
  const told = shapingFrom(objectOf(record.shaping));
  // a new record would be another shape, and the unit be given it
  const shaping = JSON.stringify(told) === JSON.stringify(now.shaping) ? now.shaping : told;
  return {
    ...(frames.length > 0 && settingsFrom(record, now)),
    ...NO_SELECTION,
    frames,
    shaping,
    expert: now.expert || shaping.mode !== "off",
    fileLabel: t("{n} frame(s) restored", { n: frames.length }),
  };
}
