/** Each unit's event log. */

import { filled } from "../../core/shared/filled.ts";
import { operations } from "../../core/shared/hostoperations.ts";
import type { Event, Figures } from "../../core/shared/reading.ts";
import type { UnitEntry } from "./entry.ts";

const LOG_MAX = 2000;

export const PORTS = ["Port A", "Port B"] as const;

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
  entry.log ??= [];
  entry.log.push(event);
  if (entry.log.length > LOG_MAX) {
    entry.log.splice(0, entry.log.length - LOG_MAX);
  }
  entry.logFresh ??= [];
  entry.logFresh.push(event);
  return event;
}

/** The events that no reading has carried yet, or undefined when there are none. */
export function takeFresh(entry: UnitEntry): Event[] | undefined {
  const fresh = entry.logFresh;
  entry.logFresh = [];
  return fresh?.length ? fresh : undefined;
}

export const LOG_CALLS = operations<"log", UnitEntry | undefined>({
  all: (entry) => entry?.log ?? [],
  clear(entry) {
    if (entry) {
      entry.log = [];
      entry.logFresh = [];
    }
    return true;
  },
  event(entry, source, message) {
    if (entry) logEvent(entry, source, message);
    return true;
  },
});
