/**
 * The list as a generator configuration file has it. What only the page knows goes into the file's
 * `manager` record: the unit's format has no place for it, and `kelvane-cmd` goes by it as well.
 */

import type { GeneratorConfig } from "../../../../core/shared/bridge.ts";
import type { PageRecord, ToldPageRecord } from "../../../../core/shared/generatorframe.ts";
import { pacedFrames } from "./gaps.ts";
import { CAPTURE_DELTAS, FIXED_GAP, type GeneratorRow, type PacketGenState } from "./records.ts";
import type { Changes } from "./rows.ts";
import { changesFrom, savedRow, savedSettings } from "./saved.ts";

const placesOf = (
  frames: readonly GeneratorRow[],
  isMeant: (row: GeneratorRow) => boolean,
): readonly number[] => frames.flatMap((row, place) => (isMeant(row) ? place : []));

export const configOf = (now: PacketGenState): GeneratorConfig => ({
  gap: now.gap,
  count: now.count,
  captureGaps: now.gapMode === CAPTURE_DELTAS,
  manager: {
    ...savedSettings(now),
    disabled: placesOf(now.frames, ({ enabled }) => !enabled),
    sfd: placesOf(now.frames, ({ sfd }) => sfd),
  } satisfies PageRecord,
  frames: now.frames.map(savedRow),
});

const membersOf = (value: unknown) => new Set<unknown>(Array.isArray(value) ? value : []);

/** A file without page settings leaves those of the page as they are. */
export function changesFromConfig(config: GeneratorConfig, now: PacketGenState): Changes {
  const { gap, count, captureGaps, manager } = config;
  const told: ToldPageRecord = manager ?? {};
  const disabled = membersOf(told.disabled);
  const sfd = membersOf(told.sfd);
  const changes = changesFrom(
    {
      ...(manager ?? savedSettings(now)),
      gapMode: captureGaps ? CAPTURE_DELTAS : FIXED_GAP,
      gap,
      count,
      frames: config.frames.map((frame, place) => ({
        ...frame,
        enabled: !disabled.has(place),
        sfd: sfd.has(place),
      })),
    },
    now,
  );
  // gaps that were typed on the page are none of the capture's
  if (manager && captureGaps) return changes;
  return { ...changes, frames: pacedFrames(changes.frames ?? [], { ...now, ...changes }) };
}
