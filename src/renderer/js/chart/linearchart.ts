/**
 * One quantity on a plain time axis: live, as a smooth curve that moves left while time passes, or
 * as a plan, whose time runs from its start at the left edge.
 */

import { isSetBack } from "../clocksetback.ts";
import { t } from "../i18n.ts";
import { line, textWithin } from "./ink.ts";
import { dataRange, fitted, niceStep, type Range } from "./linearchart/range.ts";
import { runsOf, type Sample, smooth } from "./linearchart/smooth.ts";
import { plainNumber, wholeNumber } from "./numbers.ts";
import { CanvasChart, type ChartColours, font, type Rect } from "./surface.ts";

export interface LinearOptions {
  /** The text of a value, unit included. */
  readonly format?: (value: number) => string;
  /** Seconds across the plot; 120 unless told. */
  readonly span?: number;
  /** What the chart shows, for a screen reader: the drawing has no caption. */
  readonly yLabel?: string;
  /** Pinned ends of the scale; the samples choose the others. */
  readonly yMin?: number;
  readonly yMax?: number;
  /** The quantity's own scale: the chart shows the piece of it that the values need. */
  readonly yFit?: Range;
  /** 'now' for a live chart, 'start' for a plan. */
  readonly origin?: "now" | "start";
  /** Each value is held until the next one. */
  readonly step?: boolean;
}

const MARGIN = { left: 74, right: 20, top: 12, bottom: 22 };
/** Live samples wait past the right edge, so that each one slides in. */
const EDGE_S = 2;
/** How much of the way to its new range the scale goes in one tick. */
const EASE = 0.2;

/** Up to each span in seconds, the time between two labels. */
const TIME_STEPS = [
  [12, 2],
  [30, 5],
  [75, 10],
  [150, 30],
  [360, 60],
  [900, 120],
  [1800, 300],
] as const;

function timeText(s: number, step: number): string {
  if (step < 1) return `${Math.round(s * 1000)} ms`;
  if (s >= 120 && s % 60 === 0) return `${s / 60} min`;
  return `${plainNumber(Math.round(s * 1000) / 1000)} s`;
}

export class LinearChart extends CanvasChart {
  /** Oldest first; wall-clock seconds, or seconds from the plan's start. */
  data: Sample[] = [];
  span: number;
  readonly origin: "now" | "start";
  readonly step: boolean;
  readonly format: (value: number) => string;
  readonly yLabel: string;
  readonly yMin: number | undefined;
  readonly yMax: number | undefined;
  readonly yFit: Range | undefined;
  /** The scale as it is drawn; both 0 before the first range. */
  yLo = 0;
  yHi = 0;
  /** The step a fitted scale ends on; 0 without one. */
  yStep = 0;
  /** The time at the right end. */
  now: number | undefined;
  color = this.theme.series[0] ?? "";
  readonly margin = MARGIN;

  constructor(canvas: HTMLCanvasElement, options: LinearOptions = {}) {
    super(canvas, [0, 0]);
    this.span = options.span ?? 120;
    this.origin = options.origin ?? "now";
    this.step = options.step ?? false;
    this.format = options.format ?? wholeNumber;
    this.yLabel = options.yLabel ?? "";
    this.yMin = options.yMin;
    this.yMax = options.yMax;
    this.yFit = options.yFit;
    this.start(this.yLabel);
  }

  protected override recolour({ series }: Partial<ChartColours>): void {
    this.color = series?.[0] ?? this.color;
  }

  push(t: number, v: number): void {
    if (this.origin === "now" && isSetBack(this.data.at(-1)?.t ?? t, t)) this.clear();
    this.data.push({ t, v });
    if (this.origin === "start") return;
    while (this.data[0] && this.data[0].t < t - this.span - 10) this.data.shift();
  }

  /** A plan takes the place of the last one, and brings its own length. */
  setPlan(points: readonly Sample[], span?: number): void {
    this.data = [...points];
    this.span = span || this.span;
    this.draw();
  }

  clear(): void {
    this.data = [];
    this.yLo = 0;
    this.yHi = 0;
  }

  tick(): void {
    this.now = this.origin === "now" ? Date.now() / 1000 : this.span;
    this.updateRange();
    this.draw();
  }

  /** The values from a second before the left edge on. */
  private valuesInView(): Range | null {
    const from = (this.now ?? 0) - this.span - 1;
    let range: [number, number] | null = null;
    for (const { t, v } of this.data) {
      if (t >= from) range = range ? [Math.min(range[0], v), Math.max(range[1], v)] : [v, v];
    }
    return range;
  }

  private updateRange(): void {
    if (this.origin === "start") this.now = this.span;
    const values = this.valuesInView();
    const free = dataRange(values);
    let [lo, hi] = [this.yMin ?? free[0], this.yMax ?? free[1]];
    if (this.yFit) {
      const fit = fitted(this.yFit, values, this.plotRect().h);
      [lo, hi] = fit.range;
      this.yStep = fit.step;
    }
    const first = this.yLo === 0 && this.yHi === 0;
    if (first || (this.yFit && this.origin === "start")) {
      this.yLo = lo;
      this.yHi = hi;
      return;
    }
    const near = 0.002 * (hi - lo);
    const ease = (from: number, to: number) => {
      const next = from + (to - from) * EASE;
      return Math.abs(to - next) < near ? to : next;
    };
    this.yLo = ease(this.yLo, lo);
    this.yHi = ease(this.yHi, hi);
  }

