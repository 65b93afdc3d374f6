/** How long the bursts of both ports lasted. */

import { BarChart } from "../../chart/barchart.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { type ChartTheme, el, setText } from "../../ui.ts";
import { BINS, binText, type WindowScale } from "./detector.ts";
import { commonScale, type Ports } from "./port.ts";

function shortCount(count: number): string {
  // Counts below a thousand stay exact; above, one decimal is kept, so 1500 becomes 1.5k and
  // 2,500,000 becomes 2.5M.
  if (count < 1e3) return String(count);
  return count < 1e6 ? `${fixed(count / 1e3, 1)}k` : `${fixed(count / 1e6, 1)}M`;
}

export function createDurations(ports: Ports) {
  const chart = new BarChart(el("canvas", { class: "chart durations" }), {
    series: ports.map(({ letter }) => ({ name: t(`Port ${letter}`), color: "#000000" })),
    yLabel: t("bursts"),
    xLabel: t("how long a burst lasted"),
    empty: t("no bursts recorded yet"),
    format: shortCount,
  });
  const lines = ports.map(({ letter }) => {
    const text = el("span");
    const root = el("div", { class: "port-line", hidden: true }, el("b", null, letter), text);
    return { root, text };
  });

  // Null matches no scale, so the first count is sure to name the bins.
  let named: WindowScale | null = null;

  function nameBins(scale: WindowScale): void {
    // Every count comes through here, once a second or more, while the scale seldom changes.
    if (scale === named) return; // naming them draws the chart
    named = scale;
    const bins = Array.from({ length: BINS }, (_, bin) => binText(bin, scale));
    chart.setCategories(
      bins.map((label) => ({ label, hint: t("bursts of {bin}", { bin: label }) })),
    );
  }

  /** Draws the bursts of both ports on one axis. */
  function count(): void {
    // Ports of different speeds have bins of different lengths, so both histograms are put on one
    // scale before they share the axis.
    const scale = commonScale(ports);
    nameBins(scale);
    chart.setData(ports.map((port) => port.histOn(scale)));
  }

  /** `last` are the bursts of the port's last second. */
  function renderHistLine(port: Ports[number], last: number): void {
    // The chart is drawn for both ports even though only one line of text changes.
    count();
    const total = port.hist.reduce((sum, count) => sum + count, 0);
    // Before the first second there is no share yet, and it reads as 0.
    const told = { total, last, pct: fixed(port.lastSat ?? 0, 2) };
    const words = "{total} bursts - last second {last} - link flat out {pct} % of it";
    const line = lines[port.index];
    if (line) setText(line.text, t(words, told));
  }

  // Names the bins and fills both lines with zeros before a reading comes.
  for (const port of ports) renderHistLine(port, 0);

  return {
    chart,
    lines: lines.map(({ root }) => root),
    count,
    renderHistLine,
    paint(theme: ChartTheme): void {
      chart.setTheme(theme);
    },
  };
}
