/**
 * Senders by their saturated time, the least first, as a heap. A sender's sum only grows: its place
 * is put right when it comes up, not at every second.
 */

import type { SenderFold } from "./fold.ts";

interface Place {
  readonly fold: SenderFold;
  /** The sum that the place was given for. */
  satSum: number;
}

const isLess = (one: Place, other: Place): boolean =>
  one.satSum < other.satSum || (one.satSum === other.satSum && one.fold.born < other.fold.born);

export class LeastFirst {
  private readonly heap: Place[] = [];

  add(fold: SenderFold): void {
    const place = { fold, satSum: fold.sum.satSum };
    let at = this.heap.length;
    while (at > 0) {
      const parent = (at - 1) >> 1;
      const above = this.heap[parent] as Place;
      if (!isLess(place, above)) break;
      this.heap[at] = above;
      at = parent;
    }
    this.heap[at] = place;
  }

  /** Takes out the least of all; of equal ones the oldest. */
  take(): SenderFold | undefined {
    for (;;) {
      const least = this.heap[0];
      if (!least) return undefined;
      if (least.satSum === least.fold.sum.satSum) {
        const last = this.heap.pop() as Place;
        if (this.heap.length > 0) this.sink(last);
        return least.fold;
      }
      least.satSum = least.fold.sum.satSum;
      this.sink(least);
    }
  }

  /** Puts a place in from the top. */
  private sink(place: Place): void {
    const { heap } = this;
    let at = 0;
    for (;;) {
      const [left, right] = [heap[2 * at + 1], heap[2 * at + 2]];
      if (!left) break;
      const [child, next] = right && isLess(right, left) ? [right, 2 * at + 2] : [left, 2 * at + 1];
      if (!isLess(child, place)) break;
      heap[at] = child;
      at = next;
    }
    heap[at] = place;
  }
}
