/**
 * Which rate was chosen for a cage, held against the rate it runs at and the module in it. The unit
 * knows rates alone: "auto" means that the window sets the cage to its module's.
 */

import { type Rate, rateOf } from "../../../../core/shared/modulerate.ts";
import { BOTH } from "../../../../core/shared/ports.ts";
import type { SfpModule } from "../../../../core/shared/unitrecords.ts";

export type Choice = "auto" | Rate;

export interface PortChoice {
  /** Null until it was picked, remembered, or told from the unit. */
  readonly choice: Choice | null;
  /** Picked on this page: no rate that was set elsewhere changes it. */
  readonly picked: boolean;
  /** The rate and the name of the module that "auto" has followed: what is set elsewhere then stays. */
  readonly followed: string | null;
}

export interface Reconciled {
  readonly port: PortChoice;
  /** What the cage has to be set to. */
  readonly set: Rate | null;
}

/** The module is null while the cage has not been read. */
export function reconcile(port: PortChoice, rate: Rate, module: SfpModule | null): Reconciled {
  const asItIs = { port, set: null };
  const { choice, picked, followed } = port;
  if (choice === "10g" || choice === "1g") {
    return picked || choice === rate ? asItIs : { port: { ...port, choice: rate }, set: null };
  }
  if (!module) return asItIs;
  const wanted = rateOf(module);
  const seated = wanted && `${wanted} ${module.vendor} ${module.partNumber} ${module.serial}`;
  if (choice === null) {
    if (!wanted) return asItIs;
    return {
      port: { ...port, choice: wanted === rate ? "auto" : rate, followed: seated },
      set: null,
    };
  }
  if (seated === followed) return asItIs;
  return { port: { ...port, followed: seated }, set: wanted === rate ? null : wanted };
}

const isChoice = (value: unknown): value is Choice =>
  value === "auto" || value === "10g" || value === "1g";

/** As it is before anything was chosen. */
export const UNKNOWN: PortChoice = { choice: null, picked: false, followed: null };

/**
 * The choices of ports A and B, and behind them the modules that were followed. Of these 10 Gb/s ones
 * alone: a unit that restarts is back at 10 Gb/s, and one for 1 Gb/s has to be followed again.
 */
export const toStore = (ports: readonly PortChoice[]): string =>
  JSON.stringify([
    ...ports.map(({ choice }) => choice),
    ...ports.map(({ followed }) => (followed?.startsWith("10g") ? followed : null)),
  ]);

/** What of it is no text of ours counts as not stored. */
export function readChoices(text: string | null): readonly PortChoice[] {
  const stored = listIn(text);
  return BOTH.map((port) => {
    const [choice, followed] = [stored[port], stored[BOTH.length + port]];
    return {
      ...UNKNOWN,
      choice: isChoice(choice) ? choice : null,
      followed: typeof followed === "string" ? followed : null,
    };
  });
}

function listIn(text: string | null): readonly unknown[] {
  try {
    const stored: unknown = JSON.parse(text ?? "null");
    return Array.isArray(stored) ? stored : [];
  } catch {
    return [];
  }
}
