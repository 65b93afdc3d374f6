/** Where a link's jitter comes from, and what to do about its margins. */

import type { Values } from "../../../../core/shared/placeholders.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { sentences } from "../../phrases.ts";
import { bitPs, errorRate, percent } from "./amounts.ts";
import { hNorm, V_COLLAPSED } from "./analysis.ts";
import { jitterOf, Q12 } from "./jitterfit.ts";
import type { Baseline, EyeAnalysis, JitterFit, PortFindings } from "./records.ts";
import { dateOf, drift } from "./reference.ts";

/** Receive power in dBm: below the first it runs short, below the second it is used up. */
const LOW_DBM = -10;
const LOST_DBM = -14;

/**
 * The offset is a share of a bit and counts to either side: 0.125 is off-centre, 0.08 is not yet.
 */
const isOffCentre = ({ hOpen, hMid }: EyeAnalysis) => hOpen > 0 && Math.abs(hMid) > 0.08;
/** What random jitter takes of a bit at one error in 1e12, in picoseconds. */
const randomAt12 = ({ rj }: Pick<JitterFit, "rj">) => 2 * Q12 * rj;

/**
 * Just the two parts that the share needs, so that it can be taken of a fit as well as of the
 * values read back from the bathtub line.
 */
type Jitter = Pick<JitterFit, "dj" | "rj">;

/** Percent of the jitter there that is deterministic. */
const deterministicShare = (jitter: Jitter) =>
  percent(jitter.dj / (jitter.dj + randomAt12(jitter)));
/** Between these two, neither kind dominates. */
const MOSTLY_DETERMINISTIC = 65;
/**
 * Both limits belong to the dominated side, and the share is a whole percentage by then: 64.6
 * becomes 65 and counts as mostly deterministic.
 */
const MOSTLY_RANDOM = 35;

/** The paragraph under the verdict; empty before a deep scan, and when there is no jitter. */
export function jitterOrigin(
  m: EyeAnalysis,
  { jitFit: fit, bathtub, rxNow }: Pick<PortFindings, "jitFit" | "bathtub" | "rxNow">,
): string {
  // The fit supplies the flags and the sweep's step, the bathtub the unrounded amounts, so both
  // are needed.
  if (!fit || !bathtub) return "";
  // With just one part under the step, the other is still a real measurement and the usual
  // paragraph follows.
  if (fit.rjBound && fit.djBound) {
    return t(
      "At this rate one phase step of the sweep is {st} ps and both DJ and RJ came out under it: the fit is reading the quantiser, not the link. A 1 Gb/s bit is 800 ps wide, so the eye has room to spare and jitter is not what limits it - trust the measured BER and the eye opening here.",
      { st: fixed(fit.stepPs, 1) },
    );
  }
  // rounded parts would add up to another total than the card's other lines tell
  const jitter = jitterOf(bathtub, m.oneGig);
  const total = jitter.dj + randomAt12(jitter);
  // Also keeps mainOrigin from dividing by zero when it takes the share.
  if (total <= 0) return "";
  const said = [mainOrigin(jitter, rxNow)];
  // The allowance is one of 10GBASE-R and says nothing about a 1 Gb/s link. For example, 27 ps of
  // 96.97 ps is 28 %.
  if (!m.oneGig) {
    said.push(
      t("Total {tj} ps is {ui} % of a bit, against the ~35 % that 10GBASE-R allows.", {
        tj: Math.round(total),
        ui: percent(total / bitPs(m.oneGig)),
      }),
    );
  }
  if (isOffCentre(m)) {
    said.push(
      t(
        "Part of that DJ is duty-cycle distortion, not the channel: the clean region sits {n} % of a bit off-centre, which points at the far transmitter.",
        { n: percent(Math.abs(m.hMid)) },
      ),
    );
  }
  return sentences(...said);
}

/**
 * Expects a total above zero. Chooses the text by the deterministic share; the picoseconds are
 * rounded one by one, so the parts shown can miss the total by one: 20.4 and 7.4 read as 20 and 7
 * of 28.
 */
