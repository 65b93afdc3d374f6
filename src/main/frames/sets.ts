/** All frame sets, and what they come to on the wire. */

import type { FrameModifiers, FrameSet } from "../../core/shared/bridge.ts";
import { BRAM_BYTES, memoryOf } from "../../core/shared/generatorframe.ts";
import * as protoframes from "../protoframes.ts";
import { LINK_SETS } from "./linksets.ts";
import { buildFrame, templateLength } from "./testframe.ts";

/** A set's place in this list is a part of its test frames. */
export const SETS = [...LINK_SETS, ...protoframes.SETS];

const setOf = (id: string) => SETS.find((set) => set.id === id);

const sum = (numbers: readonly number[]): number => numbers.reduce((total, n) => total + n, 0);

const fits = ({ wire }: { readonly wire: readonly number[] }): boolean =>
  sum(wire.map((length) => memoryOf(templateLength(length)))) <= BRAM_BYTES;

export interface SetChoice {
  readonly maxWire?: number;
  readonly kind?: FrameSet["kind"];
}

/** The sets that the generator can hold, as far as they are wanted. */
export const setsFor = ({ maxWire = 10240, kind }: SetChoice = {}) =>
  SETS.filter(
    (set) => (!kind || set.kind === kind) && Math.max(...set.wire) <= maxWire && fits(set),
  );

export const describeSets = (choice?: SetChoice): FrameSet[] =>
  setsFor(choice).map((set) => ({
    id: set.id,
    name: set.name,
    why: set.why,
    kind: set.kind,
    frames: set.wire.length,
    wire: [...set.wire],
    bytes: sum(set.wire),
    spanNs: set.kind === "protocol" ? set.spanNs : 0,
  }));

/** The frames of a set. Only those of a link set tell the unit and the round. */
export function build(
  id: string,
  { mac, round = 0 }: { readonly mac: string | null; readonly round?: number },
): readonly Buffer[] | null {
  const set = setOf(id);
  if (!set) return null;
  if (set.kind === "protocol") return set.build();
  const { wire, fill } = set;
  const setId = SETS.indexOf(set);
  return wire.map((wireLength, index) =>
    buildFrame({ wireLength, index, setId, round, mac, fill }),
  );
}

/** When each frame leaves, in nanoseconds from the first; null for a set without a pace. */
export function stampsFor(id: string): readonly number[] | null {
  const set = setOf(id);
  return set?.kind === "protocol" ? set.stamps : null;
}

/** What changes in each frame from lap to lap; null for a set in which nothing does. */
export function modsFor(id: string): readonly FrameModifiers[] | null {
  const set = setOf(id);
  return (set?.kind === "protocol" && set.mods) || null;
}

/** What the unit's counters say of one pass of a set. */
export interface SetShape {
  readonly frames: number;
  readonly wireBytes: number;
  /** Frames of under 64 bytes, and of over 1518. */
  readonly undersize: number;
  readonly oversize: number;
}

export function shape(id: string): SetShape | null {
  const wire = setOf(id)?.wire;
  return wire
    ? {
        frames: wire.length,
        wireBytes: sum(wire),
        undersize: wire.filter((length) => length < 64).length,
        oversize: wire.filter((length) => length > 1518).length,
      }
    : null;
}
