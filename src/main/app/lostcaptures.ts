/** The captures to disk that end with their device host, and what their units are told of it. */

import type { Reading } from "../../core/shared/reading.ts";
import type { KnownDevice } from "./context.ts";

const CAUSES = {
  frozen:
    "a unit or a disk did not answer for too long, and the Manager had to connect to all units anew",
  gone: "the Manager's connection to the units failed and was made anew",
} as const;

export function createLostCaptures(devices: ReadonlyMap<number, KnownDevice>) {
  /** By the unit's id, as long as one host lives. */
  const running = new Set<number>();
  /** By its MAC: the next host may list it under another id. */
  const lost = new Map<string, string>();
  return {
    follow({ id, capture }: Reading): void {
      if (capture?.running) running.add(id);
      else if (capture) running.delete(id);
    },
    /** A host that was told to end has ended its captures well: then there is no cause. */
    hostEnded(cause: keyof typeof CAUSES | null): void {
      for (const id of running) {
        const mac = devices.get(id)?.info.mac;
        if (mac && cause) lost.set(mac, CAUSES[cause]);
      }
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
