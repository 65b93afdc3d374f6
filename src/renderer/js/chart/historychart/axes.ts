/** The axes with everything that is written along them, and the capture strip. */

import { clockText, dayText } from "../../../../core/shared/clocktext.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { ageLabel, ageToU, BAND_HI, N_RES, stepU } from "../agechart/axis.ts";
import type { HistoryChart } from "../historychart.ts";
import { textWithin } from "../ink.ts";
import { shortNumber } from "../numbers.ts";
import { STRIP_DROPS } from "./model.ts";
import { STRIP_ALPHA, STRIP_H, stripPieces } from "./strip.ts";

export function drawAxes(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const { theme, yLabel } = chart;
  const { x, y, w, h } = chart.plotRect();
  ctx.strokeStyle = theme.axis;
  ctx.lineWidth = 1;
  ctx.beginPath();
  // The half pixels keep both axes on a single column and row of pixels.
  ctx.moveTo(x + 0.5, y);
  ctx.lineTo(x + 0.5, Math.round(y + h) + 0.5);
  ctx.lineTo(x + w, Math.round(y + h) + 0.5);
  ctx.stroke();
  // Drawn before the labels, so that they lie on top of it. It changes the fill colour, which is
  // why that is set again afterwards.
  drawStrip(chart, ctx);

  ctx.fillStyle = theme.axis;
  ctx.textAlign = "right";
  ctx.textBaseline = "middle";
  // A logarithmic chart labels each decade, a linear one just the bottom, the middle and the top.
  for (const value of chart.logY ? chart.yTicks() : [0, chart.top / 2, chart.top]) {
    // Small fractions keep one decimal: a top of 2.44 reads 2.4 and its half 1.2. Whole numbers
    // and those from 10 up are shortened.
    const text = value < 10 && value % 1 !== 0 ? fixed(value, 1) : shortNumber(value);
    ctx.fillText(text, x - 5, chart.yOf(value));
  }
  ctx.textAlign = "center";
  if (yLabel) {
    // The turned coordinates must not outlast this label, or everything drawn later would be
    // turned too.
    ctx.save();
    ctx.translate(12, y + h / 2);
    ctx.rotate(-Math.PI / 2);
    ctx.fillText(yLabel, 0, 0, 2 * y + h); // narrower where the chart is low
    ctx.restore();
  }
  ctx.textBaseline = "top";
  if (chart.absoluteX) drawClockAxis(chart, ctx);
  else drawAges(chart, ctx);
}

/** Under the time labels, which are read through it: it takes no height of its own. */
function drawStrip(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const { ok, warn } = chart.theme;
  const { y, h } = chart.plotRect();
  ctx.globalAlpha = STRIP_ALPHA;
  for (const { x1, x2, s } of stripPieces(chart)) {
    ctx.clearRect(x1, y + h + 1, x2 - x1, STRIP_H); // no colour shines through another
    // Any state other than drops takes the ok colour.
    ctx.fillStyle = s === STRIP_DROPS ? warn : ok;
    ctx.fillRect(x1, y + h + 1, x2 - x1, STRIP_H);
  }
  // Without this, all later drawing on the context would be as faint as the strip.
  ctx.globalAlpha = 1;
}

function drawAges(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const { x, y, h } = chart.plotRect();
  const write = (text: string, u: number) => {
    const at = chart.xOf(u);
    // A label within 18 px of the left edge is left out, which includes the far end of the whole
    // axis.
    if (at > x + 18) textWithin(ctx, text, at, y + h + 5, chart.w);
  };
  write(t("now"), 2 * stepU());
  for (const age of BAND_HI) write(ageLabel(age), ageToU(age));
}

/** Seconds between the marks of each band. */
const CLOCK_STEP = [30, 300, 1800, 14400];
/**
 * In rising order: find() takes the smallest step whose marks lie wide enough apart.
 */
const STEPS = [
  1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200, 14400, 21600, 43200, 86400,
];
/**
 * In pixels: the least distance between the marks of a band shown alone, the least between two
 * labels as written, and what stays free at the left edge.
 */
const ROOM = { spread: 66, apart: 52, left: 14 };

/** Whole clock times, for paper. */
function drawClockAxis(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const { x, y, w, h } = chart.plotRect();
  const { rebuildNow, bandOnly } = chart;
  const marks: { readonly at: number; readonly band: number }[] = [];
  for (let band = 0; band < N_RES; band++) {
    const [newer, older] = [BAND_HI[band - 1] ?? 0, BAND_HI[band] ?? 0];
    // If a band of 600 s fills 540 px, a step of 60 s gives 54 px and is too narrow, while 120 s
    // gives 108 and is taken.
    const wide = (step: number) => (step / (older - newer)) * w >= ROOM.spread;
    const step = (band === bandOnly ? STEPS.find(wide) : CLOCK_STEP[band]) ?? 86400;
    // The first multiple of the step that is not older than the band. With the clock at 1000, an
    // older end of 600 and a step of 120, 400 / 120 is rounded up to 4, so the marks begin at 480.
    const first = Math.ceil((rebuildNow - older) / step) * step;
    for (let at = first; at <= rebuildNow - newer; at += step) marks.push({ at, band });
  }
  // Newest first, so the labels are placed from right to left and the newer of two that collide is
  // kept.
  marks.sort((a, b) => b.at - a.at);

  let last = Number.POSITIVE_INFINITY;
  for (const { at, band } of marks) {
    const place = chart.xOf(ageToU(rebuildNow - at));
    // When one band fills the width, marks of the others fall outside the plot and are dropped
    // here. The distance counts from the last label written: after one at 400, a mark at 360 is
    // skipped and one at 340 is written.
    if (place < x + ROOM.left || place > x + w + 1 || place > last - ROOM.apart) continue;
    last = place;
    ctx.fillRect(Math.round(place), y + h, 1, 3);
    ctx.fillText(instantText(at, rebuildNow, band === 0), place, y + h + 6);
  }
}

function instantText(instant: number, now: number, seconds: boolean): string {
  const at = new Date(instant * 1000);
  const time = clockText(at, seconds ? "s" : "min");
  // The day is written where it differs from today's. Comparing the day of the month is enough for
  // instants less than 28 days apart.
  return at.getDate() === new Date(now * 1000).getDate() ? time : `${dayText(at)} ${time}`;
}
