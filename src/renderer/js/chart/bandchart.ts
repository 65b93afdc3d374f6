/** The smallest and the largest value of every second, as a band between two lines. */

import { hexToRgba, line, textTip } from "./ink.ts";
import { wholeNumber } from "./numbers.ts";
import { CanvasChart, type ChartColours, font, type Rect } from "./surface.ts";

/**
 * A step's two values are drawn at the middle of its second, t + 0.5, while the time axis runs
 * from the start of the first step to the end of the last.
 */
export interface BandStep {
  /** A whole second: the step covers it up to the next one. */
  readonly t: number;
  readonly lo: number;
  readonly hi: number;
}

export interface BandOptions {
  /** The text of an age in seconds, 0 at the newest edge and negative before it. */
  readonly xFormat?: (age: number) => string;
  readonly yFormat?: (value: number) => string;
}

/**
 * The left margin is a minimum: plot() widens it when a label needs more.
 */
const MARGIN = { left: 74, right: 14, top: 10, bottom: 24 };
/** Between a value's label and the plot. */
const GAP = 5;
/**
 * In rising order, since drawTimes() takes the first step that gives six intervals or fewer.
 */
const TIME_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600];

/** From the first step to the end of the last, and the heights they need. */
interface Window {
  /**
   * Times and values are in the data's units; x() and y() turn them into canvas pixels, with
   * larger values higher up.
   */
  readonly tLo: number;
  readonly tHi: number;
  readonly vLo: number;
  readonly vHi: number;
  x(t: number): number;
  y(v: number): number;
}

/** The values that have a line across. */
const valuesOf = ({ vLo, vHi }: Window): number[] =>
  [0, 1, 2, 3, 4].map((i) => vLo + (i / 4) * (vHi - vLo));

export class BandChart extends CanvasChart {
  band: readonly BandStep[] = [];
  /**
   * Field initialisers run after super(), so the theme is already there to be read.
   */
  color = this.theme.series[0] ?? "";
  readonly xFormat: (age: number) => string;
  /** May be replaced between drawings. */
  yFormat: (value: number) => string;
  readonly margin = MARGIN;

  constructor(canvas: HTMLCanvasElement, { xFormat, yFormat }: BandOptions = {}) {
    super(canvas, [600, 200]);
    this.xFormat = xFormat ?? wholeNumber;
    this.yFormat = yFormat ?? wholeNumber;
    // Both formats are set before this point because drawing writes its labels with them.
    this.followPointer();
    this.start();
  }

  protected override recolour({ series }: Partial<ChartColours>): void {
    this.color = series?.[0] ?? this.color;
  }

  /** In ascending time; seconds may be missing. */
  setData(band: readonly BandStep[] | null): void {
    // The list is kept, not copied, so a change made to it by the caller shows at the next
    // drawing.
    this.band = band ?? [];
    this.draw();
  }

  /**
   * Each layer covers the one before: ground, grid and labels, band, pointer. Without data the
   * bare ground remains.
   */
  draw(): void {
    const ctx = this.blank();
    if (!ctx) return;
    const plot = this.plot(ctx);
    if (plot.w <= 0 || plot.h <= 0) return;
    ctx.fillStyle = this.theme.band;
    ctx.fillRect(plot.x, plot.y, plot.w, plot.h);
    const view = this.view(plot);
    if (!view) return;
    this.drawValues(ctx, plot, view);
    this.drawTimes(ctx, plot, view);
    this.drawBand(ctx, view);
    this.drawPointer(ctx, plot, view);
  }

  /** The margin gives way to labels that are too long for it. */
  private plot(ctx: CanvasRenderingContext2D): Rect {
    const { margin, yFormat } = this;
    // This first view serves to find the label values alone. They depend on the data and not on
    // the rectangle, so they still hold once the margin has grown.
    const view = this.view(this.inside(margin));
    // The font has to be set before measuring, and must be the one that drawValues() writes with.
    ctx.font = font(11);
    const widths = (view ? valuesOf(view) : []).map((v) => ctx.measureText(yFormat(v)).width);
    // A label 70 px wide needs 70 + 2 * 5 = 80 px, so the margin grows from 74 to 80; one of 60 px
    // leaves it at 74.
    return this.inside({
      ...margin,
      left: Math.max(margin.left, ...widths.map((w) => w + 2 * GAP)),
    });
  }

