/**
 * What a page changes on its unit, one change after the other: each starts from what the one before
 * has left. What the unit refuses is told, on the rail too while the page is not shown.
 */

import { changeLine } from "./changeline.ts";
import type { PageSignal } from "./types.ts";

export type Changes = ReturnType<typeof createChanges>;

/** `settled` is called whenever none is left. */
export function createChanges(signal: PageSignal, settled: () => void) {
  const line = changeLine(signal);
  let last: Promise<unknown> = Promise.resolve();
  let open = 0;

  function told(taken: boolean): boolean {
    line.answered(taken);
    open--;
    if (open === 0) settled();
    return taken;
  }

  return {
    line,
    /** Meanwhile a reading may tell of the middle of a change. */
    underWay: () => open > 0,

    /** `change` answers whether the unit took it, and so does this. */
    make(change: () => Promise<boolean>): Promise<boolean> {
      open++;
      line.say("");
      const made = last
        .then(change)
        .catch(() => false)
        .then(told);
      last = made;
      return made;
    },
  };
}
