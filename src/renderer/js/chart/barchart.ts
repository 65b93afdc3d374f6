/**
 * How many items fall into each of a row of categories: a group of bars each, one for every series,
 * with a model curve over them where a caller has one.
 */

import { listed, named } from "../phrases.ts";
import { type BarScale, barScale, shortN } from "./barchart/scale.ts";
import { line, textTip } from "./ink.ts";
import { CanvasChart, type ChartColours, font, type Margin, type Rect } from "./surface.ts";

/**
 * The colour can be written because recolour() changes it in place, on the very objects that the
 * caller passed in.
 */
export interface BarSeries {
  readonly name: string;
  color: string;
}

export interface BarCategory {
  readonly label: string;
  /** Said by the tip in place of the label. */
  readonly hint?: string;
}

export interface BarOptions {
  readonly series?: BarSeries[];
  readonly categories?: readonly BarCategory[];
  /** Logarithmic heights, unless false. */
  readonly log?: boolean;
  readonly yLabel?: string;
  readonly xLabel?: string;
  /** The tip's text of a value. */
  readonly format?: (value: number) => string;
  /** Shown while the chart holds nothing. */
  readonly empty?: string;
  /** The name of the model curve. */
  readonly curve?: string;
  /** Small margins, and no legend of the series. */
  readonly compact?: boolean;
}

export class BarChart extends CanvasChart {
  readonly defs: BarSeries[];
  cats: readonly BarCategory[];
  /** One list for each series, one value for each category. */
  data: (readonly number[])[];
  /**
   * Needs exactly one value for each category; with another length drawCurve() leaves it out.
   */
  curve: readonly number[] | null = null;
  curveColor = "#d9822b";
  /**
   * Without a name the curve is still drawn, but neither the legend nor the tip mentions it.
   */
  readonly curveName: string | null;
  readonly log: boolean;
  readonly yLabel: string;
  readonly xLabel: string;
  readonly empty: string;
  readonly compact: boolean;
  readonly format: (value: number) => string;
  readonly margin: Margin;
  /** The category under the pointer; -1 for none. */
  hover = -1;

  constructor(canvas: HTMLCanvasElement, options: BarOptions = {}) {
    super(canvas, [600, 180]);
    this.defs = options.series ?? [];
    this.cats = options.categories ?? [];
    // One empty list for each series, read as zeros until setData() is called.
    this.data = this.defs.map(() => []);
    this.curveName = options.curve ?? null;
    this.log = options.log ?? true;
    this.yLabel = options.yLabel ?? "";
    this.xLabel = options.xLabel ?? "";
    this.empty = options.empty ?? "";
    this.compact = options.compact ?? false;
    this.format = options.format ?? String;
    // The larger top holds the legend above the plot, the larger bottom a second row for xLabel
    // under the category labels.
    this.margin = this.compact
      ? { left: 46, right: 12, top: 12, bottom: 22 }
      : { left: 46, right: 12, top: 30, bottom: 38 };
    this.followPointer();
    this.start(listed(this.yLabel, this.xLabel));
  }

  protected override recolour({ series, markHot }: Partial<ChartColours>): void {
    // Colours go by position; a series beyond the end of the new palette keeps the one it has.
    for (const [i, def] of this.defs.entries()) def.color = series?.[i] ?? def.color;
    this.curveColor = markHot ?? this.curveColor;
  }

  setCurve(curve: readonly number[] | null): void {
    // Copied, so that later changes to the caller's list do not reach the chart; null stays null
    // and removes the curve.
    this.curve = curve && [...curve];
    this.refresh();
  }

  /** The values stay as they are. */
  setCategories(categories: readonly BarCategory[] | null): void {
    this.cats = categories ?? [];
    this.refresh();
  }

  setData(data: readonly (readonly number[] | null | undefined)[]): void {
    // The result has one list for each series, whatever comes in: a missing list becomes empty and
    // is drawn as zeros, and surplus lists are dropped.
    this.data = this.defs.map((_, i) => [...(data[i] ?? [])]);
    this.refresh();
  }

  /** A chart that comes into sight is drawn then, as its size changes. */
  private refresh(): void {
    if (this.canvas.isConnected) this.draw();
  }

