import { beforeEach, expect, it, vi } from "vitest";
import { jitterOrigin, recommend } from "./advice.ts";
import { bitPs } from "./amounts.ts";
import { Q12 } from "./jitterfit.ts";
import type { EyeAnalysis, JitterFit, PortFindings } from "./records.ts";
import { clearBaseline, comparison, loadBaseline, saveBaseline } from "./reference.ts";

/**
 * Calls for no step by itself: 0.53 is 1.06 of an excellent 10G opening, the centre has no errors
 * and the eye is symmetrical.
 */
const EYE: EyeAnalysis = {
  ...{ hOpen: 0.53, vOpen: 0.52, ber: 0, floor: 1.9e-7, centreErr: 0, verdict: "Excellent" },
  ...{ cmpBits: 1e9, oneGig: false, eq: "ref", hMid: 0, vAsym: 0, at: Date.UTC(2026, 0, 5, 12) },
};
/**
 * At 1e-12 the random part is 2 × Q12 × 0.5, about 7 ps, so 20 of 27 ps or 74 % is deterministic.
 */
const FIT: JitterFit = {
  ...{ rj: 0.5, dj: 20, tj: 27, pe: 72, stepPs: 1.5, rjFloor: 1.3, floor: 1.9e-10 },
  ...{ rjBound: true, djBound: false },
};
/** A deep scan that found this jitter. */
const scanned = (fit: JitterFit, { oneGig } = EYE): Pick<PortFindings, "jitFit" | "bathtub"> => {
  // The line that such a fit implies, open = a + b × Q: deterministic jitter lowers its start,
  // random jitter sets its slope. The bit length must be that of the eye under test, or the
  // picoseconds read back differ.
  const [a, b] = [1 - fit.dj / bitPs(oneGig), (-2 * fit.rj) / bitPs(oneGig)];
  return { jitFit: fit, bathtub: { P: [], a, b, Q12, open12: a + b * Q12 } };
};
const scannedPort = (more: Partial<EyeAnalysis> = {}) => {
  const last = { ...EYE, ...more };
  return { link: "unit.0", last, oneGig: last.oneGig };
};
const stored = (more?: Partial<EyeAnalysis>) => loadBaseline(scannedPort(more));
const QUIET = { jitFit: null, rxNow: null, pcsErr: 0 };

/**
 * Steps are told apart by their first 22 characters. The reference is looked up at each call, so a
 * saveBaseline earlier in the same test takes effect.
 */
const acts = (
  m: Partial<EyeAnalysis>,
  facts: Partial<Parameters<typeof recommend>[1]> = {},
  base = stored(),
) => recommend({ ...EYE, ...m }, { ...QUIET, ...facts }, base).map(({ act }) => act.slice(0, 22));

let kept: Map<string, string>;
beforeEach(() => {
  kept = new Map();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  });
});

it("names the three most urgent steps, the link's own errors first", () => {
  const broken = { centreErr: 9, ber: 1e-4, hOpen: 0, vOpen: 0, verdict: "Critical" } as const;
  // A closed eye yields no advice on level, timing or centring, which leaves exactly these three,
  // in order of urgency.
  expect(acts(broken, { pcsErr: 4, rxNow: -15 })).toEqual([
    "Stabilise the link fir",
    "Swap in a known-good s",
    "Clean the fibre ends; ",
  ]);
  // Both limits are strict: -14 dBm still counts as running short, and -10 dBm calls for nothing.
  expect(acts({}, { rxNow: -14 })).toEqual(["Clean both fibre ferru"]);
  expect(acts({}, { rxNow: -10 })).toEqual([]);
  expect(acts({ vOpen: 0.1, hMid: -0.1, vAsym: 0.4 })).toEqual([
    "Check the far transmit",
    "Look at the transmitte",
    "Check the transmitter ",
  ]);
});

it("never leaves a thin link without a step, and follows the jitter's origin", () => {
  const thin = { hOpen: 0.28, vOpen: 0.18, verdict: "Marginal" } as const;
  // The width is 0.28 / 0.5 = 0.56 of an excellent one and the height 0.18 / 0.6 = 0.3, so timing
  // is not the thinner margin and no check applies. The step comes from the fallback for a
  // marginal verdict.
  expect(acts(thin)).toEqual(["Run the Jitter analysi"]);
  const noisy = { ...FIT, dj: 19, rj: 5.1 };
  expect(acts(thin, { jitFit: noisy })).toEqual(["Hunt noise, not the ca"]);
  expect(jitterOrigin(EYE, { ...scanned(noisy), rxNow: null })).toMatch(
    /^Jitter is mostly random: 72/,
  );
  // With 0.5 / 0.6 = 0.83 for the height, timing is the thinner margin and the jitter step is
  // found directly.
  expect(acts({ ...thin, vOpen: 0.5 }, { jitFit: FIT })).toEqual(["Shorten the run or mov"]);

  // one that has two origins is not told that either dominates
  const both = { ...FIT, dj: 43, rj: 3.2 };
  // 43 ps against about 45 ps of random jitter is a share of 49 %, between the two limits.
  expect(jitterOrigin(EYE, { ...scanned(both), rxNow: null })).toContain("Neither dominates");
  const [step] = recommend({ ...EYE, ...thin }, { ...QUIET, jitFit: both }, null);
  expect(step?.why).toMatch(/28 % UI\) - channel and noise need different cures/);
});

