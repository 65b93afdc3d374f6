/** The captures to disk that end with their device host, and what their units are told of it. */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../core/shared/captureconfig.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { CaptureEnd, Reading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as wireshark from "../wireshark.ts";
import type { KnownDevice } from "./context.ts";

/** How captures end with their host, by what ended it. */
const ENDS = {
  frozen: {
    failure: wording(
      "The capture broke off: a unit or a disk did not answer for too long, and the Manager had to connect to all units anew",
    ),
  },
  gone: {
    failure: wording(
      "The capture broke off: the Manager's connection to the units failed and was made anew",
    ),
  },
} as const;

interface Start {
  readonly config: CaptureConfig;
  readonly at: number;
  /** Readings that come sooner are from before it. */
  isAnswered: boolean;
}

/** The host was ended while it wrote: readers would call the file that it had open damaged. */
async function mendLastFile({ config, at }: Start): Promise<void> {
  const pattern = config.pattern || DEFAULT_PATTERN;
  const file = await wireshark.newestCapture(config.directory, at, pattern);
  const cut = file ? await wireshark.endWithWholeBlock(file) : 0;
  if (cut > 0) console.log(`[capture file mended] ${file}: ${cut} bytes of a cut block removed`);
}

export function createLostCaptures(devices: ReadonlyMap<number, KnownDevice>) {
  /** By its MAC: the unit may be listed under another id, by the next host or while it is started. */
  const keyOf = (id: number) => devices.get(id)?.info.mac ?? String(id);
  const running = new Set<string>();
  const starts = new Map<string, Start>();
  const lost = new Map<string, CaptureEnd>();
  return {
    /** The capture counts as running until a reading knows better: it may be lost before the first. */
    asked(id: number, config: CaptureConfig, answer: Promise<unknown>): void {
      const start: Start = { config, at: Date.now(), isAnswered: false };
      starts.set(keyOf(id), start);
      running.add(keyOf(id));
      void answer.then(() => {
        start.isAnswered = true;
      });
    },
    follow({ id, capture }: Reading): void {
      const key = keyOf(id);
      if (capture?.running) running.add(key);
      else if (capture && starts.get(key)?.isAnswered !== false) running.delete(key);
    },
    /** A host that was told to end has ended its captures well: then there is no cause. */
    hostEnded(cause: keyof typeof ENDS | null): void {
      const listed = new Set([...devices.values()].map(({ info }) => info.mac));
      for (const key of running) {
        if (cause && listed.has(key)) lost.set(key, ENDS[cause]);
        const start = starts.get(key);
        if (start) {
          mendLastFile(start).catch((failure: unknown) =>
            console.log(`[capture file not mended] ${messageOf(failure)}`),
          );
        }
      }
      running.clear();
      starts.clear();
    },
    /** How the unit's capture was lost, once. */
    take(mac: string | null): CaptureEnd | undefined {
      const end = lost.get(mac ?? "");
      lost.delete(mac ?? "");
      return end;
    },
  };
}
