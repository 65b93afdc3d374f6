/**
 * What all charts have in common: a canvas that is drawn in CSS pixels, sharp on every screen,
 * transparent over its card, and drawn anew whenever its size, its colours or the pointer change.
 */

import type { ChartTheme } from "../ui/theme.ts";

/** Charts that move with the time are drawn anew so often while their page is shown. */
export const TICK_MS = 66;

export interface Place {
  readonly x: number;
  readonly y: number;
}

export interface Rect extends Place {
  readonly w: number;
  readonly h: number;
}

export interface Margin {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** `muted` writes the labels of the plain charts, and is the same on both themes. */
export type ChartColours = ChartTheme & { muted: string };

const COLOURS: ChartColours = {
  surface: "#ffffff",
  axis: "#9aa1ab",
  grid: "rgba(154,161,171,0.30)",
  band: "rgba(154,161,171,0.06)",
  text: "#26292e",
  tipBg: "rgba(255,255,253,0.96)",
  tipBorder: "#b9bfc9",
  mark: "#d32f2f",
  markHot: "#ff6b6b",
  ok: "#2e8b3e",
  warn: "#d9a20b",
  series: ["#4a86d0", "#d9822b", "#3aa37a", "#9b59b6", "#c0392b"],
  muted: "#6b7280",
};

let family: string | undefined;

/** The window's own font, at a size in CSS pixels. */
export function font(size: number, weight = 400): string {
  family ??= getComputedStyle(document.body).fontFamily;
  return `${weight} ${size}px ${family}`;
}

const screenRatio = (): number => globalThis.devicePixelRatio || 1;

export abstract class CanvasChart {
  /** Both are replaced for as long as a report's picture is drawn. */
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D | null = null;
  /** CSS pixels. */
  w: number;
  h: number;
  dpr = 1;
  theme: ChartColours = { ...COLOURS };
  /** Over the canvas, in CSS pixels. */
  pointer: Place | null = null;
  private readonly sizes: ResizeObserver;

  /** `unlaid` is the size to draw at while the canvas has none of its own. */
  protected constructor(
    canvas: HTMLCanvasElement,
    private readonly unlaid: readonly [number, number],
  ) {
    this.canvas = canvas;
    canvas.style.contain = "size"; // its pixels follow the layout, never the other way round
    [this.w, this.h] = unlaid;
    this.sizes = new ResizeObserver(() => this.resize());
  }

  /** The last step of a chart's constructor; `label` is for a canvas that has none yet. */
  protected start(label = ""): void {
    const { canvas } = this;
    if (!canvas.hasAttribute("role")) canvas.setAttribute("role", "img");
    if (label && !canvas.hasAttribute("aria-label")) canvas.setAttribute("aria-label", label);
    this.resize();
    // device pixels also change when the window moves to another screen
    this.sizes.observe(this.canvas, { box: "device-pixel-content-box" });
  }

  protected followPointer(): void {
    this.canvas.addEventListener("pointermove", ({ clientX, clientY }) => {
      const { left, top } = this.canvas.getBoundingClientRect();
      this.point({ x: clientX - left, y: clientY - top });
    });
    this.canvas.addEventListener("pointerleave", () => this.point(null));
  }

  protected point(at: Place | null): void {
    this.pointer = at;
    this.draw();
  }

  /** Fits the canvas' pixels to its laid-out size, and draws. */
  resize(): void {
    this.fit();
    this.pointer = null; // it lay over the old picture, or over another canvas
    this.draw();
  }

  private fit(): void {
    if (!this.canvas.isConnected) return; // its pixels would cost most of a page that nobody opens
    const { width, height } = this.canvas.getBoundingClientRect();
    this.w = width || this.unlaid[0];
    this.h = height || this.unlaid[1];
    this.dpr = screenRatio();
    this.canvas.width = Math.max(1, Math.round(this.w * this.dpr));
    this.canvas.height = Math.max(1, Math.round(this.h * this.dpr));
  }

  /** Takes over the colours that are given, and draws. */
  setTheme(theme: Partial<ChartColours>): void {
    this.recolour(theme);
    Object.assign(this.theme, theme);
    this.draw();
  }

  /** What is drawn in colours of its own follows before the theme changes. */
  protected recolour(_theme: Partial<ChartColours>): void {}

  /** What a margin leaves of the canvas. */
  protected inside({ left, right, top, bottom }: Margin): Rect {
    return { x: left, y: top, w: this.w - left - right, h: this.h - top - bottom };
  }

  abstract draw(): void;

  /** Stops following the canvas' size; nothing else needs an end. */
  destroy(): void {
    this.sizes.disconnect();
  }

  /** An empty canvas to draw on in CSS pixels; null while nobody can see it. */
  protected blank(): CanvasRenderingContext2D | null {
    if (!this.canvas.isConnected) return null;
    if (this.dpr !== screenRatio()) this.fit();
    this.ctx ??= this.canvas.getContext("2d");
    const { ctx, dpr } = this;
    ctx?.setTransform(dpr, 0, 0, dpr, 0, 0);
    ctx?.clearRect(0, 0, this.w, this.h);
    return ctx;
  }
}
