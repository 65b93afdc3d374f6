/**
 * Charts as pictures for paper. A chart is lent another surface and the paper's colours, drawn
 * once, and gets everything back: the window shows nothing of it.
 */

import { BAND_HI } from "../chart/agechart.ts";
import { t } from "../i18n.ts";
import { el } from "../ui/element.ts";
import { type ChartTheme, themeColors } from "../ui/theme.ts";
import type { ChartBlock, ChartLine } from "./blocks.ts";

type Figure = number | null | undefined;
interface Point {
  readonly v: Figure;
}

/** What a chart offers to be drawn for a report. */
export interface ReportableChart {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D | null;
  /** Fits the drawing to the surface's size, and draws. */
  resize(): void;
  draw(): void;
  /** Brings the contents up to date, and draws. */
  tick?(): void;
  theme?: ChartTheme;
  setTheme?(theme: ChartTheme): void;
  /** Clock times instead of ages on the time axis. */
  absoluteX?: boolean;
  readonly defs?: readonly (ChartLine & { readonly hidden?: boolean })[];
  readonly lines?: readonly (readonly Point[])[];
  readonly data?: readonly (Point | readonly Figure[])[];
  /** Seconds since the epoch that the last drawing went up to. */
  readonly rebuildNow?: number;
  hasBandData?(band: number): boolean;
  /** Spreads one band over the whole width; null for all of them. */
  bandOnly?: number | null;
}

const BAND_NAME = ["1 s samples", "10 s samples", "1 min samples", "10 min samples"];

const WIDTH = 940;

/** Darker than the screen's, so that axes and labels survive printing. */
const PAPER = { axis: "#4b5563", grid: "#c7ced8", band: "#f1f4f8", text: "#374151" };

let paperColours: ChartTheme | undefined;

function lightColours(): ChartTheme {
  if (!paperColours) {
    const probe = el("div", { class: "offscreen", "data-theme": "light" });
    document.body.append(probe);
    paperColours = { ...themeColors(probe), ...PAPER };
    probe.remove();
  }
  return paperColours;
}

function isEmpty(chart: ReportableChart): boolean {
  const nothing = (figure: Figure) => !figure;
  if (chart.lines?.length) return chart.lines.every((line) => line.every(({ v }) => nothing(v)));
  if (!chart.data) return false;
  return chart.data.every((entry) => ("v" in entry ? nothing(entry.v) : entry.every(nothing)));
}

function spanOf(now: number, band: number | null): [from: number, until: number] {
  const oldest = BAND_HI[band ?? BAND_HI.length - 1] ?? 0;
  const newest = band ? (BAND_HI[band - 1] ?? 0) : 0;
  return [(now - oldest) * 1000, (now - newest) * 1000];
}

/** In the colours of the moment. Bars name theirs themselves. */
const linesOf = ({ defs, hasBandData }: ReportableChart): ChartLine[] =>
  hasBandData && defs
    ? defs.flatMap(({ name, color, dashed, hidden }) => (hidden ? [] : { name, color, dashed }))
    : [];

type Picture = Omit<ChartBlock, "title">;

function chartImage(
  chart: ReportableChart | null | undefined,
  width: number,
  height: number,
  band: number | null,
): Picture | null {
  if (!chart?.canvas) return null;
  const canvas = el("canvas");
  canvas.style.cssText = "display: block; width: 100%; height: 100%";
  const ctx = canvas.getContext("2d");
  if (!ctx) return null;
  const holder = el("div", { class: "offscreen", "data-theme": "light" }, canvas);
  holder.style.width = `${width}px`;
  holder.style.height = `${height}px`;
  document.body.append(holder);

  const own = { canvas: chart.canvas, ctx: chart.ctx, absoluteX: chart.absoluteX };
  const theme = chart.theme && { ...chart.theme };
  try {
    Object.assign(chart, { canvas, ctx, absoluteX: true });
    chart.setTheme?.({ ...lightColours() });
    chart.resize();
    if (chart.tick) chart.tick();
    else chart.draw();
    if (isEmpty(chart)) return null;
    const span = chart.rebuildNow === undefined ? null : spanOf(chart.rebuildNow, band);
    const image = canvas.toDataURL("image/png");
    return { kind: "chart", image, width, height, span, lines: linesOf(chart) };
  } catch (error) {
    console.warn("[report] a chart could not be drawn:", error);
    return null;
  } finally {
    Object.assign(chart, own);
    if (theme) chart.setTheme?.(theme);
    quietly(() => chart.resize());
    holder.remove();
  }
}

/** A chart whose page is not on screen may have no size to fit to; its next resize does it. */
function quietly(action: () => void): void {
  try {
    action();
  } catch {
    // the chart fits itself when it is shown again
  }
}

/** The chart redrawn for paper, or null when it holds nothing. */
export function chartOf(
  title: string,
  chart: ReportableChart | null | undefined,
  height = 240,
  width = WIDTH,
): ChartBlock | null {
  const picture = chartImage(chart, width, height, null);
  return picture && { ...picture, title };
}

/** A history chart band by band, the oldest first; any other chart as one picture. */
export function chartsOf(
  title: string,
  chart: ReportableChart | null | undefined,
  height = 200,
): ChartBlock[] {
  if (!chart?.hasBandData) {
    const whole = chartOf(title, chart, height);
    return whole ? [whole] : [];
  }
  quietly(() => chart.tick?.());
  const pictures: ChartBlock[] = [];
  const shown = chart.bandOnly ?? null;
  for (const band of [3, 2, 1, 0]) {
    if (!chart.hasBandData(band)) continue;
    chart.bandOnly = band;
    const picture = chartImage(chart, WIDTH, height, band);
    chart.bandOnly = shown;
    if (picture) pictures.push({ ...picture, title: `${title} — ${t(BAND_NAME[band] ?? "")}` });
  }
  return pictures;
}
