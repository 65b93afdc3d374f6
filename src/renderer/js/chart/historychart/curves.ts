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
  const x = (i: number) => chart.xOf(layers[0]?.[1][i]?.u ?? 0);
  /** The height of the lowest `count` layers together. */
  const y = (i: number, count: number) => {
    let sum = 0;
    for (let layer = 0; layer < count; layer++) sum += layers[layer]?.[1][i]?.v ?? 0;
    return chart.yOf(sum);
  };
  for (const [below, [{ color }, points]] of layers.entries()) {
    ctx.beginPath();
    for (let i = 0; i < length; i++) ctx.lineTo(x(i), y(i, below + 1));
    for (let i = length - 1; i >= 0; i--) ctx.lineTo(x(i), y(i, below));
    ctx.fillStyle = hexToRgba(color, 0.82);
    ctx.fill();

    // a layer at zero adds no line to the one below it
    ctx.beginPath();
    let down = false;
    for (let i = 0; i < length; i++) {
      const shown = (points[i]?.v ?? 0) > 0;
      if (shown && down) ctx.lineTo(x(i), y(i, below + 1));
      else if (shown) ctx.moveTo(x(i), y(i, below + 1));
      down = shown;
    }
    ctx.strokeStyle = color;
    ctx.lineWidth = 1.2;
    ctx.stroke();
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

/** Many short paths are stroked in half the time of a long one. */
const PIECE = 40;

/** Those that are painted in front of the others come in a pass of their own. */
export function drawSeries(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  front: boolean,
): void {
  ctx.lineJoin = "round";
  for (const [def, points] of drawable(chart, (def) => !def.stack && !!def.front === front)) {
    if (def.area) fillArea(chart, ctx, def, points);
    ctx.strokeStyle = def.color;
    ctx.lineWidth = widthOf(def);
    ctx.lineCap = def.dashed ? "butt" : "round";
    ctx.setLineDash(def.dashed ? [4, 3] : []);
    const piece = def.dashed ? points.length : PIECE;
    for (let from = 0; from < points.length - 1; from += piece) {
      ctx.beginPath();
      trace(chart, ctx, def, points, from, from + piece);
      ctx.stroke();
    }
  }
  ctx.setLineDash([]);
}

const widthOf = ({ width = 1.8 }: HistorySeries): number => width;

/**
 * From one point to another. A hole lifts the pen; so does a run of zeros that is hidden. With a floor
 * each unbroken run begins and ends there.
 */
function trace(
  chart: HistoryChart,
  ctx: CanvasRenderingContext2D,
  def: HistorySeries,
  points: Line,
  from = 0,
  to = points.length - 1,
  floor?: number,
): void {
  const { y, h } = chart.plotRect();
  // a line at the floor or the ceiling shows its whole width
  const highest = y + widthOf(def) / 2;
  const lowest = y + h - widthOf(def) / 2;
  const within = (v: number) => Math.min(lowest, Math.max(highest, chart.yOf(v)));
  let down = false;
  const lift = (at: AgePoint) => {
    if (down && floor !== undefined) ctx.lineTo(chart.xOf(at.u), floor);
    down = false;
  };
  const end = Math.min(to, points.length - 1);
  for (let i = from + 1; i <= end; i++) {
    const a = points[i - 1] as AgePoint;
    const b = points[i] as AgePoint;
    if (a.v === null || b.v === null || (def.hideZero && a.v <= 0 && b.v <= 0)) {
      lift(a);
      continue;
    }
    if (!down) {
      ctx.moveTo(chart.xOf(a.u), floor ?? within(a.v));
      if (floor !== undefined) ctx.lineTo(chart.xOf(a.u), within(a.v));
    }
    ctx.lineTo(chart.xOf(b.u), within(b.v));
    down = true;
  }
  lift(points[end] as AgePoint);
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
  trace(chart, ctx, def, points, 0, points.length - 1, y + h);
  ctx.fillStyle = ground;
  ctx.fill();
}
