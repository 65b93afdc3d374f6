import { beforeAll, expect, test, vi } from "vitest";
import { simUnplug, useScenario } from "../../../sim/control.ts";
import { until } from "../../../test/until.ts";
import type { SenderRow } from "../../core/shared/microburst.ts";
import * as capture from "../../main/capture.ts";
import { foldSources, sendersOf } from "../senders.ts";
import { lines, run, TAP } from "../testing.ts";

beforeAll(() => useScenario({}));

const row = (sender: Partial<SenderRow>): SenderRow => ({
  multi: false,
  hasIp: true,
  isIpv4: true,
  mac: "02:00:00:00:00:01",
  ip: "10.0.0.1",
  bursts: 1,
  satSum: 1000,
  satMin: 1000,
  satMax: 1000,
  bytesSum: 8000,
  bytesMin: 8000,
  bytesMax: 8000,
  clocksSum: 1000,
  maxLoadBytes: 8000,
  maxLoadClocks: 1000,
  ...sender,
});

test("the same sender of several seconds is one", () => {
  const folded = new Map<string, SenderRow>();
  const slower = { satSum: 3000, satMin: 3000, satMax: 3000, maxLoadBytes: 9000 };
  foldSources(folded, [row({}), row({ ip: "10.0.0.2" }), row({ multi: true, mac: "a" })]);
  foldSources(folded, [row({ ...slower, maxLoadClocks: 4000 }), row({ multi: true, mac: "b" })]);
  const senders = sendersOf(folded.values(), 16);
  expect(senders.map(({ sender, bursts }) => [sender, bursts])).toEqual([
    ["10.0.0.1", 2],
    ["several sources", 2],
    ["10.0.0.2", 1],
  ]);
  expect(senders[0]).toMatchObject({
    ...{ flatMinUs: 6.4, flatAvgUs: 12.8, flatMaxUs: 19.2 },
    ...{ bytesAvg: 8000, loadPercent: 50, maxLoadPercent: 50 },
  });
});

test("a detector that is off finishes no second", async () => {
  expect(await run("microburst sources")).toEqual({
    code: 1,
    output: `${TAP}: Failed: the microburst detector finishes no new second - is it enabled?\n`,
  });
  expect((await run("microburst sources --back 1")).output).toBe(
    `${TAP}: Failed: the microburst detector has not finished that second - is it enabled?\n`,
  );
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  await run("microburst summary --port B");
  const [, command] = String(complaints.mock.lastCall).split(" - switch it on: ");
  await run(String(command));
  await run("microburst summary --port B");
  expect(complaints).toHaveBeenCalledOnce();
});

test("a second with its senders and events", async () => {
  await run("microburst enable");
  await until(() => (capture.microburstSources(0, 0)?.entries.length ?? 0) === 2);
  await until(() => (capture.microburstSummary(0, 0)?.bursts ?? 0) === 2);
  expect((await lines("microburst summary"))[0]).toMatch(
    /^Port A, second #\d+: 2 bursts, link saturated 0\.07 % of the second \(738\.2 us\), 922800 bytes \/ 600 packets in bursts, deepest backlog 553680 bytes, longest burst 492\.2 us, link load 0\.11 %$/,
  );
  expect((await lines("microburst sources --interval 2")).slice(0, 3)).toEqual([
    "Port A senders of the bursts, 2 second(s):",
    "sender                                     bursts  flat min  flat avg  flat max  bytes avg   load    max",
    "10.0.0.5                                        2   492.2us   492.2us   492.2us     615200 100.0% 100.0%",
  ]);
  const [, event, sender] = await lines("microburst events --last 1");
  expect(event).toMatch(/^\tevent #\d+, \d+ ms ago: \d+ bytes, \d+ packets in [\d.]+ us, /);
  expect(sender).toMatch(/^\t\t02:.{14} 10\.0\.0\.\d {32}.{10} bytes .{8} packets$/);
});

test("at 1 Gb/s windows and durations are eight times longer", async () => {
  const durations = async () => (await lines("microburst summary")).at(-1);
  const window = async () => (await lines("microburst status")).at(-1);
  expect(await durations()).toMatch(/: <13us \d+ .* <1\.7ms \d+ .* >=13\.4ms \d+$/);
  expect(await window()).toMatch(/^\t\t {3}838\.9 us: /);
  capture.microburstSetRate(0, 0, true);
  expect(await durations()).toMatch(/: <105us \d+ .* <13\.4ms \d+ .* >=107ms \d+$/);
  expect(await window()).toMatch(/^\t\t {2}6710\.9 us: /);
});

test("a unit that goes away ends the wait for its seconds", async () => {
  const waiting = run("microburst sources --interval 60");
  setTimeout(() => simUnplug("tap"), 100);
  expect(await waiting).toEqual({
    code: 1,
    output: `${TAP}: Failed: the device went away\n`,
  });
});
