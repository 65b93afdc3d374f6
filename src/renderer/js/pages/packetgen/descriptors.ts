/** The list as the unit is loaded with it. */

import type { GeneratorParameters } from "../../../../core/shared/unitrecords.ts";
import { b64 } from "../../base64.ts";
import { layout } from "../../frameedit.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";
import { sendable, sentGap } from "./timing.ts";

type Descriptor = GeneratorParameters & { data: string };

export const descriptorsOf = (now: PacketGenState): Descriptor[] =>
  sendable(now.frames).map((row) => ({
    data: b64(row.data),
    // 0 follows the gap given at the start, which counts from a frame's end
    gapWords: row.sfd ? sentGap(now, row, row.gapWords || now.gap) : row.gapWords,
    gapMaxWords: row.gapMaxWords,
    rawPreamble: row.preamble,
    badFcs: row.badFcs,
    port: row.port,
    ...modifiersOf(row),
  }));

/** The modifiers whose fields the frame has, and the checksums that follow them. */
function modifiersOf({ data, preamble, ...row }: GeneratorRow): GeneratorParameters {
  if (preamble > 0) return {};
  const at = layout(data);
  const field = (mode: number, offset: number) =>
    mode > 0 && offset > 0 ? { mode, offset } : NONE;
  const src = field(row.srcMode, at.srcOffset);
  const dst = field(row.dstMode, at.dstOffset);
  const sport = field(row.sportMode, at.sportOffset);
  const dport = field(row.dportMode, at.dportOffset);
  const address = src.mode + dst.mode > 0;
  return {
    srcMode: src.mode,
    srcOffset: src.offset,
    dstMode: dst.mode,
    dstOffset: dst.offset,
    sportMode: sport.mode,
    sportOffset: sport.offset,
    dportMode: dport.mode,
    dportOffset: dport.offset,
    ck1Offset: address ? at.ck1Offset : 0,
    ck2Offset: address || sport.mode + dport.mode > 0 ? at.ck2Offset : 0,
  };
}

const NONE = { mode: 0, offset: 0 };
