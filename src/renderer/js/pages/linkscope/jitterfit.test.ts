/*
 * Checks the jitter fit against made-up eyes whose jitter is known beforehand. Looks are computed
 * from a chosen deterministic and random part, go through the fit, and must give the same parts
 * back. The wording built on the fit is checked with them, so a change to a rounding or a
 * threshold there shows up here too. Nothing is shared between tests but the constant list of
 * error rates.
 */
import { expect, it } from "vitest";
import { jitterOrigin } from "./advice.ts";
import { berOfQ, fitJitter, Q12, qOfBer, wfit } from "./jitterfit.ts";
import { jitterFigures, jitterLines } from "./jitterwords.ts";
import type { DeepPoint, EyeAnalysis } from "./records.ts";

/**
 * Each floor is a quarter of the one before, from about 1.9e-7 down to 1.9e-10. That is Q from
 * about 5.08 to 6.26, a span of 1.19 on which the resolution limits below depend.
 */
const FLOORS = [0, 2, 4, 6, 8, 10].map((ps) => 1 / (65535 * 40 * 2 ** (1 + ps)));

/** Looks at an eye with this jitter, in picoseconds at 10 Gb/s. */
function looks(dj: number, rj: number, byFlank: boolean, floors = FLOORS): DeepPoint[] {
  return floors.map((floor) => {
    // The fit's own model run forwards: with 20 ps and 2 ps rms at Q 5.08, 40.3 of 96.97 ps are
    // lost and 0.58 of the bit stays open.
    const open = 1 - (dj + 2 * qOfBer(floor) * rj) / 96.97;
    // Both edges move in by half the loss and carry equal errors, so each has the slope of `rj`
    // alone.
    const flanks = { left: -open / 2, right: open / 2, sl: 0.01, sr: 0.01 };
    return { ax: "h", floor, open, cmp: 0, ...(byFlank ? flanks : {}) };
  });
}

// The search runs between Q 2 and 10, so rates beyond either end come back as that end: 0.4 gives
// 2 and 1e-30 gives 10.
it("knows the Q of an error rate", () => {
  expect(Q12).toBeCloseTo(7.0354, 4);
  expect(qOfBer(0.4)).toBeCloseTo(2);
  expect(qOfBer(1e-30)).toBeCloseTo(10);
  expect(qOfBer(berOfQ(6.2))).toBeCloseTo(6.2);
});

// The fourth point lies far off the line but weighs next to nothing, so the fit must ignore it.
it("draws a line through weighted points", () => {
  const on = [1, 2, 3].map((q) => ({ q, y: 5 - 2 * q, w: q }));
  const { A, B, r2 } = wfit([...on, { q: 9, y: 40, w: 1e-12 }]);
  expect([A, B]).toEqual([expect.closeTo(5), expect.closeTo(-2)]);
  expect(r2).toBeCloseTo(1);
});

// Both ways must agree: 20 + 2 × 7.035 × 2.5 is 55.2 ps, which leaves 43 % of the bit. The 65
// columns make 64 steps, hence a band of 100 / 64.
it.each([true, false])("finds the jitter that closes an eye (by its flanks: %s)", (byFlank) => {
  const jitter = fitJitter(looks(20, 2.5, byFlank), false, 65);
  expect(jitter?.fit).toMatchObject({ dj: 20, rj: 2.5, tj: 55, pe: 43, stepPs: 1.5 });
  expect(jitter?.marks).toMatchObject({ band: 1.5625, floorTxt: "1.9e-10" });
});

// Total and share are rounded separately, so the loop tries fifteen values of random jitter to
// cross different roundings.
it("is told in the same figures by the result and by the paragraph on its origin", () => {
  const eye = { oneGig: false, hOpen: 0 } as EyeAnalysis;
  for (let rj = 2; rj < 3; rj += 0.07) {
    const jitter = fitJitter(looks(18.4, rj, true), false, 65);
    if (!jitter) throw new Error("no fit");
    const found = { jitFit: jitter.fit, bathtub: jitter.plot, rxNow: null };
    const [, ps, share] = /(\d+) ps of jitter at 1e-12, (\d+) %/.exec(
      String(jitterLines(jitter.fit)),
    ) as RegExpExecArray;
    expect(jitterOrigin(eye, found)).toContain(`Total ${ps} ps is ${share} % of a bit`);
  }
});

it("gives bounds for what the sweep cannot resolve", () => {
  const shown = (dj: number, rj: number) => {
    const jitter = fitJitter(looks(dj, rj, true), false, 65);
    if (!jitter) throw new Error("no fit");
    const { ber, dj: djText, rj: rjText } = jitterFigures(jitter.plot, jitter.fit, false);
    return [djText.text, rjText.text, ber.text];
  };
  // The phase step is 1.5 ps, and over a Q span of 1.19 it resolves 1.3 ps rms. So 1.4 is resolved
  // but still worded as below 2, while 1.2 falls under the floor. At 6 ps rms the eye closes at Q
  // 6.41, short of Q12.
  expect(shown(20, 1.6)).toEqual(["20 ps", "1.6 ps rms", "< 1e-12 (802.3 limit)"]);
  expect(shown(20, 1.4)[1]).toBe("< 2 ps rms");
  expect(shown(1, 1.2).slice(0, 2)).toEqual(["< 1.5 ps", "< 1.3 ps rms"]);
  expect(shown(0, -3)[1]).toBe("< 1.3 ps rms"); // an opening that grows with Q
  expect(shown(20, 6)[2]).toBe("~7.1e-11");
});

// A closed look is dropped, which leaves two; equal floors have no spread in Q to draw a slope
// through.
it("needs three clean looks of different depth", () => {
  const [first, second, third] = looks(20, 2, true) as [DeepPoint, DeepPoint, DeepPoint];
  expect(fitJitter([first, second, third], false, 65)).not.toBeNull();
  expect(fitJitter([first, second, { ...third, open: 0 }], false, 65)).toBeNull();
  expect(fitJitter(looks(20, 2, true, [1e-9, 1e-9, 1e-9, 1e-9]), false, 65)).toBeNull();
});

// Two columns are too few for a voltage fit, but the fit in time must survive without one.
it("reads the voltage margin off the columns", () => {
  const columns = looks(20, 2, true).map((look) => ({ ...look, ax: "v" as const }));
  const fit = fitJitter([...looks(20, 2, true), ...columns], false, 65)?.fit;
  expect(fit).toMatchObject({ vMargin: fit?.pe, sigT: 2.1, sigB: 2.1 });
  expect(fitJitter([...looks(20, 2, true), ...columns.slice(4)], false, 65)?.fit.vMargin).toBe(
    undefined,
  );
});

it("tells no error rate below the limit where no voltage is left", () => {
  const ber = (inVoltage: readonly DeepPoint[]) => {
    const columns = inVoltage.map((look) => ({ ...look, ax: "v" as const }));
    const jitter = fitJitter([...looks(20, 1.6, true), ...columns], false, 65);
    return jitter && jitterFigures(jitter.plot, jitter.fit, false).ber.text;
  };
  // In time the eye stays open far past Q12 in both cases. At 6 the voltage would lose 104 of 97
  // parts by then, so its margin is held at 0.
  expect(ber(looks(20, 2, true))).toBe("< 1e-12 (802.3 limit)");
  expect(ber(looks(20, 6, true))).toBe("> 1e-12");
});
