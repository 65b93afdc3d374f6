/**
 * A quantity over the last 22 hours: its history, its scale, and a crosshair that reads every
 * series at one instant, on all charts linked with this one.
 */

import { listed } from "../phrases.ts";
import { type AgePoint, EDGE_LAG, edge, N_RES, SampleRings } from "./agechart.ts";
import type {
  ChartMark,
  HistoryOptions,
  HistorySeries,
  Hovered,
  ReferenceLine,
} from "./historychart/model.ts";
import { paint } from "./historychart/paint.ts";
import { type StripTip, stripTip } from "./historychart/strip.ts";
import { wholeNumber } from "./numbers.ts";
import { CanvasChart, type ChartColours, type Margin, type Place, type Rect } from "./surface.ts";

export type {
  ChartMark,
  HistorySeries,
} from "./historychart/model.ts";
export { shortNumber } from "./numbers.ts";
export { EDGE_LAG };

const TOP_STEP = 1.25;
const HEADROOM = 1.15;
/** A reference line never lies at the very top. */
const REF_ROOM = 1.6;

const laggedClock = (): number => Date.now() / 1000 - EDGE_LAG;

export class HistoryChart extends CanvasChart {
  readonly defs: HistorySeries[];
  readonly rings: readonly SampleRings[];
  /** One for each series, as of `rebuildNow`. */
  lines: (readonly AgePoint[])[];
  marks: readonly ChartMark[] = [];

  fixedMax: number | null;
  logY: boolean;
  bottom: number;
  top = 1;
  refs: readonly ReferenceLine[];
  readonly format: (value: number, series: number) => string;
  readonly yLabel: string;
  readonly strip: HistoryOptions["strip"];
  readonly margin: Margin;

  /** Seconds since the epoch: the instant at the right edge. */
  rebuildNow = laggedClock();
  /** Where a linked chart's pointer is on the axis. */
  shadowU: number | null = null;
  group: readonly HistoryChart[] | null = null;
  hovered: Hovered | null = null;
  /** Called by a click while the readout names something. */
  onPick: ((hovered: Hovered) => void) | null = null;
  /** Up while the pointer is over the capture strip. */
  stripHover: StripTip | null = null;

  /** For paper: one band over the whole width, and clock times below it. */
  bandOnly: number | null = null;
  absoluteX = false;

  constructor(canvas: HTMLCanvasElement, options: HistoryOptions = {}) {
    super(canvas, [600, 200]);
    this.theme.band = "rgba(154,161,171,0.07)";
    this.defs = options.series ?? [];
    this.rings = this.defs.map(({ fold }) => new SampleRings(fold));
    this.lines = this.defs.map(() => []);
    this.format = options.format ?? wholeNumber;
    this.fixedMax = options.yMax ?? null;
    this.bottom = options.yMin ?? 1;
    this.yLabel = options.yLabel ?? "";
    this.refs = options.refs ?? [];
    this.logY = options.logY ?? false;
    this.strip = options.strip ?? null;
    this.margin = { left: this.yLabel ? 62 : 46, right: 20, top: 12, bottom: 22 };
    this.followPointer();
    canvas.addEventListener("click", () => {
      if (this.hovered) this.onPick?.(this.hovered);
    });
    const shown = this.defs.filter(({ hidden }) => !hidden).map(({ name }) => name);
    this.start(listed(this.yLabel, ...shown));
  }

  /** Charts of one instant: each shows the crosshair of the one under the pointer. */
  static link(charts: readonly (HistoryChart | null | undefined)[]): readonly HistoryChart[] {
    const group = charts.filter((chart) => !!chart);
    for (const chart of group) chart.group = group;
    return group;
  }

  /** Shows the linked charts where this one is read; null takes their crosshairs away. */
  share(u: number | null): void {
    for (const chart of this.group ?? []) {
      if (chart === this || chart.shadowU === u) continue;
      chart.shadowU = u;
      chart.draw();
    }
  }

  protected override point(at: Place | null): void {
    this.stripHover = at && stripTip(this, at);
    super.point(at);
    this.share(at && this.uOf(at.x));
  }