  private view({ x, y, w, h }: Rect): Window | null {
    const [first, last] = [this.band[0], this.band.at(-1)];
    if (!first || !last) return null;
    const tLo = first.t;
    // The last step lasts a full second, so even a single step spans 1 and x() does not divide by
    // zero. Steps from 100 to 159 give a window from 100 to 160.
    const tHi = last.t + 1;
    let vLo = Number.POSITIVE_INFINITY;
    let vHi = Number.NEGATIVE_INFINITY;
    for (const { lo, hi } of this.band) {
      vLo = Math.min(vLo, lo);
      vHi = Math.max(vHi, hi);
    }
    // A flat band has no height to divide by. With 5 throughout, the range becomes 4 to 6, and
    // 3.88 to 6.12 with the room added below.
    if (vHi <= vLo) [vLo, vHi] = [vLo - 1, vLo + 1];
    const room = 0.06 * (vHi - vLo);
    vLo -= room;
    vHi += room;
    return {
      tLo,
      tHi,
      vLo,
      vHi,
      x: (t) => x + ((t - tLo) / (tHi - tLo)) * w,
      y: (v) => y + h - ((v - vLo) / (vHi - vLo)) * h,
    };
  }

  private drawValues(ctx: CanvasRenderingContext2D, { x, w }: Rect, view: Window): void {
    const { grid, axis, muted } = this.theme;
    const across = (v: number) => {
      const height = Math.round(view.y(v)) + 0.5;
      line(ctx, x, height, x + w, height);
    };
    ctx.font = font(11);
    ctx.textAlign = "right";
    ctx.textBaseline = "middle";
    ctx.fillStyle = muted;
    ctx.strokeStyle = grid;
    ctx.lineWidth = 1;
    for (const value of valuesOf(view)) {
      across(value);
      ctx.fillText(this.yFormat(value), x - GAP, view.y(value));
    }
    // Drawn last, over the grid. A band from 0 to 100 is widened to -6 to 106, so it gets this
    // line too.
    ctx.strokeStyle = axis;
    if (view.vLo < 0 && view.vHi > 0) across(0);
  }

  /** Ages count from the newest edge, so a label keeps its place while the band moves on. */
  private drawTimes(ctx: CanvasRenderingContext2D, { x, y, h }: Rect, view: Window): void {
    const span = view.tHi - view.tLo;
    // A span of 60 s takes steps of 10, as 60 / 10 = 6; 61 s takes 15. Spans over six hours stay
    // at 3600 and get more labels.
    const step = TIME_STEPS.find((seconds) => span / seconds <= 6) ?? 3600;
    // Font, text colour and line width are still those that drawValues() has set, so it must run
    // first.
    ctx.textBaseline = "top";
    ctx.strokeStyle = this.theme.grid;
    for (let age = 0; age <= span; age += step) {
      const at = view.x(view.tHi - age);
      const sharp = Math.round(at) + 0.5;
      line(ctx, sharp, y, sharp, y + h);
      // The newest label ends at its mark and one near the left edge begins there, so that neither
      // runs out over the side of the plot.
      ctx.textAlign = age === 0 ? "right" : at < x + 30 ? "left" : "center";
      ctx.fillText(this.xFormat(-age), at, y + h + 5);
    }
  }

  private drawBand(ctx: CanvasRenderingContext2D, view: Window): void {
    const { band, color } = this;
    // On a fresh path the first lineTo only sets the starting point. A missing second is bridged
    // by a straight line.
    const upper = () => {
      for (const { t, hi } of band) ctx.lineTo(view.x(t + 0.5), view.y(hi));
    };
    const lower = () => {
      // Runs backwards, so that after upper() the path goes round the area; toReversed() leaves
      // the band itself in order.
      for (const { t, lo } of band.toReversed()) ctx.lineTo(view.x(t + 0.5), view.y(lo));
    };
    ctx.beginPath();
    upper();
    lower();
    ctx.fillStyle = hexToRgba(color, 0.35);
    ctx.fill();
    ctx.strokeStyle = color;
    // Each edge is stroked as a path of its own, which leaves the two ends of the band without an
    // upright line.
    for (const edge of [upper, lower]) {
      ctx.beginPath();
      edge();
      ctx.stroke();
    }
  }

  private drawPointer(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, view: Window): void {
    const { pointer, theme } = this;
    // The pointer's height does not matter, just whether it is within the plot's width.
    if (!pointer || pointer.x < x || pointer.x > x + w) return;
    const t = view.tLo + ((pointer.x - x) / w) * (view.tHi - view.tLo);
    const distance = (step: BandStep) => Math.abs(step.t + 0.5 - t);
    // reduce() without a start value throws on an empty list; draw() has returned by then if there
    // are no steps. Of two equally near, the earlier stays.
    const step = this.band.reduce((best, each) => (distance(each) < distance(best) ? each : best));
    ctx.strokeStyle = theme.axis;
    ctx.lineWidth = 1;
    line(ctx, view.x(step.t + 0.5), y, view.x(step.t + 0.5), y + h);
    // The age is taken at the end of the step, so the newest reads 0: with tHi at 160, step 159
    // gives 159 + 1 - 160 = 0 and step 100 gives -59.
    textTip(ctx, theme, pointer, this, [
      this.xFormat(step.t + 1 - view.tHi),
      `max ${this.yFormat(step.hi)}`,
      `min ${this.yFormat(step.lo)}`,
    ]);
  }
}
