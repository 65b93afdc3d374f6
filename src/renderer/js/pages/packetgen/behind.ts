/**
 * Whether the running engine sends something else than the page shows. The engine outlives the page, so
 * what it was given is kept for the page that is built next.
 */

import { crc32 } from "../../../../core/shared/frame/crc32.ts";
import { readStored, writeStored } from "../../storage.ts";
import { descriptorsOf } from "./descriptors.ts";
import { atPortSpeeds } from "./gaps.ts";
import type { PacketGen } from "./parts.ts";
import type { PacketGenState } from "./records.ts";
import { overflowOf } from "./rows.ts";

export function createBehind({ context, state }: Pick<PacketGen, "context" | "state">) {
  /** The stamp of what the engine runs with; null while none is known to run. */
  let given: string | null = null;

  const mac = () => context.device()?.mac;
  const kept = () => (mac() ? readStored(`pg10:${mac()}:run`) : null);

  function keep(stamp: string | null): void {
    given = stamp;
    if (mac() && kept() !== stamp) writeStored(`pg10:${mac()}:run`, stamp);
  }

  /** Of what the next start would send. */
  const next = () => stampOf({ ...state.now, frames: atPortSpeeds(state.now) });

  return {
    isBehind: () => state.now.running && given !== null && given !== next(),
    starts: (loaded: PacketGenState) => keep(stampOf(loaded)),
    /** One that neither this page nor an earlier one has started is taken as shown. */
    runs(): void {
      if (given === null) keep(kept() ?? next());
    },
    ends: () => keep(null),
  };
}

/** The same for the same load, also after an edit that was taken back by hand. */
function stampOf(now: PacketGenState): string {
  const { frames, gap, count, route, pps, ppsLead } = now;
  // What the unit has no room for is not what it sends, and takes long to compare.
  const list = overflowOf(frames) ? null : descriptorsOf(now);
  const text = JSON.stringify([gap, count, route, pps, ppsLead, list]);
  const bytes = new TextEncoder().encode(text);
  return String(crc32(bytes, 0, bytes.length));
}
