/** What an error rate leaves of a bit: jitter of both kinds from above, the opening under them. */

import { line } from "../../chart/ink.ts";
import { font, type Rect } from "../../chart/surface.ts";
import { t } from "../../i18n.ts";
import { Drawing } from "./drawing.ts";
import { jitterOf, qOfBer } from "./jitterfit.ts";
import type { BathtubPlot } from "./records.ts";

/** Their colours mean the same in both themes. */
const ZONES = {
  deterministic: { fill: "rgba(232, 138, 10, 0.30)", edge: "warn" },
  random: { fill: "rgba(211, 47, 47, 0.26)", edge: "bad" },
  left: { fill: "rgba(30, 142, 62, 0.22)", edge: "ok" },
} as const;

/**
 * A legend square is 9 wide, which leaves 4 before its text. APART separates two entries, and ROW
 * is the distance between two baselines.
 */
const CHIP = 13;
const APART = 16;
const ROW = 14;

/** The error rates on the lower axis. */
const RATES = [7, 8, 9, 10, 11, 12].map((depth) => ({
  name: `1e-${depth}`,
  q: qOfBer(10 ** -depth),
  asked: depth === 12,
}));

type Zone = (typeof ZONES)[keyof typeof ZONES];

/** Where Q and openings lie on the canvas. */
interface Axes extends Rect {
  readonly qMin: number;
  readonly qMax: number;
  xOf(q: number): number;
  yOf(open: number): number;
}

/**
 * Reaches a little beyond the lowest measured Q on the left and beyond Q12 on the right, so that
 * no marker sits on the edge. P must have a point: the minimum of none is Infinity, and no scale
 * follows from that.
 */
function axesIn({ x, y, w, h }: Rect, { P, Q12 }: BathtubPlot): Axes {
  const qMin = Math.min(...P.map(({ q }) => q)) - 0.15;
  const qMax = Q12 + 0.25;
  return {
    ...{ x, y, w, h, qMin, qMax },
    xOf: (q) => x + ((q - qMin) / (qMax - qMin)) * w,
    // An opening of 1 is the top edge and 0 the bottom one. The clamp holds a fitted line that
    // runs below zero inside the plot.
    yOf: (open) => y + (1 - Math.min(1, Math.max(0, open))) * h,
  };
}

/**
 * Keeps the last plot it was given and paints from it, so a redraw needs no new data. The fitted
 * line open = a + b × Q divides the area: what lies above a is deterministic jitter, what lies
 * between a and the line is random, and the rest is the opening.
 */
export class Bathtub extends Drawing {
  private plot: BathtubPlot | null = null;
  /**
   * Affects just the legend, where shares of a bit become picoseconds; the curves are in shares at
   * either speed.
   */
  private oneGig = false;

  constructor(canvas: HTMLCanvasElement) {
    super(canvas, [300, 200]);
    this.start(t("jitter"));
  }

  /** Null before a deep scan: the plot is not there. */
  show(plot: BathtubPlot | null, oneGig = false): void {
    // Both fields are set before the resize, so that a drawing made from then on has the new plot
    // and the speed that belongs to it.
    this.plot = plot;
    this.oneGig = oneGig;
    this.canvas.hidden = plot === null;
    this.resize();
  }

  draw(): void {
    const ctx = this.blank();
    const { plot } = this;
    if (!ctx || !plot) return;
    // The legend comes first because its number of rows decides where the axes begin. After it the
    // order is one of layers: the zones would cover the grid and the curve if they were painted
    // later.
    const top = this.drawLegend(ctx, plot) + 6;
    const axes = axesIn(this.inside({ left: 52, right: 10, top, bottom: 32 }), plot);
    this.drawZones(ctx, axes, plot);
    this.drawShares(ctx, axes);
    this.drawRates(ctx, axes);
    this.drawCaptions(ctx, axes);
    this.drawOpening(ctx, axes, plot);
  }

  /** In as many rows as it takes. Answers their height. */
  private drawLegend(ctx: CanvasRenderingContext2D, plot: BathtubPlot): number {
    const { dj, rj } = jitterOf(plot, this.oneGig);
    const items: [Zone, string][] = [
      [ZONES.deterministic, t("deterministic jitter {n} ps", { n: Math.round(dj) })],
      [ZONES.random, t("random jitter {n} ps at 1e-12", { n: Math.round(2 * plot.Q12 * rj) })],
      [ZONES.left, t("{n} % of the bit left", { n: Math.round(plot.open12 * 100) })],
    ];
    ctx.font = font(12);
    ctx.textAlign = "left";
    ctx.textBaseline = "alphabetic";
    ctx.lineWidth = 1;
    let [x, y] = [6, 11];
    for (const [zone, text] of items) {
      const width = CHIP + ctx.measureText(text).width;
      // The first entry of a row stays where it is even if it is too wide, since a new row would
      // give it no more room.
      if (x > 6 && x + width > this.w - 6) [x, y] = [6, y + ROW];
      ctx.fillStyle = zone.fill;
      ctx.strokeStyle = this.colour(zone.edge);
      ctx.fillRect(x, y - 7, 9, 9);
      ctx.strokeRect(x, y - 7, 9, 9);
      ctx.fillStyle = this.colour("muted");
      ctx.fillText(text, x + CHIP, y);
      x += width + APART;
    }
    // The lower end of the last row's squares plus some space: 18 for one row, 32 for two.
    return y + 7;
  }

