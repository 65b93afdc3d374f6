/** Senders over many seconds: each second's figures folded into one sum a sender. */

import type { SenderRow } from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { Rate } from "./burstspeed.ts";
import { longestBurst, measuredAgainst, senderName } from "./figures.ts";
import { LeastFirst } from "./leastfirst.ts";

/** One second of one sender. */
export interface SenderEvent {
  /** One of a kind for as long as the page lives. */
  readonly key: string;
  readonly sender: string;
  /** Seconds since the epoch. */
  readonly when: number;
  /** The same by the unit's clock, which stamps the frames. */
  readonly stamped: number;
  /** The same as it is read. */
  readonly time: string;
  readonly entry: SenderRow;
  /** The speed of the port's own link in that second. */
  readonly link: Rate;
}

export interface SenderSum extends SenderRow {
  /** The longest burst, in clocks. */
  durMax: number;
  /** What a full link carries in the time of all bursts, in bytes. */
  room: number;
  /** The hardest-pushing burst, in percent of the link. */
  load: number;
}

/** Kept of a sender: the events that are listed, and for each so many instants that are marked. */
export const RECENT_CAP = 400;
const TIMES_AN_EVENT = 10;
/** Kept of all senders together. Where they are too many, each keeps fewer. */
const MOST_EVENTS = 500_000;

/** Beyond this many the senders with the least saturated time are forgotten. */
const MOST_SENDERS = 50_000;

/** A sender that reaches both ports is two senders. */
export function srcKey(port: PortIndex, { multi, hasIp, ip, mac }: SenderRow): string {
  if (multi) return `${port}|P`;
  return hasIp ? `${port}|I${ip}` : `${port}|M${mac}`;
}

export function foldInto(sum: SenderSum, { entry: more, link }: SenderEvent): void {
  const { room, load } = measuredAgainst(more, link);
  sum.durMax = Math.max(sum.durMax, longestBurst(more));
  sum.room += room;
  sum.load = Math.max(sum.load, load);
  sum.bursts += more.bursts;
  sum.satSum += more.satSum;
  sum.bytesSum += more.bytesSum;
  sum.clocksSum += more.clocksSum;
  sum.satMax = Math.max(sum.satMax, more.satMax);
  if (more.maxLoadBytes * (sum.maxLoadClocks || 1) > sum.maxLoadBytes * more.maxLoadClocks) {
    sum.maxLoadBytes = more.maxLoadBytes;
    sum.maxLoadClocks = more.maxLoadClocks;
  }
}

/** Cuts in steps, so that a full list is not moved at every second. */
function keepNewest(list: unknown[], cap: number): void {
  if (list.length > cap * 1.1) list.splice(0, list.length - cap);
}

export class SenderFold {
  /** All senders behind its MAC: set when it was seen by its IP, and for all of them as one. */
  group: MacGroup | null = null;
  forgotten = false;
  private lowered: string | null = null;

  constructor(
    readonly key: string,
    readonly port: PortIndex,
    /** Its place among all, for those that are equal otherwise. */
    readonly born: number,
    readonly sum: SenderSum,
    /** Oldest first. */
    readonly recent: SenderEvent[],
    /** The seconds' times alone: more of them are kept. */
    readonly times: number[],
  ) {}

  /** In lower case, as the filter compares it. */
  get name(): string {
    this.lowered ??= senderName(this.sum).toLowerCase();
    return this.lowered;
  }

  take(event: SenderEvent, cap: number): void {
    foldInto(this.sum, event);
    this.recent.push(event);
    this.times.push(event.when);
    this.keep(cap);
  }

  keep(cap: number): void {
    keepNewest(this.recent, cap);
    keepNewest(this.times, cap * TIMES_AN_EVENT);
  }
}

/**
 * The addresses behind one MAC. Many of them, none dominant, are a router that forwards them: one
 * sender, named by its MAC.
 */
class MacGroup {
  members = 1;
  /** All of them as one, from the second address on. */
  whole: SenderFold | null = null;
  /** The most saturated time of any one. */
  most = 0;

  constructor(readonly first: SenderFold) {}

  get isRouter(): boolean {
    return this.whole !== null && this.most * 2 <= this.whole.sum.satSum;
  }
}

const isWhole = (fold: SenderFold): boolean => fold.group?.whole === fold;

const bySaturation = (one: SenderFold, other: SenderFold): number =>
  other.sum.satSum - one.sum.satSum || one.born - other.born;

