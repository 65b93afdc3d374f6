/** The page's report: what was watched, what it found, and who sent it. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { chartOf, chartsOf, note, type ReportBlock, table } from "../../report.ts";
import type { createDurations } from "./durations.ts";
import {
  decimalBytesText,
  durationText,
  isBlind,
  metricVals,
  percentText,
  senderName,
} from "./figures.ts";
import type { createGaps } from "./gaps.ts";
import type { Ports } from "./port.ts";
import type { CoveredFold } from "./store.ts";
import type { Timeline } from "./timeline.ts";

/**
 * The senders come sorted by saturated time, so the cut drops those that filled the link least.
 */
const MOST_SENDERS = 20;
const CHART_HEIGHT = 190;
const DURATIONS_HEIGHT = 220;

/**
 * `timelines` and `gaps` are looked up by a port's `index`, so they must lie in the order of the
 * ports, not of the watched ones.
 */
export interface Found {
  readonly ports: Ports;
  readonly durations: ReturnType<typeof createDurations>;
  readonly timelines: readonly Timeline[];
  readonly gaps: readonly ReturnType<typeof createGaps>[];
  readonly senders: CoveredFold;
}

export function findings(found: Found): (ReportBlock | null)[] {
  const { ports, durations, timelines, gaps, senders } = found;
  const watched = ports.filter(({ watching }) => watching);
  // Without a watched port the report is empty, even where senders or durations of earlier seconds
  // are still at hand.
  if (watched.length === 0) return [];

  const lasted = durationRows(durations);
  // A null stands for a section with nothing to show. The timelines and gap charts are those of
  // watched ports alone, but the senders' rows keep those of a port that was switched off since.
  return [
    table(
      t("Bursts"),
      ["", t("Bursts recorded"), t("Link flat out, last second")],
      watched.map(({ letter, secBursts, lastSat }) => [
        `${t("Port")} ${letter}`,
        secBursts,
        lastSat === null ? "—" : `${fixed(lastSat, 2)} %`,
      ]),
    ),
    lasted.length > 0
      ? table(t("How long the bursts lasted"), [t("Duration"), t("Port A"), t("Port B")], lasted)
      : null,
    ...senderBlocks(senders, ports),
    ...watched.flatMap(({ letter: p, index }) =>
      chartsOf(t("Port {p} — bandwidth and peaks", { p }), timelines[index]?.chart, CHART_HEIGHT),
    ),
    lasted.length > 0 ? chartOf(t("Burst durations"), durations.chart, DURATIONS_HEIGHT) : null,
    ...watched
      .filter(({ ifgSeen }) => ifgSeen)
      .flatMap(({ letter: p, index }) =>
        chartsOf(t("Port {p} — inter-frame gap", { p }), gaps[index]?.chart, CHART_HEIGHT),
      ),
  ];
}

/**
 * Turns one list of counts a port into one row a bin, and drops the bins that are zero in all
 * lists: [5, 0, 2] and [0, 0, 1] leave the rows 5, 0 and 2, 1. The headers need port A's list to
 * come first.
 */
function durationRows({ chart: { cats, data } }: Found["durations"]) {
  return cats
    .map(({ label }, bin) => [label, ...data.map((counts) => counts[bin] ?? 0)])
    .filter(([, ...counts]) => counts.some((count) => count !== 0));
}

function senderBlocks({ folds, sampled, unattributed }: CoveredFold, ports: Ports): ReportBlock[] {
  // Addresses behind one MAC come either singly or as one router, not as both.
  const rows = folds
    .qualify()
    .slice(0, MOST_SENDERS)
    .map(({ port, sum }) => {
      // A sum brings the load found second by second against the link of that time. Where 1 Gb/s
      // was chosen, it is worked out anew from the hardest burst's bytes and clocks.
      const { dur, flat, bytes, load } = metricVals(sum, ports[port]);
      // Dashes, as zeros would claim a measurement. There must be as many as there are figures, or
      // the row no longer fits its headers.
      const figures = isBlind(sum)
        ? Array<string>(4).fill("—")
        : [durationText(dur), durationText(flat), decimalBytesText(bytes), percentText(load)];
      return [ports[port].letter, senderName(sum), sum.bursts, ...figures];
    });
  if (rows.length === 0) return [];
  const headers = ["Port", "Sender", "Bursts", "Longest", "Flat out", "Bytes", "Load"];
  const n = unattributed[0] + unattributed[1];
  const collisions = ", {n} hash collision(s) folded into Port Oversubscription";
  const u = n > 0 ? t(collisions, { n }) : "";
  const [a, b] = sampled;
  return [
    table(
      t("Who sent them"),
      headers.map((header) => t(header)),
      rows,
    ),
    note(t("Covered A {a} s, B {b} s{u}.", { a, b, u })),
  ];
}