  private drawZones(
    ctx: CanvasRenderingContext2D,
    { x, y, w, h, qMin, qMax, yOf }: Axes,
    { a, b }: BathtubPlot,
  ): void {
    // The line is straight in Q, so its heights at the two ends are enough to bound the zones.
    const [start, end] = [yOf(a + b * qMin), yOf(a + b * qMax)];
    // The corners go round the shape: top left, top right, bottom right, bottom left. That is why
    // the right foot comes before the left one.
    const between = (zone: Zone, left: number, right: number, rightFoot: number, foot: number) => {
      ctx.fillStyle = zone.fill;
      ctx.beginPath();
      ctx.moveTo(x, left);
      ctx.lineTo(x + w, right);
      ctx.lineTo(x + w, rightFoot);
      ctx.lineTo(x, foot);
      ctx.fill();
    };
    // Keeps a strip at least 1 high, so that the zone can still be seen when there is hardly any
    // deterministic jitter and a is close to 1.
    const jitterFoot = Math.max(y + 1, yOf(a));
    between(ZONES.deterministic, y, y, jitterFoot, jitterFoot);
    between(ZONES.random, yOf(a), yOf(a), end, start);
    between(ZONES.left, start, end, y + h, y + h);
  }

  private drawShares(ctx: CanvasRenderingContext2D, { x, w, yOf }: Axes): void {
    ctx.strokeStyle = this.colour("chart-grid");
    ctx.lineWidth = 1;
    ctx.textBaseline = "middle";
    for (const percent of [0, 25, 50, 75, 100]) {
      const y = yOf(percent / 100);
      line(ctx, x, y, x + w, y);
      this.write(`${percent} %`, x - 5, y, "right");
    }
  }

  private drawRates(ctx: CanvasRenderingContext2D, { x, y, w, h, qMin, qMax, xOf }: Axes): void {
    ctx.textBaseline = "top";
    for (const { name, q, asked } of RATES) {
      // The left end depends on the lowest Q that was measured, so some of the rates may lie
      // outside the plot.
      if (q < qMin || q > qMax) continue;
      const at = xOf(q);
      ctx.strokeStyle = this.colour(asked ? "chart-axis" : "chart-grid");
      ctx.setLineDash(asked ? [3, 3] : []);
      line(ctx, at, y, at, y + h);
      // Keeps the name 12 away from both sides, so that it is not cut off; the line itself stays
      // at its true place.
      this.write(name, Math.min(x + w - 12, Math.max(x + 12, at)), y + h + 3, "center");
    }
    // The dashes belong to the context and would otherwise carry over to the solid part of the
    // opening's line.
    ctx.setLineDash([]);
  }

  private drawCaptions(ctx: CanvasRenderingContext2D, { x, y, w }: Axes): void {
    ctx.textBaseline = "alphabetic";
    this.write(t("bit error rate asked of the link"), x + w / 2, this.h - 4, "center");
    ctx.save();
    const height = this.h - y;
    // Moves the origin to the middle of the caption before the quarter turn, so that the text can
    // be centred on 0 and reads upwards. The restore undoes both for what is drawn next.
    ctx.translate(11, y + height / 2);
    ctx.rotate(-Math.PI / 2);
    this.write(t("eye still open, share of one bit"), 0, 0, "center", height);
    ctx.restore();
  }

  /** Solid as far as it was measured. */
  private drawOpening(
    ctx: CanvasRenderingContext2D,
    { qMin, qMax, xOf, yOf }: Axes,
    { P, a, b, Q12, open12 }: BathtubPlot,
  ): void {
    // Up to the highest measured Q the line rests on points; beyond it, towards 1e-12, it is
    // extrapolated and therefore dashed.
    const measured = Math.max(...P.map(({ q }) => q));
    const stretch = (from: number, to: number) =>
      line(ctx, xOf(from), yOf(a + b * from), xOf(to), yOf(a + b * to));
    const circle = (q: number, open: number, radius: number) => {
      ctx.beginPath();
      ctx.arc(xOf(q), yOf(open), radius, 0, 2 * Math.PI);
    };
    ctx.strokeStyle = this.colour("ok");
    ctx.fillStyle = this.colour("ok");
    ctx.lineWidth = 1.6;
    stretch(qMin, measured);
    ctx.setLineDash([3, 3]);
    stretch(measured, qMax);
    ctx.setLineDash([]);
    // The points are drawn at their own openings and not on the line, which shows how well the fit
    // follows them.
    for (const { q, o } of P) {
      circle(q, o, 2.6);
      ctx.fill();
    }
    // The opening at 1e-12 gets a larger dot and a ring, to set the extrapolated value apart from
    // the measured ones.
    circle(Q12, open12, 3.4);
    ctx.fill();
    ctx.lineWidth = 1;
    circle(Q12, open12, 6);
    ctx.stroke();
  }
}
