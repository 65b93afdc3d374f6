/** The four pairs of a copper cable, as the PHY's test tells them. */

import type { CableTestReading } from "../../../../core/shared/reading.ts";
import { t } from "../../i18n.ts";
import type { ChipKind } from "../../ui.ts";

export interface CableTestResult extends Omit<CableTestReading, "auto"> {
  /** The unit tested by itself. */
  readonly auto: boolean;
}

const PAIRS = ["A", "B", "C", "D"] as const;

const NO_DISTANCE = 255;

const STATUS: ReadonlyMap<number, readonly [text: string, look: ChipKind]> = new Map([
  [0, ["OK", "ok"]],
  [1, ["Open", "bad"]],
  [2, ["Short", "bad"]],
  [4, ["Abnormal termination", "bad"]],
]);

/** In the window's language. */
export function statusText(code: number): readonly [text: string, look: ChipKind] {
  const [text, look] = STATUS.get(code) ?? ["—", "muted"];
  const other = PAIRS[code % 4];
  if (code >= 8 && code < 12) return [t("Short to pair ") + other, "bad"];
  if (code >= 12 && code < 16) return [t("Abnormal coupling with pair ") + other, "bad"];
  return [t(text), look];
}

export function lengthText(status: number, metres: number): string {
  if (metres === NO_DISTANCE) return "—";
  return metres === 0 && status === 0 ? "< 3 m" : `${metres} m`;
}

export const isFaulty = ({ status }: CableTestResult): boolean => status.some((code) => code !== 0);

/** A line for each pair: its name, its status and the length. */
export const pairRows = ({ status, lengthMeters }: CableTestResult) =>
  status.map((code, i) => {
    const length = lengthText(code, lengthMeters[i] ?? NO_DISTANCE);
    return [`${t("Pair")} ${PAIRS[i]}`, statusText(code), length] as const;
  });
