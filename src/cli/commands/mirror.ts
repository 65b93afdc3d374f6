import * as capture from "../../main/capture.ts";
import { brief, failed, refuse } from "../answers.ts";
import { countOf, die, type Options, textOf } from "../args.ts";
import type { Answer, Call, Commands } from "../command.ts";
import { copyStream, openOutput } from "../streamcopy.ts";
import { pick, type UnitDescription } from "../units.ts";

const DEFAULT_SECONDS = 5;

async function mirror({ opts, words: [word = "get"] }: Call): Promise<Answer> {
  const unit = await pick(opts);
  if (word === "stop") {
    return capture.mirrorStop(unit.handle)
      ? brief(unit, "mirror stopped", { stopped: true })
      : noMirror(unit);
  }
  if (word !== "start") return record(unit, opts);
  const next = "'mirror get --file <out.pcapng>' reads it, 'mirror stop' ends it";
  return start(unit) ?? brief(unit, `mirror started: ${next}`, { started: true });
}

const noMirror = (unit: UnitDescription) => refuse(unit, "mirror (driver 1.4.21 or later)");

/** Starts the mirror, or answers why not. */
function start(unit: UnitDescription): Answer | null {
  const started = capture.mirrorStart(unit.handle);
  if (started === "unsupported") return noMirror(unit);
  return started ? null : failed(unit, "a memory capture holds the stream");
}

async function record(unit: UnitDescription, opts: Options): Promise<Answer> {
  const path = textOf(opts, "file") ?? die("--file <out.pcapng> is required");
  const seconds = countOf(opts, "seconds", DEFAULT_SECONDS);
  const file = await openOutput(path);
  try {
    const refusal = start(unit);
    if (refusal) return refusal;
    try {
      return await copyStream(
        unit,
        { file, path, seconds },
        {
          head: capture.memHeader(unit.handle),
          read: () => capture.memGet(unit.handle),
          whole: wholeBlocks,
        },
      );
    } finally {
      capture.mirrorStop(unit.handle);
    }
  } finally {
    await file.close();
  }
}

const SMALLEST_BLOCK = 12;

/** How many of the bytes are whole pcapng blocks: a reader takes half a one for damage. */
function wholeBlocks(bytes: Buffer): number {
  let end = 0;
  while (end + SMALLEST_BLOCK <= bytes.length) {
    const length = bytes.readUInt32LE(end + 4);
    if (length < SMALLEST_BLOCK) return bytes.length;
    if (end + length > bytes.length) break;
    end += length;
  }
  return end;
}

export const commands: Commands = { mirror };