  private plotRect(): Rect {
    return this.inside(this.margin);
  }

  private xOf(t: number): number {
    const { x, w } = this.plotRect();
    if (this.origin === "start") return x + (t / this.span) * w;
    const now = this.now ?? Date.now() / 1000;
    return x + ((t - (now - this.span)) / (this.span - EDGE_S)) * w;
  }

  private yOf(v: number): number {
    const { y, h } = this.plotRect();
    return y + h - ((v - this.yLo) / (this.yHi - this.yLo || 1)) * h;
  }

  draw(): void {
    // A plan has no ticks, but its scale depends on the chart's height, which may have changed.
    if (this.origin === "start") this.updateRange();
    const ctx = this.blank();
    if (!ctx || this.w < 10 || this.h < 10) return;
    const plot = this.plotRect();
    ctx.font = font(11);
    ctx.lineWidth = 1;
    ctx.textBaseline = "alphabetic";
    this.drawTimes(ctx, plot);
    this.drawValues(ctx, plot);
    const broken = this.yFit !== undefined && this.yLo > this.yFit[0];
    this.drawAxes(ctx, plot, broken);
    if (this.data.length < 2) return;
    ctx.save();
    ctx.beginPath();
    ctx.rect(plot.x, plot.y, plot.w, plot.h);
    ctx.clip();
    ctx.strokeStyle = this.color;
    ctx.lineWidth = 2;
    ctx.lineJoin = "round";
    ctx.lineCap = "round";
    if (this.step) this.drawSteps(ctx, plot, !broken);
    else this.drawCurve(ctx);
    ctx.restore();
  }

  private drawTimes(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect): void {
    const { span, origin, theme } = this;
    const coarse = TIME_STEPS.find(([longest]) => span <= longest)?.[1] ?? 600;
    const step = span < 4 ? niceStep(span, 5) : coarse;
    const now = this.now ?? Date.now() / 1000;
    ctx.textAlign = "center";
    ctx.fillStyle = theme.axis;
    ctx.strokeStyle = theme.grid;
    ctx.setLineDash([2, 3]);
    for (let k = 0; k * step <= span + 1e-9; k++) {
      const s = k * step;
      const at = this.xOf(origin === "start" ? s : now - EDGE_S - s);
      if (at < x - 1 || at > x + w + 1) continue;
      line(ctx, at, y, at, y + h);
      const time = timeText(s, step);
      const text = origin === "start" ? time : s === 0 ? t("now") : `-${time}`;
      textWithin(ctx, text, at, y + h + 15, this.w);
    }
    ctx.setLineDash([]);
  }

  /** Both ends of the scale, and between them the steps that keep clear of these. */
  private drawValues(ctx: CanvasRenderingContext2D, { x, w, h }: Rect): void {
    const { yLo, yHi } = this;
    const range = yHi - yLo;
    const room = Math.max(0.12 * range, (17 * range) / h);
    const want = Math.max(1, Math.min(5, Math.round(h / 34)));
    const step = this.yStep || niceStep(range, want);
    const values = [yLo, yHi];
    for (let k = Math.ceil(yLo / step - 1e-9); k * step < yHi - 1e-9; k++) {
      if (k * step - yLo > room && yHi - k * step > room) values.push(k * step);
    }
    ctx.textAlign = "right";
    ctx.setLineDash([2, 3]);
    for (const value of values) {
      const at = this.yOf(value);
      line(ctx, x, at, x + w, at);
      ctx.fillText(this.format(value), x - 8, at + 4);
    }
    ctx.setLineDash([]);
  }

  /** A scale that doesn't begin at its own low end shows a break. */
  private drawAxes(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, broken: boolean): void {
    ctx.strokeStyle = this.theme.axis;
    ctx.beginPath();
    ctx.moveTo(x, y);
    ctx.lineTo(x, y + h);
    ctx.lineTo(x + w, y + h);
    ctx.stroke();
    if (!broken) return;
    const middle = y + h - 9;
    ctx.fillStyle = this.theme.surface;
    ctx.fillRect(x - 5, middle - 4, 10, 7);
    ctx.lineWidth = 1.2;
    line(ctx, x - 5, middle + 1, x + 5, middle - 3);
    line(ctx, x - 5, middle + 4, x + 5, middle);
  }

  private drawSteps(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, filled: boolean): void {
    ctx.beginPath();
    for (const [i, { t, v }] of this.data.entries()) {
      const next = this.data[i + 1];
      ctx.lineTo(this.xOf(t), this.yOf(v));
      ctx.lineTo(next ? this.xOf(next.t) : x + w, this.yOf(v));
    }
    ctx.stroke();
    if (!filled) return;
    ctx.lineTo(x + w, y + h);
    ctx.lineTo(this.xOf(this.data[0]?.t ?? 0), y + h);
    ctx.globalAlpha = 0.12;
    ctx.fillStyle = this.color;
    ctx.fill();
  }

  private drawCurve(ctx: CanvasRenderingContext2D): void {
    for (const run of runsOf(this.data)) {
      ctx.beginPath();
      for (const { t, v } of smooth(run)) {
        // a single sample has no line to be part of, and is drawn as a dot
        if (run.length === 1) ctx.arc(this.xOf(t), this.yOf(v), 1, 0, 2 * Math.PI);
        else ctx.lineTo(this.xOf(t), this.yOf(v));
      }
      ctx.stroke();
    }
  }
}
