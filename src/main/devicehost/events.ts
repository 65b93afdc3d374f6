/** Each unit's event log. */

import { operations } from "../../core/shared/hostoperations.ts";
import { filled } from "../../core/shared/placeholders.ts";
import type { Event, Figures } from "../../core/shared/reading.ts";
import type { UnitEntry } from "./entry.ts";

const LOG_MAX = 2000;

export const PORTS = ["Port A", "Port B"] as const;

export interface EventLog {
  /** Oldest first. */
  readonly all: Event[];
  /** Not yet carried by a reading. */
  readonly fresh: Event[];
}

/**
 * Keeps the event and holds it ready for the unit's next full reading. Figures in the message have
 * `{name}` placeholders.
 */
export function logEvent(
  entry: UnitEntry,
  source: string,
  template: string,
  figures?: Figures,
): Event {
  const event: Event = {
    at: Date.now(),
    source,
    ...(figures
      ? { message: filled(template, figures), template, figures }
      : { message: template }),
  };
  entry.log ??= { all: [], fresh: [] };
  const { all, fresh } = entry.log;
  all.push(event);
  if (all.length > LOG_MAX) all.splice(0, all.length - LOG_MAX);
  fresh.push(event);
  return event;
}

/** The events that no reading has carried yet, or undefined when there are none. */
export function takeFresh({ log }: UnitEntry): Event[] | undefined {
  return log?.fresh.length ? log.fresh.splice(0) : undefined;
}

/** The reading that took the events is not sent: the next one carries them. */
export function giveBack({ log }: UnitEntry, events: readonly Event[] = []): void {
  log?.fresh.unshift(...events);
}

export const LOG_CALLS = operations<"log", UnitEntry | undefined>({
  all: (entry) => entry?.log?.all ?? [],
  clear(entry) {
    if (entry) entry.log = undefined;
    return true;
  },
  event(entry, source, message) {
    if (entry) logEvent(entry, source, message);
    return true;
  },
});
