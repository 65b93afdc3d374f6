/** The senders of every second that the detectors told: for the session, and for any window. */

import { dayAndClockText } from "../../../../core/shared/clocktext.ts";
import type { SenderEntry } from "../../../../core/shared/microburst.ts";
import { BOTH, type PerPort, type PortIndex } from "../../../../core/shared/ports.ts";
import { Folds, type SenderEvent, srcKey } from "./fold.ts";
import type { Ports } from "./port.ts";

/** Held a port: a day of seconds, and so many entries in them. */
const SECONDS_GUARD = 86_400;
const ENTRIES_GUARD = 250_000;

interface HeldSecond {
  readonly when: number;
  readonly unattributed: number;
  readonly events: readonly SenderEvent[];
}

export interface CoveredFold {
  readonly folds: Folds;
  /** Per port, the seconds covered, and the hash collisions in them. */
  readonly sampled: PerPort<number>;
  readonly unattributed: PerPort<number>;
}

const nothing = (): CoveredFold => ({ folds: new Folds(), sampled: [0, 0], unattributed: [0, 0] });

export class SenderStore {
  private run = nothing();
  private seconds: PerPort<HeldSecond[]> = [[], []];
  private entriesHeld: PerPort<number> = [0, 0];
  private readonly lastSeq: PerPort<number> = [-1, -1];
  private events = 0;

  constructor(private readonly ports: Ports) {}

  ingestSecond({ port: from, at, sequence, unattributed, entries, ts }: SenderEntry): void {
    const port: PortIndex = from & 1 ? 1 : 0;
    if (sequence === this.lastSeq[port]) return;
    this.lastSeq[port] = sequence;
    const [when, time] = [at / 1000, dayAndClockText(new Date(at))];
    const stamped = ts ? ts / 1e9 : when;
    const events = entries.map((entry) => {
      const key = `#${++this.events}`;
      const link = this.ports[port].linkFor(entry);
      return { key, sender: srcKey(port, entry), when, stamped, time, entry, link };
    });
    this.hold(port, { when, unattributed, events });

    this.run.sampled[port]++;
    this.run.unattributed[port] += unattributed;
    for (const event of events) this.run.folds.add(port, event);
  }

  private hold(port: PortIndex, second: HeldSecond): void {
    const held = this.seconds[port];
    held.push(second);
    this.entriesHeld[port] += second.events.length;
    while (held.length > SECONDS_GUARD || this.entriesHeld[port] > ENTRIES_GUARD) {
      this.entriesHeld[port] -= held.shift()?.events.length ?? 0;
    }
  }

  /**
   * The senders of the last `window` seconds, or of the session for 0. The session is folded as its
   * seconds arrive: a day of it costs no more than a minute.
   */
  currentFold(window: number): CoveredFold {
    if (window === 0) return this.run;
    const covered = nothing();
    const cutoff = Date.now() / 1000 - window;
    for (const port of BOTH) {
      const held = this.seconds[port];
      const from = held.findLastIndex(({ when }) => when < cutoff) + 1;
      for (const { unattributed, events } of held.slice(from)) {
        covered.sampled[port]++;
        covered.unattributed[port] += unattributed;
        for (const event of events) covered.folds.add(port, event);
      }
    }
    return covered;
  }

  clear(): void {
    this.run = nothing();
    this.seconds = [[], []];
    this.entriesHeld = [0, 0];
  }
}
