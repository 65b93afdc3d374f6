/*
 * Checks the microburst figures that capture reads from a simulated unit: a second's totals with
 * its senders and events, the same traffic at another speed, and figures laid down by simSet. The
 * tests poll until a summary with the awaited figures appears. The later ones do not switch the
 * detector on themselves but go on with port 0 as the first left it.
 */
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

test("the laboratory's two bursts read to the digit, and their senders are named", async () => {
  const tap = handleOf("tap");
  expect(capture.microburstSummary(tap, 0)).toMatchObject({ sequence: 0, ifgMin: null });
  expect(capture.microburstEnable(tap, 0, true)).toBe(true);
  await until(() => (capture.microburstSummary(tap, 0)?.sequence ?? 0) >= 2);
  // The figures fit 8 bytes a clock: 922,800 / 8 = 115,350 clocks. The longest burst, 76,900
  // clocks, holds 615,200 bytes, and the deepest backlog is nine tenths of that.
  expect(capture.microburstSummary(tap, 0)).toMatchObject({
    bursts: 2,
    packets: 600,
    bytes: 922_800,
    saturatedClocks: 115_350,
    longestClocks: 76_900,
    deepestBacklog: 553_680,
    hist: [0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0],
    ifgMin: 12,
  });
  expect(capture.microburstStatus(tap, 0)?.tierPeakBytes).toEqual([
    38_450, 307_600, 461_400, 553_680,
  ]);
  // The two entries add up to the total above: 615,200 + 307,600 = 922,800 bytes.
  expect(capture.microburstSources(tap, 0, 1)?.entries).toMatchObject([
    { multi: false, ip: "10.0.0.5", mac: "02:00:00:00:00:aa", bytesSum: 615_200 },
    { multi: true, ip: null, bytesSum: 307_600 },
  ]);
  // Two seconds of two bursts give four events, so number 4 is the newest and number 5 is not
  // there yet.
  expect(capture.microburstRing(tap)?.written).toEqual([4, 0]);
  expect(capture.microburstEvent(tap, 0, 4)).toMatchObject({
    clocks: 38_450,
    total: 4,
    senders: { length: 4 },
  });
  expect(capture.microburstEvent(tap, 0, 5)).toBeNull();
  // Only the port that was asked for is watched.
  expect(capture.microburstStatus(tap, 1)?.enabled).toBe(false);
});

test("a second is measured at the speed that it ran at", async () => {
  const tap = handleOf("tap");
  const newest = () => capture.microburstSummary(tap, 0);
  // Waits for a fresh summary before it changes the rate, so that the newest one still shows the
  // old speed right afterwards.
  const change = async (speed: "1g" | "10g") => {
    const last = newest()?.sequence;
    await until(() => newest()?.sequence !== last);
    for (const unit of ["tap", "gen"]) simSet(unit, "rate.a", speed);
  };
  await change("1g");
  expect(newest()?.longestClocks).toBe(76_900);
  // At a tenth of the speed the same burst lasts ten times as long.
  await until(() => newest()?.longestClocks === 769_000);
  await change("10g");
  expect(newest()).toMatchObject({ longestClocks: 769_000, ifgMin: 12 });
  await until(() => newest()?.longestClocks === 76_900);
});

test("figures by order take the place of what the wire brings", async () => {
  const tap = handleOf("tap");
  simSet(
    "tap",
    "second.a",
    "seq=42 bursts=4 sat=1250 tier=120000,64000,9000,1500 win=16384,130000,900000 " +
      "s=02:00:00:00:00:01,10.0.0.1,4,5000,1000,1500,400000,50000,110000,60000,110000,14000",
  );
  // The summary takes 42 and 4 from the line; packets, which it does not name, reads 0.
  await until(() => capture.microburstSummary(tap, 0)?.sequence === 42);
  expect(capture.microburstSummary(tap, 0)).toMatchObject({ bursts: 4, packets: 0 });
  expect(capture.microburstStatus(tap, 0)).toMatchObject({ saturatedClocks: 1250 });
  expect(capture.microburstSources(tap, 0)?.entries).toMatchObject([{ maxLoadClocks: 14_000 }]);
  simSet("tap", "second.a", "");
  await until(() => capture.microburstSummary(tap, 0)?.bursts === 2);
});
