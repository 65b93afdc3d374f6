/** A single-pair port's running report, line by line. */

import type { CableDiagPort } from "../../../../core/shared/unitrecords.ts";
import { fixed } from "../../locale.ts";
import type { ChipKind, FactLine } from "../../ui.ts";

const DIAG_STATE = ["Unsupported", "Stopped", "Running", "Valid", "Invalid"] as const;
const VALID = 3;
const FAULT = ["ok", "open circuit", "short circuit"] as const;

export const BEST_SQI = 7;
const GOOD_SQI = 5;
const POOR_SQI = 2;

const NO_MSE = 0xffff;
/** The mean square error that stands for 0 dB. */
const FULL_MSE = 87_400;

export function snrText(mse: number): string {
  if (mse === NO_MSE) return "—";
  return mse === 0 ? "> 30 dB" : `${fixed(10 * Math.log10(FULL_MSE / mse), 1)} dB`;
}

function sqiLook(sqi: number): ChipKind | undefined {
  if (sqi > BEST_SQI) return "muted";
  if (sqi >= GOOD_SQI) return "ok";
  return sqi <= POOR_SQI ? "bad" : undefined;
}

export function diagLines({ state, fault, lengthMeters, sqi, mse }: CableDiagPort): FactLine[] {
  const valid = state === VALID;
  const up = valid && fault === 0;
  return [
    ["State", DIAG_STATE[state] ?? "—", valid ? "ok" : "muted"],
    [up ? "Cable length" : "Distance to fault", valid ? `${lengthMeters} m` : "—"],
    ["Fault", FAULT[fault] ?? "—", fault === 0 ? "ok" : "bad"],
    ["Link quality", sqi <= BEST_SQI ? `${sqi}/${BEST_SQI}` : "—", sqiLook(sqi)],
    ["SNR (est.)", snrText(mse)],
  ];
}
