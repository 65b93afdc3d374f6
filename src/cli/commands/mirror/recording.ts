/** What a mirror's file begins with, and when it holds all frames of its time. */

import { PORT_SLOTS } from "../../../core/shared/counters.ts";
import {
  ENHANCED_PACKET,
  INTERFACE_DESCRIPTION,
  NS_PER_SECOND,
} from "../../../core/shared/pcapng.ts";
import * as capture from "../../../main/capture.ts";
import { ControlDevice } from "../../../main/device/driver/control.ts";
import { told } from "../../answers.ts";
import type { Rest, Stream } from "../../streamcopy.ts";
import type { UnitDescription } from "../../units.ts";
import { eachBlock } from "./blocks.ts";

const ETHERNET = 1;
const ETHERNET_WITH_PREAMBLE = 274;

/** The library's header knows nothing of raw frames. */
function headOf(unit: UnitDescription): Buffer | null {
  const head = told(unit, "the file's header", () => capture.memHeader(unit.handle));
  const isRaw = told(unit, "its raw frames", () => capture.rawFrameGet(unit.handle));
  if (!head || !isRaw) return head;
  eachBlock(head, (type, at) => {
    if (type !== INTERFACE_DESCRIPTION || head.readUInt16LE(at + 8) !== ETHERNET) return;
    head.writeUInt16LE(ETHERNET_WITH_PREAMBLE, at + 8);
  });
  return head;
}

/** The unit brings its port counters up to date once a second. */
const STILL_MS = 2000;
const LOOK_MS = 250;
const PATIENCE_MS = 60_000;
const WORDLESS_MS = 3000;
const AWAITED =
  "waiting for the last frames, a minute at most: the unit hands them over when its buffer is full, and has none while its ports are off or its filters let none through";

/**
 * The unit hands a buffer over when it is full, or when no frame has come for 100 ms. So when the time
 * is over, the last frames still lie in the buffer that is being filled. Once no full one waits, the
 * next to come holds them all.
 */
export function recording(unit: UnitDescription, seconds: number): Stream {
  const { handle } = unit;
  /** The mirror runs already, so the file has every frame from here on. */
  const begun = performance.now();
  /** The stamps of the first and the last frame, by the unit's clock: the computer's may differ. */
  let first: bigint | null = null;
  let last = 0n;
  const span = () => (first === null ? 0 : Number(last - first) / Number(NS_PER_SECOND));
  /** The seconds until the last buffer came; set when the frames span less than the time asked for. */
  let untilLast: number | undefined;

  let over = 0;
  let hasToldWhy = false;
  let since = 0;
  let isEmptied = false;
  const stillness = watchCounters(handle);

  return {
    head: headOf(unit),
    span: () => untilLast ?? span(),
    read: () => capture.memGet(handle),

    /** Only whole blocks are written: who reads the file takes half a block for damage. */
    whole(bytes) {
      let latest = -1;
      const end = eachBlock(bytes, (type, at) => {
        if (type !== ENHANCED_PACKET) return;
        first ??= stampAt(bytes, at);
        latest = at;
      });
      if (latest >= 0) last = stampAt(bytes, latest);
      return end;
    },

    rest(piece): Rest {
      const now = performance.now();
      over ||= now;
      since ||= now;
      if (!hasToldWhy && now - over > WORDLESS_MS) {
        hasToldWhy = true;
        console.error(AWAITED);
      }
      if (piece.length > 0) {
        // Behind a fast stream no read may ever come back empty.
        if (span() >= seconds) return "there";
        if (isEmptied) {
          // A single frame spans no time, however late it came.
          untilLast = (now - begun) / 1000;
          return "there";
        }
        return now - since > PATIENCE_MS ? "missing" : "awaited";
      }
      if (!isEmptied) since = now;
      isEmptied = true;
      // The wait has a limit, since a filter may let nothing through of what the ports count.
      return stillness(now) > STILL_MS || now - since > PATIENCE_MS ? "there" : "awaited";
    },
  };
}

const stampAt = (bytes: Buffer, at: number): bigint =>
  (BigInt(bytes.readUInt32LE(at + 12)) << 32n) | BigInt(bytes.readUInt32LE(at + 16));

/** Answers for how long the ports have counted no frame, in ms. */
function watchCounters(handle: number): (now: number) => number {
  const device = new ControlDevice();
  let counted: string | null = null;
  let since = 0;
  let looked = Number.NEGATIVE_INFINITY;
  return (now) => {
    if (now - looked < LOOK_MS) return looked - since;
    looked = now;
    const bank = device.counters(handle)?.counters;
    const counts =
      bank &&
      PORT_SLOTS.flatMap(({ valid, crcErrors }) => [bank[valid], bank[crcErrors]]).join(" ");
    // A unit that does not answer may have counted frames.
    if (!counts || counts !== counted) since = now;
    counted = counts ?? null;
    return now - since;
  };
}
