/*
 * Feeds a Traffic successive readings with running counters and checks the load and counts it
 * takes from each pair, or the null it gives where a pair allows no rate. Loads are percentages of
 * the port's speed, and the frame numbers are chosen so that the expected values come out round.
 * The last test covers countsSince, which needs no Traffic.
 */
import { expect, it } from "vitest";
import type { Reading } from "../../core/shared/reading.ts";
import { countsSince, Traffic } from "./traffic.ts";

/** Port A's five counters: valid, damaged, bytes, below 64, above 1518. */
const bank = (...portA: number[]) => [0, 0, 0, 0, 0, ...portA, 0, 0, 0, 0, 0, 0];

const reading = (second: number, counters: number[] | null, more: Partial<Reading> = {}) =>
  ({ id: 0, at: second * 1000, counters, speedMode: [false, false], ...more }) as Reading;

/**
 * Only port A's detector can be on; wireBytes is a running count, as the counters are.
 */
const detector = (second: number, wireBytes: number, enabled = true) =>
  ({
    microburstAt: second * 1000,
    microburst: [{ enabled, wireBytes }, { enabled: false }],
  }) as Partial<Reading>;

it("rates a port against its own speed, over the time between the counts", () => {
  const traffic = new Traffic();
  // The stamps are nanoseconds and lie 1 s apart, while the readings arrive 1.4 s apart; the rate
  // must use the stamps.
  const at = (second: number): Partial<Reading> => ({
    countersStamp: second * 1e9,
    speedMode: [true, false],
  });
  expect(traffic.take(reading(1, bank(0, 0, 0, 0, 0), at(5)))).toBeNull();
  // A frame of 1518 bytes takes 1538 on the wire with preamble and gap: 81,274 × 1538 × 8 is just
  // under 1e9 bits, a full gigabit.
  const full = bank(81_274, 0, 81_274 * 1518, 0, 0);
  const [a] = traffic.take(reading(2.4, full, at(6))) ?? [];
  expect(a?.load).toBeCloseTo(100, 2);
  expect(a?.seconds).toBe(1);
});

it("shows no full link while a port becomes slower: the counts are older than its speed", () => {
  const traffic = new Traffic();
  const [tenth, slowTenth] = [81_274, 8127];
  let frames = 0;
  const loads = [
    [tenth, false],
    [tenth, false],
    [tenth, true],
    [tenth / 2, true],
    [slowTenth, true],
    [slowTenth, true],
  ].map(([more, oneGig], second) => {
    frames += Number(more);
    const counted = bank(frames, 0, frames * 1518, 0, 0);
    const told = traffic.take(reading(second, counted, { speedMode: [oneGig === true, false] }));
    return told && Math.round(told[0].load);
  });
  // The third and fourth readings already tell the slower speed but are still rated at 10 Gb/s; by
  // the new one, the third would show 100. From the fifth on, 8127 frames are 10% of a gigabit.
  expect(loads).toEqual([null, 10, 10, 5, 10, 10]);
});

it("goes on by the speed it knows while the unit does not tell it", () => {
  const traffic = new Traffic();
  // A reading without counters still teaches the speed.
  traffic.take(reading(0, null, { speedMode: [true, false] }));
  traffic.take(reading(1, bank(0, 0, 0, 0, 0), { speedMode: null }));
  const full = bank(81_274, 0, 81_274 * 1518, 0, 0);
  expect(traffic.take(reading(2, full, { speedMode: null }))?.[0].load).toBeCloseTo(100, 2);

  const copper = (speed: number) =>
    ({
      speedMode: null,
      rj45: [
        { speed, duplex: 0 },
        { speed, duplex: 0 },
      ],
    }) as Partial<Reading>;
  const [gigabit, down] = [2, 5];
  traffic.take(reading(3, bank(0, 0, 0, 0, 0), copper(gigabit)));
  const half = bank(40_637, 0, 40_637 * 1518, 0, 0); // then the cable was pulled
  // The port is already down, yet its frames were counted at gigabit speed, and half of that is
  // 50%.
  expect(traffic.take(reading(4, half, copper(down)))?.[0].load).toBeCloseTo(50, 2);
});

