/** The captures to disk that end with their device host, and what their units are told of it. */

import type { Reading } from "../../core/shared/reading.ts";

const CAUSES = {
  frozen:
    "a unit or a disk did not answer for too long, and the Manager had to connect to all units anew",
  gone: "the Manager's connection to the units failed and was made anew",
} as const;

export function createLostCaptures() {
  /** By the unit's MAC: it may come back under another id. */
  const running = new Set<string>();
  const lost = new Map<string, string>();
  return {
    follow(mac: string | null | undefined, { capture }: Reading): void {
      if (!mac || !capture) return;
      if (capture.running) running.add(mac);
      else running.delete(mac);
    },
    /** A host that was told to end has ended its captures well: then there is no cause. */
    hostEnded(cause: keyof typeof CAUSES | null): void {
      if (cause) for (const mac of running) lost.set(mac, CAUSES[cause]);
      running.clear();
    },
    /** Why the unit's capture was lost, once. */
    take(mac: string | null): string | undefined {
      const why = lost.get(mac ?? "");
      lost.delete(mac ?? "");
      return why;
    },
  };
}
