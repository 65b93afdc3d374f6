/** The unit's own sweep of an SFP receiver's eye. Its result arrives as a frame in the stream. */

import type { EyeScanSettings } from "../../core/shared/unitrecords.ts";
import { flag } from "./convert.ts";
import { api } from "./library.ts";

export function eyeScanStart(id: number, settings: EyeScanSettings): boolean {
  const sweep = {
    port: settings.port ? 1 : 0,
    prescale: (settings.prescale ?? 0) & 0x0f,
    fine: flag(settings.fine ?? false),
    line: flag(settings.line ?? false),
    column: flag(settings.column ?? false),
    verticalStep: (settings.verticalStep ?? 0) & 0x0f,
  };
  return api()?.eyeStart(id, sweep) === 0;
}

export function eyeScanAbort(id: number): boolean {
  return api()?.eyeAbort(id) === 0;
}