function mainOrigin(jitter: Jitter, rxNow: number | null): string {
  const random = randomAt12(jitter);
  const share = deterministicShare(jitter);
  const tj = Math.round(jitter.dj + random);
  const dj = Math.round(jitter.dj);
  const rj = Math.round(random);
  const sig = fixed(jitter.rj, 1);
  if (share >= MOSTLY_DETERMINISTIC) {
    return t(
      "Jitter is mostly deterministic: {dj} ps of the {tj} ps total, {pct} %. That is the signature of the path between the far transmitter and this sampler - cable loss, connectors, reflections, plus the SFP+ module and what its equalizer could not undo. It is repeatable and bounded, and it answers to a shorter or better cable, clean connectors or a different module - not to noise work.",
      { dj, tj, pct: share },
    );
  }
  if (share <= MOSTLY_RANDOM) {
    // An unknown power adds nothing to the text, just as a sufficient one does.
    const isLow = rxNow !== null && rxNow < LOW_DBM;
    return t(
      "Jitter is mostly random: {rj} ps of the {tj} ps total, {pct} %, from {sig} ps rms of noise - thermal and shot noise plus the phase noise of the reference clock and the CDR: supply rails, EMI, temperature{opt}. It is unbounded, so it is what sets the error rate at 1e-12, and a shorter cable will not move it.",
      {
        rj,
        tj,
        pct: 100 - share,
        sig,
        opt: isLow ? t(", and the receive power is already low, which lifts the noise floor") : "",
      },
    );
  }
  // Shares from 36 to 64 % end up here.
  return t(
    "Jitter splits between the two: {dj} ps deterministic from the channel and this receiver - cable, connectors, reflections, the SFP+ module and its equalizer - and {rj} ps at 1e-12 from {sig} ps rms of random noise on the rails and the clock. Neither dominates, so acting on one alone moves the total by little.",
    { dj, rj, sig },
  );
}

/** What to do, and the evidence that calls for it; both ready to be shown. */
export interface Recommendation {
  readonly act: string;
  readonly why: string;
}

/**
 * Takes the untranslated English texts and translates them here. The values go to the reason
 * alone, so a step must not contain placeholders.
 */
const advise = (act: string, why: string, values?: Values): Recommendation => ({
  act: t(act),
  why: t(why, values),
});

type Facts = Pick<PortFindings, "jitFit" | "rxNow" | "pcsErr">;

function onPower(rxNow: number | null): Recommendation | null {
  // No reading is no evidence, so it gives no advice.
  if (rxNow === null || rxNow >= LOW_DBM) return null;
  const rx = fixed(rxNow, 1);
  return rxNow < LOST_DBM
    ? advise(
        "Clean the fibre ends; replace the far transmitter if that does not recover it",
        "RX power {rx} dBm - the optical budget is exhausted",
        { rx },
      )
    : advise(
        "Clean both fibre ferrules and reseat the modules",
        "RX power {rx} dBm is approaching the sensitivity floor",
        { rx },
      );
}

/**
 * A collapsed margin is reported whatever the reference says, since it needs action even if it was
 * stored that way. Above that limit, a loss against the reference decides.
 */
function onLevel(m: EyeAnalysis, base: Baseline | null): Recommendation | null {
  const { hOpen, vOpen } = m;
  // A closed eye has no level margin to judge; errors at the centre and the fallback in recommend
  // speak for it.
  if (hOpen <= 0) return null;
  const act = "Check the far transmitter TX power (Ports page, DDM) and the total channel loss";
  if (vOpen < V_COLLAPSED) {
    return advise(act, "the amplitude margin has collapsed to {v} %", { v: percent(vOpen) });
  }
  // A fall of 0.1 of the voltage range is enough: from 0.52 to 0.40 is reported, from 0.52 to 0.45
  // is not.
  if (!base || vOpen - base.vOpen > -0.1) return null;
  return advise(
    act,
    "amplitude margin down {d} points against this link’s own reference, same receiver",
    { d: -drift(m, base).dv }, // the comparison's own figure
  );
}

