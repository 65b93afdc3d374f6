/** Undo and redo over snapshots of whatever a page edits. */

export interface EditHistory<Snapshot> {
  /**
   * Keeps how things stood before a change. Changes in a row under one tag, such as the letters of a
   * word, are undone together.
   */
  record(before: Snapshot, options?: { readonly tag?: string | null }): void;
  /** Answers what to put back, given how things stand now; null when there is nothing to undo. */
  undo(now: Snapshot): Snapshot | null;
  redo(now: Snapshot): Snapshot | null;
  clear(): void;
  canUndo(): boolean;
  canRedo(): boolean;
}

const MOST_STEPS = 200;
/** What they may hold together, in letters. */
const ROOM = 50_000_000;

/**
 * `sizeOf` tells how many letters a snapshot holds: the oldest ones go before they fill the memory,
 * but never the latest.
 */
export function createHistory<Snapshot>(
  sizeOf: (snapshot: Snapshot) => number,
): EditHistory<Snapshot> {
  const undone: Snapshot[] = [];
  const done: Snapshot[] = [];
  let lastTag: string | null = null;

  function step(from: Snapshot[], to: Snapshot[], now: Snapshot): Snapshot | null {
    lastTag = null;
    const snapshot = from.pop();
    if (snapshot === undefined) return null;
    to.push(now);
    return snapshot;
  }

  return {
    record(before, { tag = null } = {}) {
      undone.length = 0;
      const goesOn = tag !== null && tag === lastTag;
      lastTag = tag;
      if (goesOn) return;
      done.push(before);
      let held = done.reduce((sum, each) => sum + sizeOf(each), 0);
      while (done.length > MOST_STEPS || (held > ROOM && done.length > 1)) {
        const [oldest = before] = done.splice(0, 1);
        held -= sizeOf(oldest);
      }
    },
    undo: (now) => step(done, undone, now),
    redo: (now) => step(undone, done, now),
    clear() {
      done.length = undone.length = 0;
      lastTag = null;
    },
    canUndo: () => done.length > 0,
    canRedo: () => undone.length > 0,
  };
}
