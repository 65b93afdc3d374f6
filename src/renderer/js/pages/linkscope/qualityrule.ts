/** How much of a bit a link leaves open at one error in 1e12, on a rule of grades. */

import { line } from "../../chart/ink.ts";
import { font } from "../../chart/surface.ts";
import { t } from "../../i18n.ts";
import { setTip } from "../../ui/tooltip.ts";
import { QUAL_ZONES, qualWord } from "./analysis.ts";
import { Drawing } from "./drawing.ts";
import type { QualityMarks } from "./records.ts";

/** The rule's upper and lower edge, and its distance from the canvas' sides. */
const TOP = 30;
const FOOT = 42;
const SIDE = 4;

export class QualityRule extends Drawing {
  /**
   * While this is null the canvas is hidden and draw() leaves it blank.
   */
  private marks: QualityMarks | null = null;

  constructor(canvas: HTMLCanvasElement) {
    super(canvas, [400, 66]);
    this.start(t("link quality"));
  }

  /** Null before a deep scan: the rule is not there. */
  show(marks: QualityMarks | null): void {
    this.marks = marks;
    this.canvas.hidden = marks === null;
    this.resize();
  }

  /**
   * Maps 0 to 100 onto the width between the sides and holds anything beyond at the ends. On a
   * canvas 400 wide, 50 lands at 4 + 392 / 2 = 200.
   */
  private xOf(percent: number): number {
    return SIDE + ((this.w - 2 * SIDE) * Math.min(100, Math.max(0, percent))) / 100;
  }

  /**
   * Later parts cover earlier ones, so the needle must follow the zones and the band.
   */
  draw(): void {
    const ctx = this.blank();
    if (!ctx || !this.marks) return;
    const { pe, band } = this.marks;
    this.drawZones(ctx);
    this.drawScale(ctx);
    if (band > 0) this.drawBand(ctx, pe, band);
    this.drawNeedle(ctx, this.xOf(pe));
    this.drawReading(ctx, this.marks);
  }

  private drawZones(ctx: CanvasRenderingContext2D): void {
    // Each zone begins where the last one ended, which needs QUAL_ZONES in rising order. The one
    // that reaches 100 is painted stronger.
    let from = 0;
    for (const { below, tone } of QUAL_ZONES) {
      ctx.globalAlpha = below === 100 ? 0.34 : 0.2;
      ctx.fillStyle = this.colour(tone);
      ctx.fillRect(this.xOf(from), TOP, this.xOf(below) - this.xOf(from), FOOT - TOP);
      from = below;
    }
    // Without this the frame and all that is drawn after it would be as faint as the last zone.
    ctx.globalAlpha = 1;
    ctx.strokeStyle = this.colour("line");
    ctx.lineWidth = 1;
    ctx.strokeRect(SIDE, TOP, this.w - 2 * SIDE, FOOT - TOP);
  }

  private drawScale(ctx: CanvasRenderingContext2D): void {
    ctx.fillStyle = this.colour("muted");
    for (let at = 0; at <= 100; at += 10) {
      ctx.fillRect(this.xOf(at) - 0.5, FOOT, 1, at % 50 === 0 ? 4 : 2);
    }
    ctx.textBaseline = "top";
    for (const at of [0, 25, 50, 75, 100]) {
      // The outer labels are aligned inwards, as half a centred "100" would not fit in the 4
      // pixels beside the rule.
      const align = at === 0 ? "left" : at === 100 ? "right" : "center";
      this.write(String(at), this.xOf(at), 56, align);
    }
  }

  /** What the figure is worth. */
  private drawBand(ctx: CanvasRenderingContext2D, pe: number, band: number): void {
    // Both ends are held to the rule, so 95 ± 10 is drawn from 85 to 100 and looks lopsided.
    const ends = [this.xOf(pe - band), this.xOf(pe + band)] as const;
    ctx.strokeStyle = this.colour("muted");
    ctx.lineWidth = 1.2;
    line(ctx, ends[0], 51, ends[1], 51);
    for (const x of ends) line(ctx, x, 48, x, 54);
  }

  private drawNeedle(ctx: CanvasRenderingContext2D, x: number): void {
    // A bar with a triangle on its top that points down, 1.4 times as deep as half its width. It
    // is drawn twice, first wider in the card's colour.
    const shape = (colour: string, half: number, head: number, top: number, foot: number) => {
      ctx.fillStyle = this.colour(colour);
      ctx.fillRect(x - half, top, 2 * half, foot - top);
      ctx.beginPath();
      ctx.moveTo(x - head, top);
      ctx.lineTo(x + head, top);
      ctx.lineTo(x, top + 1.4 * head);
      ctx.fill();
    };
    shape("surface-card", 4, 8, 18, 50); // keeps it clear of what lies under it
    shape("text", 1.5, 6, 19, 47);
  }

  private drawReading(ctx: CanvasRenderingContext2D, { pe, band, floorTxt }: QualityMarks): void {
    // The word is chosen by the rounded share, so it fits the figure beside it: 79.6 reads "80 %"
    // and gets the word for 80.
    const share = Math.round(pe);
    const figure = `${share} %`;
    const words = [t("of one bit left at 1e-12"), t(qualWord(share))];
    if (band > 0) words.push(`± ${Math.round(band)}`);
    const reading = words.join(" · ");
    const depth = floorTxt && t("measured to {f}, fitted beyond", { f: floorTxt });
    // The tip has the whole text, also when the depth finds no room on the canvas. Without a floor
    // its second line is left out.
    setTip(this.canvas, [`${figure} ${reading}`, depth].filter(Boolean).join("\n"));

    ctx.textBaseline = "alphabetic";
    ctx.textAlign = "left";
    ctx.font = font(13, 600);
    ctx.fillStyle = this.colour("text");
    ctx.fillText(figure, SIDE, 14);
    this.write(reading, SIDE + 42, 14);
    // What remains right of the reading. The depth is written only if it fits with a gap of more
    // than 12 pixels, since the length of both texts varies with the language.
    const room = this.w - 2 * SIDE - 42 - ctx.measureText(reading).width;
    if (ctx.measureText(depth).width + 12 < room) this.write(depth, this.w - SIDE, 14, "right");
  }
}