/** What closes the eye in time, as the paragraph on the jitter's origin has it. */
function onJitter({ hOpen }: EyeAnalysis, fit: JitterFit | null): Recommendation {
  // Used in two cases: before a deep scan, when the cause is unknown, and after one in which
  // neither kind dominates.
  const mixed = "the timing margin is low ({h} % UI) - channel and noise need different cures";
  const h = percent(hOpen);
  if (!fit) return advise("Run the Jitter analysis: the cause decides the fix", mixed, { h });

  const [d, r] = [fit.dj, fixed(fit.rj, 1)];
  const share = deterministicShare(fit);
  // Random jitter is tested first because its step is the opposite one: a cable does not cure it.
  // What remains gets the cable step, with a reason that depends on the share.
  if (share <= MOSTLY_RANDOM) {
    return advise(
      "Hunt noise, not the cable: power rails, EMI and the upstream clock",
      "random jitter dominates (RJ ~{r} ps) - a better cable will not help",
      { r },
    );
  }
  return advise(
    "Shorten the run or move to a better-rated cable, and inspect both connectors",
    share >= MOSTLY_DETERMINISTIC
      ? "deterministic jitter dominates (DJ ~{d} ps vs RJ ~{r} ps) - a channel signature"
      : mixed,
    { d, r, h },
  );
}

/** The timing margin is thin, and the level margin is not the thinner one. */
function isTight(m: EyeAnalysis): boolean {
  // Both margins are put on the scale of their own good value before they are compared. At 10G, an
  // opening of 0.28 is 0.56; with a height of 0.5, or 0.83, timing is the thinner one, with 0.18,
  // or 0.3, it is not.
  const width = hNorm(m);
  return m.hOpen > 0 && width < 0.72 && width <= m.vOpen / 0.6;
}

function onDrift(m: EyeAnalysis, base: Baseline | null): Recommendation | null {
  if (!base) return null;
  const { dh, dv, hWorse, vWorse } = drift(m, base);
  // One direction that got worse is enough, but the reason gives both changes with their signs.
  if (!hWorse && !vWorse) return null;
  return advise(
    "Plan maintenance: this link degraded since its reference",
    "H {dh} pts, V {dv} pts since {when}",
    { dh, dv, when: dateOf(base) },
  );
}

/** At most three, the most urgent first. */
export function recommend(
  m: EyeAnalysis,
  { jitFit, rxNow, pcsErr }: Facts,
  base: Baseline | null,
): Recommendation[] {
  // The order is the urgency, and the cut to three relies on it: errors first, then power, level,
  // timing, symmetry and at last the drift. An entry moved up can push another out of the answer.
  const all = [
    pcsErr > 0 &&
      advise(
        "Stabilise the link first: reseat this port module and cable",
        "the PCS counted {n} receive errors since load",
        { n: pcsErr },
      ),
    m.centreErr > 0 &&
      advise(
        "Swap in a known-good shorter cable and reseat both SFP+",
        "errors land at the sampling point itself (BER {b})",
        { b: errorRate(m.ber) },
      ),
    onPower(rxNow),
    onLevel(m, base),
    isTight(m) && onJitter(m, jitFit),
    isOffCentre(m) &&
      advise(
        "Look at the transmitter: duty-cycle distortion shifts the eye",
        "the clean region sits {n} % UI off-centre",
        { n: percent(Math.abs(m.hMid)) },
      ),
    m.hOpen > 0 &&
      Math.abs(m.vAsym) > 0.3 &&
      advise("Check the transmitter drive levels", "one half of the eye is compressed"),
    onDrift(m, base),
  ];
  // Conditions that fail leave false and the functions leave null, so both have to go.
  const found = all.filter((each) => each !== null && each !== false);
  const isThin = m.verdict === "Critical" || m.verdict === "Marginal";
  // A poor verdict with no finding still gets a step. One case is a clean centre whose neighbours
  // in the row have errors: the opening is 0 and the verdict Critical, yet no check above need
  // apply.
  return found.length === 0 && isThin ? [onJitter(m, jitFit)] : found.slice(0, 3);
}
