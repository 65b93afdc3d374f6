/**
 * The values that the generator's traffic shapes walk between two bounds, one a step, as the engine
 * walks them.
 */

export const SHAPE = { flat: 0, random: 1, sweep: 2, triangle: 3, square: 4 } as const;

/** Marsaglia's xorshift in 32 bits: each call answers the next number. */
export function xorshift(seed: number): () => number {
  let x = seed;
  return () => {
    x ^= x << 13;
    x ^= x >>> 17;
    x ^= x << 5;
    return x >>> 0;
  };
}

/** The engine's own start of its random walk. */
const SEED = 0x0badc0de;

/** Equal bounds count as a span of one. */
const spanOf = (lo: number, hi: number) => (hi > lo ? hi - lo : 1);
const stepOf = (span: number) => 2 * Math.floor(span / 32) + 1;

/** The first `count` values, from `lo` on. */
export function walk(shape: number, lo: number, hi: number, count: number): number[] {
  const next = nextOf(shape, lo, hi);
  const values: number[] = [];
  while (values.length < count) values.push(next());
  return values;
}

function nextOf(shape: number, lo: number, hi: number): () => number {
  const span = spanOf(lo, hi);
  const step = stepOf(span);
  let v = lo;
  let falling = false;
  const held = (move: () => void) => () => {
    const now = v;
    move();
    return now;
  };
  switch (shape) {
    case SHAPE.random: {
      const draw = xorshift(SEED);
      // The top half of a product of 64 bits.
      return () => lo + Number((BigInt(draw()) * BigInt(span + 1)) >> 32n);
    }
    case SHAPE.square:
      return held(() => {
        v = v === lo ? hi : lo;
      });
    case SHAPE.sweep:
      return held(() => {
        v = v >= hi ? lo : Math.min(v + step, hi);
      });
    case SHAPE.triangle:
      return held(() => {
        v = falling ? Math.max(v - step, lo) : Math.min(v + step, hi);
        // Each bound is held for one step, at the turn.
        falling = falling ? v > lo : v >= hi;
      });
    default:
      return () => lo;
  }
}

/** How many steps one cycle lasts; of what has none, a sample. */
export function cycleSteps(shape: number, lo: number, hi: number): number {
  const up = hi > lo ? Math.ceil((hi - lo) / stepOf(hi - lo)) + 1 : 1;
  switch (shape) {
    case SHAPE.random:
      return 40;
    case SHAPE.sweep:
      return up;
    case SHAPE.triangle:
      return Math.max(1, 2 * (up - 1));
    default:
      return 8;
  }
}

/** All whole numbers between two bounds, or as many evenly spread ones that stand for them. */
export function spread(lo: number, hi: number, most: number): number[] {
  const all = hi - lo + 1;
  const length = Math.min(all, most);
  return Array.from({ length }, (_, place) => lo + ((place + 0.5) * all) / length - 0.5);
}

/** The values that a shape holds over its whole life, each as long as any other. */
export const population = (shape: number, lo: number, hi: number): number[] =>
  shape === SHAPE.random ? spread(lo, hi, 1000) : walk(shape, lo, hi, cycleSteps(shape, lo, hi));
