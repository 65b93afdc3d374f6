/** The series themselves: stacked areas, the bands between two of them, and lines. */

import type { AgePoint } from "../agechart.ts";
import type { HistoryChart } from "../historychart.ts";
import { hexToRgba } from "../ink.ts";
import type { HistorySeries } from "./model.ts";

type Line = readonly AgePoint[];

/** The visible series of some kind that have a line to draw. */
function drawable(
  { defs, lines }: HistoryChart,
  wanted: (def: HistorySeries) => boolean,
): [HistorySeries, Line][] {
  return defs.flatMap((def, i) => {
    const points = lines[i] ?? [];
    return !def.hidden && points.length >= 2 && wanted(def) ? [[def, points]] : [];
  });
}

/** Stacked series are pushed together, so their points share their instants. */
export function drawStack(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  const layers = drawable(chart, ({ stack }) => !!stack);
  const length = layers[0]?.[1].length ?? 0;
  let below = new Float64Array(length);
  for (const [{ color }, points] of layers) {
    const sum = below.map((value, i) => value + (points[i]?.v ?? 0));
    const x = (i: number) => chart.xOf(points[i]?.u ?? 0);
    const last = Math.min(length, points.length) - 1;

    ctx.beginPath();
    for (let i = 0; i <= last; i++) ctx.lineTo(x(i), chart.yOf(sum[i] ?? 0));
    for (let i = last; i >= 0; i--) ctx.lineTo(x(i), chart.yOf(below[i] ?? 0));
    ctx.fillStyle = hexToRgba(color, 0.82);
    ctx.fill();

    ctx.beginPath();
    let down = false;
    for (let i = 0; i <= last; i++) {
      const shown = (points[i]?.v ?? 0) > 0;
      if (shown && down) ctx.lineTo(x(i), chart.yOf(sum[i] ?? 0));
      else if (shown) ctx.moveTo(x(i), chart.yOf(sum[i] ?? 0));
      down = shown;
    }
    ctx.strokeStyle = color;
    ctx.lineWidth = 1.2;
    ctx.stroke();
    below = sum;
  }
}

/** The band between a series and its partner, wherever both have a value. */
export function drawSpans(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  for (const [{ spanWith, color }, own] of drawable(chart, (def) => def.spanWith !== undefined)) {
    const partner = chart.lines[spanWith ?? -1] ?? [];
    if (partner.length < 2) continue;
    ctx.fillStyle = hexToRgba(color, 0.22);
    const both = (i: number) => (own[i]?.v ?? null) !== null && (partner[i]?.v ?? null) !== null;
    let first = 0;
    for (let i = 0; i <= own.length; i++) {
      if (i < own.length && both(i)) continue;
      if (i - first >= 2) fillBetween(chart, ctx, own, partner, first, i);
      first = i + 1;
    }
  }
}

function fillBetween(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  own: Line,
  partner: Line,
  first: number,
  end: number,
): void {
  const through = (line: Line, i: number) =>
    ctx.lineTo(chart.xOf(own[i]?.u ?? 0), chart.yOf(line[i]?.v ?? 0));
  ctx.beginPath();
  for (let i = first; i < end; i++) through(partner, i);
  for (let i = end - 1; i >= first; i--) through(own, i);
  ctx.fill();
}

/** Those that are painted in front of the others come in a pass of their own. */
export function drawSeries(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  front: boolean,
): void {
  ctx.lineJoin = "round";
  for (const [def, points] of drawable(chart, (def) => !def.stack && !!def.front === front)) {
    if (def.area) fillArea(chart, ctx, def, points);
    ctx.beginPath();
    trace(chart, ctx, def, points);
    ctx.strokeStyle = def.color;
    ctx.lineWidth = widthOf(def);
    if (def.dashed) ctx.setLineDash([4, 3]);
    ctx.stroke();
    ctx.setLineDash([]);
  }
}

const widthOf = ({ width = 1.8 }: HistorySeries): number => width;

/** A hole lifts the pen; so does a run of zeros, where a series hides them. */
function trace(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  def: HistorySeries,
  points: Line,
): void {
  const { y, h } = chart.plotRect();
  const half = widthOf(def) / 2;
  let before: number | null = null;
  let x = 0;
  let height = 0;
  let down = false;
  for (const { u, v } of points) {
    const toX = chart.xOf(u);
    // a line at the floor or the ceiling shows its whole width
    const toY = v === null ? 0 : Math.min(y + h - half, Math.max(y + half, chart.yOf(v)));
    if (v === null || before === null || (def.hideZero && v <= 0 && before <= 0)) {
      down = false;
    } else {
      if (!down) ctx.moveTo(x, height);
      ctx.lineTo(toX, toY);
      down = true;
    }
    before = v;
    x = toX;
    height = toY;
  }
}

function fillArea(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  def: HistorySeries,
  points: Line,
): void {
  const { y, h } = chart.plotRect();
  const ground = ctx.createLinearGradient(0, y, 0, y + h);
  ground.addColorStop(0, hexToRgba(def.color, 0.3));
  ground.addColorStop(1, hexToRgba(def.color, 0.04));
  ctx.beginPath();
  trace(chart, ctx, def, points);
  ctx.lineTo(chart.xOf(points.at(-1)?.u ?? 0), y + h);
  ctx.lineTo(chart.xOf(points[0]?.u ?? 0), y + h);
  ctx.fillStyle = ground;
  ctx.fill();
}
