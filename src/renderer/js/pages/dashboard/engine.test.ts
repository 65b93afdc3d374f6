import { expect, it } from "vitest";
import { Engine } from "./engine.ts";

it("rates a run over a second, however close to each other its answers come", () => {
  const engine = new Engine();
  const rateAfter = (now: number, sent: number, running = true) => {
    engine.take({ running, sent }, now);
    return engine.rate;
  };
  expect(rateAfter(0, 5000)).toBeNull();
  expect(rateAfter(20, 9000)).toBeNull();
  expect(rateAfter(1000, 105_000)).toBe(100_000);
  expect(rateAfter(1010, 109_000)).toBe(100_000);
  expect(engine.sent).toBe(109_000);
  expect(rateAfter(3000, 305_000)).toBe(100_000);
  expect([rateAfter(4000, 10), rateAfter(5000, 20, false)]).toEqual([null, null]);
});
