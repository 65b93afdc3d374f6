/**
 * Which second the counters of a unit stand for that renews them once a second and does not say
 * when. It is found out by looking at them more often than that.
 */

export interface Renewals {
  readonly counters: readonly number[];
  /** When they were last looked at and last found moved: ms of a clock that is never set. */
  readonly lookedAt: number;
  readonly movedAt: number;
  /** When the unit last renewed them, as far as the looks can tell. */
  readonly renewedAt: number;
  /** The same, but in whole seconds from one renewal to the next. */
  readonly countedAt: number;
}

const SECOND = 1000;
/** Counters of a busy line may stand still for a second and a slow read. After that, it is silent. */
const SILENT_MS = 1200;

export function firstLook(counters: readonly number[], now: number): Renewals {
  const renewedAt = now - SECOND / 2;
  return { counters, lookedAt: now, movedAt: now, renewedAt, countedAt: renewedAt };
}

export function nextLook(last: Renewals, counters: readonly number[], now: number): Renewals {
  const moved = counters.some((count, slot) => count !== last.counters[slot]);
  const passed = SECOND * (moved ? renewalsSeen(last, now) : renewalsUnseen(last, now));
  const renewedAt = last.renewedAt + passed;
  const earliest = Math.max(last.lookedAt, now - SECOND);
  return {
    counters,
    lookedAt: now,
    movedAt: moved ? now : last.movedAt,
    renewedAt: moved ? Math.min(Math.max(renewedAt, earliest), now) : renewedAt,
    countedAt: last.countedAt + passed,
  };
}

/** One for looks less than a second apart. Else the last of them lies in the second before now. */
function renewalsSeen({ lookedAt, renewedAt }: Renewals, now: number): number {
  if (now - lookedAt < SECOND) return 1;
  return Math.max(1, Math.round((now - SECOND / 2 - renewedAt) / SECOND));
}

function renewalsUnseen({ movedAt, renewedAt }: Renewals, now: number): number {
  return now - movedAt > SILENT_MS ? Math.floor((now - renewedAt) / SECOND) : 0;
}