it("believes the detector while it has news", () => {
  const load = (from: Partial<Reading>, to: Partial<Reading>, seconds = 1) => {
    const traffic = new Traffic();
    traffic.take(reading(0, bank(0, 0, 0, 0, 0), from));
    // Each second holds 1e6 frames and 605e6 bytes; with 20 more bytes a frame that is 5e9 bits,
    // so 50 below means that the counters were used, not the detector.
    const counted = bank(1e6 * seconds, 0, 605e6 * seconds, 0, 0);
    return traffic.take(reading(seconds, counted, to))?.[0].load;
  };
  // The detector's count wraps at 2^32: 1e8 bytes before it and 2.125e8 after make 3.125e8, or 2.5
  // Gb/s.
  expect(load(detector(0, 2 ** 32 - 1e8), detector(1, 2.125e8 - 0))).toBeCloseTo(25);
  expect(load(detector(0, 0, false), detector(1, 1e8, false))).toBeCloseTo(50);
  expect(load(detector(0, 0), detector(0, 0)), "no new second").toBeCloseTo(50);
  expect(load({}, detector(1, 1e8)), "it was just switched on").toBeCloseTo(50);
  // At 10 Gb/s the count wraps in about 3.4 s, so a difference over 9 s is ambiguous.
  expect(load(detector(0, 0), detector(9, 1e8), 9), "the count went round").toBeCloseTo(50);

  const told = (a: number, b: number) => {
    const summaries = [Array(a).fill({}), Array(b).fill({})] as Reading["summaries"];
    return { ...detector(1, 0), summaries };
  };
  expect(load(detector(0, 0), told(0, 1)), "only the other port told a second").toBeCloseTo(50);
  // Here wireBytes stands still, and a summary for port A is what makes that a true zero.
  expect(load(detector(0, 0), told(1, 1)), "it told an idle one").toBe(0);
});

it("takes no rate from counts that do not follow each other", () => {
  const traffic = new Traffic();
  traffic.take(reading(0, bank(10, 0, 640, 0, 0)));
  expect(traffic.take(reading(0, bank(10, 0, 640, 0, 0))), "the same again").toBeNull();
  expect(traffic.take(reading(1, null))).toBeNull();
  // The reading without counters does not break the chain: 30 is compared with the 10 from before
  // it.
  expect(traffic.take(reading(2, bank(30, 0, 1920, 0, 0)))?.[0].counts.valid).toBe(20);
  expect(traffic.take(reading(33, bank(40, 0, 2560, 0, 0)))).toBeNull();
  const [restarted] = traffic.take(reading(34, bank(5, 0, 320, 0, 0))) ?? [];
  expect(restarted?.counts).toMatchObject({ valid: 0, bytes: 0, mid: 0 });
  // After a restart the lower counts become the new base, though the step itself counts as zero.
  expect(traffic.bank?.[5]).toBe(5);
  // The reading before had no stamp, so there is no common clock to measure by.
  const stamped = reading(35, bank(15, 0, 960, 0, 0), { countersStamp: 35.4e9 });
  expect(traffic.take(stamped), "of two clocks").toBeNull();
  traffic.take(reading(36, bank(20, 0, 1280, 0, 0), { countersAt: 36_000 }));
  // By countersAt one second passed, but the readings are 28,800 s apart.
  const awake = reading(28_836, bank(1e9, 0, 64e9, 0, 0), { countersAt: 37_000 });
  expect(traffic.take(awake), "the computer slept").toBeNull();
});

it("counts since a Clear, and never below nothing", () => {
  const cleared = bank(100, 1, 9000, 20, 30);
  const counts = countsSince(bank(150, 3, 9900, 25, 40), 0, cleared);
  // mid is what remains of the valid frames: 50 − 5 − 10 = 35.
  expect(counts).toEqual({ valid: 50, invalid: 2, bytes: 900, lt64: 5, mid: 35, gt1518: 10 });
  expect(countsSince(bank(7, 0, 448, 0, 0), 0, cleared).valid).toBe(0);
});
