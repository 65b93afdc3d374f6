/** Where a receiver's satellites stand: north up, the zenith in the middle, the horizon around. */

import { t } from "../i18n.ts";
import { line, textTip } from "./ink.ts";
import { CanvasChart, font, type Place } from "./surface.ts";

export interface Satellite {
  /** The constellation's name. */
  readonly system: string;
  readonly prn: number | string;
  /** Degrees; null when the receiver gave none. */
  readonly elev: number | null;
  readonly az: number | null;
  /** dB-Hz; 0 or null when it is not heard. */
  readonly snr: number | null;
  /** Whether the fix uses it. */
  readonly used: boolean;
}

type Placed = Satellite & { readonly elev: number; readonly az: number };

interface Sky extends Place {
  readonly radius: number;
}

/** The place of each constellation's colour among the theme's series. */
const SYSTEM_COLORS: ReadonlyMap<string, number> = new Map([
  ["GPS", 0],
  ["GLONASS", 1],
  ["Galileo", 2],
  ["BeiDou", 3],
  ["QZSS", 4],
  ["SBAS", 4],
]);

export const systemColour = (system: string): number => SYSTEM_COLORS.get(system) ?? 0;

/** 4 pixels up to 15 dB-Hz, and one more for every 5 above it. */
const dotRadius = ({ snr }: Satellite): number =>
  4 + Math.min(6, Math.max(0, ((snr ?? 0) - 15) / 5));

function place({ x, y, radius }: Sky, elev: number, az: number): Place {
  const distance = radius * (1 - elev / 90);
  const angle = (az * Math.PI) / 180;
  return { x: x + distance * Math.sin(angle), y: y - distance * Math.cos(angle) };
}

function circle(ctx: CanvasRenderingContext2D, { x, y }: Place, radius: number): void {
  ctx.beginPath();
  ctx.arc(x, y, radius, 0, 2 * Math.PI);
}

export class SkyPlot extends CanvasChart {
  sats: readonly Placed[] = [];

  constructor(canvas: HTMLCanvasElement) {
    super(canvas, [300, 300]);
    this.followPointer();
    this.start();
  }

  /** Satellites without a place in the sky are left out. */
  setData(satellites: readonly Satellite[] | null): void {
    this.sats = (satellites ?? []).filter(
      (each): each is Placed => each.elev !== null && each.az !== null,
    );
    this.draw();
  }

  draw(): void {
    const ctx = this.blank();
    if (!ctx) return;
    const radius = Math.max(10, Math.min(this.w, this.h) / 2 - 30);
    // a wide plot leaves its left side to the legend
    const x = this.w > this.h + 60 ? this.w - radius - 30 : this.w / 2;
    const sky = { x, y: this.h / 2, radius };
    this.drawSky(ctx, sky);
    // the strongest last, on top of the others
    const drawn = this.sats.toSorted((a, b) => (a.snr ?? 0) - (b.snr ?? 0));
    for (const satellite of drawn) this.drawSatellite(ctx, sky, satellite);
    this.drawLegend(ctx);
    this.drawTip(ctx, sky, drawn);
  }

  private drawSky(ctx: CanvasRenderingContext2D, sky: Sky): void {
    const { band, grid, axis, muted } = this.theme;
    circle(ctx, sky, sky.radius);
    ctx.fillStyle = band;
    ctx.fill();
    ctx.strokeStyle = grid;
    ctx.lineWidth = 1;
    for (const elev of [30, 60]) {
      circle(ctx, sky, sky.radius * (1 - elev / 90));
      ctx.stroke();
    }
    for (let az = 0; az < 360; az += 45) {
      const { x, y } = place(sky, 0, az);
      line(ctx, sky.x, sky.y, x, y);
    }
    circle(ctx, sky, sky.radius);
    ctx.strokeStyle = axis;
    ctx.stroke();

    ctx.textAlign = "center";
    ctx.textBaseline = "middle";
    ctx.fillStyle = muted;
    ctx.font = font(11, 600);
    for (const [i, letter] of ["N", "E", "S", "W"].entries()) {
      const { x, y } = place({ ...sky, radius: sky.radius + 14 }, 0, 90 * i);
      ctx.fillText(letter, x, y);
    }
    ctx.font = font(10);
    for (const elev of [30, 60]) {
      ctx.fillText(`${elev}°`, sky.x + 3, sky.y - sky.radius * (1 - elev / 90) + 7);
    }
  }

  private colourOf(system: string): string {
    const { series } = this.theme;
    return series[systemColour(system)] ?? "";
  }

  private drawSatellite(ctx: CanvasRenderingContext2D, sky: Sky, satellite: Placed): void {
    const { axis, text, muted } = this.theme;
    const { system, prn, snr, used } = satellite;
    const at = place(sky, Math.max(0, satellite.elev), satellite.az);
    const radius = dotRadius(satellite);
    circle(ctx, at, radius);
    ctx.fillStyle = this.colourOf(system);
    if (used) ctx.fill();
    ctx.strokeStyle = snr ? this.colourOf(system) : axis;
    ctx.lineWidth = 2;
    ctx.stroke();
    ctx.font = font(10);
    ctx.textAlign = "left";
    ctx.textBaseline = "middle";
    ctx.fillStyle = snr ? text : muted;
    ctx.fillText(String(prn), at.x + radius + 2, at.y);
  }

  private drawLegend(ctx: CanvasRenderingContext2D): void {
    ctx.font = font(11);
    ctx.textAlign = "left";
    ctx.textBaseline = "middle";
    const systems = new Set(this.sats.map(({ system }) => system));
    for (const [i, system] of [...systems].entries()) {
      const y = 12 + 15 * i;
      circle(ctx, { x: 8, y }, 4);
      ctx.fillStyle = this.colourOf(system);
      ctx.fill();
      ctx.fillStyle = this.theme.muted;
      ctx.fillText(system, 16, y);
    }
  }

  private drawTip(ctx: CanvasRenderingContext2D, sky: Sky, drawn: readonly Placed[]): void {
    const { pointer } = this;
    if (!pointer) return;
    const found = drawn.findLast((satellite) => {
      const { x, y } = place(sky, Math.max(0, satellite.elev), satellite.az);
      return Math.hypot(pointer.x - x, pointer.y - y) <= dotRadius(satellite) + 3;
    });
    if (!found) return;
    const { system, prn, elev, az, snr, used } = found;
    textTip(ctx, this.theme, pointer, this, [
      `${system} ${prn}${used ? t(" - used") : ""}`,
      t("elevation {elev}°, azimuth {az}°", { elev, az }),
      snr ? `${snr} dB-Hz` : t("not heard"),
    ]);
  }
}
