/** The satellites that a receiver lists, and which of them its fix uses. */

import type { GpsSatellite, GpsSystem } from "../shared/gps.ts";
import { amount, count } from "./sentence.ts";

/** Satellite systems by the talker of their sentences. */
const TALKERS: ReadonlyMap<string, string> = new Map([
  ["GP", "GPS"],
  ["GL", "GLONASS"],
  ["GA", "Galileo"],
  ["GB", "BeiDou"],
  ["BD", "BeiDou"],
  ["GQ", "QZSS"],
  ["QZ", "QZSS"],
]);

const SBAS = "SBAS";
/** In the order of every list; a GSA sentence names the first five by number, from 1. */
const SYSTEMS = ["GPS", "GLONASS", "Galileo", "BeiDou", "QZSS", SBAS] as const;

/** GPS sentences list the SBAS satellites under numbers of their own. */
const isSbas = (system: string, number: number) => system === "GPS" && number >= 33 && number <= 64;
const SBAS_OFFSET = 87;

const LONGEST_UNSEEN_MS = 5000;

/** The head of a sentence has as many. */
const SATELLITE_FIELDS = 4;

interface Listed extends Pick<GpsSatellite, "system" | "prn" | "elev" | "az" | "snr"> {
  seenAt: number;
  stale: boolean;
}

/** What the sentences of one talker list of one signal, by the satellite's number there. */
interface View {
  readonly satellites: Map<number, Listed>;
  /** The numbers that the present round of sentences has listed. */
  round: Set<number>;
  /** The sentence that continues the round; 0 when one was missed. */
  next: number;
}

export function createSky() {
  const views = new Map<string, View>();
  const used = new Map<string, ReadonlySet<number>>();

  function viewOf(name: string): View {
    const view = views.get(name) ?? { satellites: new Map(), round: new Set(), next: 0 };
    views.set(name, view);
    return view;
  }

  /**
   * A GSV sentence. A round of them lists every satellite in view by one of its signals; only a whole
   * one tells that another has gone, for it may be read in two halves or lose a sentence.
   */
  function list(talker: string, fields: readonly string[]): void {
    const system = TALKERS.get(talker);
    if (system === undefined) return;
    // A receiver of several bands ends each sentence with the signal that it is about.
    const signal = fields.length % SATELLITE_FIELDS === 1 ? fields.at(-1) : "";
    const view = viewOf(`${system} ${signal}`);
    const [, sentences, sentence] = fields.map(count);
    if (sentence === 1) view.round = new Set();
    const continues = sentence === 1 || sentence === view.next;
    view.next = continues && sentence ? sentence + 1 : 0;

    for (let at = 4; at + 3 < fields.length; at += SATELLITE_FIELDS) {
      const number = amount(fields[at]);
      if (number === null) continue;
      const [elev = null, az = null, snr = null] = fields.slice(at + 1, at + 4).map(amount);
      const searching = elev === null && az === null && snr === null;
      if (searching && !view.satellites.has(number)) continue;
      const sbas = isSbas(system, number);
      view.round.add(number);
      view.satellites.set(number, {
        system: sbas ? SBAS : system,
        prn: sbas ? number + SBAS_OFFSET : number,
        elev,
        az,
        snr,
        seenAt: performance.now(),
        stale: false,
      });
    }

    if (!continues || sentence !== sentences) return;
    for (const [number, satellite] of view.satellites) satellite.stale = !view.round.has(number);
  }

  /** A GSA sentence: the satellites of one system that the fix uses. */
  function use(talker: string, fields: readonly string[]): void {
    const system = SYSTEMS.slice(0, -1)[Number(fields[18]) - 1] ?? TALKERS.get(talker) ?? "GPS";
    used.set(system, new Set(fields.slice(3, 15).filter(Boolean).map(Number)));
  }

  /** All that were ever listed: none changes its place when it sets. */
  function satellites(maxAgeMs = LONGEST_UNSEEN_MS): GpsSatellite[] {
    const now = performance.now();
    const merged = new Map<string, GpsSatellite>();
    for (const { satellites } of views.values()) {
      for (const { system, prn, elev, az, snr, seenAt, stale } of satellites.values()) {
        const inView = !stale && now - seenAt <= maxAgeMs;
        const isUsed = inView && !!used.get(system)?.has(prn);
        const listed = { system, prn, elev, az, inView, snr: inView ? snr : null, used: isUsed };
        const key = `${system} ${prn}`;
        const other = merged.get(key);
        merged.set(key, other ? better(other, listed) : listed);
      }
    }
    const order = (system: string) => (SYSTEMS as readonly string[]).indexOf(system);
    return [...merged.values()].sort((a, b) => order(a.system) - order(b.system) || a.prn - b.prn);
  }

  function summary(): Record<string, GpsSystem> {
    const inView = satellites().filter((satellite) => satellite.inView);
    const bySystem = SYSTEMS.map(
      (name) => [name, inView.filter(({ system }) => system === name)] as const,
    );
    return Object.fromEntries(
      bySystem.filter(([, seen]) => seen.length > 0).map(([name, seen]) => [name, sumUp(seen)]),
    );
  }

  return { list, use, satellites, summary };
}

/** Of a satellite that two signals list, the one that is received, or received better. */
function better(one: GpsSatellite, other: GpsSatellite): GpsSatellite {
  if (one.inView !== other.inView) return one.inView ? one : other;
  return (other.snr ?? -1) > (one.snr ?? -1) ? other : one;
}

function sumUp(seen: readonly GpsSatellite[]): GpsSystem {
  const signals = seen.flatMap(({ snr }) => snr ?? []);
  const total = signals.reduce((sum, snr) => sum + snr, 0);
  return {
    inView: seen.length,
    tracked: signals.length,
    used: seen.filter(({ used }) => used).length,
    meanSnr: signals.length > 0 ? total / signals.length : null,
  };
}
