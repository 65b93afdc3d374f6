/*
 * Lets a host read two simulated units for ten minutes and fails if its memory creeps up or its
 * readings falter. Each minute yields the lowest resident memory sampled and a check of that
 * minute's readings, and the memory is judged once at the end over the last four minutes. It reads
 * /proc, so it needs Linux.
 */
import { readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { bench, expect } from "vitest";
import { useScenario } from "../sim/control.ts";
import { HostProcess } from "./hostprocess.ts";

const MINUTE_MS = 60_000;
const MINUTES = 10;
/** Garbage that waits for its collection is no growth. */
const GROWTH_MB = 3;

bench(
  "two 10 Gb/s units at the real ones' pace give steady readings for ten minutes",
  async () => {
    useScenario({ all: { latency: 13 }, unplug: ["loop", "cu", "spe"] });
    const host = new HostProcess();
    try {
      await sleep(5000);
      const ids = host.devices.map(({ id }) => id);
      expect(ids).toHaveLength(2);
      for (const id of ids) await host.call({ kind: "feat", id, args: ["microburst", 0, true] });

      const lowest: number[] = [];
      for (let minute = 0; minute < MINUTES; minute++) {
        // Emptied so that checkSteady judges this minute alone.
        host.readings.length = 0;
        const memory = await memoryOver(host, MINUTE_MS);
        // The lowest sample comes closest to what stays after a collection; the peaks are mostly
        // garbage.
        const least = Math.min(...memory);
        console.log(`minute ${minute + 1}: the host keeps ${least.toFixed(1)} MB`);
        lowest.push(least);
        for (const id of ids) checkSteady(host, id);
      }
      // A process takes some minutes to find its size.
      const settled = lowest.slice(-4);
      expect(Math.max(...settled) - Math.min(...settled)).toBeLessThan(GROWTH_MB);
    } finally {
      await host.quit();
    }
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);

function checkSteady(host: HostProcess, id: number): void {
  const readings = host.readings.filter((reading) => reading.id === id);
  // At one reading a second a minute holds about 60, which leaves room for two at its edges.
  expect(readings.length).toBeGreaterThanOrEqual(58);
  expect(readings.filter(({ slow, error }) => slow || error)).toEqual([]);
  const gaps = readings.slice(1).map(({ at }, index) => at - (readings[index]?.at ?? 0));
  expect(Math.max(...gaps)).toBeLessThan(2000);
}

/** The host's resident memory in MB, looked at every second. */
async function memoryOver({ process }: HostProcess, ms: number): Promise<number[]> {
  const found: number[] = [];
  // The sleep stands in the update step, so the first sample is taken at once.
  for (const end = Date.now() + ms; Date.now() < end; await sleep(1000)) {
    const status = readFileSync(`/proc/${process.pid}/status`, "utf8");
    // The kernel gives kB: 51200 becomes 50 MB. Without a match the result is NaN, which fails the
    // final comparison.
    found.push(Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024);
  }
  return found;
}