it("tells where the jitter comes from", () => {
  const origin = (fit: Partial<JitterFit>, more: Partial<EyeAnalysis> = {}) => {
    // The same eye goes into the plot and the call, so both reckon with one bit length.
    const m = { ...EYE, ...more };
    return jitterOrigin(m, { ...scanned({ ...FIT, ...fit }, m), rxNow: -12 });
  };
  expect(origin({})).toMatch(/mostly deterministic: 20 ps of the 27 ps total, 74 %.*is 28 % of a/);
  expect(origin({ dj: 2, rj: 2 })).toMatch(
    /mostly random: 28 ps.*the receive power is already low/,
  );
  // 20 ps against 19.7 ps splits evenly, and at 1 Gb/s the sentence on the 10GBASE-R allowance is
  // left out.
  expect(origin({ rj: 1.4 }, { hMid: 0.1, oneGig: true })).toMatch(/^Jitter splits.*sits 10 % of/);
  expect(origin({ djBound: true, stepPs: 12.5 })).toMatch(
    /^At this rate one phase step .* 12.5 ps/,
  );
  expect(jitterOrigin(EYE, { jitFit: null, bathtub: null, rxNow: null })).toBe("");
});

it("compares a scan with the link's reference", () => {
  const line = (m: Partial<EyeAnalysis>, fit: JitterFit | null = null) =>
    comparison({ ...EYE, ...m }, fit, stored());
  expect(line({})).toMatch(/^no reference stored/);

  saveBaseline("unit.0", { ...EYE, ber: 3.2e-8 }, FIT);
  // A loss of 9 points is told but not called degrading; the pattern ends right after the error
  // rates. The next line shows that 10 points are.
  expect(line({ hOpen: 0.436 })).toMatch(/: H -9 pts, V \+0 pts · BER 3.2e-8 → 0.0e\+0$/);
  expect(line({ hOpen: 0.43, vOpen: 0.4 })).toMatch(/H -10 pts, V -12 pts — degrading on both/);
  expect(line({}, { ...FIT, dj: 23, rj: 0.4 })).toMatch(/DJ \+3 ps, RJ -0.1 ps, eye@1e-12 \+0 pts/);
  expect(acts({ vOpen: 0.4 })).toEqual(["Check the far transmit", "Plan maintenance: this"]);

  saveBaseline("unit.0", { ...EYE, vOpen: 0.5 }, null);
  // The fall is exactly 12.5 points. Math.round(-12.5) is -12 but Math.round(12.5) is 13, so the
  // two texts agree only if the sign is changed after rounding.
  const half = { ...EYE, vOpen: 0.375 };
  expect(line(half)).toContain("V -12 pts");
  expect(recommend(half, QUIET, stored())[0]?.why).toContain("down 12 points");

  clearBaseline(scannedPort());
  expect(stored()).toBeNull();
});

it("keeps a reference for each speed, and compares no scan with the other's", () => {
  // earlier versions kept one record for both speeds
  kept.set("linkscope.base.unit.0", JSON.stringify(EYE));
  // The old record was taken at 10G with the equaliser mode "ref", so neither another speed nor
  // another mode may use it.
  expect([stored({ oneGig: true }), stored({ eq: "adapted" })]).toEqual([null, null]);
  saveBaseline("unit.0", { ...EYE, oneGig: true, hOpen: 0.8 }, null);
  saveBaseline("unit.0", { ...EYE, oneGig: true, hOpen: 0.7 }, null);
  const openings = () => [stored()?.hOpen, stored({ oneGig: true })?.hOpen];
  // Saving at 1 Gb/s leaves the old 10G record alone, and the second save replaces the first.
  expect(openings()).toEqual([0.53, 0.7]);

  // before its first scan, a port goes by the speed that it runs at
  const found = [false, true, null].map((oneGig) =>
    loadBaseline({ link: "unit.0", last: null, oneGig }),
  );
  expect(found.map((base) => base?.hOpen)).toEqual([0.53, 0.7, undefined]);
  clearBaseline({ link: "unit.0", last: null, oneGig: true });
  expect(openings()).toEqual([0.53, undefined]);
  clearBaseline(scannedPort());
  // Clearing the 10G reference also removes the record under the old key; otherwise it would come
  // back at the next load.
  expect([...kept]).toEqual([]);

  // the first ones did not keep their speed
  kept.set("linkscope.base.unit.0", '{"hOpen":0.5,"vOpen":0.4,"eq":"ref"}');
  expect(stored({ oneGig: true })).not.toBeNull();
});

it("takes no reference that it cannot read, or of no equaliser mode", () => {
  // Broken JSON, JSON that is no object, a record without a mode and one without openings all
  // count as no reference, and none of them may throw.
  for (const text of ["{", "null", "7", '{"hOpen":0.5,"vOpen":0.4}', '{"eq":"adapted"}']) {
    kept.set("linkscope.base.unit.0", text);
    expect(stored()).toBeNull();
  }
});
