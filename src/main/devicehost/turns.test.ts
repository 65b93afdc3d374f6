/*
 * Runs the real queue on real timers: the first test logs the order in which work and a reading
 * take place, the second measures how long a caller waits.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { turn, withoutReadings } from "./turns.ts";

test("what no reading may delay is done piece by piece, and a late reading comes between two", async () => {
  const said: string[] = [];
  const pieces = Array.from({ length: 10 }, (_, piece) =>
    withoutReadings(async () => {
      said.push(`${piece} begins`);
      await sleep(300);
      said.push(`${piece} ends`);
    }),
  );
  // Ten pieces of 300 ms outlast `OVERDUE_MS` (1000), so the reading falls due within the fourth
  // and enters once that one ends, about index 8.
  await turn();
  said.push("reading");
  await Promise.all(pieces);

  const at = said.indexOf("reading");
  expect(at).toBeGreaterThan(2);
  expect(at).toBeLessThan(said.length - 1);
  said.splice(at, 1);
  const inOrder = pieces.flatMap((_, piece) => [`${piece} begins`, `${piece} ends`]);
  expect(said).toEqual(inOrder);
  expect(at % 2).toBe(0);
});

test("what takes long, or fails, keeps neither the next piece nor the readings waiting", async () => {
  // This one never settles, so the `HOLD_MS` limit frees the queue; that second passes before
  // `asked` is taken.
  withoutReadings(() => new Promise(() => {}));
  await expect(withoutReadings(() => Promise.reject(new Error("no disk")))).rejects.toThrow();
  const asked = performance.now();
  expect(await withoutReadings(async () => "next")).toBe("next");
  await turn();
  expect(performance.now() - asked).toBeLessThan(1000);
});
