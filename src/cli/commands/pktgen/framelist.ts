/** The frames that a command is given: as a list in hex, or as the Manager's configuration file. */

import { messageOf } from "../../../core/shared/failure.ts";
import {
  BRAM_BYTES,
  MAX_FRAMES,
  MAX_GAP_WORDS,
  MIN_FRAME_BYTES,
  memoryBytes,
  routedPort,
} from "../../../core/shared/generatorframe.ts";
import * as capture from "../../../main/capture.ts";
import { FORMAT, readFrame } from "../../../main/pktgen.ts";
import { die, hexBytes, type Options, portOf, textOf } from "../../args.ts";
import { readText } from "../../stdin.ts";
import { MOST } from "./numbers.ts";
import { leftOutOf, pageSettings } from "./pagesettings.ts";

/** The frames as the unit is loaded with them. */
export type Table = readonly capture.GeneratorDescriptor[];

export interface ListedFrame extends capture.GeneratorDescriptor {
  /** The gap counts from this frame's start delimiter to the next one's. */
  readonly sfd?: boolean;
}

type Json = Readonly<Record<string, unknown>>;

export interface GeneratorFile {
  readonly frames: readonly ListedFrame[];
  /** The gap of frames without one of their own, in words. */
  readonly gap: number;
  /** How many frames to send; 0 for no end. */
  readonly count: number;
  /** What the Manager would send the list with, and this reader does not. */
  readonly leftOut: readonly string[];
}

const isRecord = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

const recordOf = (value: unknown): Json => (isRecord(value) ? value : {});

/** Some editors put a byte-order mark in front. */
const parsed = (text: string): unknown => JSON.parse(text.replace(/^\uFEFF/, ""));

/** A number of a file; a missing one is 0. Taken for 0, a damaged one would flood the link. */
function amount(value: unknown, most: number, name: string): number {
  const number = Number(value ?? 0);
  return number >= 0 ? Math.min(Math.round(number), most) : die(`${name} must be a number`);
}

/** The configuration file of the Manager. A port that is given here goes for every frame. */
export async function readConfig(path: string, port?: number): Promise<GeneratorFile> {
  const refuse = (failure: unknown) =>
    die(`${path} is not a generator configuration: ${messageOf(failure)}`);
  return fileOf(await readText(path).then(parsed).catch(refuse), path, port);
}

function fileOf(document: unknown, path: string, port?: number): GeneratorFile {
  const { frames, manager, ...file } = recordOf(document);
  if (!Array.isArray(frames) || frames.length === 0) {
    return die(`${path} is not a generator configuration (no frames)`);
  }
  const gap = amount(file.gap, MOST, '"gap"');
  const count = amount(file.count, MOST, '"count"');
  const page = isRecord(manager) ? pageSettings(manager) : null;
  const rows = frames.flatMap((frame, place) => {
    if (page?.disabled.has(place)) return [];
    const row = configured(recordOf(frame), `frame ${place + 1}`);
    const sfd = page?.sfd.has(place) ?? false;
    const gapWords = row.gapWords || (sfd ? gap : 0);
    const own = page ? routedPort(page.route, row.port) : 0;
    return [{ ...row, sfd, gapWords, port: port ?? own }];
  });
  if (rows.length === 0) return die(`${path}: no frame is ticked to be sent`);
  return {
    frames: rows.map((row) => ({ ...row, ...STILL_PORTS })),
    gap,
    count,
    leftOut: page ? leftOutOf(page, rows, gap) : [],
  };
}

/** The Manager leaves it to each reader to find the fields, and the library finds no ports. */
const STILL_PORTS = { sportMode: 0, dportMode: 0 };

const SHORTEST_CONFIGURED = 14;

function configured(row: Json, name: string) {
  const bytes = hexBytes(typeof row.data === "string" ? row.data : undefined);
  if (!bytes || bytes.length < SHORTEST_CONFIGURED) {
    return die(`${name}: "data" must be the frame in hex`);
  }
  const frame = readFrame({ ...row, data: bytes.toString("hex"), timestampNs: 0 });
  if (!frame) return die(`${name}: no frame that the generator could send`);
  const { srcMode, dstMode, srcOffset, dstOffset } = frame;
  const unplaced = (srcMode > 0 || dstMode > 0) && !srcOffset && !dstOffset;
  return {
    ...frame,
    gapWords: amount(row.gap, MAX_GAP_WORDS, `${name}: "gap"`),
    gapMaxWords: amount(row.gapMax, MAX_GAP_WORDS, `${name}: "gapMax"`),
    rawPreamble: frame.preamble,
    ...(unplaced && (capture.pktgenLayout(frame.data, frame.preamble) ?? STILL_ADDRESSES)),
  };
}

/** The page keeps the choice for a frame without IP as well, and sends it as it is. */
const STILL_ADDRESSES = { srcMode: 0, dstMode: 0 };

function listed(row: Json, name: string, port?: number): capture.GeneratorDescriptor {
  const digits = String(row.hex ?? "").replace(/\s/g, "");
  if (!/^(?:[\da-f]{2})+$/i.test(digits)) {
    return die(`${name}: "hex" must be an even number of hex digits`);
  }
  const data = Buffer.from(digits, "hex");
  if (data.length < MIN_FRAME_BYTES) {
    return die(`${name}: ${data.length} bytes, under the ${MIN_FRAME_BYTES} a frame needs`);
  }
  return {
    data,
    gapWords: amount(row.gapWords, MAX_GAP_WORDS, `${name}: "gapWords"`),
    port: port ?? (String(row.port).toLowerCase() === "b" ? 1 : 0),
  };
}

type Listed = Pick<GeneratorFile, "frames" | "leftOut">;

/** The options that `readFrames` and `readTable` read. */
export const LIST = "file config port";

/** The frames of `--config`, or of `--file`, which is the input when it names no file. */
async function readList(opts: Options): Promise<Listed> {
  const config = textOf(opts, "config");
  if (config && opts.has("file")) return die("Refused: the frames come from --file or --config");
  const port = opts.has("port") ? portOf(opts, true) : undefined;
  if (config) return readConfig(config, port);
  const path = textOf(opts, "file") ?? "-";
  const text = await readText(path);
  let document: unknown;
  try {
    document = parsed(text);
  } catch (failure) {
    return die(`the frame list is not JSON: ${messageOf(failure)}`);
  }
  const { format, frames } = recordOf(document);
  if (format === FORMAT) return fileOf(document, path, port);
  const list = Array.isArray(document) ? document : frames;
  if (!Array.isArray(list) || list.length === 0) return die("the frame list is empty");
  return {
    frames: list.map((row, index) => listed(recordOf(row), `frame ${index}`, port)),
    leftOut: [],
  };
}

export const readFrames = async (opts: Options) => (await readList(opts)).frames;

/** The frames for the unit, which has room for them. */
export async function readTable(opts: Options): Promise<readonly ListedFrame[]> {
  const { frames, leftOut } = await readList(opts);
  if (frames.length > MAX_FRAMES || memoryBytes(frames) > BRAM_BYTES) {
    return die(
      `the generator holds ${MAX_FRAMES} frames and ${BRAM_BYTES} bytes at most, each frame in whole words of 8 bytes`,
    );
  }
  if (leftOut.length > 0) console.error(`not taken over from the list: ${leftOut.join(", ")}`);
  return frames;
}
