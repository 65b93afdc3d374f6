/**
 * The times at which packets were stamped, in nanoseconds since the epoch: more than a plain number
 * holds exactly, so each comes as two words of 32 bits, and only differences are worked out.
 */

const MILLISECOND = 1e6;
/** A packet later than this many usual gaps is far from its neighbours. */
const FAR = 1000;

const SAMPLE_EVERY = 16;
const SAMPLES = 4096;

export class Stamps {
  /** From the first packet to the second, which nobody judges; see `take`. */
  openingGapNs = 0;
  backwards = 0;
  maxGapNs = 0;
  /** The packet behind the longest gap. */
  worstGapAt = 0;
  #bigGaps = 0;
  readonly #sample: number[] = [];

  #any = false;
  #lastHigh = 0;
  #lastLow = 0;
  /** What the span is measured from. */
  #fromHigh = 0;
  #fromLow = 0;

  /**
   * The stamp of the packet with that number, counted from 1. A capture's first block can carry the
   * head of the capture before: valid data under a time that has long passed.
   */
  take(number: number, high: number, low: number): void {
    if (!this.#any || number === 2) {
      this.#fromHigh = high;
      this.#fromLow = low;
    }
    if (this.#any) {
      const gap = (high - this.#lastHigh) * 2 ** 32 + (low - this.#lastLow);
      if (number === 2) this.openingGapNs = gap;
      else this.#judge(number, gap);
    }
    this.#any = true;
    this.#lastHigh = high;
    this.#lastLow = low;
  }

  #judge(number: number, gap: number): void {
    if (gap < 0) this.backwards++;
    if (gap > this.maxGapNs) {
      this.maxGapNs = gap;
      this.worstGapAt = number;
    }
    if (gap > MILLISECOND) this.#bigGaps++;
    if (number % SAMPLE_EVERY === 0 && this.#sample.length < SAMPLES) this.#sample.push(gap);
  }

  get spanNs(): number {
    return (this.#lastHigh - this.#fromHigh) * 2 ** 32 + (this.#lastLow - this.#fromLow);
  }

  get sampled(): number {
    return this.#sample.length;
  }

  get medianGapNs(): number {
    const sorted = this.#sample.toSorted((a, b) => a - b);
    return sorted[sorted.length >> 1] ?? 0;
  }

  /** The packets far behind the one before; a run that is idle by nature has none. */
  get outliers(): number {
    const limit = Math.max(FAR * this.medianGapNs, MILLISECOND);
    return this.maxGapNs > limit ? Math.max(1, this.#bigGaps) : 0;
  }
}
