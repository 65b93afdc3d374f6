/** The senders as rows of the table, each with the seconds behind it. */

import type { SenderRow } from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../ui/units.ts";
import { burstTime, dateText, figureCells, metricVals, senderName } from "./figures.ts";
import { predsMatch, type SenderFilter } from "./filter.ts";
import { RECENT_CAP, type SenderEvent, type SenderFold, type SenderSum } from "./fold.ts";
import type { DetectorPort, Ports } from "./port.ts";

/** Cells are written when they are asked for: of thousands of seconds few are ever unfolded. */
class EventLine {
  readonly key: string;
  readonly when: number;

  constructor(
    private readonly event: SenderEvent,
    private readonly port: DetectorPort,
  ) {
    this.key = event.key;
    this.when = event.when;
  }

  get cells() {
    return ["", dateText(this.when), ...figureCells(this.event.entry, this.port.bpc)];
  }
}

export class SenderLine {
  readonly key: string;
  readonly port: PortIndex;
  /** Who it is, for Wireshark. */
  readonly who: SenderSum;
  private listed: readonly EventLine[] | null = null;

  constructor(
    private readonly fold: SenderFold,
    private readonly at: DetectorPort,
    private readonly shows: Shows,
  ) {
    this.key = fold.key;
    this.port = fold.port;
    this.who = fold.sum;
  }

  get cells() {
    return [this.at.letter, senderName(this.who), ...figureCells(this.who, this.at.bpc)];
  }

  /** The newest first. */
  get children(): readonly EventLine[] {
    this.listed ??= this.fold.recent
      .slice(-RECENT_CAP)
      .filter(({ entry }) => this.shows.longEnough(entry) && this.shows.matches(entry))
      .map((event) => new EventLine(event, this.at))
      .reverse();
    return this.listed;
  }

  /** When its markers stand. */
  get times(): readonly number[] {
    if (!this.shows.shortest) return this.fold.times;
    return this.fold.recent
      .filter(({ entry }) => this.shows.longEnough(entry))
      .map(({ when }) => when);
  }
}

/** What is shown of a port's senders and seconds. */
class Shows {
  /** Microseconds; 0 for every burst. */
  readonly shortest: number;

  constructor(
    private readonly port: DetectorPort,
    private readonly filter: SenderFilter,
    minFlat: number,
  ) {
    this.shortest = minFlat * port.winScale;
  }

  longEnough(of: SenderRow | SenderSum): boolean {
    return burstTime(of) >= this.shortest;
  }

  matches(of: SenderRow | SenderSum): boolean {
    const { predicates } = this.filter;
    return predicates.length === 0 || predsMatch(predicates, metricVals(of, this.port.bpc));
  }

  takes(line: SenderLine): boolean {
    if (this.shortest > 0 && !this.longEnough(line.who)) return false;
    return this.named(line) && (this.matches(line.who) || line.children.length > 0);
  }

  private named(line: SenderLine): boolean {
    const { words, text } = this.filter;
    if (words.length === 0) return true;
    const name = `${senderName(line.who)} ${this.port.letter}`.toLowerCase();
    if (words.every((word) => name.includes(word))) return true;
    return (
      /^[\d/: ]+$/.test(text) && line.children.some(({ when }) => dateText(when).includes(text))
    );
  }
}

export function senderLines(
  senders: readonly SenderFold[],
  ports: Ports,
  filter: SenderFilter,
  minFlat: number,
): SenderLine[] {
  const shows = ports.map((port) => new Shows(port, filter, minFlat)) as [Shows, Shows];
  const lines: SenderLine[] = [];
  for (const fold of senders) {
    const line = new SenderLine(fold, ports[fold.port], shows[fold.port]);
    if (shows[fold.port].takes(line)) lines.push(line);
  }
  return lines;
}

/** A sender, and those of its seconds that are picked. */
export interface Picked {
  readonly line: SenderLine;
  readonly whole: boolean;
  readonly events: readonly EventLine[];
}

export function pickedOf(lines: readonly SenderLine[], keys: ReadonlySet<string>): Picked[] {
  const picked: Picked[] = [];
  let left = keys.size;
  for (const line of lines) {
    if (left === 0) break; // there may be very many
    const whole = keys.has(line.key);
    const events = line.children.filter(({ key }) => keys.has(key));
    left -= events.length + (whole ? 1 : 0);
    if (whole || events.length > 0) picked.push({ line, whole, events });
  }
  return picked;
}
