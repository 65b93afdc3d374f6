import { setImmediate as giveWay } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { showLife } from "./host.ts";

afterEach(() => vi.restoreAllMocks());

/** How often the host shows that it lives over calls at these times, made without giving way. */
function shown(...times: number[]): number {
  const clock = vi.spyOn(performance, "now");
  const { send } = process;
  const sent = vi.fn(() => true);
  process.send = sent;
  for (const time of times) {
    clock.mockReturnValue(time);
    showLife();
  }
  process.send = send;
  clock.mockRestore();
  return sent.mock.calls.length;
}

test("a host that slow calls keep for long shows that it lives, one that gives way need not", async () => {
  expect(shown(0, 1000, 2000, 3000, 4500)).toBe(2);
  await giveWay();
  expect(shown(9000, 10_000)).toBe(0);
});
