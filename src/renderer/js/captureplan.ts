/** The capture plan: what the file settings will do, shown before anything is captured. */

import { paintPlan } from "./captureplan/paint.ts";
import { onTheClock, type PlanConfig, summaryHtml } from "./captureplan/plan.ts";
import { CanvasChart } from "./chart/surface.ts";
import { t } from "./i18n.ts";
import { el } from "./ui.ts";

const HEIGHT = 126;

export interface CapturePlan {
  readonly el: HTMLElement;
  setConfig(plan: PlanConfig): void;
  /** Draws what it has once more: in another theme, or at another time. */
  refresh(): void;
}

class PlanDrawing extends CanvasChart {
  plan: PlanConfig | null = null;
  private tick = 0;

  constructor(canvas: HTMLCanvasElement) {
    super(canvas, [600, HEIGHT]);
    this.start(t("CAPTURE PLAN"));
  }

  override draw(): void {
    const ctx = this.blank();
    if (!ctx || !this.plan) return;
    paintPlan(ctx, this.plan, this.w);
    clearTimeout(this.tick);
    // the first file's span begins now, so it moves on for as long as it is looked at
    if (onTheClock(this.plan) && this.canvas.isConnected) {
      this.tick = window.setTimeout(() => this.draw(), 1000 - (Date.now() % 1000));
    }
  }
}

export function createCapturePlan(): CapturePlan {
  const canvas = el("canvas", { class: "capture-plan" });
  const summary = el("div", { class: "subtitle" });
  const drawing = new PlanDrawing(canvas);
  return {
    el: el("div", null, canvas, summary),
    setConfig(plan) {
      drawing.plan = plan;
      drawing.draw();
      summary.replaceChildren(el("span", { html: summaryHtml(plan) }));
    },
    refresh: () => drawing.draw(),
  };
}
