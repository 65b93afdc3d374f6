/** What the boxes of the traffic shaping card may hold, and how they follow each other. */

import { SHAPES, type Shaping } from "./records.ts";

export const SHAPE_NAMES = {
  off: "Off",
  flat: "Flat",
  random: "Random",
  sweep: "Sweep",
  triangle: "Up and down",
  square: "Square",
} as const;
const DOMAINS = ["load", "gap"] as const;
/** In eighths of a second. */
export const STEPS = ["1", "2", "4", "8", "16", "40", "80"] as const;
export const stepName = (step: string): string => `${Number(step) / 8} s`;
/** Of both bounds: shares of the link in percent, or words. */
export const BOUNDS = { load: [0, 100], gap: [1, 0xffff_ffff] } as const;
export const MAX_JITTER = 0xffff;
export const MAX_RUN = 0xff_ffff;

/** As the controls hold it, or a storage. */
export type ShapingTexts = { readonly [Name in keyof Shaping]: string };

export type Limits = readonly [least: number, most: number];

const within = (value: number, [least, most]: Limits): string =>
  String(Math.min(Math.max(value, least), most));

/** What is no number leaves the box of a bound empty. */
const bound = (text: string, limits: Limits): string =>
  text.trim() === "" || Number.isNaN(Number(text)) ? "" : within(Number(text), limits);

const count = (text: string, limits: Limits): string =>
  within(Math.floor(Number(text)) || 0, limits);

/** Whatever was typed or stored, as the card shows it and the unit can take it. */
export function soundShaping(told: ShapingTexts): Shaping {
  const domain = DOMAINS.find((each) => each === told.domain) ?? "load";
  const mode = SHAPES.find((shape) => shape === told.mode) ?? "off";
  const runLo = count(told.runLo, [1, MAX_RUN]);
  return {
    ...told,
    // one gap, held, is what the list has without a shape
    mode: mode === "flat" && domain === "gap" ? "off" : mode,
    domain,
    min: bound(told.min, BOUNDS[domain]),
    max: bound(told.max, BOUNDS[domain]),
    step: STEPS.find((step) => step === told.step) ?? "8",
    jitter: count(told.jitter, [0, MAX_JITTER]),
    runLo,
    runHi: count(told.runHi, [Number(runLo), MAX_RUN]),
  };
}

/** The shaping after the user changed something of it. */
export function reshaped(shaping: Shaping, change: Partial<ShapingTexts>): Shaping {
  const next = { ...shaping, ...change };
  if (next.domain !== shaping.domain) Object.assign(next, carriedOver(next));
  // the bound that was typed counts, and takes the other one along
  if (Number(change.runHi) < Number(next.runLo)) next.runLo = next.runHi;
  return soundShaping(next);
}

/** Bounds that mean nothing in their new domain begin anew. */
function carriedOver({ domain, min, max }: ShapingTexts): Partial<ShapingTexts> {
  const [from, to] = [Number(min), Number(max)];
  if (domain === "load") return to > 100 ? { min: "100", max: "5" } : {};
  return from <= 100 && to <= from ? { min: "2", max: "200" } : {};
}
