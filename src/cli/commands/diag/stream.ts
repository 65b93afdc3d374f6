/** What a unit sends beside its frames, and the eye sweep that it answers there. */

import { sectionsReady } from "../../../core/gates.ts";
import * as capture from "../../../main/capture.ts";
import { letBlocksOut } from "../../../main/streamlink.ts";
import { brief, undone } from "../../answers.ts";
import { countOf, die, given, inRange, letter, type Options, portOf } from "../../args.ts";
import type { Answer } from "../../command.ts";
import { hold } from "../../hold.ts";
import { copyStream, outputOf } from "../../streamcopy.ts";
import type { UnitDescription } from "../../units.ts";

const EYESCAN_USAGE =
  "diag eyescan: start [--port A|B] [--prescale n] [--fine] [--line] [--column] [--vstep n] | abort";
const NIBBLE = 15;

/**
 * `abort` is served first and needs no options. `start` only arms the sweep, so success here says
 * nothing yet about its result.
 */
export function eyescan(unit: UnitDescription, opts: Options, [verb]: readonly string[]): Answer {
  if (verb === "abort") {
    return capture.eyeScanAbort(unit.handle)
      ? brief(unit, "eye sweep stopped", { aborted: true })
      : undone(unit, "Link Scope");
  }
  if (verb !== "start") return die(EYESCAN_USAGE);
  // All options are read before the unit is called, so one out of its range ends the run with no
  // sweep started. `portOf` is asked as for a write and refuses an unknown port.
  const scan = {
    port: portOf(opts, true),
    prescale: inRange(opts, "prescale", 0, NIBBLE) ?? 0,
    fine: given(opts, "fine"),
    line: given(opts, "line"),
    column: given(opts, "column"),
    verticalStep: inRange(opts, "vstep", 0, NIBBLE) ?? 0,
  };
  if (!capture.eyeScanStart(unit.handle, scan)) return undone(unit, "Link Scope");
  const what = "eye sweep armed: the result arrives as a frame in the capture stream";
  return brief(unit, `Port ${letter(scan.port)} ${what}`, { armed: true, scan });
}

const DEFAULT_SECONDS = 5;

export async function streamblocks(unit: UnitDescription, opts: Options): Promise<Answer> {
  const path = outputOf(opts, "<out>");
  const seconds = countOf(opts, "seconds", DEFAULT_SECONDS);
  const read = () => capture.streamBlocks(unit.handle);
  // The first read also tests whether the unit knows the call; `undone` has to follow at once,
  // before `hold` is awaited. What it brought goes on to `copyStream` as `head`, together with
  // `read` for the further ones.
  const head = read();
  if (!head) return undone(unit, "stream blocks (driver and HW firmware 0466 or later)");
  // Without an open Manager nobody has let them out yet.
  const entry = await hold(unit);
  // When the sections are not ready this step is skipped, and the copy starts all the same.
  if (sectionsReady(entry)) letBlocksOut(entry);
  return copyStream(unit, { path, seconds }, { head, read });
}
