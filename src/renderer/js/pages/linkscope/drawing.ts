/** What a port's drawings have in common: they are made of the palette's colours, on paper too. */

import { CanvasChart, font } from "../../chart/surface.ts";
import { paletteColour } from "../../ui/theme.ts";

export abstract class Drawing extends CanvasChart {
  /** As the theme has it that the canvas lies in. */
  protected colour(name: string): string {
    return paletteColour(name, this.canvas.isConnected ? this.canvas : undefined);
  }

  /** A small text in the muted colour, which most of them are; one longer than `most` is narrowed. */
  protected write(
    text: string,
    x: number,
    y: number,
    align: CanvasTextAlign = "left",
    most?: number,
  ): void {
    const { ctx } = this;
    if (!ctx) return;
    ctx.font = font(11);
    ctx.fillStyle = this.colour("muted");
    ctx.textAlign = align;
    ctx.fillText(text, x, y, most);
  }
}
