/** A port's bandwidth over each second, against the busiest stretch within it. */

import type { DetectorStatus } from "../../../../core/shared/microburst.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { captureRuns } from "../../capturestrip.ts";
import { HistoryChart, type HistorySeries } from "../../chart/historychart.ts";
import { createLegend } from "../../chart/legend.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import type { PageContext } from "../../types.ts";
import { type ChartTheme, cardTitle, chip, el, foldableCard, help, setChip } from "../../ui.ts";
import { windowLabels } from "./detector.ts";
import { type DetectorPort, loadOf, type TimedSecond } from "./port.ts";
import { createRateChoice } from "./rate.ts";

const HELP =
  "The area is the bandwidth averaged over each second, the line the peak over the window chosen above. The distance between them is the burstiness: a link that looks idle on average may be full for a moment. What you pick in the table of senders is marked here at its instant.";

/**
 * Two feeds can fill the chart: `takeStatus` with running figures, and `takeSecond` with finished
 * seconds, which takes over for good at its first usable second. Both push the bandwidth first and
 * the peaks after it, the order in which the series are given to the chart.
 */
export function createTimeline(context: PageContext, port: DetectorPort, onRate: () => void) {
  const { letter, index } = port;
  const bandwidth: HistorySeries = {
    name: t("Bandwidth"),
    color: "#000000",
    area: true,
    fold: "mean",
  };
  // Only the number of labels counts here. The names depend on the port's window scale and come
  // from `relabel`; the black is replaced by `paint`.
  const peaks = windowLabels(1).map((): HistorySeries => ({ name: "", color: "#000000" }));
  const chart = new HistoryChart(el("canvas", { class: "chart timeline" }), {
    series: [bandwidth, ...peaks],
    format: (value) => `${fixed(value, 1)} %`,
    yMax: 100,
    yLabel: t(`Port ${letter}`),
    strip: () => captureRuns(context.deviceId(), index),
  });
  const legend = createLegend(chart.defs);
  const rate = createRateChoice(context, index, onRate);
  const state = chip("");
  state.classList.add("state");
  const root = foldableCard(
    [cardTitle(`PORT ${letter}`), help(HELP), el("span", { class: "spacer" }), rate.root, state],
    chart.canvas,
    legend.root,
  );
  root.hidden = true;
  /** The detector tells finished seconds, which say more than its running figures. */
  let sumFeed = false;

  function relabel(): void {
    // The scale is read at each call, so this must run again whenever `winScale` changes. The
    // series objects are renamed in place, and the legend shows it only after its refresh.
    for (const [k, label] of windowLabels(port.rate.winScale).entries()) {
      const peak = peaks[k];
      if (peak) peak.name = t("Peak {w}", { w: label });
    }
    legend.refresh();
  }
  relabel();

  function showState(status?: DetectorStatus): void {
    const told = { p: letter, n: port.secBursts };
    // The first match wins: a detector that is off hides any count, and a running burst goes
    // before the tally. With `secBursts` at 3 and no burst active, the chip tells 3 bursts; at 0
    // it tells that all is clear.
    const text = !status?.enabled
      ? "{p}: not watching"
      : status.active
        ? "{p}: saturated right now"
        : port.secBursts > 0
          ? "{p}: {n} burst(s)"
          : "{p}: watching, all clear";
    const kind = status?.active ? "bad" : "ok";
    setChip(state, t(text, told), status?.enabled ? kind : null);
  }
  showState();

  return {
    root,
    chart,
    rate,
    relabel,
    showState,

    showWindow(chosen: number): void {
      // `chosen` is an index into the peaks: 1 hides the first and the third and leaves the
      // bandwidth as it is.
      for (const [k, peak] of peaks.entries()) peak.hidden = k !== chosen;
      legend.refresh();
    },

    takeStatus({ at, microburstAt = at }: Reading, status: DetectorStatus): void {
      if (sumFeed || status.fromStream) return; // a stream's status is 0 until its first second
      // A status without figures per window has one peak, which goes to the middle window; the
      // other two are drawn as 0.
      const { windowPct = [0, status.peakPct, 0] } = status;
      chart.push(at / 1000, [port.bandwidthPercent(microburstAt / 1000, status), ...windowPct]);
    },

    takeSecond(taken: TimedSecond): void {
      // Returning before `sumFeed` is set matters: the chart of such a unit goes on living from
      // `takeStatus`.
      if (!taken.second.winPeakBytes) return; // older firmware measures none
      sumFeed = true;
      chart.push(taken.at, loadOf(taken));
    },

    paint(theme: ChartTheme): void {
      chart.setTheme(theme);
      bandwidth.color = theme.series[0] ?? bandwidth.color;
      // The peaks can share one colour, as `showWindow` leaves no more than one of them visible. A
      // theme with fewer colours keeps the present one.
      for (const peak of peaks) peak.color = theme.series[3] ?? peak.color;
      legend.refresh();
    },
  };
}

export type Timeline = ReturnType<typeof createTimeline>;
