/** A window that is left open for more than a day. */

import { afterAll, expect, it } from "vitest";
import { closeBrowser, openWindow } from "./harness.ts";
import { listing, unit } from "./units.ts";

/**
 * What the pages keep has bounds. The widest are a day of seconds, which takes 3 MB an hour until it
 * is full, and 4000 instants a sender: each one sends often enough here to reach them within the day.
 */
const HOURS = 27;
/**
 * Growth allowed over the last two hours, in KB. A store still growing at 3 MB an hour would
 * exceed it some sixty times.
 */
const ALLOWED_KB = 100;

afterAll(closeBrowser);

/**
 * Runs in the page: an hour of readings under a clock that runs as fast. Each brings two finished
 * seconds, as those of a busy host do.
 */
async function liveAnHour(hour: number): Promise<void> {
  // The function is sent to the page as source, so it can use its argument and the page's globals
  // but no constant or import of this module.
  const page = globalThis as unknown as {
    ahead: number;
    pushBridge(name: string, payload: unknown): void;
  };
  for (let second = hour * 3600; second < (hour + 1) * 3600; second += 2) {
    // The clock moves before it is read, so each reading is stamped at least two seconds after the
    // one before.
    page.ahead += 2000;
    const at = Date.now();
    const busy = second % 7 < 4;
    // The 500 extra frames come and go while the total still rises: readings are 1500, 2000 or
    // 2500 frames apart.
    const frames = second * 1000 + (busy ? 500 : 0);
    const port = [frames, second, frames * 600, 8, 7];
    const finished = [second, second + 1];
    // The sequence wraps at 65,536 seconds, a little over 18 hours in, so the run also crosses a
    // wrap.
    const burst = (place: number, of: number) => ({
      sequence: of % 65_536,
      bursts: 3,
      hist: [0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0],
      saturatedClocks: 4000 + place,
      wireBytes: 600_000,
      winPeakBytes: [2048, 16_384, 100_000],
    });
    const sender = (last: number, of: number) => ({
      multi: false,
      hasIp: true,
      ip: `10.0.${of % 10}.${last}`,
      mac: "02:00:00:00:00:01",
      bursts: 1,
      satSum: 100,
      satMax: 60,
      bytesSum: 9000,
      clocksSum: 1200,
      maxLoadBytes: 9000,
      maxLoadClocks: 1200,
    });
    page.pushBridge("onSample", {
      id: 0,
      at,
      links: { raw: 3, a: true, b: true },
      speedMode: [false, false],
      linkClock: [
        { upMs: second * 1000, lastDownMs: 0 },
        { upMs: second * 1000, lastDownMs: 0 },
      ],
      inline: false,
      portsOff: [false, false],
      counters: [0, 0, 0, 0, 0, ...port, ...port, Math.floor(second / 900)],
      countersAt: at,
      dropped: 0,
      capture: {
        running: second % 3600 < 1800,
        usedCache: 1e6,
        bytesWritten: second * 6e5,
        bytesDropped: 0,
        filesWritten: 1 + Math.floor(second / 60),
      },
      captureState: { kind: "none" },
      microburstAt: at,
      microburst: [0, 1].map((place) => ({
        enabled: true,
        active: false,
        bytesPerClock: 8,
        windowScale: 1,
        wireBytes: (second * 6e5 + place) % 2 ** 32,
        windowPct: [90, 40, busy ? 12 : 5],
        peakPct: 40,
      })),
      summary: [burst(0, second + 1), burst(1, second + 1)],
      summaries: [0, 1].map((place) => finished.map((of) => burst(place, of))),
      senders: [0, 1].flatMap((place) =>
        finished.map((of) => ({
          port: place,
          at: at - 1000 * (second + 1 - of),
          sequence: of % 65_536,
          unattributed: 0,
          entries: [sender(1, of), sender(2, of)],
        })),
      ),
      ...(second % 60 === 0 && { log: [{ at, source: "Port A", message: "Link up" }] }),
    });
    // Lets the page draw once per 150 readings, twelve an hour; with no await the hour would run
    // as one task.
    if (second % 300 === 0) await new Promise(requestAnimationFrame);
  }
}

it("needs no more memory after a day than before", { timeout: 240_000 }, async () => {
  const w = await openWindow();
  await w.page.evaluate(() => {
    const page = globalThis as unknown as { ahead: number };
    page.ahead = 0;
    // Both clocks are shifted by the same amount, read at each call. The bind keeps the receiver,
    // without which performance.now throws.
    for (const clock of [Date, performance]) {
      const now = clock.now.bind(clock);
      clock.now = () => now() + page.ahead;
    }
  });
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(".tab.unit");
  const devtools = await w.page.createCDPSession();
  const used: number[] = [];
  for (let hour = 0; hour < HOURS; hour++) {
    await w.page.evaluate(liveAnHour, hour);
    // Collecting first leaves out garbage, which would otherwise make the hourly figures jump.
    await devtools.send("HeapProfiler.collectGarbage");
    const { usedSize } = await devtools.send("Runtime.getHeapUsage");
    used.push(usedSize / 1024);
  }
  // With 27 figures these are the heaps after 25 and 27 hours, both past the day in which the
  // stores fill.
  const [earlier = 0, last = 0] = [used.at(-3), used.at(-1)];
  expect(last - earlier, `KB used by hour: ${used.map(Math.round).join(" ")}`).toBeLessThan(
    ALLOWED_KB,
  );
  expect(w.complaints).toEqual([]);
  await w.close();
});
