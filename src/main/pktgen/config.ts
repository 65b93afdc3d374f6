/** A generator list as a text file, which the command-line tool and scripts read too. */

import type {
  GeneratorConfig as BridgeGeneratorConfig,
  ModifierOffsets,
} from "../../core/shared/bridge.ts";
import { type GeneratorFrame, MAX_FRAMES, soundFrame } from "../../core/shared/generatorframe.ts";

export type ListedFrame = GeneratorFrame & Partial<ModifierOffsets>;

export interface GeneratorConfig extends Omit<BridgeGeneratorConfig, "frames"> {
  frames: ListedFrame[];
}

export const FORMAT = "kelvane-pktgen10g";
const VERSION = 1;
/** How a field changes from lap to lap, by the mode's number. */
export const MODE_NAMES = ["none", "increment", "decrement", "random"];

export function configWrite(config: GeneratorConfig): string {
  const { manager, frames } = config;
  return [
    "{",
    `  "format": "${FORMAT}",`,
    `  "version": ${VERSION},`,
    `  "gap": ${config.gap >>> 0},`,
    `  "count": ${config.count >>> 0},`,
    `  "captureGaps": ${Boolean(config.captureGaps)},`,
    ...(manager ? [`  "manager": ${JSON.stringify(manager)},`] : []),
    `  "frames": [`,
    ...frames.map((frame, index) => frameLine(frame) + (index < frames.length - 1 ? "," : "")),
    "  ]",
    "}",
    "",
  ].join("\n");
}

/** Only what differs from a plain frame is written. Nothing is modified in a raw frame. */
function frameLine(frame: ListedFrame): string {
  const mode = (value: number) => frame.preamble === 0 && value !== 0 && MODE_NAMES[value];
  const { srcMode, dstMode, sportMode, dportMode } = frame;
  const movesAddress = srcMode || dstMode;
  const members: [key: string, value: string | number | bigint | boolean | undefined][] = [
    ["timestampNs", frame.tsNs],
    ["preamble", frame.preamble],
    ["gap", frame.gapWords],
    ["gapMax", frame.gapMaxWords],
    ["badFcs", frame.preamble === 0 && frame.badFcs],
    ["srcMode", mode(srcMode)],
    ["dstMode", mode(dstMode)],
    ["srcOffset", srcMode && frame.srcOffset],
    ["dstOffset", dstMode && frame.dstOffset],
    ["ck1Offset", movesAddress && frame.ck1Offset],
    // The transport checksum covers the ports too: without it they would leave a wrong one behind.
    ["ck2Offset", (movesAddress || sportMode || dportMode) && frame.ck2Offset],
    ["sportMode", mode(sportMode)],
    ["dportMode", mode(dportMode)],
    ["sportOffset", sportMode && frame.sportOffset],
    ["dportOffset", dportMode && frame.dportOffset],
    ["port", frame.port === 1 && "B"],
  ];
  const written = members
    .filter(([, value]) => value)
    .map(([key, value]) => `, "${key}": ${typeof value === "string" ? `"${value}"` : value}`);
  return `    { "data": "${Buffer.from(frame.data).toString("hex")}"${written.join("")} }`;
}

type Json = Readonly<Record<string, unknown>>;

/** Null when the text is no generator configuration. Keys that are not known are stepped over. */
export function configRead(text: string): GeneratorConfig | null {
  const file = parse(text);
  if (!file || (file.format && file.format !== FORMAT) || number(file.version) > VERSION) {
    return null;
  }
  const rows = file.frames;
  if (!Array.isArray(rows) || rows.length < 1 || rows.length > MAX_FRAMES) return null;
  const frames = rows.map(readFrame);
  if (!frames.every((frame) => frame !== null)) return null;
  return {
    gap: number(file.gap),
    count: number(file.count),
    captureGaps: Boolean(file.captureGaps),
    manager: isObject(file.manager) ? file.manager : null,
    frames,
  };
}

function parse(text: string): Json | null {
  // Some editors put a byte-order mark in front. A time stamp, as a JSON number, would be rounded.
  const quoted = text.replace(/^\uFEFF/, "").replace(/("timestampNs"\s*:\s*)(\d+)/g, '$1"$2"');
  try {
    const value: unknown = JSON.parse(quoted);
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
}

/** Null for what the generator cannot send. */
export function readFrame(row: unknown): ListedFrame | null {
  if (!isObject(row) || !isHex(row.data)) return null;
  const mode = (value: unknown) =>
    typeof value === "number" ? value : Math.max(0, MODE_NAMES.indexOf(String(value)));
  const frame = soundFrame(Buffer.from(row.data, "hex"), {
    tsNs: row.timestampNs,
    preamble: row.preamble,
    gapWords: row.gap,
    gapMaxWords: row.gapMax,
    badFcs: row.badFcs,
    srcMode: mode(row.srcMode),
    dstMode: mode(row.dstMode),
    sportMode: mode(row.sportMode),
    dportMode: mode(row.dportMode),
    port: row.port === "B" ? 1 : row.port,
  });
  return (
    frame && {
      ...frame,
      srcOffset: number(row.srcOffset),
      dstOffset: number(row.dstOffset),
      ck1Offset: number(row.ck1Offset),
      ck2Offset: number(row.ck2Offset),
      sportOffset: number(row.sportOffset),
      dportOffset: number(row.dportOffset),
    }
  );
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

const isHex = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && value.length % 2 === 0 && !/[^0-9a-f]/i.test(value);

const number = (value: unknown) => Number(value) || 0;
