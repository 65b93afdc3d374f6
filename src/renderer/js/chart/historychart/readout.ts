/** The crosshair, and what every series says at its instant. */

import { t } from "../../i18n.ts";
import { nearest, sampleTime, stepU, valueAt } from "../agechart.ts";
import type { HistoryChart } from "../historychart.ts";
import { line, tipGround } from "../ink.ts";
import { font, type Place, type Rect } from "../surface.ts";
import { recordedAt, STRIP_ALPHA, stripPieces } from "./strip.ts";

/**
 * `alpha` applies to the swatch alone; drawTip takes it as 1 when it is left out.
 */
export interface Row {
  readonly color: string;
  readonly alpha?: number;
  readonly name: string;
  readonly text: string;
}

interface Tip {
  readonly title: string;
  readonly rows: readonly Row[];
  readonly last?: string | undefined;
}

const PAD = 7;
const LINE_H = 15;
const SWATCH = 8;
const NAME_X = 14;
const TEXT_GAP = 10;

/**
 * Ends in one of three ways: the strip's explanation, a crosshair with its values, or nothing.
 * Besides drawing, it records in `chart.hovered` what the crosshair is at.
 */
export function drawPointer(chart: HistoryChart, ctx: CanvasRenderingContext2D): void {
  // Cleared before anything else, so that the early returns below leave nothing hovered.
  chart.hovered = null;
  const { pointer, stripHover } = chart;
  const r = chart.plotRect();
  if (stripHover && pointer) {
    const { rows, here } = stripHover;
    // The area ends just under the pointer, which makes drawTip put the box above it, free to
    // reach up over the plot to the top of the canvas.
    const above = { x: r.x, y: 0, w: r.w, h: pointer.y + 2 };
    drawTip(chart, ctx, above, pointer, { title: t("Capture strip"), rows, last: here });
    return;
  }
  // `shadowU` counts only while there is no pointer; a pointer outside the plot shows nothing.
  const wanted = pointer ? (inside(r, pointer) ? chart.uOf(pointer.x) : null) : chart.shadowU;
  const u = wanted === null ? null : snap(chart, wanted);
  if (u === null) return;

  const x = chart.xOf(u);
  drawCrosshair(ctx, x + 0.5, r);
  // The first mark in the list within one step wins, even if a later one is nearer.
  const mark = chart.marks.find((each) => Math.abs(each.u - u) < stepU()) ?? null;
  chart.hovered = { u, mark };
  const rows = valuesAt(chart, u);
  if (pointer && chart.strip) rows.push(captureRow(chart, x));
  const title = sampleTime(chart.rebuildNow, u);
  // Without a pointer the anchor is the top of the plot, and drawTip's lower limit then places the
  // box 2 pixels below that.
  drawTip(chart, ctx, r, pointer ?? { x, y: r.y }, { title, rows, last: mark?.label });
}

const inside = ({ x, y, w, h }: Rect, at: Place): boolean =>
  at.x >= x && at.x <= x + w && at.y >= y && at.y <= y + h;

/** The sample nearest to the wanted place, of the first series that has one there. */
function snap({ defs, lines }: HistoryChart, u: number): number | null {
  for (const [i, { hidden }] of defs.entries()) {
    const point = hidden ? null : nearest(lines[i] ?? [], u);
    if (point) return point.u;
  }
  return null;
}

function valuesAt({ defs, lines, format }: HistoryChart, u: number): Row[] {
  // A series that is hidden or has no value here gives no row, yet `i` remains its index among all
  // series, which `format` is given.
  return defs.flatMap(({ hidden, color, name }, i) => {
    const value = hidden ? null : valueAt(lines[i] ?? [], u);
    return value === null ? [] : [{ color, name, text: format(value, i) }];
  });
}

function captureRow(chart: HistoryChart, x: number): Row {
  const { ok, warn, grid, axis } = chart.theme;
  const name = t("Capture");
  // `x` is the place of the snapped sample, not of the pointer, so this row speaks of the same
  // instant as the values above it.
  switch (recordedAt(stripPieces(chart), x)) {
    case "no":
      return { color: grid || axis, name, text: t("not recorded") };
    case "yes":
      return { color: ok, alpha: STRIP_ALPHA, name, text: t("recorded") };
    case "lossy":
      return { color: warn, alpha: STRIP_ALPHA, name, text: t("recorded, frames lost") };
  }
}

/** Dark under light: it shows over every curve, on both themes. */
function drawCrosshair(ctx: CanvasRenderingContext2D, x: number, { y, h }: Rect): void {
  ctx.lineWidth = 1;
  ctx.strokeStyle = "rgba(0, 0, 0, 0.55)";
  line(ctx, x, y, x, y + h);
  ctx.strokeStyle = "rgba(255, 255, 255, 0.9)";
  ctx.setLineDash([4, 3]);
  line(ctx, x, y, x, y + h);
  ctx.setLineDash([]);
}

/** A box beside the anchor that stays within the area. */
function drawTip(
  { theme }: HistoryChart,
  ctx: CanvasRenderingContext2D,
  area: Rect,
  anchor: Place,
  { title, rows, last }: Tip,
): void {
  // Measures in whatever font is set at the time, so the bold title has to be measured before the
  // font changes for the rows.
  const widest = (texts: readonly string[]) =>
    texts.reduce((most, text) => Math.max(most, ctx.measureText(text).width), 0);
  ctx.font = font(12, 600);
  const titleW = widest([title]);
  ctx.font = font(12);
  const namesW = widest(rows.map(({ name }) => name));
  const rowsW = rows.length && NAME_X + namesW + TEXT_GAP + widest(rows.map(({ text }) => text));
  const w = Math.max(titleW, rowsW, last ? widest([last]) : 0) + 2 * PAD;
  // One line for the title, one for each row and one for `last` if there is any: three rows and a
  // `last` make 14 + 15 * 5 = 89 pixels.
  const h = 2 * PAD + LINE_H * (rows.length + (last ? 2 : 1));

  // Right of the anchor if there is room, else left of it: at 700, a box 120 wide would end at 834
  // in an area that ends at 800, so it starts at 566.
  const fits = anchor.x + 14 + w <= area.x + area.w;
  const x = fits ? anchor.x + 14 : Math.max(1, anchor.x - 14 - w);
  const y = Math.max(area.y + 2, Math.min(anchor.y - h - 8, area.y + area.h - h - 2));
  tipGround(ctx, theme, x, y, w, h);

  ctx.textAlign = "left";
  ctx.textBaseline = "top";
  const left = x + PAD;
  let top = y + PAD;
  const write = (text: string, color: string, indent = 0) => {
    ctx.fillStyle = color;
    ctx.fillText(text, left + indent, top);
  };
  ctx.font = font(12, 600);
  write(title, theme.text);
  ctx.font = font(12);
  for (const { color, alpha = 1, name, text } of rows) {
    top += LINE_H;
    ctx.globalAlpha = alpha;
    ctx.fillStyle = color;
    ctx.fillRect(left, top + 3, SWATCH, SWATCH);
    ctx.globalAlpha = 1;
    write(name, theme.axis, NAME_X);
    // Placed after the widest name, so that all values start in one column.
    write(text, theme.text, NAME_X + namesW + TEXT_GAP);
  }
  top += LINE_H;
  if (last) write(last, theme.axis);
}
