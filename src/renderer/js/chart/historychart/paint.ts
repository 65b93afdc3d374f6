/** A history chart's whole picture, layer by layer. Nothing is kept from one to the next. */

import { t } from "../../i18n.ts";
import { edge, INTERVAL_LABEL, N_RES } from "../agechart.ts";
import type { HistoryChart } from "../historychart.ts";
import { line } from "../ink.ts";
import { font, type Rect } from "../surface.ts";
import { drawAxes } from "./axes.ts";
import { drawSeries, drawSpans, drawStack } from "./curves.ts";
import { drawPointer } from "./readout.ts";

/**
 * Later layers cover earlier ones, so the order of calls is the order of depth: shaded bands,
 * grid, curves, reference lines, marks, axes, and the pointer's readout over everything. A plot
 * without width or height draws nothing at all.
 */
export function paint(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const plot = chart.plotRect();
  if (plot.w <= 0 || plot.h <= 0) return;
  // drawBands and drawRefs write in this font without setting one, and drawRefs also measures its
  // labels with it.
  ctx.font = font(12);
  clipped(ctx, plot, () => drawBands(chart, ctx, plot));
  drawGrid(chart, ctx, plot);
  // alone, a band ends before the line's step to its neighbour
  const curves = chart.bandOnly === null ? plot : { ...plot, x: plot.x + 1, w: plot.w - 2 };
  // Stacked areas are filled first so that bands and lines stay visible on them. The two
  // drawSeries passes split the unstacked series by `front`: false first, then true on top.
  clipped(ctx, curves, () => {
    drawStack(chart, ctx);
    drawSpans(chart, ctx);
    drawSeries(chart, ctx, false);
    drawSeries(chart, ctx, true);
  });
  drawRefs(chart, ctx, plot);
  drawMarks(chart, ctx, plot);
  drawAxes(chart, ctx);
  drawPointer(chart, ctx);
}

/**
 * The save and restore pair does more than end the clip: any style that `draw` sets is undone too,
 * so a caller goes on with the styles it had before.
 */
function clipped(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, draw: () => void): void {
  ctx.save();
  ctx.beginPath();
  ctx.rect(x, y, w, h);
  ctx.clip();
  draw();
  ctx.restore();
}

function drawBands(chart: HistoryChart, ctx: CanvasRenderingContext2D, { x, y, h }: Rect): void {
  const { theme, bandOnly } = chart;
  ctx.textAlign = "left";
  ctx.textBaseline = "top";
  for (const [band, label] of INTERVAL_LABEL.entries()) {
    if (bandOnly !== null && band !== bandOnly) continue;
    // Age grows to the left, so a band's older edge, `band + 1`, is its left side.
    const [left, right] = [chart.xOf(edge(band + 1)), chart.xOf(edge(band))];
    if (bandOnly === null && band % 2 === 1) {
      ctx.fillStyle = theme.band;
      ctx.fillRect(left, y, right - left, h);
    }
    ctx.globalAlpha = 0.7;
    ctx.fillStyle = theme.axis;
    // A band that starts left of the plot still gets its label inside: with the plot at 40 and the
    // band at -50, the text begins at 44.
    ctx.fillText(`Δ ${t(label)}`, Math.max(x, left) + 4, y + 3);
    ctx.globalAlpha = 1;
  }
}

/** On a whole pixel and a half, a line of one pixel is sharp. */
const sharp = (at: number): number => Math.round(at) + 0.5;

