/**
 * Runs the work on each unit one after another, in the order it was asked for. Every call gives an
 * order of its own.
 */
export function inOrder<Unit extends object>() {
  const last = new WeakMap<Unit, Promise<unknown>>();
  return <Answer>(unit: Unit, work: () => Promise<Answer>): Promise<Answer> => {
    const before = last.get(unit) ?? Promise.resolve();
    const next = before.then(work, work);
    last.set(unit, next);
    return next;
  };
}
