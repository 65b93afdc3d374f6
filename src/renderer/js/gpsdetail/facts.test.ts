/*
 * Checks the texts that factsOf makes of a receiver's view and of the board's timing. Each case
 * lays a few fields over a view in which nothing has been told, turns the resulting pairs into an
 * object and compares by label. The values are picked to reach the fallbacks: letters and numbers
 * without a word, nulls, and an accuracy at its limit.
 */
import { expect, it } from "vitest";
import type { GpsView } from "../../../core/shared/gps.ts";
import type { TimingStatus } from "../../../core/shared/reading.ts";
import { factsOf } from "./facts.ts";

const silent: GpsView = {
  ...{ supported: true, receiver: null, fix: null, dop: null, time: null, pps: null },
  ...{ survey: null, lines: 0, bad: 0, satellites: [], summary: {}, raw: [] },
};
/**
 * "A" has a word and "X" has none, so the mode reads "autonomous / X". The null altitude drops out
 * of the position.
 */
const fix = { utc: "083015.00", lat: -48.1173, lon: 11.5, mode: "AX", used: 5, hdop: 1, alt: null };
/**
 * 9999 is the first accuracy that is not shown, and mode 7 has no word, which leaves "off (7)".
 */
const pps = { on: false, mode: 7, accuracyNs: 9999, sawtoothNs: 0 };
const survey = {
  ...{ posMode: 3, sigmaM: 0.8, sigmaThresholdM: 2, seconds: 1790, thresholdSeconds: 3600 },
  ...{ traim: 0, traimStatus: 1, removed: 0 },
};

/**
 * BeiDou is asked for by name, since the lines follow this list and not the summary.
 */
const facts = (told: Partial<GpsView>) =>
  Object.fromEntries(factsOf({ ...silent, ...told }, ["GPS", "BeiDou"], null));

it("tells what a receiver has said, and that it has not said the rest", () => {
  expect(facts({})).toEqual({
    Fix: "0 satellites, no fix",
    Position: "—",
    "Dilution (P / H / V)": "—",
    GPS: "none in view",
    BeiDou: "none in view",
    "Receiver PPS": "—",
    "Position mode": "—",
    "Board PPS / sync": "—",
    UTC: "—",
  });
  expect(
    facts({
      ...{ fix, pps, survey },
      dop: { pdop: 1.64, hdop: null, vdop: 1.3, fix: 3 },
      summary: { BeiDou: { inView: 2, tracked: 0, used: 0, meanSnr: null } },
      time: { utc: "083015.00", day: "17", month: "03", year: "2025" },
    }),
  ).toMatchObject({
    Fix: "5 satellites, autonomous / X",
    Position: "-48.11730°, 11.50000°",
    "Dilution (P / H / V)": "1.6 / — / 1.3",
    BeiDou: "0 used, 0 heard, 2 in view",
    "Receiver PPS": "off (7)",
    "Position mode": "position hold",
    UTC: "2025-03-17 08:30:15",
  });
  // 1790 s are 29.8 minutes, rounded to 30. Position hold, above, shows no such progress.
  const surveying = facts({ survey: { ...survey, posMode: 1 } });
  expect(surveying["Position mode"]).toBe("self survey - σ 0.8 m, 30 / 60 min");
});

it("tells how far the timestamps are off only where a PPS comes in", () => {
  const board = { boardState: 0, gpsPps: 1, externalPps: 0, timestampSync: 1, deviation: 0 };
  const told = (more: Partial<TimingStatus>) =>
    Object.fromEntries(factsOf(silent, [], { ...board, ...more } as TimingStatus));
  expect(told({})["Board PPS / sync"]).toBe("PPS seen, locked, deviation 0 ns");
  // The deviation is still 0 here, a finite number, yet it must not be shown without a reference.
  const without = told({ gpsPps: 0, timestampSync: 0 });
  expect(without["Board PPS / sync"]).toBe("no PPS, not locked");
});
