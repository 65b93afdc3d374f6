import { crc32 } from "../../../core/shared/frame/crc32.ts";
import { join, le32 } from "./bytes.ts";
import { fixChecksums } from "./fix.ts";
import { type Mpacket, mpacketOf, preLen, TRAILER, trailerFinal } from "./raw.ts";

// The fragments of a preempted frame are rows of the generator's table, with others between them.

/** A row of the generator's table: a frame's bytes, its preamble count, and the port it leaves by. */
export interface FrameRow {
  readonly data: Uint8Array;
  readonly preamble?: number;
  readonly port?: number;
}

type Fragment = Extract<Mpacket, { readonly idx: number }> & { readonly place: number };

/**
 * The fragment next to row `k` on its port, up or down the table, or null where that has none.
 * Express frames, which those that are not raw become, and verify or respond mPackets are sent
 * between the fragments.
 */
function fragmentFrom(rows: readonly FrameRow[], k: number, step: 1 | -1): Fragment | null {
  for (let place = k + step; place in rows; place += step) {
    const { data, preamble, port } = rows[place] as FrameRow;
    if (port !== rows[k]?.port || preLen(preamble) === 0) {
      continue;
    }
    const packet = mpacketOf(data, preamble);
    if (!packet || packet.kind === "x") {
      return null;
    }
    if ("idx" in packet) {
      return { ...packet, place };
    }
  }
  return null;
}

/**
 * The bytes of the fragments before row `k` that its trailer also covers, or null when row `k` is
 * no continuation or the rows before it do not hold its frame from the start.
 */
export function priorFor(rows: readonly FrameRow[], k: number): Uint8Array | null {
  const row = rows[k];
  const own = row && mpacketOf(row.data, row.preamble);
  if (own?.kind !== "c") {
    return null;
  }
  const parts: Uint8Array[] = [];
  let before = fragmentFrom(rows, k, -1);
  while (before?.idx === own.idx) {
    const { data, preamble } = rows[before.place] as FrameRow;
    parts.unshift(data.subarray(preLen(preamble), data.length - TRAILER));
    if (before.kind === "s") {
      return join(...parts);
    }
    before = fragmentFrom(rows, before.place, -1);
  }
  return null;
}

/** How a row is taken apart, as the rows around it tell. */
export interface RowForm {
  readonly raw: number;
  readonly prior: Uint8Array | null;
  /** Whether its trailer is an FCS; undefined for a frame that is not raw. */
  readonly final: boolean | undefined;
}

export function formOf(rows: readonly FrameRow[], k: number): RowForm {
  const { data, preamble: raw = 0 } = rows[k] as FrameRow;
  const prior = priorFor(rows, k);
  const final = trailerFinal(data, { raw, prior });
  const own = mpacketOf(data, raw);
  const next = final ? fragmentFrom(rows, k, 1) : null;
  const goesOn = next?.kind === "c" && own && "idx" in own && own.idx === next.idx;
  if (!goesOn) {
    return { raw, prior, final };
  }
  // A trailer that is wrong does not tell that the frame goes on.
  const end = data.length - TRAILER;
  const crc = crc32(data, preLen(raw), end, prior ?? undefined);
  return { raw, prior, final: le32(data, end) === crc };
}

const isSame = (some: Uint8Array, other: Uint8Array) =>
  some.length === other.length && some.every((byte, at) => byte === other[at]);

/**
 * The rows after an edit of some of them, with right trailers on the fragments behind those: each
 * covers the earlier ones, too, and stays the FCS or mCRC that it was.
 */
export function withTrailers<Row extends FrameRow>(
  before: readonly Row[],
  edited: readonly Row[],
): readonly Row[] {
  return edited.map((row, k) => {
    const prior = priorFor(edited, k);
    if (!prior) {
      return row;
    }
    const { prior: old, final } = formOf(before, k);
    if (!old || isSame(prior, old)) {
      return row;
    }
    return { ...row, data: fixChecksums(row.data, { raw: row.preamble, prior, final }) };
  });
}