  draw(): void {
    // Worked out anew at each drawing, since the pointer, the size or the categories may have
    // changed since the last one.
    this.hover = -1;
    const ctx = this.blank();
    const plot = this.inside(this.margin);
    if (!ctx || plot.w <= 0 || plot.h <= 0) return;
    ctx.fillStyle = this.theme.band;
    ctx.fillRect(plot.x, plot.y, plot.w, plot.h);

    // The leading 0 keeps the maximum of no values from being -Infinity. The curve counts too, so
    // that its peak fits under the top of the scale.
    const most = Math.max(0, ...this.data.flat(), ...(this.curve ?? []));
    // The parts below divide the width by the number of categories, so they need at least one.
    if (this.cats.length > 0) {
      const scale = barScale(most, this.log);
      // Must come before drawBars(), which lights up the slot under the pointer.
      if (this.pointer) this.hover = this.categoryAt(plot, this.pointer.x);
      this.drawGrid(ctx, plot, scale);
      this.drawBars(ctx, plot, scale);
      this.drawCurve(ctx, plot, scale);
      this.drawLabels(ctx, plot);
      this.drawLegend(ctx, plot);
    }
    // Zeros throughout count as nothing, so the text can stand over a grid that is already drawn.
    if (this.empty && (most === 0 || this.cats.length === 0)) {
      ctx.font = font(12);
      ctx.textAlign = "center";
      ctx.textBaseline = "middle";
      ctx.fillStyle = this.theme.muted;
      ctx.fillText(this.empty, plot.x + plot.w / 2, plot.y + plot.h / 2);
    }
    // Comes last, so that the tip lies over bars, curve and legend.
    if (this.pointer && this.hover >= 0) {
      textTip(ctx, this.theme, this.pointer, this, this.tipLines(this.hover));
    }
  }

  private categoryAt({ x, w }: Rect, at: number): number {
    // With 10 categories over 540 px, a pointer 135 px into the plot gives 2.5 and so index 2.
    // Exactly at the right edge it gives 10, which is out of range and becomes -1.
    const index = Math.floor(((at - x) / w) * this.cats.length);
    return index >= 0 && index < this.cats.length ? index : -1;
  }

  private drawGrid(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, scale: BarScale): void {
    ctx.font = font(11);
    ctx.textAlign = "right";
    ctx.textBaseline = "middle";
    ctx.fillStyle = this.theme.muted;
    ctx.strokeStyle = this.theme.grid;
    ctx.lineWidth = 1;
    for (const tick of scale.ticks) {
      // On a logarithmic scale the lowest tick, 1, lies above the base line: with a top of 100 its
      // share is log 2 / log 101, about 0.15. The line is rounded to a sharp row while the label
      // keeps the exact height.
      const height = y + h * (1 - scale.share(tick));
      const sharp = Math.round(height) + 0.5;
      line(ctx, x, sharp, x + w, sharp);
      ctx.fillText(shortN(tick), x - 5, height);
    }
    ctx.strokeStyle = this.theme.axis;
    line(ctx, x, y + h + 0.5, x + w, y + h + 0.5);
  }

  private drawBars(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, scale: BarScale): void {
    const { cats, defs, data, theme } = this;
    const slot = w / cats.length;
    // Six pixels of a slot stay free between groups. A slot of 54 px with two series would give 24
    // each and is held to 18; one of 40 px with four gives 8.5. The lower limit of 3 lets groups
    // outgrow very narrow slots.
    const wide = Math.max(3, Math.min(18, (slot - 6) / defs.length));
    for (let i = 0; i < cats.length; i++) {
      if (i === this.hover) {
        ctx.fillStyle = theme.grid;
        ctx.fillRect(x + slot * i, y, slot, h);
      }
      // Centres the group in its slot: two bars of 18 px in a slot of 54 begin at 27 - 18 = 9 px.
      const first = x + slot * (i + 0.5) - (defs.length * wide) / 2;
      for (const [j, { color }] of defs.entries()) {
        const value = data[j]?.[i] ?? 0;
        // A small value gets at least 2 px so that it can be seen; zero gets a stub of the same
        // height in the grid's colour, which marks the place as empty.
        const tall = value > 0 ? Math.max(2, h * scale.share(value)) : 2;
        ctx.fillStyle = value > 0 ? color : theme.grid;
        const left = Math.round(first + j * wide) + 0.5;
        ctx.fillRect(left, y + h - tall, Math.max(2, wide - 2), tall);
      }
    }
  }

