/**
 * For what may happen only so often. Each call is about to do it, and is told how many milliseconds it
 * has to wait so that as much time as given lies between it and the last one.
 */
export function atMostEvery(ms: number): () => number {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const now = performance.now();
    last = Math.max(now, last + ms);
    return last - now;
  };
}
