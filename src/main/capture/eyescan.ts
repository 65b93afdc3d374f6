/** The unit's own sweep of an SFP receiver's eye. Its result arrives as a frame in the stream. */

import { flag } from "./convert.ts";
import { api } from "./library.ts";

export interface EyeScanSettings {
  port?: number;
  /** Both take 4 bits. */
  prescale?: number;
  verticalStep?: number;
  /** The fine grid. */
  fine?: boolean;
  /** The centre row, or the centre column, alone. */
  line?: boolean;
  column?: boolean;
}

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