/** Two lists in order, as one. */
function merged(one: readonly SenderFold[], other: readonly SenderFold[]): SenderFold[] {
  const all: SenderFold[] = [];
  let at = 0;
  for (const fold of one) {
    let next = other[at];
    while (next && bySaturation(next, fold) < 0) {
      all.push(next);
      next = other[++at];
    }
    all.push(fold);
  }
  return all.concat(other.slice(at));
}

/** The senders of some stretch of time. */
export class Folds {
  private readonly senders = new Map<string, SenderFold>();
  private readonly groups = new Map<string, MacGroup>();
  /** Senders and groups, as last put in order, and those that changed since. */
  private ranked: readonly SenderFold[] = [];
  private readonly changed = new Set<SenderFold>();
  private listed: readonly SenderFold[] | null = null;
  private births = 0;
  /** From the moment there are too many. */
  private least: LeastFirst | null = null;
  /** The events kept of all senders and groups, and how many of each. */
  private events = 0;
  private cap = RECENT_CAP;

  constructor(
    private readonly most = MOST_SENDERS,
    private readonly mostEvents = MOST_EVENTS,
  ) {}

  add(port: PortIndex, event: SenderEvent): void {
    const { sender, when, entry } = event;
    this.listed = null;
    let fold = this.senders.get(sender);
    if (fold) {
      this.take(fold, event);
      if (fold.group?.whole) this.take(fold.group.whole, event);
    } else {
      // `durMax` comes first, which gives sums a layout of their own: in one shared with the entries
      // a sum beyond 2^30 makes the engine store that figure of every entry apart, in 12 bytes more
      const sum = { durMax: longestBurst(entry), ...measuredAgainst(entry, event.link), ...entry };
      fold = new SenderFold(sender, port, this.births++, sum, [event], [when]);
      this.senders.set(sender, fold);
      this.events++;
      this.least?.add(fold);
      if (entry.hasIp && !entry.multi) this.join(fold, event);
    }
    this.changed.add(fold);
    if (fold.group) {
      fold.group.most = Math.max(fold.group.most, fold.sum.satSum);
      if (fold.group.whole) this.changed.add(fold.group.whole);
    }
    if (this.senders.size > this.most) this.forgetLeast();
    if (this.events > this.mostEvents) this.keepFewer();
  }

  private take(fold: SenderFold, event: SenderEvent): void {
    this.events -= fold.recent.length;
    fold.take(event, this.cap);
    this.events += fold.recent.length;
  }

  private keepFewer(): void {
    this.cap = Math.ceil(this.cap / 2);
    this.events = 0;
    const groups = [...this.groups.values()].flatMap(({ whole }) => whole ?? []);
    for (const fold of [...this.senders.values(), ...groups]) {
      fold.keep(this.cap);
      this.events += fold.recent.length;
    }
  }

  private join(fold: SenderFold, event: SenderEvent): void {
    const { port, sum } = fold;
    const key = `${port}|G${sum.mac}`;
    const group = this.groups.get(key) ?? new MacGroup(fold);
    this.groups.set(key, group);
    fold.group = group;
    if (group.first === fold) return;
    group.members++;
    if (!group.whole) {
      const { first } = group;
      const unnamed = { ...first.sum, hasIp: false, ip: null };
      const [recent, times] = [[...first.recent], [...first.times]];
      group.whole = new SenderFold(key, port, this.births++, unnamed, recent, times);
      group.whole.group = group;
      this.events += recent.length;
    }
    this.take(group.whole, event);
  }

  private forgetLeast(): void {
    if (!this.least) {
      this.least = new LeastFirst();
      for (const fold of this.senders.values()) this.least.add(fold);
    }
    const fold = this.least.take();
    if (!fold) return;
    this.senders.delete(fold.key);
    this.drop(fold);
    const { group } = fold;
    if (!group || --group.members > 0) return;
    this.groups.delete(`${fold.port}|G${fold.sum.mac}`);
    if (group.whole) this.drop(group.whole);
  }

  private drop(fold: SenderFold): void {
    fold.forgotten = true;
    this.events -= fold.recent.length;
    this.changed.delete(fold);
  }

  /** As they are listed: those that filled the link longest come first. */
  qualify(): readonly SenderFold[] {
    this.listed ??= this.rank().filter(
      (fold) => !fold.group || fold.group.isRouter === isWhole(fold),
    );
    return this.listed;
  }

  /** What did not change is in order already. */
  private rank(): readonly SenderFold[] {
    const { ranked, changed } = this;
    const settled = ranked.filter((fold) => !fold.forgotten && !changed.has(fold));
    this.ranked = merged(settled, [...changed].sort(bySaturation));
    changed.clear();
    return this.ranked;
  }
}