function drawGrid(chart: HistoryChart, ctx: CanvasRenderingContext2D, plot: Rect): void {
  const { x, y, w, h } = plot;
  ctx.strokeStyle = chart.theme.grid;
  ctx.lineWidth = 1;
  ctx.setLineDash([1, 3]);
  for (const tick of chart.yTicks()) {
    const at = sharp(chart.yOf(tick));
    line(ctx, x, at, x + w, at);
  }
  // Starts at 1 and stops before N_RES, so lines stand only between two bands and not at the outer
  // ends of the axis.
  for (let band = 1; band < N_RES; band++) {
    const at = sharp(chart.xOf(edge(band)));
    // No clip is set here, hence the test. The spare pixel is for the rounding in `sharp`: an edge
    // at 800 becomes 800.5, which is past a plot that ends at 800.
    if (at >= x && at <= x + w + 1) line(ctx, at, y, at, y + h);
  }
  ctx.setLineDash([]);
}

/** Their labels stand apart and in their order, however close the lines are. */
function drawRefs(chart: HistoryChart, ctx: CanvasRenderingContext2D, { x, y, w }: Rect): void {
  const { theme, bottom, top } = chart;
  // The filter makes a new array, so sorting it leaves the order of `chart.refs` alone.
  const refs = chart.refs
    .filter(({ v }) => v >= bottom && v <= top)
    .sort((one, other) => one.v - other.v);
  ctx.globalAlpha = 0.85;
  ctx.strokeStyle = theme.axis;
  ctx.lineWidth = 1;
  ctx.setLineDash([4, 3]);
  for (const { v } of refs) line(ctx, x, sharp(chart.yOf(v)), x + w, sharp(chart.yOf(v)));
  ctx.setLineDash([]);
  ctx.globalAlpha = 1;

  ctx.textAlign = "left";
  ctx.textBaseline = "middle";
  const labels: number[] = [];
  for (const { v, label } of refs) {
    const height = chart.yOf(v);
    // A label sits 7 pixels above its line and climbs in steps of 12 while another is too close.
    // Going from the lowest value up, lines at heights 100 and 95 get centres 93 and, since 88 is
    // taken, 76.
    let centre = height - 7;
    const taken = () => labels.some((other) => Math.abs(other - centre) < 12);
    while (taken()) centre -= 12;
    if (centre < y + 7) centre = height + 7;
    labels.push(centre);
    ctx.globalAlpha = 0.82;
    ctx.fillStyle = theme.surface;
    // A mostly opaque ground keeps the label legible over curves and lines, with 3 pixels to spare
    // on both sides of the text.
    ctx.fillRect(x + 3, centre - 6, ctx.measureText(label).width + 6, 12);
    ctx.globalAlpha = 1;
    ctx.fillStyle = theme.axis;
    ctx.fillText(label, x + 6, centre);
  }
}

function drawMarks(chart: HistoryChart, ctx: CanvasRenderingContext2D, plot: Rect): void {
  const { theme, marks } = chart;
  const { x, y, w, h } = plot;
  ctx.strokeStyle = theme.mark;
  ctx.fillStyle = theme.mark;
  ctx.lineWidth = 1;
  // Events are drawn without a clip because their triangle stands above the plot, from `y - 9` to
  // `y - 1`, and would be cut off. Their place is therefore checked by hand.
  for (const { kind, u } of marks) {
    const at = chart.xOf(u);
    if (kind !== "event" || at < x || at > x + w) continue;
    line(ctx, at, y, at, y + h); // not on whole pixels: it moves as smoothly as the curve
    ctx.beginPath();
    ctx.moveTo(at - 4.5, y - 9);
    ctx.lineTo(at + 4.5, y - 9);
    ctx.lineTo(at, y - 1);
    ctx.fill();
  }
  clipped(ctx, plot, () => {
    ctx.strokeStyle = theme.surface;
    ctx.lineWidth = 1.5;
    // Dots come after the event lines and cover them. A mark without `v` sits at the value 0.
    for (const { kind, u, v = 0, hot } of marks) {
      if (kind === "event") continue;
      ctx.beginPath();
      ctx.arc(chart.xOf(u), chart.yOf(v), hot ? 5.5 : 4, 0, 2 * Math.PI);
      ctx.fillStyle = hot ? theme.markHot : theme.mark;
      ctx.fill();
      ctx.stroke();
    }
  });
}
