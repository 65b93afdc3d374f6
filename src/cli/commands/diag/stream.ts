/** What a unit sends beside its frames, and the eye sweep that it answers there. */

import * as capture from "../../../main/capture.ts";
import { brief, refuse } from "../../answers.ts";
import { countOf, die, given, inRange, letter, type Options, portOf, textOf } from "../../args.ts";
import type { Answer } from "../../command.ts";
import { copyStream, openOutput } from "../../streamcopy.ts";
import type { UnitDescription } from "../../units.ts";

const EYESCAN_USAGE =
  "diag eyescan: start [--port A|B] [--prescale n] [--fine] [--line] [--column] [--vstep n] | abort";
const NIBBLE = 15;

export function eyescan(unit: UnitDescription, opts: Options, [verb]: readonly string[]): Answer {
  if (verb === "abort") {
    return capture.eyeScanAbort(unit.handle)
      ? brief(unit, "eye sweep stopped", { aborted: true })
      : refuse(unit, "Link Scope");
  }
  if (verb !== "start") return die(EYESCAN_USAGE);
  const scan = {
    port: portOf(opts),
    prescale: inRange(opts, "prescale", 0, NIBBLE) ?? 0,
    fine: given(opts, "fine"),
    line: given(opts, "line"),
    column: given(opts, "column"),
    verticalStep: inRange(opts, "vstep", 0, NIBBLE) ?? 0,
  };
  if (!capture.eyeScanStart(unit.handle, scan)) return refuse(unit, "Link Scope");
  const what = "eye sweep armed: the result arrives as a frame in the capture stream";
  return brief(unit, `Port ${letter(scan.port)} ${what}`, { armed: true, scan });
}

const DEFAULT_SECONDS = 5;

export async function streamblocks(unit: UnitDescription, opts: Options): Promise<Answer> {
  const path = textOf(opts, "file") ?? die("--file <out> is required");
  const seconds = countOf(opts, "seconds", DEFAULT_SECONDS);
  const read = () => capture.streamBlocks(unit.handle);
  const head = read();
  if (!head) return refuse(unit, "stream blocks (driver and HW firmware 0466 or later)");
  const file = await openOutput(path);
  try {
    return await copyStream(unit, { file, path, seconds }, { head, read });
  } finally {
    await file.close();
  }
}
