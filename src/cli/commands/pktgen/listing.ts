/** A frame list as it would be loaded, without a unit. */

import { BRAM_BYTES, MIN_FRAME_BYTES } from "../../../core/shared/generatorframe.ts";
import { WORD_NS } from "../../../core/shared/pacing.ts";
import * as capture from "../../../main/capture.ts";
import { MODE_NAMES } from "../../../main/pktgen.ts";
import { die, letter, textOf } from "../../args.ts";
import type { Answer, Call } from "../../command.ts";
import { refuseUnread } from "../../strays.ts";
import { LIST, readFrames } from "./framelist.ts";
import { type OneGig, withIdle } from "./shares.ts";

const AT_TEN_GIG: OneGig = [false, false];

async function framesOf({ opts }: Call, verb: string) {
  refuseUnread(opts, `pktgen ${verb}`, LIST);
  if (!textOf(opts, "config") && !textOf(opts, "file")) {
    return die(`pktgen ${verb} needs --config <gen.json> or --file <frames.json>`);
  }
  return withIdle(await readFrames(opts), AT_TEN_GIG);
}

const rowOf = (frame: capture.GeneratorDescriptor, index: number) => ({
  frame: index + 1,
  bytes: frame.data.length,
  gapWords: frame.gapWords ?? 0,
  gapMaxWords: frame.gapMaxWords ?? 0,
  srcMode: frame.srcMode ?? 0,
  dstMode: frame.dstMode ?? 0,
  badFcs: frame.badFcs ?? false,
  port: letter(frame.port ?? 0),
});

/** Numbers stand at the right of their columns, words at the left. */
const columns = (widths: readonly number[], cells: readonly (string | number)[]): string =>
  cells
    .map((cell, column) => {
      const width = widths[column] ?? 0;
      return width < 0 ? String(cell).padEnd(-width) : String(cell).padStart(width);
    })
    .join(" ");

const SHOWN = [4, 6, -9, -9, -6, -12, -12, 0];
const LAID_OUT = [4, 6, 8, 8, 8, 8];

const microseconds = (words: number) => `${((words * WORD_NS) / 1000).toFixed(3)} us`;

export async function show(call: Call): Promise<Answer> {
  const rows = (await framesOf(call, "show")).map(rowOf);
  const bytes = rows.reduce((sum, row) => sum + Math.max(MIN_FRAME_BYTES, row.bytes), 0);
  return {
    record: { frames: rows },
    text: [
      columns(SHOWN, ["#", "bytes", "src", "dst", "badFCS", "gap", "gap max", "port"]),
      ...rows.map((row) =>
        columns(SHOWN, [
          row.frame,
          row.bytes,
          MODE_NAMES[row.srcMode] ?? "",
          MODE_NAMES[row.dstMode] ?? "",
          row.badFcs ? "yes" : "no",
          row.gapWords > 0 ? microseconds(row.gapWords) : "default",
          row.gapMaxWords > row.gapWords ? microseconds(row.gapMaxWords) : "-",
          row.port,
        ]),
      ),
      `${rows.length} frame(s), ${bytes} bytes of ${BRAM_BYTES}`,
    ],
  };
}

/** Where the library finds the fields that the generator can change. */
export async function layout(call: Call): Promise<Answer> {
  const rows = (await framesOf(call, "layout")).map((frame, index) => ({
    ...rowOf(frame, index),
    layout: capture.pktgenLayout(frame.data, frame.rawPreamble),
  }));
  return {
    record: { frames: rows },
    text: [
      columns(LAID_OUT, ["#", "bytes", "src", "dst", "IP ck", "L4 ck"]),
      ...rows.map(({ frame, bytes, layout: at }) =>
        at
          ? columns(LAID_OUT, [frame, bytes, ...offsetsOf(at)])
          : `${columns(LAID_OUT, [frame, bytes])}   (no IP: no address modifiers)`,
      ),
    ],
  };
}

const offsetsOf = (at: capture.FrameLayout) => [
  at.srcOffset,
  at.dstOffset,
  at.ck1Offset,
  at.ck2Offset,
];
