/** The picture of a port's eye: its points drawn out smoothly, or one by one while they come in. */

import { line } from "../../chart/ink.ts";
import { font } from "../../chart/surface.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { sampleBits } from "./amounts.ts";
import { Drawing } from "./drawing.ts";
import { cellRGB } from "./eyecolours.ts";
import { rasterise } from "./eyeraster.ts";
import type { Eye } from "./records.ts";

const BEGUN: Eye = { cols: 1, rows: 1, ps: 0, pts: [] };

export class EyePicture extends Drawing {
  private eye: Eye | null = null;
  private isClear = false;

  constructor(canvas: HTMLCanvasElement) {
    super(canvas, [600, 260]);
    this.start(t("eye diagram"));
  }

  /** An eye, or as much of it as there is; null before the first one. */
  show(eye: Eye | null): void {
    this.eye = eye;
    this.isClear = false;
    this.draw();
  }

  /** A scan begins. */
  clear(): void {
    this.isClear = true;
    this.draw();
  }

  /** It ended: without an eye of its own, the one that the card's figures are of is back. */
  restore(): void {
    if (this.isClear) this.show(this.eye);
  }

  draw(): void {
    const ctx = this.blank();
    if (!ctx) return;
    const { w, h } = this;
    const eye = this.isClear ? BEGUN : this.eye;
    ctx.fillStyle = this.colour("surface");
    ctx.fillRect(0, 0, w, h);
    if (eye && eye.pts.length === eye.cols * eye.rows) {
      const image = ctx.createImageData(this.canvas.width, this.canvas.height);
      rasterise(eye, image);
      ctx.putImageData(image, 0, 0);
    } else if (eye) {
      this.drawPoints(ctx, eye);
    }
    this.drawGraticule(ctx);
    if (eye) return;
    ctx.font = font(13);
    ctx.fillStyle = this.colour("muted");
    ctx.textAlign = "center";
    ctx.textBaseline = "middle";
    ctx.fillText(t("no scan yet"), w / 2, h / 2);
  }

  /** Each a rectangle whose edges lie on the screen's pixels, so that no seams show. */
  private drawPoints(ctx: CanvasRenderingContext2D, eye: Eye): void {
    const { width, height } = this.canvas;
    ctx.save();
    ctx.resetTransform();
    for (const [i, point] of eye.pts.entries()) {
      if (!point) continue;
      const [row, column] = [Math.floor(i / eye.cols), i % eye.cols];
      const x = Math.round((column * width) / eye.cols);
      const y = Math.round((row * height) / eye.rows);
      const right = Math.round(((column + 1) * width) / eye.cols);
      const bottom = Math.round(((row + 1) * height) / eye.rows);
      const colour = cellRGB(point.err, Math.max(1, point.smp * sampleBits(eye)));
      ctx.fillStyle = `rgb(${colour.join(" ")})`;
      ctx.fillRect(x, y, right - x, bottom - y);
    }
    ctx.restore();
  }

  /** Marks the middle of each edge, and leaves the picture itself alone. */
  private drawGraticule(ctx: CanvasRenderingContext2D): void {
    const { w, h } = this;
    const tick = Math.round(Math.min(w, h) * 0.045) + 4;
    ctx.strokeStyle = this.colour("chart-grid");
    ctx.lineWidth = 1;
    ctx.setLineDash([2, 4]);
    line(ctx, w / 2, 0, w / 2, tick);
    line(ctx, w / 2, h, w / 2, h - tick);
    line(ctx, 0, h / 2, tick, h / 2);
    line(ctx, w, h / 2, w - tick, h / 2);
    ctx.setLineDash([]);
    ctx.font = font(12);
    ctx.fillStyle = this.colour("chart-axis");
    ctx.textBaseline = "alphabetic";
    ctx.textAlign = "left";
    ctx.fillText(`${fixed(-0.5, 1)} UI`, 4, h - 6);
    ctx.textAlign = "right";
    ctx.fillText(`+${fixed(0.5, 1)} UI`, w - 4, h - 6);
  }
}