  /** A series in one of the old theme's colours takes the new one's: paper is always light. */
  protected override recolour({ series }: Partial<ChartColours>): void {
    for (const def of this.defs) {
      def.color = series?.[this.theme.series.indexOf(def.color)] ?? def.color;
    }
  }

  override resize(): void {
    this.stripHover = null;
    this.shadowU = null;
    super.resize();
  }

  /** One sample for each series; a missing one counts as 0, null is a hole. */
  push(now: number, values: readonly (number | null | undefined)[]): void {
    for (const [i, rings] of this.rings.entries()) {
      rings.add(now, values[i] === undefined ? 0 : values[i]);
    }
  }

  /** A sample of one series alone; a missing one is a hole. */
  pushOne(now: number, i: number, value?: number | null): void {
    this.rings[i]?.add(now, value);
  }

  setMarks(marks?: readonly ChartMark[] | null): void {
    this.marks = marks ?? [];
  }

  /** Forgets the history, and nothing else. */
  clear(): void {
    for (const rings of this.rings) rings.clear();
    this.lines = this.defs.map(() => []);
    this.marks = [];
    this.hovered = null;
    this.top = this.fixedMax ?? 1;
    this.draw();
  }

  /** Brings lines and scale up to the clock, and draws. */
  tick(): void {
    this.rebuildNow = laggedClock();
    for (const [i, rings] of this.rings.entries()) this.lines[i] = rings.series(this.rebuildNow);
    this.top = this.fixedMax ?? (this.logY ? this.decadeTop() : this.linearTop());
    this.draw();
  }

  private peak(): number {
    let peak = 1;
    for (const [i, line] of this.lines.entries()) {
      if (this.defs[i]?.unscaled) continue;
      for (const { v } of line) if (v !== null && v > peak) peak = v;
    }
    return peak;
  }

  /** The next decade above the peak, and at least two of them in all. */
  private decadeTop(): number {
    const peak = this.peak();
    const decade = 10 ** Math.ceil(Math.log10(peak));
    return Math.max(decade > peak ? decade : decade * 10, this.bottom * 100);
  }

  /** In steps, so that the picture does not change its scale with every sample. */
  private linearTop(): number {
    const floor = this.refs.reduce((most, { v }) => Math.max(most, v * REF_ROOM), this.peak());
    let top = 1;
    while (top < floor * HEADROOM) top *= TOP_STEP;
    return top;
  }

  plotRect(): Rect {
    return this.inside(this.margin);
  }

  xOf(u: number): number {
    const { left, right } = this.margin;
    const from = this.bandOnly === null ? 0 : edge(this.bandOnly);
    const to = this.bandOnly === null ? N_RES : edge(this.bandOnly + 1);
    return left + (this.w - left - right) * (1 - (u - from) / (to - from));
  }

  uOf(x: number): number {
    const r = this.plotRect();
    return Math.min(N_RES, Math.max(0, N_RES * (1 - (x - r.x) / r.w)));
  }

  yOf(v: number): number {
    const { top: above, bottom: below } = this.margin;
    const share = this.logY
      ? Math.log10(Math.min(this.top, Math.max(this.bottom, v)) / this.bottom) /
        Math.log10(this.top / this.bottom)
      : Math.min(this.top, Math.max(0, v)) / this.top;
    return above + (this.h - above - below) * (1 - share);
  }

  yTicks(): number[] {
    if (!this.logY) return [0, 0.25, 0.5, 0.75, 1].map((share) => share * this.top);
    const ticks: number[] = [];
    for (let tick = this.bottom; tick <= this.top * 1.0001; tick *= 10) ticks.push(tick);
    return ticks;
  }

  /** Whether a band holds anything worth a picture. */
  hasBandData(b: number): boolean {
    const [from, to] = [edge(b), edge(b + 1)];
    return this.lines.some((line) => line.some(({ u, v }) => u >= from && u <= to && !!v));
  }

  draw(): void {
    const ctx = this.blank();
    if (ctx) paint(this, ctx);
  }
}
