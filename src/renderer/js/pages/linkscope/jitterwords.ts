/** What a deep scan found, in words. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { bitPs, errorRate } from "./amounts.ts";
import { berOfQ, type Jitter, jitterOf, type Line, Q12, resolutionOf } from "./jitterfit.ts";
import type { BathtubPlot, JitterFit } from "./records.ts";

/** The result in a sentence or two. */
export function jitterLines({ floor, tj, pe, vMargin, rjBound, djBound }: JitterFit): string[] {
  // The share lost is what the rounded opening leaves of 100, so an opening of 43 % reads as 57 %
  // of a bit.
  const parts = [
    t("Measured down to {f}", { f: errorRate(floor) }),
    t("{tj} ps of jitter at 1e-12, {pc} % of a bit", { tj, pc: Math.max(0, 100 - pe) }),
  ];
  // Compared with undefined because a margin of 0 must be told; it is missing only when the
  // voltage was not fitted.
  if (vMargin !== undefined) parts.push(t("{m} % of the voltage left", { m: vMargin }));
  const lines = [parts.join(" · ")];
  if (rjBound || djBound) {
    lines.push(
      t("The jitter figures are at this link's resolution limit - read them as upper bounds."),
    );
  }
  return lines;
}

/** A figure, and what it is worth. */
export interface Figure {
  readonly text: string;
  readonly precision: string;
}

export interface JitterFigures {
  readonly ber: Figure;
  readonly dj: Figure;
  readonly rj: Figure;
}

/**
 * Errors begin where the opening is used up; below what Ethernet asks no figure is given. An eye that is
 * open in time alone does not keep that limit.
 */
export function berText({ a, b }: BathtubPlot, fit?: JitterFit | null): string {
  // The opening a + b q reaches zero at q = a / -b: with a = 0.794 and b = -0.124 that is Q 6.4,
  // or about 7e-11. A flat line never closes, and infinity keeps it out of the division.
  const closed = b < 0 ? a / -b : Number.POSITIVE_INFINITY;
  if (closed <= Q12) return `~${errorRate(berOfQ(closed))}`;
  return fit?.vMargin === 0 ? "> 1e-12" : t("< 1e-12 (802.3 limit)");
}

/**
 * The sweep's floor is tested first, since no figure below it can be told apart. With a floor of
 * 1.3, a value of 1.4 gives "< 2 ps rms" and 1.6 is written out.
 */
function rjText(rj: number, floor: number): string {
  if (rj < floor) return `< ${fixed(floor, 1)} ps rms`;
  return rj < 1.5 ? "< 2 ps rms" : `${fixed(rj, 1)} ps rms`;
}

/**
 * Jitter is worked out again from the line, because the fit holds rounded values. Comparing those
 * with the limits could contradict the bounds that the fit has flagged.
 */
export function jitterFigures(plot: BathtubPlot, fit: JitterFit, oneGig: boolean): JitterFigures {
  const { dj, rj } = jitterOf(plot, oneGig);
  const { stepPs, rjFloor } = resolutionOf(plot, oneGig);
  const step = `${fixed(stepPs, 1)} ps`;
  return {
    ber: { text: berText(plot, fit), precision: t("measured to {f}", { f: errorRate(fit.floor) }) },
    dj: { text: dj < stepPs ? `< ${step}` : `${Math.round(dj)} ps`, precision: `± ${step}` },
    rj: { text: rjText(rj, rjFloor), precision: `± ${fixed(rjFloor, 1)} ps rms` },
  };
}

/**
 * With edges fitted, each gets its own figure and standard error; whole openings allow just one
 * for both.
 */
function rjDetail({ plot, flanks }: Jitter, oneGig: boolean): string {
  if (!flanks) {
    const { rj } = jitterOf(plot, oneGig);
    return rj < 1.5 ? t("RJ <2 ps rms") : t("RJ ~{x} ps rms", { x: fixed(rj, 1) });
  }
  // Slopes and their errors are shares of a bit, so the same factor turns either into picoseconds.
  const ps = (share: number) => fixed(share * bitPs(oneGig), 1);
  const edge = (sigma: number, { sB }: Line) => `${ps(sigma)}±${ps(sB)}`;
  const [l, r] = flanks.sigmas;
  return t("RJ L/R ~{l}/{r} ps rms", { l: edge(l, flanks.left), r: edge(r, flanks.right) });
}

/** How the figures came about. */
export function jitterDetail(jitter: Jitter, oneGig: boolean): string {
  const { fit, plot, flanks } = jitter;
  const time = t("Time: {rj} · DJ ~{dj} ps · TJ@1e-12 ~{tj} ps → eye {pe} % UI", {
    rj: rjDetail(jitter, oneGig),
    dj: fit.dj,
    tj: fit.tj,
    pe: fit.pe,
  });
  // Quality of fit is told only where edges were fitted, and the worse of the two stands for both.
  const worth =
    flanks &&
    t("measured to {f} · fit R² {r}", {
      f: errorRate(fit.floor),
      r: fixed(Math.min(flanks.left.r2, flanks.right.r2), 3),
    });
  const lines = [worth ? `${time} · ${worth}` : time];
  // The fit sets both sigmas together with the margin, so the zeros merely satisfy the types.
  if (fit.vMargin !== undefined) {
    lines.push(
      t("Amplitude: σV T/B ~{t}/{b} % → V margin @1e-12 ~{m} %", {
        t: fixed(fit.sigT ?? 0, 1),
        b: fixed(fit.sigB ?? 0, 1),
        m: fit.vMargin,
      }),
    );
  }
  // Either bound brings the explanation. The limits are recomputed since the fit does not keep the
  // Q span: 1.5 ps over 1.19 gives 1.3 ps rms.
  if (fit.rjBound || fit.djBound) {
    const { stepPs, qSpan, rjFloor } = resolutionOf(plot, oneGig);
    lines.push(
      t(
        "One phase step is {st} ps at this rate and the fit spans {qs} in Q, so anything under {fl} ps rms is the quantiser, not the link: the values above it are bounds.",
        { st: fixed(stepPs, 1), qs: fixed(qSpan, 2), fl: fixed(rjFloor, 1) },
      ),
    );
  }
  return lines.join("\n");
}
