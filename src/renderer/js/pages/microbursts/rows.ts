/** The senders as rows of the table, each with the seconds behind it. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { burstTime, figureCells, metricVals, senderName } from "./figures.ts";
import { predsMatch, type SenderFilter } from "./filter.ts";
import { RECENT_CAP, type SenderEvent, type SenderFold, type SenderSum } from "./fold.ts";
import { commonScale, type DetectorPort, type Ports } from "./port.ts";

/** Cells are written when they are asked for: of thousands of seconds few are ever unfolded. */
class EventLine {
  readonly key: string;

  constructor(
    readonly event: SenderEvent,
    private readonly at: DetectorPort,
  ) {
    this.key = event.key;
  }

  get cells() {
    return ["", this.event.time, ...figureCells(this.event, this.at)];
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
    return [this.at.letter, senderName(this.who), ...figureCells(this.who, this.at)];
  }

  /** The newest first. */
  get children(): readonly EventLine[] {
    this.listed ??= this.fold.recent
      .filter(this.shows.lists)
      .map((event) => new EventLine(event, this.at))
      .reverse();
    return this.listed;
  }

  /** The seconds kept of it, listed or not. */
  get seconds(): readonly SenderEvent[] {
    return this.fold.recent.filter((event) => this.shows.longEnough(event));
  }

  /** When its markers stand. */
  get times(): readonly number[] {
    return this.shows.shortest ? this.seconds.map(({ when }) => when) : this.fold.times;
  }
}

/** What is shown of a port's senders and seconds. */
class Shows {
  private readonly letter: string;

  constructor(
    private readonly port: DetectorPort,
    private readonly filter: SenderFilter,
    /** Microseconds; 0 for every burst. */
    readonly shortest: number,
  ) {
    this.letter = port.letter.toLowerCase();
  }

  longEnough(of: SenderEvent | SenderSum): boolean {
    return this.shortest === 0 || burstTime(of) >= this.shortest;
  }

  /** Of a sender's seconds, those that are listed under it. */
  readonly lists = (event: SenderEvent, at: number, { length }: readonly unknown[]) =>
    at >= length - RECENT_CAP && this.longEnough(event) && this.matches(event);

  takes({ name, sum, recent }: SenderFold): boolean {
    if (!this.longEnough(sum)) return false;
    const { words, time } = this.filter;
    const named =
      words.every((word) => name.includes(word) || word === this.letter) ||
      (time !== null &&
        recent.some((event, at) => event.time.includes(time) && this.lists(event, at, recent)));
    return named && (this.matches(sum) || recent.some(this.lists));
  }

  private matches(of: SenderEvent | SenderSum): boolean {
    const { predicates } = this.filter;
    return predicates.length === 0 || predsMatch(predicates, metricVals(of, this.port));
  }
}

export function senderLines(
  senders: readonly SenderFold[],
  ports: Ports,
  filter: SenderFilter,
  minFlat: number,
): SenderLine[] {
  const shortest = minFlat * commonScale(ports);
  const shows = ports.map((port) => new Shows(port, filter, shortest)) as [Shows, Shows];
  const lines: SenderLine[] = [];
  for (const fold of senders) {
    const { [fold.port]: port } = ports;
    const { [fold.port]: shown } = shows;
    if (shown.takes(fold)) lines.push(new SenderLine(fold, port, shown));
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
  if (keys.size === 0) return [];
  const whole = new Set(lines.filter(({ key }) => keys.has(key)));
  const picked: Picked[] = [];
  let seconds = keys.size - whole.size;
  for (const line of lines) {
    if (seconds === 0 && !whole.has(line)) continue; // its seconds may be very many
    const events = line.children.filter(({ key }) => keys.has(key));
    seconds -= events.length;
    if (whole.has(line) || events.length > 0) picked.push({ line, whole: whole.has(line), events });
  }
  return picked;
}
