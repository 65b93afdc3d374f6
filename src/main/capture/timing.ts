/** The timing board: what its receiver and clock say, and setting the unit's time. */

import type { TimingStatus } from "../../core/shared/reading.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";

/** `source` is 0 the host's clock, 2 GPS, 4 set by hand, 5 SNTP; `sec` counts from 1970. */
export type TimingTime = RecordOf<"KelvaneAPITimingTime">;

const MAX_DELAY_NS = 65535;

export function timingStatus(id: number): TimingStatus | null {
  const status = blank<"KelvaneAPITimingStatus">();
  if (api()?.getTimingStatus(id, status) !== 0) {
    return null;
  }
  return {
    boardState: status.TimingBoardState,
    fix: status.Fix,
    usedSats: status.UsedSats,
    gpsSats: status.GPSSats,
    gpsUsedSats: status.GPSUsedSats,
    glonassSats: status.GLONASSSats,
    glonassUsedSats: status.GLONASSUsedSats,
    galileoSats: status.GalileoSats,
    galileoUsedSats: status.GalileoUsedSats,
    gpsPps: status.GPSPPS,
    externalPps: status.ExternalPPS,
    timestampSync: status.TimestampSync,
    deviation: status.Deviation,
    precision: status.Precision,
    timeSource: status.TimeSource,
    gpsTime: status.CurrentGPSTime,
  };
}

export function timingSet(id: number, time: TimingTime): boolean {
  return api()?.setTimingTime(id, time) === 0;
}

/** The delay of the GPS antenna's cable in ns. */
export function antennaDelay(id: number): number | null {
  const delay: [number] = [0];
  return api()?.antennaDelayGet(id, delay) === 0 ? delay[0] : null;
}

export function setAntennaDelay(id: number, ns: number): boolean {
  const delay = Math.min(MAX_DELAY_NS, Math.max(0, Math.round(ns)));
  return api()?.antennaDelaySet(id, delay) === 0;
}
