/** How a quantity spreads: bars with the normal curve over them, and the figures beside. */

import type { DrawnSpread, StatFigures, StatHistogram } from "../../../core/shared/stability.ts";
import { BarChart } from "../chart/barchart.ts";
import { plainNumber } from "../chart/numbers.ts";
import { t } from "../i18n.ts";
import {
  cardTitle,
  el,
  type FoldableCard,
  foldableCard,
  help,
  setText,
  type TableHeader,
  type TableRow,
  table,
  themeColors,
} from "../ui.ts";
import { type Format, fmtNs, NONE, windowLabel } from "./format.ts";

/** A card of the bench: those of its figures hold little else than numbers. */
export function benchCard(head: HTMLElement[], ...body: HTMLElement[]): FoldableCard {
  const made = foldableCard(head, ...body);
  made.classList.add("bench-card");
  return made;
}

export const numbers = (...labels: string[]): TableHeader[] =>
  labels.map((label) => ({ label, num: true }));

/** Cells of one value each, or one line across them all when there are no figures. */
export const cellsOf = (
  figures: StatFigures | null,
  order: readonly ("min" | "max" | "mean" | "sd")[],
  text: Format,
): string[] =>
  figures ? [...order.map((name) => text(figures[name])), figures.n.toLocaleString()] : [NONE];

/** A chart that holds a histogram at a time; `name` says what is counted. */
export function createHistogram(name: "samples" | "frames") {
  const canvas = el("canvas", { class: "chart" });
  const chart = new BarChart(canvas, {
    series: [{ name: t(name), color: "" }],
    log: false,
    curve: t("normal fit"),
    empty: t("waiting for samples"),
    format: plainNumber,
  });
  chart.setTheme(themeColors());
  return {
    canvas,
    chart,
    draw(hist: StatHistogram | null, text: Format): void {
      const at = (bin: number) => text(hist && hist.first + bin * hist.step);
      const counts = hist?.counts ?? [];
      chart.setCurve(hist?.expected ?? null);
      chart.setData([counts]);
      chart.setCategories(
        counts.map((_, bin) => ({ label: at(bin + 0.5), hint: `${at(bin)} … ${at(bin + 1)}` })),
      );
    },
  };
}

/** A histogram over its table of figures. `control` stands at the right end of the heading. */
export function histogramCard(
  name: string,
  helpText: string,
  figures: HTMLTableElement,
  control?: HTMLElement,
) {
  const title = cardTitle(name);
  const { canvas, chart, draw } = createHistogram("samples");
  canvas.setAttribute("aria-label", title.textContent ?? "");
  const root = benchCard(
    [title, help(helpText), el("span", { class: "spacer" }), ...(control ? [control] : [])],
    canvas,
    el("div", { class: "scroll" }, figures),
  );
  return { root, chart, draw, setTitle: (text: string) => setText(title, text) };
}

/** The figures of a quantity, in the order of its card. */
export const SPREAD = ["min", "max", "mean", "sd"] as const;

/** The card of one quantity, with its latest figures and those of all the run. */
export function spreadCard(name: string, helpText: string, control?: HTMLElement) {
  const figures = table<TableRow>(["", ...numbers(...SPREAD, "samples")], []);
  const { root, chart, setTitle, draw } = histogramCard(name, helpText, figures, control);
  return {
    root,
    chart,
    setTitle,
    draw({ window, overall, hist }: DrawnSpread, perSecond = 1, text: Format = fmtNs): void {
      draw(hist, text);
      figures.setRows([
        { cells: [windowLabel(window, perSecond), ...cellsOf(window, SPREAD, text)] },
        { cells: ["since start", ...cellsOf(overall, SPREAD, text)] },
      ]);
    },
  };
}
