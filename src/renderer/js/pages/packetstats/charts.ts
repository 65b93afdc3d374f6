/** A port's two histories: how full its line was, and what the traffic was made of. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { captureRuns } from "../../capturestrip.ts";
import { HistoryChart, type HistorySeries, shortNumber } from "../../chart/historychart.ts";
import { t } from "../../i18n.ts";
import { fixed, withDecimalMark } from "../../locale.ts";
import type { Interval } from "../../traffic.ts";
import { type ChartTheme, el } from "../../ui.ts";
import { CATEGORIES, type Category } from "./categories.ts";

/** What the distribution charts show of what they record. */
export interface View {
  readonly unit: "pps" | "pct";
  readonly what: Category["what"];
}

/** Both units are recorded at every reading, so that a change of view shows the same history. */
const RECORDED = (["pct", "pps"] as const).flatMap((unit) =>
  CATEGORIES.map((category) => ({ ...category, unit })),
);

/** Small loads keep two figures that count. */
function loadText(load: number): string {
  if (load === 0) return "0.00 %";
  if (load < 1e-6) return "<0.000001 %";
  return `${load < 1 ? load.toPrecision(2) : fixed(load, 2)} %`;
}

/** A few frames in a minute are no "0 pps". */
function paceText(rate: number): string {
  const rare = rate > 0 && rate < 0.5;
  return `${rare ? withDecimalMark(rate.toPrecision(2)) : shortNumber(rate)} pps`;
}

function newSeries(name: string, area = false): HistorySeries {
  return { name: t(name), color: "#000000", area, fold: "mean" };
}

const newCanvas = () => el("canvas", { class: "chart" });

export function createPortCharts(id: number, port: PortIndex) {
  const strip = () => captureRuns(id, port);
  const yLabel = t(port === 0 ? "Port A" : "Port B");
  const load = newSeries("Bandwidth", true);
  const bandwidth = new HistoryChart(newCanvas(), {
    series: [load],
    yMax: 100,
    yLabel,
    strip,
    format: loadText,
  });
  const mixture = RECORDED.map((kind) => ({ ...kind, series: newSeries(kind.name) }));
  const distribution = new HistoryChart(newCanvas(), {
    series: mixture.map(({ series }) => series),
    yLabel,
    strip,
    format: (value, place) =>
      mixture[place]?.unit === "pct" ? `${fixed(value, 1)} %` : paceText(value),
  });
  const both = HistoryChart.link([bandwidth, distribution]);

  return {
    both,
    bandwidth,
    distribution,

    /** `now` is in seconds since the epoch. */
    push(now: number, { counts, seconds, load: percent }: Interval): void {
      bandwidth.push(now, [percent]);
      const all = { sizes: counts.valid, valid: counts.valid + counts.invalid };
      // an idle second has no shares: as zeros they would make those of ten seconds too small
      const share = (part: number, whole: number) => (whole > 0 ? (100 * part) / whole : null);
      const values = mixture.map(({ key, unit, what }) =>
        unit === "pct" ? share(counts[key], all[what]) : counts[key] / seconds,
      );
      distribution.push(now, values);
    },

    paint(theme: ChartTheme, { unit, what }: View): void {
      for (const chart of both) chart.setTheme(theme);
      load.color = theme.series[0] ?? load.color;
      for (const { key, colour, series, ...kind } of mixture) {
        series.color = theme.series[colour] ?? series.color;
        series.hidden = kind.unit !== unit || kind.what !== what;
        series.unscaled = kind.unit !== unit;
        series.stack = kind.unit === "pct";
        series.hideZero = key === "invalid";
        series.front = key === "invalid";
      }
      distribution.fixedMax = unit === "pct" ? 100 : null;
      // a few damaged frames are to be seen beside a million good ones
      distribution.logY = unit === "pps" && what === "valid";
    },
  };
}

export type PortCharts = ReturnType<typeof createPortCharts>;
