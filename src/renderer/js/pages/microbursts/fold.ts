/** Senders over many seconds: each second's figures folded into one sum a sender. */

import type { SenderRow } from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../ui/units.ts";

/** One second of one sender. */
export interface SenderEvent {
  /** One of a kind for as long as the page lives. */
  readonly key: string;
  /** Seconds since the epoch. */
  readonly when: number;
  readonly entry: SenderRow;
}

export interface SenderSum extends SenderRow {
  /** The longest burst time of any one second, in clocks. */
  durMax: number;
}

export interface SenderFold {
  readonly port: PortIndex;
  readonly sum: SenderSum;
  /** Oldest first. */
  readonly recent: SenderEvent[];
  /** The seconds' times alone: more of them are kept. */
  readonly times: number[];
}

/** Kept of a sender: the events that are listed, and the instants that are marked. */
export const RECENT_CAP = 400;
export const TIMES_CAP = 4000;

/** By sender key, in the order the senders were first met. */
export type Folds = Map<string, SenderFold>;

const longestOf = (of: SenderRow | SenderSum): number =>
  "durMax" in of ? of.durMax : of.clocksSum;

/** A sender that reaches both ports is two senders. */
export function srcKey(port: PortIndex, { multi, hasIp, ip, mac }: SenderRow): string {
  if (multi) return `${port}|P`;
  return hasIp ? `${port}|I${ip}` : `${port}|M${mac}`;
}

export function foldInto(sum: SenderSum, more: SenderRow | SenderSum): void {
  sum.durMax = Math.max(sum.durMax, longestOf(more));
  sum.bursts += more.bursts;
  sum.satSum += more.satSum;
  sum.bytesSum += more.bytesSum;
  sum.clocksSum += more.clocksSum;
  sum.satMax = Math.max(sum.satMax, more.satMax);
  if (more.maxLoadBytes * sum.maxLoadClocks > sum.maxLoadBytes * more.maxLoadClocks) {
    sum.maxLoadBytes = more.maxLoadBytes;
    sum.maxLoadClocks = more.maxLoadClocks;
  }
}

export function foldEvent(folds: Folds, port: PortIndex, event: SenderEvent): SenderFold {
  const { entry, when } = event;
  const key = srcKey(port, entry);
  let fold = folds.get(key);
  if (fold) {
    foldInto(fold.sum, entry);
  } else {
    fold = { port, sum: { ...entry, durMax: entry.clocksSum }, recent: [], times: [] };
    folds.set(key, fold);
  }
  fold.recent.push(event);
  fold.times.push(when);
  return fold;
}

/** Beyond this many the senders with the least saturated time are forgotten. */
const MOST_SENDERS = 50_000;

export function forgetLeast(folds: Folds, most = MOST_SENDERS): void {
  let surplus = folds.size - most;
  if (surplus <= 0) return;
  const sums = Float64Array.from(folds.values(), ({ sum }) => sum.satSum).sort();
  const bound = sums[surplus - 1] ?? 0;
  const forget = (goes: (satSum: number) => boolean) => {
    for (const [key, { sum }] of folds) {
      if (surplus === 0) return;
      if (goes(sum.satSum) && folds.delete(key)) surplus--;
    }
  };
  forget((satSum) => satSum < bound);
  forget((satSum) => satSum === bound); // of equal ones the oldest
}

export type QualifiedSender = readonly [key: string, fold: SenderFold];

/**
 * The senders as they are listed, those that filled the link longest first. Many addresses behind
 * one MAC, none of them dominant, are a router that forwards them: one sender, named by its MAC.
 */
export function qualify(folds: Folds): QualifiedSender[] {
  const rows: QualifiedSender[] = [];
  const groups = new Map<string, QualifiedSender[]>();
  for (const row of folds) {
    const { port, sum } = row[1];
    if (sum.multi || !sum.hasIp) {
      rows.push(row);
      continue;
    }
    const group = `${port}|G${sum.mac}`;
    const members = groups.get(group);
    if (members) members.push(row);
    else groups.set(group, [row]);
  }
  for (const [key, members] of groups) {
    const sums = members.map(([, { sum }]) => sum.satSum);
    const total = sums.reduce((all, satSum) => all + satSum, 0);
    const dominated = members.length === 1 || sums.some((satSum) => satSum * 2 > total);
    if (dominated) rows.push(...members);
    else rows.push([key, merged(members.map(([, fold]) => fold))]);
  }
  return rows.sort(([, one], [, other]) => other.sum.satSum - one.sum.satSum);
}

function merged(folds: readonly SenderFold[]): SenderFold {
  const [first, ...others] = folds as [SenderFold, ...SenderFold[]];
  const sum = { ...first.sum, hasIp: false, ip: null };
  for (const other of others) foldInto(sum, other.sum);
  return new MergedFold(first.port, sum, folds);
}

/** Of the thousands behind a router, the events and times are put together only when asked for. */
class MergedFold implements SenderFold {
  private events: SenderEvent[] | null = null;

  constructor(
    readonly port: PortIndex,
    readonly sum: SenderSum,
    private readonly members: readonly SenderFold[],
  ) {}

  get recent(): SenderEvent[] {
    this.events ??= this.newestEvents();
    return this.events;
  }

  private newestEvents(): SenderEvent[] {
    const last = Float64Array.from(this.members, ({ recent }) => recent.at(-1)?.when ?? 0).sort();
    const since = last.at(-RECENT_CAP) ?? 0; // so many are at least as new
    return this.members
      .flatMap(({ recent }) => recent.slice(recent.findLastIndex(({ when }) => when < since) + 1))
      .sort((one, other) => one.when - other.when)
      .slice(-RECENT_CAP);
  }

  get times(): number[] {
    const all = Float64Array.from(this.members.flatMap(({ times }) => times)).sort();
    return [...all.subarray(-TIMES_CAP)];
  }
}