  /** Smooth, and never above its highest point or below its lowest. */
  private drawCurve(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect, scale: BarScale): void {
    const { curve, cats } = this;
    // Covers a missing curve as well, whose length is undefined. After setCategories() with a new
    // count, the old curve stays away until setCurve() brings one that fits.
    if (curve?.length !== cats.length) return;
    const at = (i: number) => x + (w / cats.length) * (i + 0.5);
    const height = (i: number) => y + h * (1 - scale.share(Math.max(0, curve[i] ?? 0)));
    const last = curve.length - 1;
    ctx.beginPath();
    ctx.moveTo(at(0), height(0));
    for (let i = 1; i < last; i++) {
      // Each inner point only pulls the line towards itself, and the pieces meet halfway between
      // neighbours. The line therefore touches the first and last values, but a lone peak between
      // them is drawn lower than its value. One or two categories skip the loop.
      const [midX, midY] = [(at(i) + at(i + 1)) / 2, (height(i) + height(i + 1)) / 2];
      ctx.quadraticCurveTo(at(i), height(i), midX, midY);
    }
    ctx.lineTo(at(last), height(last));
    ctx.strokeStyle = this.curveColor;
    ctx.lineWidth = 2;
    ctx.lineJoin = "round";
    ctx.stroke();
  }

  /** As many category labels as fit, evenly. */
  private drawLabels(ctx: CanvasRenderingContext2D, { x, y, w, h }: Rect): void {
    const { cats, xLabel } = this;
    const slot = w / cats.length;
    ctx.font = font(11);
    ctx.textAlign = "center";
    ctx.textBaseline = "top";
    ctx.fillStyle = this.theme.muted;
    const widest = Math.max(...cats.map(({ label }) => ctx.measureText(label).width));
    // If the widest label is 34 px and a slot 20, then (34 + 6) / 20 = 2, so every second label is
    // written. The limit at the number of categories still leaves the first one.
    const every = Math.min(cats.length, Math.max(1, Math.ceil((widest + 6) / slot)));
    for (let i = 0; i < cats.length; i += every) {
      const at = x + slot * (i + 0.5);
      // Later labels lie even further right, so the loop can end here. The first label is exempt
      // and is written in any case.
      if (i > 0 && at + widest / 2 > this.w) break; // it would be cut
      ctx.fillText(cats[i]?.label ?? "", at, y + h + 5);
    }
    if (xLabel) ctx.fillText(xLabel, x + w / 2, this.h - 13);
  }

  private drawLegend(ctx: CanvasRenderingContext2D, { x, y, w }: Rect): void {
    const { muted } = this.theme;
    ctx.font = font(12);
    ctx.textAlign = "left";
    ctx.textBaseline = "alphabetic";
    let left = x;
    // A compact chart skips the series here, but still gets the curve's name and yLabel below.
    for (const { name, color } of this.compact ? [] : this.defs) {
      ctx.fillStyle = color;
      ctx.fillRect(left, y - 11, 8, 8);
      ctx.fillStyle = muted;
      ctx.fillText(name, left + 11, y - 3);
      // Swatch and text take 11 px plus the name's width, then 14 px stay free: after a name of 40
      // px the next entry begins 65 px on.
      left += 11 + ctx.measureText(name).width + 14;
    }
    ctx.fillStyle = muted;
    if (this.curve && this.curveName) {
      ctx.fillText(this.curveName, left + 16, y - 3);
      ctx.strokeStyle = this.curveColor;
      ctx.lineWidth = 2;
      line(ctx, left, y - 7, left + 12, y - 7);
    }
    if (this.yLabel) {
      ctx.font = font(11);
      ctx.textAlign = "right";
      ctx.fillText(this.yLabel, x + w, y - 3);
    }
  }

  private tipLines(i: number): string[] {
    const { cats, defs, data, curve, curveName, format } = this;
    // An empty hint falls back to the label, and a value missing from the data reads as 0, just as
    // its bar is drawn.
    const lines = [
      cats[i]?.hint || cats[i]?.label || "",
      ...defs.map(({ name }, j) => named(name, format(data[j]?.[i] ?? 0))),
    ];
    if (curve && curveName) {
      // Rounded to one decimal before formatting, as a model value is seldom whole: 3.14159
      // becomes 3.1.
      lines.push(named(curveName, format(Math.round((curve[i] ?? 0) * 10) / 10)));
    }
    return lines;
  }
}
