/*
 * Polls a condition with a pause of 10 ms between tries and hands back the first usable answer,
 * where 0 and an empty string count as usable, or throws when time is up.
 */
import { setTimeout as sleep } from "node:timers/promises";

/** Asks until the answer is neither null, undefined nor false. */
export async function until<Value>(
  ask: () => Value | Promise<Value>,
  ms = 15_000,
): Promise<Exclude<Value, null | undefined | false>> {
  const end = Date.now() + ms;
  for (;;) {
    const value = await ask();
    if (value !== null && value !== undefined && value !== false) {
      return value as Exclude<Value, null | undefined | false>;
    }
    // Checked after asking, so even a limit of 0 gets one try. An error thrown by `ask` isn't
    // caught and ends the wait.
    if (Date.now() > end) throw new Error(`not within ${ms} ms: ${ask}`);
    await sleep(10);
  }
}
