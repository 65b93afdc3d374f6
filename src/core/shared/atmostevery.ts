/**
 * Spaces out something that may happen only once in `ms` milliseconds. Whoever is about to do it calls
 * the function that this makes, which answers how many milliseconds to wait first.
 */
export function atMostEvery(ms: number): () => number {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const now = performance.now();
    last = Math.max(now, last + ms);
    return last - now;
  };
}
