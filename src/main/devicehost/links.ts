/** The links of a unit, as steady as a person would call them, and how long they have stood. */

import { BOTH, type PerPort } from "../../core/shared/ports.ts";
import type { LinkReading, Reading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { isLeftAlone } from "./backoff.ts";
import { cableTestRuns } from "./cabletest.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent, PORTS } from "./events.ts";
import type { Lap } from "./reading.ts";
import { linkTrace, railTrace } from "./traces.ts";

export interface LinkHistory {
  last: LinkReading | null;
  /** The port read down once, and is still called up. */
  doubt: { a: boolean; b: boolean };
  readonly clock: PerPort<LinkClock>;
}

interface LinkClock {
  /** ms since the process began, 0 while the port is down */
  upSince: number;
  /** ms since the process began, 0 when the port has not gone down since it was last up */
  downAt: number;
  lastDownMs: number;
}

const stoppedClock = (): LinkClock => ({ upSince: 0, downAt: 0, lastDownMs: 0 });

function historyOf(entry: UnitEntry): LinkHistory {
  entry.linkHistory ??= {
    last: null,
    doubt: { a: false, b: false },
    clock: [stoppedClock(), stoppedClock()],
  };
  return entry.linkHistory;
}

export function readLinks(entry: UnitEntry, reading: Reading, lap: Lap): void {
  const links = linksOf(entry);
  reading.links = links;
  if (links?.rj45) reading.rj45 = links.rj45;
  lap("links");
  if (links) linkTrace(entry, links);
  lap("links");
  railTrace(entry);
  if (links) followLinks(entry, [links.a, links.b]);
  const { a, b } = historyOf(entry).doubt;
  if (a || b) setTimeout(() => lookAgain(entry), SECOND_LOOK_MS).unref();
}

const SECOND_LOOK_MS = 100;

/** A link that drops for a second may be up again when the next reading comes. */
function lookAgain(entry: UnitEntry): void {
  const links = isLeftAlone(entry) ? null : linksOf(entry);
  if (!links) return;
  linkTrace(entry, links);
  followLinks(entry, [links.a, links.b]);
}

/** The registers mean nothing while the PHY tests a cable: the last links stand meanwhile. */
function linksOf(entry: UnitEntry): LinkReading | null {
  const history = historyOf(entry);
  if (history.last && cableTestRuns(entry)) return history.last;
  const read = device.links(entry.device);
  if (read) history.last = debounce(history, read);
  return read && history.last;
}

/**
 * A port that was up is down only when two samples in a row say so: a 10 Gb/s port reads down for an
 * instant on every stray control byte. A port that comes up is never delayed.
 */
function debounce(history: LinkHistory, read: LinkReading): LinkReading {
  const doubt = { a: false, b: false };
  for (const port of ["a", "b"] as const) {
    doubt[port] = !read[port] && Boolean(history.last?.[port]) && !history.doubt[port];
  }
  history.doubt = doubt;
  return { ...read, a: read.a || doubt.a, b: read.b || doubt.b };
}

/** On purpose, so that the next reading is no cause for doubt. */
export function linkDropped(entry: UnitEntry, port: number): void {
  const history = historyOf(entry);
  if (history.last) history.last = { ...history.last, [port === 0 ? "a" : "b"]: false };
}

function followLinks(entry: UnitEntry, up: PerPort<boolean>): void {
  const now = performance.now();
  const clocks = historyOf(entry).clock;
  for (const port of BOTH) {
    const clock = clocks[port];
    if (up[port] && clock.upSince === 0) {
      clock.upSince = now;
      if (clock.downAt !== 0) clock.lastDownMs = now - clock.downAt;
      clock.downAt = 0;
      logEvent(entry, PORTS[port], wording("Link up"));
    } else if (!up[port] && clock.upSince !== 0) {
      clock.upSince = 0;
      clock.downAt = now;
      logEvent(entry, PORTS[port], wording("Link down"));
    }
  }
}

export function clockReading(entry: UnitEntry): Reading["linkClock"] {
  const now = performance.now();
  const [a, b] = historyOf(entry).clock;
  const read = ({ upSince, lastDownMs }: LinkClock) => ({
    upMs: upSince === 0 ? 0 : Math.round(now - upSince),
    lastDownMs: Math.round(lastDownMs),
  });
  return [read(a), read(b)];
}
