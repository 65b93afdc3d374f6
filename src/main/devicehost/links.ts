/** The links of a unit, as steady as a person would call them, and how long they have stood. */

import type { PerPort } from "../../core/shared/ports.ts";
import type { LinkReading, Reading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { cableTestRuns } from "./cabletest.ts";
import { isLeftAlone, type LinkClock, type UnitEntry } from "./entry.ts";
import { logEvent, PORTS } from "./events.ts";
import type { Lap } from "./reading.ts";
import { linkTrace, railTrace } from "./traces.ts";

export function readLinks(entry: UnitEntry, reading: Reading, lap: Lap): void {
  const links = linksOf(entry);
  reading.links = links;
  if (links) entry.lastLinks = links;
  if (links?.rj45) reading.rj45 = links.rj45;
  lap("links");
  if (links) linkTrace(entry, links);
  lap("links");
  railTrace(entry);
  if (links) followLinks(entry, [links.a, links.b]);
  const { a = false, b = false } = entry.linkDoubt ?? {};
  if (a || b) setTimeout(() => lookAgain(entry), SECOND_LOOK_MS).unref();
}

const SECOND_LOOK_MS = 100;

/** A link that drops for a second may be up again when the next reading comes. */
function lookAgain(entry: UnitEntry): void {
  const links = isLeftAlone(entry) ? null : linksOf(entry);
  if (!links) return;
  entry.lastLinks = links;
  linkTrace(entry, links);
  followLinks(entry, [links.a, links.b]);
}

/** The registers mean nothing while the PHY tests a cable: the last links stand meanwhile. */
function linksOf(entry: UnitEntry): LinkReading | null {
  if (entry.lastLinks && cableTestRuns(entry)) return entry.lastLinks;
  const read = device.links(entry.device);
  return read && debounce(entry, read);
}

/**
 * A port that was up is down only when two samples in a row say so: a 10 Gb/s port reads down for an
 * instant on every stray control byte. A port that comes up is never delayed.
 */
function debounce(entry: UnitEntry, read: LinkReading): LinkReading {
  const doubt = { a: false, b: false };
  for (const port of ["a", "b"] as const) {
    doubt[port] = !read[port] && Boolean(entry.lastLinks?.[port]) && !entry.linkDoubt?.[port];
  }
  entry.linkDoubt = doubt;
  return { ...read, a: read.a || doubt.a, b: read.b || doubt.b };
}

function followLinks(entry: UnitEntry, up: PerPort<boolean>): void {
  const now = performance.now();
  entry.linkClock ??= [stoppedClock(), stoppedClock()];
  for (const port of [0, 1] as const) {
    const clock = entry.linkClock[port];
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

function stoppedClock(): LinkClock {
  return { upSince: 0, downAt: 0, lastDownMs: 0 };
}

export function clockReading(entry: UnitEntry): Reading["linkClock"] {
  const now = performance.now();
  const [a, b] = entry.linkClock ?? [stoppedClock(), stoppedClock()];
  const read = ({ upSince, lastDownMs }: LinkClock) => ({
    upMs: upSince === 0 ? 0 : Math.round(now - upSince),
    lastDownMs: Math.round(lastDownMs),
  });
  return [read(a), read(b)];
}
