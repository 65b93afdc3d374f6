import { setTimeout as sleep } from "node:timers/promises";
import type { SelfTest } from "./engine.ts";

/** Reads again and again for so long; what did not answer is left out. */
export async function samplesOf<Sample>(
  test: SelfTest,
  { forMs, everyMs }: { readonly forMs: number; readonly everyMs: number },
  read: () => Sample | null,
): Promise<Sample[]> {
  const samples: Sample[] = [];
  const end = performance.now() + forMs;
  while (performance.now() < end) {
    const sample = read();
    if (sample !== null) samples.push(sample);
    await sleep(everyMs);
    await test.settle();
  }
  return samples;
}
