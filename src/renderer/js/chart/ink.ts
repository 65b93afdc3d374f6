/** Small strokes that several charts share. */

import type { ChartTheme } from "../ui/theme.ts";
import { font, type Place } from "./surface.ts";

/** "#rrggbb" and an opacity as a colour. */
export function hexToRgba(hex: string, alpha: number): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return `rgba(${[...channels, alpha].join(", ")})`;
}

/** Leaves the outline of a box with rounded corners as the only path. */
export function roundRect(
  ctx: CanvasRenderingContext2D,
  x: number,
  y: number,
  w: number,
  h: number,
  radius: number,
): void {
  ctx.beginPath();
  ctx.roundRect(x, y, w, h, radius);
}

export function line(
  ctx: CanvasRenderingContext2D,
  x1: number,
  y1: number,
  x2: number,
  y2: number,
): void {
  ctx.beginPath();
  ctx.moveTo(x1, y1);
  ctx.lineTo(x2, y2);
  ctx.stroke();
}

export function tipGround(
  ctx: CanvasRenderingContext2D,
  { tipBg, tipBorder }: ChartTheme,
  x: number,
  y: number,
  w: number,
  h: number,
): void {
  roundRect(ctx, x, y, w, h, 5);
  ctx.fillStyle = tipBg;
  ctx.fill();
  ctx.strokeStyle = tipBorder;
  ctx.lineWidth = 1;
  ctx.stroke();
}

/** A text centred on `x`, moved to the left where it would leave a canvas of that width. */
export function textWithin(
  ctx: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  width: number,
): void {
  ctx.fillText(text, Math.min(x, width - ctx.measureText(text).width / 2), y);
}

/** A few lines of text beside the pointer, inside the canvas. */
export function textTip(
  ctx: CanvasRenderingContext2D,
  theme: ChartTheme,
  { x, y }: Place,
  { w, h }: { readonly w: number; readonly h: number },
  lines: readonly string[],
): void {
  ctx.font = font(12);
  const width = Math.max(...lines.map((text) => ctx.measureText(text).width)) + 16;
  const height = 14 * lines.length + 10;
  const left = Math.min(Math.max(x + 12, 4), w - width - 4);
  const top = Math.max(Math.min(y - height - 8, h - height - 4), 4);
  tipGround(ctx, theme, left, top, width, height);
  ctx.fillStyle = theme.text;
  ctx.textAlign = "left";
  ctx.textBaseline = "top";
  for (const [i, text] of lines.entries()) ctx.fillText(text, left + 8, top + 6 + 14 * i);
}
