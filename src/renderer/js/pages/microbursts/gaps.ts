/** The smallest and the largest gap between two frames in each second of a port. */

import { SATURATED_GAP, type SecondSummary } from "../../../../core/shared/microburst.ts";
import { captureRuns } from "../../capturestrip.ts";
import { HistoryChart, type HistorySeries } from "../../chart/historychart.ts";
import { createLegend } from "../../chart/legend.ts";
import { t } from "../../i18n.ts";
import {
  type ChartTheme,
  cardTitle,
  chip,
  el,
  foldableCard,
  help,
  setChip,
  setText,
  subtitle,
} from "../../ui.ts";
import { type GapWords, gapWords, TIGHTEST_GAP } from "./gapwords.ts";
import type { DetectorPort, TimedSecond } from "./port.ts";

const HELP =
  "The gap between two frames, in bytes on the wire, measured in the device the way the standard counts it: from the last byte of one frame to the first byte of the next preamble. Twelve bytes is what the standard asks for. A 10G sender puts the start of a frame on a lane boundary, so its gaps step in fours (5, 9, 13) and average out at twelve: five is the tightest legal gap, and seeing many of them is normal. Below five, a sender crowds the link. The band runs from the smallest to the largest gap of each second: a narrow band is a metronome, a tall one traffic in clumps.";

/**
 * Builds the card of one port. `takeSecond` feeds it and `paint` colours it, and both work on the
 * two series objects below, which the chart holds as well.
 */
export function createGaps(id: number, port: DetectorPort) {
  const { letter: p, index } = port;
  // Black only until `paint` sets the theme's colour. `spanWith` points to the other series by its
  // place in `series`, and `takeSecond` pushes by the same places, so the order there must stay.
  const smallest: HistorySeries = {
    name: t("Smallest"),
    color: "#000000",
    fold: "min",
    spanWith: 1,
  };
  const largest: HistorySeries = {
    name: t("Largest"),
    color: "#000000",
    width: 1.1,
    dashed: true,
  };
  const chart = new HistoryChart(el("canvas", { class: "chart gaps" }), {
    series: [smallest, largest],
    // From this gap on the unit's count tells no difference, so the label gives a lower bound
    // instead of a figure.
    format: (gap) => (gap >= SATURATED_GAP ? "≥ 64 kB" : `${Math.round(gap)} B`),
    logY: true,
    yMin: 1,
    yLabel: t("Port {p} gap (bytes)", { p }),
    refs: [
      { v: 12, label: t("12 B, the standard") },
      { v: TIGHTEST_GAP, label: t("5 B, the tightest legal") },
    ],
    // A function, so that the captures are looked up when the chart asks and not once at the
    // start.
    strip: () => captureRuns(id, index),
  });
  const legend = createLegend(chart.defs);
  const state = chip(t("{p}: no gaps yet", { p }));
  state.classList.add("state");
  const line = subtitle("");
  const root = foldableCard(
    [
      cardTitle(t("INTER-FRAME GAP - PORT {p}", { p })),
      help(HELP),
      el("span", { class: "spacer" }),
      state,
    ],
    chart.canvas,
    legend.root,
    line,
  );
  // Nothing in here shows the card again: that is left to the holder of `root`.
  root.hidden = true;

  function tell(words: GapWords): void {
    setChip(state, words.chip, words.kind);
    setText(line, words.line);
  }

  return {
    root,
    chart,

    takeSecond({ at, second }: TimedSecond): void {
      // A second without gap figures leaves the chip, the line and the chart as they were.
      if (!measuresGaps(second)) return;
      if (!port.watching) {
        // a detector that is off reports what an idle link does
        const chipText = t("{p}: not watching", { p });
        // The words change, but nothing is pushed: the idle figures of a detector that is off
        // would otherwise stand in the curve as measured.
        tell({ chip: chipText, kind: null, line: t("not watching this port") });
        return;
      }
      tell(gapWords(p, second));
      const { ifgMin: min = null, ifgMax: max } = second;
      chart.pushOne(at, 0, min);
      // Without two frames back to back there is no largest gap either. The unit may still tell 0,
      // which has no place on a logarithmic axis, so both series get null at the same instant.
      chart.pushOne(at, 1, min === null ? null : max);
    },

    paint(theme: ChartTheme): void {
      chart.setTheme(theme);
      // Both lines share the port's colour and differ by their dashes. The legend is refreshed
      // after this, or it would show the old colour.
      for (const series of [smallest, largest]) series.color = theme.series[index] ?? series.color;
      legend.refresh();
    },
  };
}

/**
 * Tests for undefined alone: a largest gap of 0 comes from an idle second of a unit that does
 * measure.
 */
export const measuresGaps = ({ ifgMax }: SecondSummary): boolean => ifgMax !== undefined;
